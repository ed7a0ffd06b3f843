/*
 * Turns what an agent program says into the answer to one chat completion request, as server-sent
 * events or as a single JSON body. A streamed piece passes from write() through write_delta() and
 * write_chunk() to send_event(), which lets begin() send the head first. An answer that goes out
 * whole gathers in text_ until finish(). Whether the head is out decides how fail() can speak: by
 * a status before it, within the stream after it.
 */
#include "background/cli_bridge/chat_reply.h"

#include "base/crypto/random.h"
#include "base/json/writer.h"

namespace zelk::background {
namespace {

using std::chrono::seconds;

// A client gives up on a stream that stays silent. Until the first one, a failure can still be a refusal.
constexpr seconds kBetweenSigns{15}, kFirstSign{45};

// Cached tokens are shown but not added to the total: prompt 100, cached 80 and completion 20 give
// 120.
void write_usage(json::Writer& out, const TokenUsage& usage) {
    out.key("usage")
        .begin_object()
        .member("prompt_tokens", usage.prompt)
        .member("completion_tokens", usage.completion)
        .member("total_tokens", usage.prompt + usage.completion)
        .key("prompt_tokens_details")
        .begin_object()
        .member("cached_tokens", usage.cached)
        .end_object()
        .end_object();
}

}  // namespace

std::string error_body(std::string_view code, std::string_view message) {
    std::string body;
    json::Writer(body)
        .begin_object()
        .key("error")
        .begin_object()
        .member("message", message)
        .member("type", "cli_error")
        .member("code", code)
        .end_object()
        .end_object();
    return body;
}

void write_json_response(http::Responder& out, int status, std::string_view json) {
    out.reply(status, {{"Content-Type", "application/json"}}, json);
}

ChatReply::ChatReply(http::Responder& out, std::string model, bool stream, bool include_usage)
    : out_(out),
      id_("chatcmpl-cli-" + random_hex(8)),
      model_(std::move(model)),
      created_s_(wall_ms() / 1000),
      stream_(stream),
      include_usage_(include_usage) {}

// The head counts as sent even before the attempt, so it goes out at most once and later calls
// just ask whether the client is still there.
bool ChatReply::begin() {
    if (std::exchange(head_sent_, true)) return out_.open();
    return out_.begin(200, {{"Content-Type", "text/event-stream"}, {"Cache-Control", "no-cache"}});
}

bool ChatReply::send_event(std::string_view json) {
    last_write_ = Deadline::Clock::now();
    return begin() && out_.write("data: " + std::string(json) + "\n\n");
}

// The members that every answer begins with, and no end yet.
std::string ChatReply::opening(std::string_view object) const {
    std::string text;
    json::Writer(text)
        .begin_object()
        .member("id", id_)
        .member("object", object)
        .member("created", created_s_)
        .member("model", model_);
    return text;
}

// Joins two halves of one object. opening() leaves its brace open, and substr(1) takes the first
// brace from the rest, so that {"choices":[]} follows the comma as "choices":[]}.
bool ChatReply::write_chunk(std::string_view choices, const std::optional<TokenUsage>& usage) {
    std::string text = opening("chat.completion.chunk") + ",";
    std::string rest;
    json::Writer out(rest);
    out.begin_object().key("choices").raw(choices);
    if (usage) write_usage(out, *usage);
    out.end_object();
    return send_event(text + rest.substr(1));
}

bool ChatReply::write_delta(std::string_view member, std::string_view text) {
    std::string choices;
    json::Writer(choices)
        .begin_array()
        .begin_object()
        .member("index", 0)
        .key("delta")
        .begin_object()
        .member(member, text)
        .end_object()
        .key("finish_reason")
        .null()
        .end_object()
        .end_array();
    return write_chunk(choices);
}

bool ChatReply::write(const ReplyPiece& piece) {
    const bool is_content = piece.kind == ReplyPiece::Kind::content;
    if (!is_content && piece.kind != ReplyPiece::Kind::reasoning) return true;
    if (stream_) return write_delta(is_content ? "content" : "reasoning_content", piece.text);
    if (is_content) text_ += piece.text;
    return true;
}

// A stream ends with an empty delta that says stop, then the usage in a chunk without choices if
// it was asked for and is known, then [DONE]; the first write that fails ends the chain. A whole
// answer carries the usage whenever it is known, whatever include_usage_ says.
bool ChatReply::finish(const std::optional<TokenUsage>& usage) {
    if (stream_)
        return write_chunk(R"([{"index":0,"delta":{},"finish_reason":"stop"}])") &&
               (!include_usage_ || !usage || write_chunk("[]", usage)) && send_event("[DONE]") &&
               out_.finish();
    std::string rest;
    json::Writer out(rest);
    out.begin_object().key("choices").begin_array().begin_object().member("index", 0);
    out.key("message").begin_object().member("role", "assistant").member("content", text_).end_object();
    out.member("finish_reason", "stop").end_object().end_array();
    if (usage) write_usage(out, *usage);
    out.end_object();
    write_json_response(out_, 200, opening("chat.completion") + "," + rest.substr(1));
    return out_.open();
}

void ChatReply::fail(const CliFailure& failure) {
    const std::string body = error_body(failure.code, failure.message);
    // Once the head is out, its status 200 can't be taken back, so the failure has to travel as
    // events.
    if (!head_sent_) return write_json_response(out_, 400, body);
    // Who shows only the stream sees it, too.
    write_delta("reasoning_content", "\n" + failure.message + "\n");
    send_event(body);
    out_.finish();
}

// A stream that is silent from second 0 gets its first sign at 45, then at 60 and 75, since each
// sign moves last_write_.
Deadline ChatReply::next_keep_alive() const {
    return stream_ ? Deadline(last_write_ + (head_sent_ ? kBetweenSigns : kFirstSign)) : Deadline();
}

bool ChatReply::keep_alive() {
    if (!next_keep_alive().passed()) return true;
    last_write_ = Deadline::Clock::now();
    // Clients skip a line that starts with a colon, as it is a comment in server-sent events. The
    // first one also sends the head, and fail() can't answer with 400 after that.
    return begin() && out_.write(": still working\n\n");
}

}  // namespace zelk::background
