/*
 * Sends one HTTP request and turns its response into messages for the hooks and one closing
 * verdict. The client feeds the head and then the body pieces to an Answer; events of a stream are
 * handed on as they arrive, while a JSON body is gathered and read only at the end. Both ways meet
 * in take, which parses the text, notes whether it answers the request and calls a hook. Once send
 * has returned, end weighs the status, what was read and the transport's failure against each
 * other.
 */
#include "engine/extensions/mcp/connection/exchange.h"

#include "base/net/event_stream.h"
#include "base/text/cut.h"
#include "engine/extensions/mcp/auth/challenge.h"

namespace zelk::extensions::mcp {
namespace {

using EndKind = ExchangeEnd::Kind;

constexpr size_t kMostMessageBytes = ByteBudget::kMostBytes;
constexpr size_t kMostIgnoredBytes = 64 << 10;  // of a page that says sorry: reading it keeps the connection

class Answer {
public:
    Answer(const ExchangeRequest& request, const ExchangeHooks& hooks) : request_(request), hooks_(hooks) {}

    bool head(const http::Response& response) {
        status_ = response.status;
        challenge_ = challenges_of(response.headers);
        const std::string_view type = response.header("Content-Type");
        // The 17 characters are the length of "text/event-stream", so parameters such as ";
        // charset=utf-8" don't matter. For JSON the part from the semicolon on is cut off instead.
        is_stream_ = equal_ignoring_case(type.substr(0, 17), "text/event-stream");
        is_json_ = equal_ignoring_case(trim(type.substr(0, type.find(';'))), "application/json");
        if (hooks_.head) hooks_.head(status_, std::string(response.header("Mcp-Session-Id")));
        return true;
    }

    bool data(std::string_view piece) {
        // A body of another type is counted but not kept; reaching 65,536 bytes returns false.
        if (!is_stream_ && !is_json_) return (ignored_ += piece.size()) < kMostIgnoredBytes;
        if (!is_stream_) {
            // A body of exactly 16 MiB still fits. The piece that would exceed it is not appended,
            // and too_large_ makes end report the reason.
            if (body_.size() + piece.size() > kMostMessageBytes)
                too_large_ = true;
            else
                body_ += piece;
            return !too_large_;
        }
        auto read = events_.add(piece, [&](const EventStreamReader::Event& event) {
            // An event without data carries no message, though it can still move the position
            // reported below. Returning false after the answer tells the reader that no further
            // event is wanted.
            if (!event.data.empty()) take(std::string(event.data));
            return !answered_;
        });
        // An event's place counts once the event was handed on.
        if (events_.last_id() != last_id_ || events_.retry_ms() != retry_ms_) {
            last_id_ = events_.last_id();
            retry_ms_ = events_.retry_ms();
            if (hooks_.position) hooks_.position(last_id_, retry_ms_);
        }
        too_large_ = !read && read.error() == "EventTooLarge";
        return read.has_value();
    }

    ExchangeEnd end(const std::expected<http::Response, http::Failure>& response) {
        ExchangeEnd end{.status = status_,
                        .error = response ? std::string_view() : response.error().error.name};
        // An event that only the end of its line closed is whole as well.
        if (response && is_stream_ && !answered_ && !too_large_) (void)data("\r");
        // Checked before the gathered JSON is parsed, so the body of such a refusal doesn't reach
        // the hooks; the caller gets the challenge instead.
        if (wants_sign_in()) {
            end.kind = EndKind::sign_in;
            end.challenge = challenge_;
            return end;
        }
        // Needs a completed response: a JSON body that broke off is dropped rather than parsed in
        // part.
        if (response && is_json_ && !body_.empty()) take(std::move(body_));
        const bool good = status_ >= 200 && status_ < 300;
        // The order decides. An answer that was handed on counts even if the connection broke
        // afterwards. A 200 with JSON that held no answer is refused, while a 200 stream that
        // closes without one has ended. With status_ still 0 no head arrived, and the transport's
        // failure picks between cancelled, not_sent and broke.
        if (answered_)
            end.kind = EndKind::answered;
        else if (too_large_)
            end.kind = EndKind::too_large;
        else if (status_ == 202)
            end.kind = EndKind::ended;
        else if (status_ && (!good || !is_stream_))
            end.kind = EndKind::refused;
        else if (response)
            end.kind = EndKind::ended;
        else if (response.error().error == "Cancelled")
            end.kind = EndKind::cancelled;
        else
            end.kind =
                response.error().phase == http::Failure::Phase::connect ? EndKind::not_sent : EndKind::broke;
        return end;
    }

private:
    // Who is let in but may not do that needs no new login, unless one would allow more.
    bool wants_sign_in() const {
        return status_ == 401 || (status_ == 403 && read_challenge(challenge_).wants_more_access());
    }

    void take(std::string text) {
        // Measured before the text can be moved into a hook; the message hook gets the same count
        // as the unreadable one, in bytes of the text as received.
        const size_t bytes = text.size();
        auto document = json::Document::parse(text);
        if (!document) return hooks_.unreadable(std::move(text), "it isn't valid JSON-RPC", bytes);
        auto message = read_message(*std::move(document));
        if (!message) return hooks_.unreadable(std::move(text), message.error(), bytes);
        const bool good = status_ >= 200 && status_ < 300;
        // Nothing is called for it and answered_ stays false, so the exchange ends as refused.
        if (!good && message->kind != Message::Kind::error) return;  // a refusal can't bring a result
        // An answer without an id is taken as ours, since JSON-RPC errors may lack a usable one.
        // An answer with another id is handed on but doesn't finish the exchange, and a request
        // without an id is never marked as answered.
        if (message->is_answer() && request_.id && (!message->id || message->id == request_.id))
            answered_ = true;
        hooks_.message(*std::move(message), status_, bytes);
    }

    // Both are references, so the request and the hooks have to outlive this object; run_exchange
    // keeps it on its own stack.
    const ExchangeRequest& request_;
    const ExchangeHooks& hooks_;
    EventStreamReader events_{kMostMessageBytes};
    std::string body_, challenge_, last_id_;
    std::optional<int64_t> retry_ms_;
    int status_ = 0;
    size_t ignored_ = 0;
    bool is_stream_ = false, is_json_ = false, answered_ = false, too_large_ = false;
};

}  // namespace

ExchangeEnd run_exchange(const ExchangeRequest& request, const ExchangeHooks& hooks, const Cancel& cancel) {
    http::Request http{
        .method = request.method, .url = request.url, .headers = request.headers, .body = request.body};
    // Asks for an uncompressed body, as the pieces are read directly as text.
    http.headers.push_back({"Accept-Encoding", "identity"});
    // How long an answer may take is for those who wait for it: a tool may think for minutes, and a stream of
    // what comes unasked is silent for hours.
    http.limits.first_byte = http.limits.stall = std::chrono::milliseconds(0);
    http.limits.total = request.until;
    Answer answer(request, hooks);
    const http::BodySink sink{.head = [&](const http::Response& response) { return answer.head(response); },
                              .data = [&](std::string_view piece) { return answer.data(piece); }};
    // The sink's lambdas refer to answer, and send runs to its end before end is called, so the
    // verdict sees everything that was delivered.
    return answer.end(http::Client::shared().send(http, cancel, &sink));
}

}  // namespace zelk::extensions::mcp
