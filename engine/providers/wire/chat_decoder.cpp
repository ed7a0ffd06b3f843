/*
 * Turns the chunks of a streamed Chat Completions answer into events and, at the end, one
 * ModelReply. Each chunk goes through event(): text and reasoning are sent on as they come, while
 * tool calls are gathered by index and appear only in the reply. The finish reason in stop_ splits
 * the stream: before it chunks may add content, after it only empty repeats and usage are taken.
 * reply() then judges the whole answer in check_stop(), settles the call ids, and packs the
 * reasoning into a record that can go back to the provider.
 */
#include "engine/providers/wire/chat_decoder.h"

#include <algorithm>
#include <bitset>

#include "base/json/values.h"
#include "base/json/writer.h"
#include "engine/providers/errors.h"
#include "engine/providers/wire/chat_usage.h"

namespace zelk::providers::wire {

namespace {

using Kind = StreamEvent::Kind;
using Stop = ModelReply::Stop;

// Error names for this format, handed to the base decoder. check_stop() also uses the last one
// itself, for a stream that ended with no finish reason.
constexpr StreamWords kWords{.malformed = "MalformedChatCompletionsChunk",
                             .invalid = "InvalidChunk",
                             .incomplete = "IncompleteStream"};
// The name limit holds for the joined pieces of a tool name, not for each piece.
constexpr size_t kMaxToolName = 128, kMaxModel = 1024;

// Finish words that event() accepts; one that is not in the table fails the answer. after_finish()
// uses the same table to tell whether a later word repeats the first.
struct StopWord {
    std::string_view word;
    Stop stop;
};
constexpr StopWord kStops[] = {{"stop", Stop::stop},
                               {"length", Stop::length},
                               {"content_filter", Stop::content_filter},
                               {"tool_calls", Stop::tool_calls}};

// A field of the reasoning, which goes back to the provider under the name that it used.
struct ReasoningField {
    // The order matters, since saw_null() takes the larger: a null after a value leaves "value"
    // standing, and a null after nothing is remembered as null.
    enum class Seen { no, null, value } seen{};
    std::string text;
    void saw_null() { seen = std::max(seen, Seen::null); }
};

// One call while its pieces still arrive. The id is set whole; name and arguments grow piece by
// piece.
struct PendingCall {
    std::string id, name, arguments;
};

// Servers leave out a field or send null for it; both mean "nothing here" nearly everywhere. Only
// the reasoning fields keep the two apart.
bool is_null_or_absent(json::Value value) { return !value || value.is(json::Kind::null); }
bool is_empty(json::Value value) {
    return is_null_or_absent(value) || (value.string() && value.text().empty());
}

// The call of an older form of the format: some still send it, empty.
bool is_empty_function_call(json::Value call) {
    // Null, {} and {"name":"","arguments":""} all pass. Another key, or a name with text in it,
    // makes it a real call, which delta() refuses.
    if (is_null_or_absent(call)) return true;
    if (!call.is(json::Kind::object)) return false;
    for (json::Member member : call.members())
        if ((member.key != "name" && member.key != "arguments") || !is_empty(member.value)) return false;
    return true;
}

// Some servers begin the stream before they ask the model: what then comes is a refusal like any other.
std::optional<ProviderErrorClass> class_of(json::Value error) {
    using enum ProviderErrorClass;
    // The code may be a number or a word. A number from 400 to 599 is read as an HTTP status, so
    // 429 is classed as if the request itself had been answered with it.
    const json::Value code = error["code"];
    if (auto status = code.integer(); status && *status >= 400 && *status < 600)
        return classify_status(static_cast<int>(*status));
    if (code.text() == "rate_limit_exceeded") return rate_limited;
    if (code.text() == "insufficient_quota") return quota_exhausted;
    // An agent program had begun to work: a second try would do it all again.
    if (error["type"].text() == "cli_error") return invalid_request;
    // The type is asked first and the code only when the type says nothing; both may leave the
    // class empty.
    const auto by_type = classify_type(error["type"].text());
    return by_type ? by_type : classify_type(code.text());  // routers have the word there
}

// Serves a single answer: the fields build up over the event() calls, and finished() moves them
// out.
class ChatDecoder final : public Decoder {
public:
    explicit ChatDecoder(const StreamCall& call) : Decoder(call, kPlainLimits, kWords) {}

private:
    // The order of steps counts: an error comes first because such a chunk need not have choices,
    // and the delta is read before the finish reason because one chunk may hold both.
    Result<void> event(json::Value chunk) override {
        if (!chunk.is(json::Kind::object)) return invalid();
        if (json::Value error = chunk["error"]; !is_null_or_absent(error)) {
            // Details and class are stored before the failure is returned, since the error name
            // alone says little about what the provider reported.
            details_ = readable_error_body(chunk.raw(), call_.secrets);
            error_class_ = class_of(error);
            return fail("ProviderError");
        }
        json::Value choices = chunk["choices"];
        // An empty array is allowed, for chunks that bring only usage; a missing one is not. More
        // than one choice is refused, as there is one reply to fill.
        if (!choices.is(json::Kind::array) || choices.size() > 1) return invalid();
        // An empty response id passes only in a chunk without choices; an empty model name passes
        // in each chunk.
        TRY(identity(chunk["id"], response_id_, limits_.id_bytes, choices.size() == 0));
        TRY(identity(chunk["model"], model_, kMaxModel, true));
        json::Value usage = chunk["usage"];
        // Usage without a choice is final only when the finish reason came before it; earlier it
        // may still grow.
        if (choices.size() == 0)
            return is_null_or_absent(usage) ? Result<void>() : usage_.read(usage, stop_.has_value());
        json::Value choice = choices[size_t{0}], content = choice["delta"], finish = choice["finish_reason"];
        // A missing index fails as well: an empty optional is not equal to 0.
        if (choice["index"].integer() != 0 || !content.is(json::Kind::object)) return invalid();
        // From here on stop_ is set, and nothing may be added to the answer.
        if (stop_) return after_finish(content, finish, usage);
        TRY(delta(content));
        // Usage in the chunk that brings the finish reason already counts as final.
        if (!is_null_or_absent(usage)) TRY(usage_.read(usage, !is_null_or_absent(finish)));
        if (is_null_or_absent(finish)) return {};
        if (!finish.string()) return fail("InvalidFinishReason");
        // An unknown word leaves stop_ empty, which the return below turns into a failure.
        for (const StopWord& one : kStops)
            if (one.word == finish.text()) stop_ = one.stop;
        return stop_ ? Result<void>() : fail("InvalidFinishReason");
    }

    // Every chunk repeats who answers.
    Result<void> identity(json::Value value, std::string& known, size_t limit, bool may_be_empty) {
        // The first value with text is kept and later ones must equal it: "", "a", "", "a" passes,
        // and a "b" after that is a conflict.
        if (is_null_or_absent(value)) return {};
        if (!value.string() || (value.text().empty() && !may_be_empty)) return invalid();
        if (value.text().size() > limit) return fail("IdentityTooLarge");
        if (value.text().empty() || value.text() == known) return {};
        if (!known.empty()) return fail("ConflictingIdentity");
        known = value.text();
        return {};
    }

    // Some repeat an empty choice, with the usage or without.
    Result<void> after_finish(json::Value content, json::Value finish, json::Value usage) {
        // A repeated finish word must mean the stop already held. The comparison works because
        // check_stop() changes stop_ only at the end.
        auto same = [&](const StopWord& one) { return one.word == finish.text() && one.stop == stop_; };
        bool repeats = is_null_or_absent(finish) || std::any_of(std::begin(kStops), std::end(kStops), same);
        // Keys are checked one by one, so a key outside these three fails even when its value is
        // null.
        for (json::Member member : content.members())
            repeats &= member.key == "role"            ? member.value.text() == "assistant"
                       : member.key == "content"       ? is_empty(member.value)
                       : member.key == "function_call" ? is_empty_function_call(member.value)
                                                       : false;
        if (!repeats) return fail("InconsistentFinishReason");
        return is_null_or_absent(usage) ? Result<void>() : usage_.read(usage, true);
    }

    // Checks one delta and passes it on, reasoning before text and text before tool calls, so
    // events keep that order within a chunk.
    Result<void> delta(json::Value delta) {
        if (json::Value role = delta["role"]; !is_null_or_absent(role) && role.text() != "assistant")
            return invalid();
        // Neither an old-style call with content nor audio has a place in the reply, so both end
        // the answer instead of being dropped.
        if (!is_empty_function_call(delta["function_call"]) || !is_null_or_absent(delta["audio"]))
            return invalid();
        std::string_view reasoning = TRY(this->reasoning(delta["reasoning"], reasoning_));
        std::string_view more_reasoning =
            TRY(this->reasoning(delta["reasoning_content"], reasoning_content_));
        bool detailed = TRY(details(delta["reasoning_details"]));
        // Sent once per answer. Details alone also start the reasoning, though no delta follows
        // for them.
        if (!reasoned_ && (detailed || !reasoning.empty() || !more_reasoning.empty())) {
            reasoned_ = true;
            send(Kind::reasoning_started);
        }
        if (!reasoning.empty()) send(Kind::reasoning_delta, reasoning);
        if (!more_reasoning.empty()) send(Kind::reasoning_delta, more_reasoning);

        json::Value content = delta["content"], refusal = delta["refusal"];
        if (!is_null_or_absent(content)) {
            if (!content.string()) return invalid();
            // The limit is checked before the event is sent, so text beyond it never reaches the
            // receiver.
            TRY(append(text_, content.text(), limits_.text_bytes, "ContentTooLarge"));
            if (!content.text().empty()) send(Kind::text_delta, content.text());
        }
        if (!is_null_or_absent(refusal) && !refusal.string()) return invalid();
        // Only the fact is kept, not the words; check_stop() fails the answer once the stream has
        // ended.
        refused_ |= !refusal.text().empty();
        return tool_calls(delta["tool_calls"]);
    }

    // One budget for all three reasoning fields together. Callers count before they append, so the
    // stored text can't outgrow the limit first.
    Result<void> count_replay(size_t bytes) {
        replay_bytes_ += bytes;
        return replay_bytes_ > limits_.replay_bytes ? fail("ReplayTooLarge") : Result<void>();
    }

    // Adds a piece to its field and returns the same piece for the delta event. An empty string
    // still counts as a value, so the field goes back as "" and not as missing.
    Result<std::string_view> reasoning(json::Value value, ReasoningField& field) {
        if (value.is(json::Kind::null)) field.saw_null();
        if (is_null_or_absent(value)) return std::string_view();
        if (!value.string()) return invalid();
        // Counts the JSON form with its quotes: a piece "ab" takes 4 bytes.
        TRY(count_replay(value.raw().size()));
        field.seen = ReasoningField::Seen::value;
        field.text += value.text();
        return value.text();
    }

    // Elements are kept as raw JSON joined by commas, without brackets: [{"a":1}] and then
    // [{"b":2}] give {"a":1},{"b":2}, and replay() puts the brackets around them. The result says
    // whether there were elements; an empty array is remembered but starts no reasoning.
    Result<bool> details(json::Value value) {
        if (value.is(json::Kind::null)) reasoning_details_.saw_null();
        if (is_null_or_absent(value)) return false;
        if (!value.is(json::Kind::array)) return invalid();
        reasoning_details_.seen = ReasoningField::Seen::value;
        for (json::Value item : value.items()) {
            if (!item.is(json::Kind::object)) return invalid();
            // The extra byte is for the comma.
            TRY(count_replay(item.raw().size() + 1));
            if (!reasoning_details_.text.empty()) reasoning_details_.text += ',';
            reasoning_details_.text += item.raw();
        }
        return value.size() != 0;
    }

    // Pieces find their call by index, so several calls may grow side by side over many chunks.
    Result<void> tool_calls(json::Value pieces) {
        if (is_null_or_absent(pieces)) return {};
        if (!pieces.is(json::Kind::array)) return invalid();
        if (pieces.size() > limits_.calls) return fail("TooManyTools");
        if (pieces.size() != 0 && call_.request.tool_choice == ModelRequest::ToolChoice::none)
            return fail("UnexpectedToolCall");
        // An index may come once per chunk. The bitset checks no bounds, so limits_.calls must not
        // exceed 256.
        std::bitset<256> named;
        for (json::Value piece : pieces.items()) {
            auto index = piece["index"].unsigned_();
            if (!index) return invalid();
            if (*index >= limits_.calls) return fail("TooManyTools");
            if (named[*index]) return fail("ConflictingIdentity");
            named[*index] = true;
            // Calls may start in any order. An index that skips ahead leaves empty entries before
            // it, which check_stop() examines like the others.
            if (calls_.size() <= *index) calls_.resize(*index + 1);
            TRY(tool_call(piece, calls_[*index]));
        }
        return {};
    }

    // Adds one piece to its call. Any field may be missing, as later pieces usually hold only
    // arguments.
    Result<void> tool_call(json::Value piece, PendingCall& call) {
        json::Value type = piece["type"], id = piece["id"], function = piece["function"];
        if (!is_null_or_absent(type) && type.text() != "function") return invalid();
        if (!is_null_or_absent(id)) {
            if (!id.string()) return invalid();
            // An empty or overlong id is passed over, not refused: the call then has no id and
            // claim() gives it one in finished().
            if (!id.text().empty() && id.text().size() <= limits_.id_bytes) {
                // The same id may be repeated in later pieces; another one under the same index is
                // a conflict.
                if (!call.id.empty() && call.id != id.text()) return fail("ConflictingIdentity");
                call.id = id.text();
            }
        }
        if (is_null_or_absent(function)) return {};
        json::Value name = function["name"], arguments = function["arguments"];
        if (!function.is(json::Kind::object) || (!is_null_or_absent(name) && !name.string()) ||
            (!is_null_or_absent(arguments) && !arguments.string()))
            return invalid();
        // Name pieces are joined like the arguments: "get_" and "time" make "get_time".
        TRY(append(call.name, name.text(), kMaxToolName, "IdentityTooLarge"));
        return append(call.arguments, arguments.text(), limits_.arguments_bytes, "ArgumentsTooLarge");
    }

    ModelResult reply() override {
        auto made = finished();
        if (made) return std::move(*made);
        return std::unexpected(stream_failure(std::move(made).error()));
    }

    // The checks come first because all that follows moves the gathered state out; it can run only
    // once.
    Result<ModelReply> finished() {
        TRY(check_stop());
        ModelReply reply{.response_id = std::move(response_id_),
                         .served_model = served_model(call_.request.model, model_),
                         .usage = usage_.counts(),
                         .stop_reason = stop_};
        reply.message.text = std::move(text_);
        // Ids are settled before name and arguments are moved away, since repeats_earlier() reads
        // both.
        for (PendingCall& call : calls_) {
            // These calls did not stream under another id, so a repeated one simply keeps its own.
            std::string id =
                ids_.repeats_earlier(call.id, call.name, call.arguments) ? call.id : ids_.claim(call.id);
            reply.message.tool_calls.push_back(
                finished_call(std::move(id), {}, std::move(call.name), std::move(call.arguments)));
        }
        // Must follow the loop: the record lists the ids that the calls were finally given, not
        // those the provider sent.
        reply.message.replay = TRY(replay(reply.message.tool_calls));
        return reply;
    }

    // Judges the answer as a whole, which needs every chunk. A filtered or refused answer fails
    // even when it holds text.
    Result<void> check_stop() {
        if (!stop_) return fail(kWords.incomplete);
        if (stop_ == Stop::content_filter) return fail("ContentFiltered");
        if (refused_) return fail("Refused");
        // Many servers that people run themselves end every answer with "stop". The calls are whole all the
        // same.
        if (stop_ == Stop::stop && !calls_.empty()) stop_ = Stop::tool_calls;
        // An answer cut off by the length limit may have calls or none, and may even lack a
        // required one.
        if (stop_ != Stop::length) {
            // Fails for "tool_calls" without a call. Plain "stop" with calls can't get here, as it
            // was changed above.
            if ((stop_ == Stop::tool_calls) == calls_.empty()) return fail("InconsistentFinishReason");
            if (calls_.empty() && call_.request.tool_choice == ModelRequest::ToolChoice::required)
                return fail("RequiredToolMissing");
        }
        for (const PendingCall& call : calls_) {
            if (!is_tool_name(call.name)) return fail("InvalidToolName");
            // check_history() allows the same depth of 64, so a call accepted here is not refused
            // for its depth when it goes out again.
            if (json::deeper_than(call.arguments, 64)) return fail("JsonTooDeep");
        }
        return {};
    }

    // Packs the reasoning as one JSON object, such as
    // {"reasoning":"...","_tool_call_ids":["call_1"]}. The chat writer copies its fields into the
    // assistant message. There is no record when no reasoning field was ever seen; a null one is
    // enough to make it.
    Result<std::optional<ProviderReplay>> replay(const std::vector<ToolCall>& calls) {
        using Seen = ReasoningField::Seen;
        if (std::max({reasoning_.seen, reasoning_content_.seen, reasoning_details_.seen}) == Seen::no)
            return std::nullopt;
        ProviderReplay replay{call_.provider, call_.request.model, {}};
        json::Writer json(replay.parts_json);
        json.begin_object();
        for (auto [name, field] :
             {std::pair{"reasoning", &reasoning_}, {"reasoning_content", &reasoning_content_}}) {
            // Null goes back as null, a value as a value, and a field never seen is left out.
            if (field->seen == Seen::null) json.key(name).null();
            if (field->seen == Seen::value) json.member(name, field->text);
        }
        if (reasoning_details_.seen == Seen::null) json.key("reasoning_details").null();
        if (reasoning_details_.seen == Seen::value)
            json.key("reasoning_details").begin_array().raw(reasoning_details_.text).end_array();
        // Ties the record to its calls: the writer compares it with the calls it sends and keeps
        // this key to itself.
        json.key("_tool_call_ids").begin_array();
        for (const ToolCall& call : calls) json.value(call.id);
        json.end_array().end_object();
        // count_replay() saw only the reasoning; this covers the finished record with its keys and
        // ids.
        if (replay.parts_json.size() > limits_.replay_bytes) return fail("ReplayTooLarge");
        return replay;
    }

    // The position is the index that the provider gave.
    std::vector<PendingCall> calls_;
    ReasoningField reasoning_, reasoning_content_, reasoning_details_;  // of the last: its elements
    size_t replay_bytes_ = 0;
    std::string text_, response_id_, model_;
    ChatUsage usage_;
    // Empty until a finish reason arrives.
    std::optional<Stop> stop_;
    bool reasoned_ = false, refused_ = false;
};

}  // namespace

std::unique_ptr<Decoder> make_chat_decoder(const StreamCall& call) {
    return std::make_unique<ChatDecoder>(call);
}

}  // namespace zelk::providers::wire
