/*
 * Turns the events of a Responses stream into deltas and, at the end, one ModelReply. event()
 * routes each event by its type, and what it says of an item is checked against outputs_, keyed by
 * output index. The same text or arguments may come as deltas, in a done event, in the finished
 * item and again in the final response, so later tellings are compared with what was taken and
 * only a new tail is sent on. response() or an error event sets stop_ and completes the stream;
 * reply() then moves the collected state out and adds the record that replay() builds.
 */
#include "engine/providers/wire/responses_decoder.h"

#include <map>
#include <set>

#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "engine/providers/errors.h"

namespace zelk::providers::wire {

namespace {

using Kind = StreamEvent::Kind;
using Stop = ModelReply::Stop;
using Failure = ModelReply::Failure;

// Text of one part is contiguous in the answer, so offset and size describe all of it. Refusals
// share that text, and the flag keeps a part from turning from one sort into the other.
struct Part {                 // of a message's content
    size_t offset{}, size{};  // in the answer's text
    bool refusal{}, final{};
};

// What stands at one output index. It never changes its kind, its id, or what was streamed of it.
struct Output {
    enum class Kind { message, reasoning, call } kind{};
    std::string id;
    // Views a literal handed out by phase_of, so it stays valid after the event's JSON is gone.
    std::string_view phase;   // of a message
    // The offset has a meaning only once size is above zero, as the first text sets it.
    size_t offset{}, size{};  // of a message's text
    std::map<uint64_t, Part> parts;
    // Stays empty unless a finished item carried encrypted content.
    std::string stored;  // of reasoning: the item, for the next request
    // An index and not a pointer, because calls_ may move its elements as it grows. It counts only
    // where kind is call.
    size_t call{};       // in the calls
};

// `id` is the one sent in events, claimed from ids_, while provider_id is what later call_id
// values are compared with. provider_id stays empty when the provider's id was absent or too long,
// and then no comparison is made.
struct OutputCall {
    std::string id, provider_id, name, arguments;
    bool final{};
};

class ResponsesDecoder final : public Decoder {
public:
    ResponsesDecoder(const StreamCall& call, const StreamLimits& limits, const StreamWords& words)
        : Decoder(call, limits, words) {}

private:
    // ---- events

    Result<void> event(json::Value event) override {
        // Events without a string type, and types not listed below, are passed over without
        // failing the stream.
        auto type = event["type"].string();
        if (!type) return {};
        if (*type == "response.output_text.delta") return text_event(event, "delta", false, false);
        if (*type == "response.refusal.delta") return text_event(event, "delta", true, false);
        if (*type == "response.output_text.done") return text_event(event, "text", false, true);
        if (*type == "response.refusal.done") return text_event(event, "refusal", true, true);
        if (*type == "response.content_part.done") return part_done(event);
        if (*type == "response.reasoning_summary_text.delta" || *type == "response.reasoning_text.delta")
            return reasoning_text(event, event["delta"].text());
        // The end of a summary part is streamed as a blank line, so that the next part does not
        // run into it. Reasoning text is only streamed; it is not collected for the reply.
        if (*type == "response.reasoning_summary_part.done") return reasoning_text(event, "\n\n");
        if (*type == "response.function_call_arguments.delta") return arguments_delta(event);
        if (*type == "response.function_call_arguments.done") return arguments_done(event);
        if (*type == "response.output_item.added") return item_event(event, false);
        if (*type == "response.output_item.done") return item_event(event, true);
        if (*type == "response.completed") return response(event["response"], "completed");
        if (*type == "response.incomplete") return response(event["response"], "incomplete");
        if (*type == "response.failed") return response(event["response"], "failed");
        // This event implies no status, so response() reads it from the object or derives it.
        if (*type == "response.done") return response(event["response"], {});
        // Here the event itself carries code and message. Setting stop_ and completing lets
        // reply() return a reply with the failure in it, where it would otherwise report an
        // incomplete stream.
        if (*type == "error") {
            error(event);
            stop_ = Stop::provider_error;
            complete();
        }
        return {};
    }

    // Tells an absent index, which gives an empty optional, from one that is no unsigned number,
    // which fails. Text events read an absent index as 0; item and argument events are ignored
    // without one.
    Result<std::optional<uint64_t>> index(json::Value event, std::string_view name) {
        json::Value value = event[name];
        if (!value) return std::optional<uint64_t>();
        if (!value.unsigned_()) return invalid();
        return value.unsigned_();
    }

    // An absent id gives an empty view, which callers take as "not told". An id that is present
    // must have text, so empty can keep that meaning.
    Result<std::string_view> identity(json::Value value) {
        if (!value) return std::string_view();
        if (value.text().empty()) return invalid();
        return value.text();
    }

    Result<void> text_event(json::Value event, std::string_view member, bool refusal, bool final) {
        uint64_t output = TRY(index(event, "output_index")).value_or(0);
        uint64_t content = TRY(index(event, "content_index")).value_or(0);
        std::string_view id = TRY(identity(event["item_id"]));
        auto text = event[member].string();
        if (!text) return invalid();
        return add_text(output, content, refusal, id, *text, final);
    }

    Result<void> part_done(json::Value event) {
        if (!event["part"].is(json::Kind::object)) return invalid();
        uint64_t output = TRY(index(event, "output_index")).value_or(0);
        uint64_t content = TRY(index(event, "content_index")).value_or(0);
        std::string_view id = TRY(identity(event["item_id"]));
        return finished_part(output, content, id, event["part"]);
    }

    // An index is checked against the known kind but not registered, so deltas may come before
    // their item or without an index.
    Result<void> reasoning_text(json::Value event, std::string_view text) {
        if (auto output = TRY(index(event, "output_index")))
            TRY(check_kind(*output, Output::Kind::reasoning));
        if (!text.empty()) send(Kind::reasoning_delta, text);
        return {};
    }

    Result<void> item_event(json::Value event, bool done) {
        auto output = TRY(index(event, "output_index"));
        json::Value item = event["item"];
        if (!output || !item["type"].string()) return {};
        if (done) return finished_item(*output, item);
        std::string_view type = item["type"].text();
        if (type == "function_call") return start_call(*output, item);
        if (type == "reasoning") {
            // An added item only claims its index and id here; its content is taken from the
            // finished one.
            TRY(reasoning(*output, item, false));
            send(Kind::reasoning_started);
            return {};
        }
        // Other item types leave no entry behind, but they must not stand at an index that already
        // holds a message, reasoning or call.
        if (type != "message") return check_unused(*output);
        std::string_view id = TRY(identity(item["id"]));
        std::string_view phase = TRY(phase_of(item));
        TRY(message(*output, id, phase));
        return {};
    }

    Result<void> finished_item(uint64_t output, json::Value item) {
        std::string_view type = item["type"].text();
        if (type == "function_call") return finished_function_call(output, item);
        if (type == "reasoning") return reasoning(output, item, true);
        if (type == "message") return finished_message(output, item);
        return check_unused(output);
    }

    // ---- output items

    Result<void> check_kind(uint64_t output, Output::Kind kind) {
        auto found = outputs_.find(output);
        if (found != outputs_.end() && found->second.kind != kind) return fail("ResponsesOutputItemConflict");
        return {};
    }
    Result<void> check_unused(uint64_t output) {
        return outputs_.contains(output) ? fail("ResponsesOutputItemConflict") : Result<void>();
    }

    // The item at the index, new or known. An id belongs to one index, an index to one id.
    Result<Output*> item(uint64_t output, Output::Kind kind, std::string_view id, std::string_view conflict) {
        TRY(check_kind(output, kind));
        // Only a new index counts against the limit, so known items can still be updated when the
        // map is full.
        if (!outputs_.contains(output) && outputs_.size() == limits_.events) return fail(words_.over_limit);
        // try_emplace leaves an existing entry as it is. References into a std::map survive later
        // insertions, so callers can go on using the returned pointer.
        Output& item = outputs_.try_emplace(output, Output{.kind = kind}).first->second;
        if (id.empty() || item.id == id) return &item;
        // Fails if the index already has another id, or if another index of the same kind has this
        // one: reasoning "a" at index 0 and again at index 2 is a conflict. An item first seen
        // without an id takes the first one told.
        if (!item.id.empty() || !item_ids_.emplace(kind, id).second) return fail(conflict);
        item.id = id;
        return &item;
    }

    // ---- text

    Result<std::string_view> phase_of(json::Value item) {
        json::Value phase = item["phase"];
        if (is_given(phase) && !phase.string()) return invalid();
        for (std::string_view known : {"commentary", "final_answer"})
            if (phase.text() == known) return known;
        return std::string_view();
    }

    // A phase may be told late, since deltas register the message without one, but once known it
    // cannot change.
    Result<Output*> message(uint64_t output, std::string_view id, std::string_view phase) {
        Output* found = TRY(item(output, Output::Kind::message, id, "ResponsesTextConflict"));
        if (phase.empty()) return found;
        if (!found->phase.empty() && found->phase != phase) return fail("ResponsesTextConflict");
        found->phase = phase;
        return found;
    }

    // Every piece of answer text ends up here, streamed or final. Text may only grow at its end,
    // in the order of output and content index, which is what keeps each part and message one
    // contiguous slice of text_.
    Result<void> add_text(uint64_t output, uint64_t content, bool refusal, std::string_view id,
                          std::string_view text, bool final) {
        Output& message = *TRY(this->message(output, id, {}));
        // parts_ counts the parts of all messages together and goes up only for a part not seen
        // before.
        if (!message.parts.contains(content) && parts_++ == limits_.events) return fail(words_.over_limit);
        Part& part = message.parts.try_emplace(content, Part{.refusal = refusal}).first->second;
        if (part.refusal != refusal) return fail("ResponsesTextConflict");
        // After "Hel" was streamed, a final "Hello" leaves "lo" to append. A second final "Hello"
        // leaves nothing, while "Help" or a longer text is a conflict.
        if (final) {  // the whole text: it may only go on where the stream was
            std::string_view streamed = std::string_view(text_).substr(part.offset, part.size);
            if (!text.starts_with(streamed) || (part.final && text.size() != part.size))
                return fail("ResponsesTextConflict");
            text.remove_prefix(part.size);
            part.final = true;
        } else if (part.final && !text.empty()) {
            return fail("ResponsesTextConflict");
        }
        // Returning before the order check lets an earlier part be repeated or closed after a
        // later one has begun, as happens when the final response lists every item again.
        if (text.empty()) return {};

        std::pair place{output, content};
        // Text for (0, 1) after text for (1, 0) would land inside another message's slice, so it
        // is refused.
        if (last_text_ && place < *last_text_) return fail("ResponsesTextConflict");
        // Messages are set apart by a blank line, parts of one message are not. As the order only
        // rises, a separator comes just before the first text of a message.
        std::string_view separator = last_text_ && last_text_->first != output ? "\n\n" : "";
        last_text_ = place;
        TRY(append(text_, separator, limits_.text_bytes, words_.over_limit));
        // Offsets are taken after the separator, so it belongs to no message: "Hi" at output 0 and
        // "Yo" at output 2 give "Hi\n\nYo" with slices (0, 2) and (4, 2). The writer of replayed
        // answers relies on that gap of two bytes.
        if (part.size == 0) part.offset = text_.size();
        if (message.size == 0) message.offset = text_.size();
        TRY(append(text_, text, limits_.text_bytes, words_.over_limit));
        part.size = text_.size() - part.offset;
        message.size = text_.size() - message.offset;
        // Both appends come first, so nothing is sent of a piece that would pass the limit.
        if (!separator.empty()) send(Kind::text_delta, separator);
        send(Kind::text_delta, text);
        return {};
    }

    // Part types other than text and refusal are skipped and register nothing.
    Result<void> finished_part(uint64_t output, uint64_t content, std::string_view id, json::Value part) {
        auto type = part["type"].string();
        if (!type) return invalid();
        bool refusal = *type == "refusal";
        if (!refusal && *type != "output_text") return {};
        auto text = part[refusal ? "refusal" : "text"].string();
        if (!text) return invalid();
        return add_text(output, content, refusal, id, *text, true);
    }

    Result<void> finished_message(uint64_t output, json::Value item) {
        std::string_view id = TRY(identity(item["id"]));
        std::string_view phase = TRY(phase_of(item));
        TRY(message(output, id, phase));
        if (!item["content"].is(json::Kind::array)) return invalid();
        uint64_t content = 0;
        // The index also advances over skipped parts, so it stays the position in the content
        // array and matches the content_index of the streamed events.
        for (json::Value part : item["content"].items()) TRY(finished_part(output, content++, id, part));
        return {};
    }

    // ---- reasoning

    Result<void> reasoning(uint64_t output, json::Value value, bool final) {
        std::string_view id = TRY(identity(value["id"]));
        Output& item = *TRY(this->item(output, Output::Kind::reasoning, id, "ResponsesReasoningConflict"));
        json::Value encrypted = value["encrypted_content"];
        if (is_given(encrypted) && !encrypted.string()) return invalid();
        if (!is_given(encrypted) || !final) return {};
        // The finished item may be told again by the final response; it must then be the same
        // JSON, and its bytes are not counted twice.
        if (!item.stored.empty())
            return json::same_json(item.stored, value.raw()) ? Result<void>()
                                                             : fail("ResponsesReasoningConflict");
        // One byte is added per item for a comma. Two items of 40 bytes count as 82, while the
        // array "[a,b]" takes 83, hence the refusal at equality already.
        stored_bytes_ += value.raw().size() + 1;
        if (stored_bytes_ >= limits_.replay_bytes) return fail(words_.over_limit);
        item.stored = value.raw();
        return {};
    }

    // ---- tool calls

    Result<void> start_call(uint64_t output, json::Value item) {
        TRY(check_kind(output, Output::Kind::call));
        json::Value call_id = item["call_id"], arguments = item["arguments"];
        auto name = item["name"].string();
        if ((call_id && !call_id.string()) || !name) return {};
        // An item added twice is only compared; its arguments are not read again and no second
        // start is sent.
        if (outputs_.contains(output)) return check_call(output, item, "id");
        if (calls_.size() == limits_.calls || name->empty() || name->size() > limits_.id_bytes)
            return fail(words_.too_many_calls);
        OutputCall& call = calls_.emplace_back(OutputCall{.name = std::string(*name)});
        if (call_id.text().size() <= limits_.id_bytes) call.provider_id = call_id.text();
        call.id = ids_.claim(call.provider_id);
        // The entry must exist before check_call, which looks it up and records the item's id in
        // it.
        outputs_.emplace(output, Output{.kind = Output::Kind::call, .call = calls_.size() - 1});
        TRY(check_call(output, item, "id"));
        if (arguments && !arguments.string()) return invalid();
        // Arguments that come with the added item count as streamed, so a later final text is
        // compared with them too. They are not sent as a delta.
        TRY(append(call.arguments, arguments.text(), limits_.arguments_bytes, words_.arguments_too_large));
        send(Kind::tool_call_started, {}, call.id, call.name);
        return {};
    }

    // What an item or event says of the call must be what is known.
    Result<void> check_call(uint64_t output, json::Value item, std::string_view id_member) {
        Output& known = outputs_.at(output);
        const OutputCall& call = calls_[known.call];
        json::Value call_id = item["call_id"], name = item["name"];
        if ((call_id && !call.provider_id.empty() && !call_id.string()) || (name && !name.string()))
            return invalid();
        if ((call_id && !call.provider_id.empty() && call_id.text() != call.provider_id) ||
            (name && name.text() != call.name))
            return fail("ResponsesToolCallConflict");
        std::string_view id = TRY(identity(item[id_member]));
        if (id.size() > limits_.id_bytes) return fail(words_.too_many_calls);
        if (id.empty()) return {};
        if (known.id.empty()) known.id = id;
        return known.id == id ? Result<void>() : fail("ResponsesToolCallConflict");
    }

    Result<void> arguments_delta(json::Value event) {
        auto output = TRY(index(event, "output_index"));
        if (!output) return {};
        TRY(check_kind(*output, Output::Kind::call));
        auto piece = event["delta"].string();
        if (!piece || !outputs_.contains(*output)) return {};
        TRY(check_call(*output, event, "item_id"));
        OutputCall& call = calls_[outputs_.at(*output).call];
        // An empty delta is harmless even after the final arguments; one with text would change a
        // closed call and fails below.
        if (piece->empty()) return {};
        if (call.final) return fail("ResponsesToolCallConflict");
        TRY(append(call.arguments, *piece, limits_.arguments_bytes, words_.arguments_too_large));
        send(Kind::tool_arguments_delta, *piece, call.id, call.name);
        return {};
    }

    Result<void> arguments_done(json::Value event) {
        auto output = TRY(index(event, "output_index"));
        if (!output) return {};
        TRY(check_kind(*output, Output::Kind::call));
        if (!event["arguments"].string()) return invalid();
        // Unlike a delta, which is dropped, final arguments for an unknown call fail.
        if (!outputs_.contains(*output)) return fail("ResponsesToolCallConflict");
        TRY(check_call(*output, event, "item_id"));
        return final_arguments(calls_[outputs_.at(*output).call], event["arguments"].text());
    }

    Result<void> finished_function_call(uint64_t output, json::Value item) {
        TRY(check_kind(output, Output::Kind::call));
        if (!outputs_.contains(output)) return fail("ResponsesToolCallConflict");
        TRY(check_call(output, item, "id"));
        json::Value arguments = item["arguments"];
        if (!arguments) return {};
        if (!arguments.string()) return invalid();
        return final_arguments(calls_[outputs_.at(output).call], arguments.text());
    }

    // Unlike message text, final arguments need not continue the stream: they replace what was
    // collected. After `{"a":` a final `{"a":1}` sends `1}`; a final text that differs earlier
    // sends nothing and shows only in the reply. A repeat is compared as JSON, and the first final
    // text is kept.
    Result<void> final_arguments(OutputCall& call, std::string_view arguments) {
        if (arguments.size() > limits_.arguments_bytes) return fail(words_.arguments_too_large);
        if (call.final)
            return json::same_json(call.arguments, arguments) ? Result<void>()
                                                              : fail("ResponsesToolCallConflict");
        call.final = true;
        // Both values must be taken before the assignment below overwrites the streamed text.
        size_t streamed = call.arguments.size();
        bool goes_on = arguments.starts_with(call.arguments);
        call.arguments = arguments;
        if (goes_on && arguments.size() > streamed)
            send(Kind::tool_arguments_delta, arguments.substr(streamed), call.id, call.name);
        return {};
    }

    // ---- the end

    Result<void> response(json::Value response, std::string_view implied) {
        if (!response.is(json::Kind::object)) return invalid();
        std::string_view status = implied;
        if (json::Value given = response["status"]) {
            status = given.text();
            bool known = status == "completed" || status == "incomplete" || status == "failed" ||
                         status == "cancelled";
            if (!known || (!implied.empty() && status != implied)) return invalid();
        } else if (implied.empty()) {
            // With no status from either side, an error outweighs incomplete details, and neither
            // of them means completed.
            status = is_given(response["error"])                ? "failed"
                     : is_given(response["incomplete_details"]) ? "incomplete"
                                                                : "completed";
        }
        if (status == "failed") {
            error(response["error"]);
        } else if (json::Value output = response["output"]; is_given(output)) {
            if (!output.is(json::Kind::array)) return invalid();
            uint64_t at = 0;
            // The position in the array serves as the output index, so items without a type are
            // skipped but still counted. Text that was not streamed before is sent from here.
            for (json::Value item : output.items()) {
                if (call_.cancel.requested()) return fail("Cancelled");
                if (item["type"].string()) TRY(finished_item(at, item));
                ++at;
            }
        }
        complete();
        std::string_view reason = response["incomplete_details"]["reason"].text();
        // A completed response with calls stops for the tools. An incomplete one with another
        // reason, or a cancelled one, ends as a provider error.
        stop_ = status == "completed" ? calls_.empty() ? Stop::stop : Stop::tool_calls
                : status == "incomplete" && reason == "max_output_tokens" ? Stop::length
                : status == "incomplete" && reason == "content_filter"    ? Stop::content_filter
                                                                          : Stop::provider_error;
        // A reported error has already chosen failure_, possibly none, and must not be
        // overwritten.
        if (stop_ == Stop::provider_error && !error_seen_) failure_ = Failure::response_failed;
        usage(response["usage"]);
        response_id_ = response["id"].text();
        model_ = response["model"].text();
        return {};
    }

    void usage(json::Value usage) {
        json::Value input = usage["input_tokens_details"], output = usage["output_tokens_details"];
        // The values are positional and must keep the order of UsageRecord's members.
        usage_ = {usage["input_tokens"].unsigned_(), usage["output_tokens"].unsigned_(),
                  input["cached_tokens"].unsigned_(), input["cache_write_tokens"].unsigned_(),
                  output["reasoning_tokens"].unsigned_()};
    }

    void error(json::Value error) {
        error_seen_ = true;
        std::string code(error["code"].string().value_or("provider_error"));
        std::string message(error["message"].string().value_or("Provider response failed"));
        failure_ = code == "server_error"          ? Failure::none
                   : code == "rate_limit_exceeded" ? Failure::rate_limited
                                                   : Failure::provider_error;
        // Masking comes before cutting, since a secret cut in half would no longer match. The
        // joined text is cut again, so a long code leaves less room for the message.
        mask_secrets(code, call_.secrets);
        mask_secrets(message, call_.secrets);
        error_text_ = cut_end(cut_end(code, 256) + ": " + cut_end(message, 256), 256);
    }

    ModelResult reply() override {
        // A stream that ended before its final response or an error event gives no reply, whatever
        // text it had.
        if (!is_complete() || !stop_) return std::unexpected(stream_failure({words_.incomplete}));
        ModelReply reply{.response_id = std::move(response_id_),
                         .served_model = served_model(call_.request.model, model_),
                         .usage = usage_,
                         .stop_reason = stop_,
                         .failure = failure_,
                         .error_text = std::move(error_text_)};
        // Moving the text first is fine for replay(), which needs only the offsets and phases in
        // outputs_.
        reply.message.text = std::move(text_);
        for (OutputCall& call : calls_)
            reply.message.tool_calls.push_back(finished_call(
                std::move(call.id), call.provider_id, std::move(call.name), std::move(call.arguments)));
        auto replay = this->replay();
        if (!replay) return std::unexpected(stream_failure(std::move(replay).error()));
        reply.message.replay = std::move(*replay);
        return reply;
    }

    // Reasoning as it came, and marks that cut the text into the messages that it came in.
    Result<std::optional<ProviderReplay>> replay() {
        size_t messages = 0;
        for (const auto& [index, item] : outputs_) messages += item.kind == Output::Kind::message;
        ProviderReplay replay{call_.provider, call_.request.model, {}};
        json::Writer json(replay.parts_json);
        json.begin_array();
        for (const auto& [index, item] : outputs_) {
            if (!item.stored.empty()) json.raw(item.stored);
            // Zero size leaves out calls, reasoning and empty messages. A lone message without a
            // phase needs no mark, because its slice is the whole text.
            if (item.size == 0 || (messages == 1 && item.phase.empty())) continue;
            json.begin_object()
                .member("type", "message")
                .member("offset", item.offset)
                .member("length", item.size);
            if (!item.phase.empty()) json.member("phase", item.phase);
            json.end_object();
        }
        json.end_array();
        // stored_bytes_ covered only the reasoning; the marks are added here, so the finished
        // record is measured again.
        if (replay.parts_json.size() > limits_.replay_bytes) return fail(words_.over_limit);
        if (replay.parts_json == "[]") return std::nullopt;
        return replay;
    }

    std::map<uint64_t, Output> outputs_;  // by output index
    // Ids of messages and reasoning, each with its kind; calls compare theirs in check_call.
    std::set<std::pair<Output::Kind, std::string>> item_ids_;
    std::vector<OutputCall> calls_;
    std::optional<std::pair<uint64_t, uint64_t>> last_text_;  // output and content index
    size_t parts_ = 0, stored_bytes_ = 0;
    std::string text_, response_id_, model_, error_text_;
    UsageRecord usage_;
    std::optional<Stop> stop_;
    Failure failure_{};
    // Kept apart from failure_, because a "server_error" is seen and still leaves that at none.
    bool error_seen_ = false;
};

}  // namespace

std::unique_ptr<Decoder> make_responses_decoder(const StreamCall& call, const StreamLimits& limits,
                                                const StreamWords& words) {
    return std::make_unique<ResponsesDecoder>(call, limits, words);
}

}  // namespace zelk::providers::wire
