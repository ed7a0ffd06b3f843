/*
 * Turns the events of one streamed Messages answer into live events for the caller and then into a
 * ModelReply or a failure. event() sorts them by type: blocks open, grow by deltas and close after
 * message_start, message_delta brings the stop reason and usage, and message_stop completes the
 * answer. A block holds an index into the calls or the thinking, where its pieces gather. reply()
 * checks the stop reason against the calls and moves the gathered state out, so it can be asked
 * once. With a schema, the input of the schema's tool becomes the text of the answer, and neither
 * text nor tool events are sent.
 */
#include "engine/providers/wire/messages_decoder.h"

#include <algorithm>
#include <limits>

#include "base/json/values.h"
#include "base/json/writer.h"
#include "engine/providers/errors.h"

namespace zelk::providers::wire {

namespace {

using Kind = StreamEvent::Kind;

constexpr StreamWords kWords{
    .malformed = "MalformedMessagesEvent", .invalid = "InvalidEvent", .incomplete = "IncompleteStream"};
constexpr size_t kMaxBlocks = 1024, kMaxToolName = 128;

// Input can come whole with the start of the block or in pieces after it. Pieces win and are not
// joined to the start: an empty input `{}` followed by `{"a":` and `1}` gives `{"a":1}`.
struct BlockCall {
    std::string id, provider_id, name, start_input, streamed;
    const std::string& arguments() const { return streamed.empty() ? start_input : streamed; }
};

struct Thinking {
    std::string text, signature;
    bool redacted{};
};

// A closed block stays in the list, because its position there is the index by which later events
// name it. Text and other blocks leave `at` at 0 and don't use it.
struct Block {
    enum class Kind { text, tool, thinking, redacted, other } kind{};
    size_t at{};  // in the calls or the thinking
    bool open = true;
};

// A reason that isn't known here becomes provider_error instead of failing the stream. The reply
// still carries its wording in stop_reason_text.
ModelReply::Stop stop_of(std::string_view reason) {
    if (reason == "end_turn" || reason == "stop_sequence") return ModelReply::Stop::stop;
    if (reason == "max_tokens") return ModelReply::Stop::length;
    if (reason == "refusal") return ModelReply::Stop::content_filter;
    if (reason == "tool_use") return ModelReply::Stop::tool_calls;
    return ModelReply::Stop::provider_error;
}

// Makes a provider's word fit to show: at most 48 bytes, and each byte outside 33 to 126 becomes a
// question mark. A space counts as outside, so `end turn` gives `end?turn`.
std::string plain_reason(std::string_view reason) {
    std::string plain(reason.substr(0, 48));
    std::replace_if(plain.begin(), plain.end(), [](unsigned char c) { return c < 33 || c > 126; }, '?');
    return plain;
}

class MessagesDecoder final : public Decoder {
public:
    explicit MessagesDecoder(const StreamCall& call)
        : Decoder(call, kPlainLimits, kWords), wants_schema_(!call.request.format_schema.empty()) {}

private:
    Result<void> event(json::Value event) override {
        auto type = event["type"].string();
        if (!type) return invalid();
        if (*type == "content_block_delta") return started_ ? delta(event) : invalid();
        if (*type == "content_block_start") return started_ ? start_block(event) : invalid();
        if (*type == "content_block_stop") {
            if (!started_) return invalid();
            // Closing goes through the same check as a delta, so a second stop for one block, or a
            // delta after its stop, is invalid.
            TRY(open_block(event))->open = false;
            return {};
        }
        if (*type == "message_start") return started_ ? invalid() : start(event["message"]);
        if (*type == "message_delta") return started_ ? message_delta(event) : invalid();
        if (*type == "message_stop") {
            if (!started_) return invalid();
            complete();
        } else if (*type == "error") {
            // An error may come before message_start. It is no failure of event(): it completes
            // the stream, and reply() hands the stored failure out. An error type that
            // classify_type doesn't know counts as provider_error.
            refusal_ = ModelFailure{
                .error = {"ProviderError"},
                .error_class =
                    classify_type(event["error"]["type"].text()).value_or(ProviderErrorClass::provider_error),
                .details = readable_error_body(event.raw(), call_.secrets)};
            complete();
        }
        return {};
    }

    Result<void> start(json::Value message) {
        if (!message.is(json::Kind::object)) return invalid();
        // An absent id is accepted, but one that is given must be neither empty nor over the
        // limit. A model that is given must be a string.
        if (json::Value id = message["id"]; is_given(id)) {
            if (id.text().empty()) return invalid();
            if (id.text().size() > limits_.id_bytes) return fail("IdentityTooLarge");
            response_id_ = id.text();
        }
        if (json::Value model = message["model"]; is_given(model)) {
            if (!model.string()) return invalid();
            model_ = model.text();
        }
        started_ = true;
        return usage(message["usage"]);
    }

    // Runs for message_start and for each message_delta. A later count replaces the earlier one
    // and is not added: 1 output token at the start and 25 in the delta make 25.
    Result<void> usage(json::Value usage) {
        if (!is_given(usage)) return {};
        if (!usage.is(json::Kind::object)) return invalid();
        for (auto [name, count] : {std::pair{"input_tokens", &input_}, {"output_tokens", &output_}}) {
            json::Value value = usage[name];
            if (!is_given(value)) continue;
            if (!value.unsigned_()) return invalid();
            *count = value.unsigned_();
        }
        // Cache counts are optional extras: one that isn't an unsigned number is passed over,
        // where a malformed input or output count fails the stream.
        if (auto count = usage["cache_read_input_tokens"].unsigned_()) cache_read_ = count;
        if (auto count = usage["cache_creation_input_tokens"].unsigned_()) cache_write_ = count;
        return {};
    }

    Result<void> start_block(json::Value event) {
        // Blocks must be numbered 0, 1, 2 without gaps or repeats, which lets the index serve as
        // the position in blocks_. The block before needn't be closed yet.
        if (event["index"].unsigned_() != blocks_.size()) return invalid();
        if (blocks_.size() == kMaxBlocks) return fail("TooManyBlocks");
        json::Value block = event["content_block"];
        auto type = block["type"].string();
        if (!type) return invalid();
        if (*type == "text") {
            blocks_.push_back({Block::Kind::text});
            json::Value text = block["text"];
            if (text && !text.string()) return invalid();
            return add_text(text.text());
        }
        if (*type == "tool_use") {
            // The index is taken before start_call appends, so it is the place that the new call
            // will get. An index stays right when the vector grows, where a pointer would not.
            blocks_.push_back({Block::Kind::tool, calls_.size()});
            return start_call(block);
        }
        if (*type == "thinking" || *type == "redacted_thinking") {
            bool redacted = *type == "redacted_thinking";
            blocks_.push_back({redacted ? Block::Kind::redacted : Block::Kind::thinking, thinking_.size()});
            Thinking& thinking = thinking_.emplace_back();
            thinking.redacted = redacted;
            send(Kind::reasoning_started);
            // Redacted data is kept for the replay alone. The caller learns that reasoning started
            // but gets no delta of it.
            if (redacted) {
                if (!block["data"].string()) return invalid();
                return add_replay(thinking.text, block["data"].text());
            }
            json::Value signature = block["signature"], text = block["thinking"];
            if ((signature && !signature.string()) || (text && !text.string())) return invalid();
            TRY(add_replay(thinking.signature, signature.text()));
            return add_thinking(thinking, text.text());
        }
        // A block of an unknown type still takes its place in the list, or the index of the next
        // block would no longer match.
        blocks_.push_back({Block::Kind::other});
        return {};
    }

    Result<void> start_call(json::Value block) {
        json::Value id = block["id"], input = block["input"];
        auto name = block["name"].string();
        if ((id && !id.string()) || !name) return invalid();
        if (name->size() > kMaxToolName) return fail("IdentityTooLarge");
        // With a schema just one call is allowed, and it must be to the schema's tool. Otherwise a
        // call is refused here when the request ruled tools out; its name is checked in
        // check_stop().
        if (wants_schema_ ? *name != call_.request.format_name || !calls_.empty()
                          : call_.request.tool_choice == ModelRequest::ToolChoice::none)
            return fail("UnexpectedToolCall");
        if (calls_.size() == limits_.calls) return fail("TooManyTools");
        BlockCall call{.name = std::string(*name)};
        // An id over the limit doesn't fail the call. provider_id then stays empty, and claim() is
        // asked for an id without it.
        if (id.text().size() <= limits_.id_bytes) call.provider_id = id.text();
        call.id = ids_.claim(call.provider_id);
        if (input && !input.is(json::Kind::object)) return invalid();
        // An empty object is not stored, so arguments() stays empty until pieces arrive.
        if (input.size() != 0) TRY(add_arguments(call.start_input, input.raw()));
        if (!wants_schema_) send(Kind::tool_call_started, {}, call.id, call.name);
        calls_.push_back(std::move(call));
        return {};
    }

    // The pointer leads into blocks_ and holds until the next block is added. Deltas and stops add
    // none, so they can use it throughout.
    Result<Block*> open_block(json::Value event) {
        auto index = event["index"].unsigned_();
        if (!index || *index >= blocks_.size() || !blocks_[*index].open) return invalid();
        return &blocks_[*index];
    }

    Result<void> delta(json::Value event) {
        Block& block = *TRY(open_block(event));
        json::Value delta = event["delta"];
        auto type = delta["type"].string();
        if (!type) return invalid();
        struct Row {
            std::string_view type, member;
            Block::Kind block;
        };
        static constexpr Row kRows[] = {{"text_delta", "text", Block::Kind::text},
                                        {"input_json_delta", "partial_json", Block::Kind::tool},
                                        {"thinking_delta", "thinking", Block::Kind::thinking},
                                        {"signature_delta", "signature", Block::Kind::thinking}};
        auto row = std::find_if(std::begin(kRows), std::end(kRows),
                                [&](const Row& one) { return one.type == *type; });
        // An unknown kind of delta is skipped, as is a delta for a block of unknown type. A known
        // delta must fit its block: text for a tool block is invalid, and so are these four for a
        // redacted block.
        if (row == std::end(kRows) || block.kind == Block::Kind::other) return {};
        auto piece = delta[row->member].string();
        if (!piece || block.kind != row->block) return invalid();
        if (block.kind == Block::Kind::text) return add_text(*piece);
        if (block.kind == Block::Kind::tool) {
            BlockCall& call = calls_[block.at];
            TRY(add_arguments(call.streamed, *piece));
            if (!wants_schema_) send(Kind::tool_arguments_delta, *piece, call.id, call.name);
            return {};
        }
        Thinking& thinking = thinking_[block.at];
        return row->type == "thinking_delta" ? add_thinking(thinking, *piece)
                                             : add_replay(thinking.signature, *piece);
    }

    Result<void> message_delta(json::Value event) {
        json::Value delta = event["delta"], reason = delta["stop_reason"];
        if (is_given(delta) && !delta.is(json::Kind::object)) return invalid();
        if (is_given(reason)) {
            if (!reason.string()) return invalid();
            std::string plain = plain_reason(reason.text());
            // The reason may be repeated but not changed: `end_turn` followed by `tool_use` fails.
            // The cleaned words are compared, since those are what is stored.
            if (stop_ && plain != stop_text_) return fail("InconsistentFinishReason");
            stop_ = stop_of(reason.text());
            stop_text_ = std::move(plain);
        }
        return usage(event["usage"]);
    }

    Result<void> add_text(std::string_view piece) {
        TRY(append(text_, piece, limits_.text_bytes, "ContentTooLarge"));
        // With a schema the text is still gathered but not streamed, because a call to the
        // schema's tool would take its place in the reply.
        if (!piece.empty() && !wants_schema_) send(Kind::text_delta, piece);
        return {};
    }

    Result<void> add_arguments(std::string& arguments, std::string_view piece) {
        // The input of the schema's tool is the answer itself, so it gets the limit for text and
        // the error that goes with it.
        return wants_schema_ ? append(arguments, piece, limits_.text_bytes, "ContentTooLarge")
                             : append(arguments, piece, limits_.arguments_bytes, "ArgumentsTooLarge");
    }

    Result<void> add_replay(std::string& text, std::string_view piece) {
        // One sum covers thoughts, signatures and redacted data of all blocks together, so many
        // small blocks can't pass a limit that one large block would reach.
        replay_bytes_ += piece.size();
        if (replay_bytes_ > limits_.replay_bytes) return fail("ReplayTooLarge");
        text += piece;
        return {};
    }

    Result<void> add_thinking(Thinking& thinking, std::string_view piece) {
        TRY(add_replay(thinking.text, piece));
        if (!piece.empty()) send(Kind::reasoning_delta, piece);
        return {};
    }

    ModelResult reply() override {
        // This must come first: an error event also completes the stream, and finished() would
        // then judge an answer that was broken off.
        if (refusal_) return std::unexpected(std::move(*refusal_));
        auto made = finished();
        if (!made) return std::unexpected(stream_failure(std::move(made).error()));
        return std::move(*made);
    }

    Result<ModelReply> finished() {
        if (!is_complete()) return fail(kWords.incomplete);
        // The checks come before anything is moved out, and they may also change stop_, which the
        // reply copies below.
        TRY(check_stop());
        ModelReply reply{.response_id = std::move(response_id_),
                         .served_model = served_model(call_.request.model, model_),
                         .usage = {input_, output_, cache_read_, cache_write_},
                         .stop_reason = stop_,
                         .stop_reason_text = std::move(stop_text_)};
        // Input becomes the whole prompt once a cache count was given, even a count of 0. With 10
        // fresh, 2000 read and 500 written tokens it is 2510. Without cache counts, a missing
        // input count stays missing.
        if (cache_read_ || cache_write_) reply.usage.input = whole_input();
        // If the model answered a schema request without calling the tool, its plain text is the
        // answer. A call without input gives `{}`, so that the text is still an object.
        if (wants_schema_ && !calls_.empty()) {
            std::string arguments = calls_.front().arguments();
            reply.message.text = arguments.empty() ? "{}" : std::move(arguments);
        } else {
            reply.message.text = std::move(text_);
            for (BlockCall& call : calls_)
                reply.message.tool_calls.push_back(finished_call(std::move(call.id), call.provider_id,
                                                                 std::move(call.name),
                                                                 std::string(call.arguments())));
        }
        if (!thinking_.empty()) reply.message.replay = TRY(replay());
        return reply;
    }

    Result<void> check_stop() {
        using Stop = ModelReply::Stop;
        if (!stop_) return fail("InvalidFinishReason");
        if (wants_schema_) {
            // The caller asked for an answer and not for a tool, so this ending is reported as a
            // normal stop. stop_reason_text keeps `tool_use`.
            if (stop_ == Stop::tool_calls) {
                if (calls_.empty()) return fail("InconsistentFinishReason");
                stop_ = Stop::stop;
            }
        } else if (stop_ == Stop::tool_calls || stop_ == Stop::stop) {
            // tool_use needs a call and a normal stop must have none: tool_use with 0 calls fails,
            // and so does end_turn with 1. An answer cut off by length or a filter may have
            // either.
            if ((stop_ == Stop::tool_calls) == calls_.empty()) return fail("InconsistentFinishReason");
            if (calls_.empty() && call_.request.tool_choice == ModelRequest::ToolChoice::required)
                return fail("RequiredToolMissing");
        }
        for (const BlockCall& call : calls_) {
            // The name of the schema's tool was already compared with the request in start_call().
            if (!wants_schema_ && !is_tool_name(call.name)) return fail("InvalidToolName");
            if (json::deeper_than(call.streamed, 64)) return fail("JsonTooDeep");
        }
        return {};
    }

    // The provider counts what came from its cache apart.
    uint64_t whole_input() const {
        // An absent count adds 0, and a sum that doesn't fit gives the largest number instead of
        // wrapping round to a small one.
        uint64_t sum = 0;
        for (const auto& count : {input_, cache_read_, cache_write_})
            if (__builtin_add_overflow(sum, count.value_or(0), &sum))
                return std::numeric_limits<uint64_t>::max();
        return sum;
    }

    // Writes the blocks in the shape that read_thinking() demands when the record is sent back:
    // two members for a redacted block, three for a thinking block.
    Result<ProviderReplay> replay() {
        ProviderReplay replay{call_.provider, call_.request.model, {}};
        json::Writer json(replay.parts_json);
        json.begin_array();
        for (const Thinking& thinking : thinking_) {
            json.begin_object().member("type", thinking.redacted ? "redacted_thinking" : "thinking");
            json.member(thinking.redacted ? "data" : "thinking", thinking.text);
            // Written even when no signature came, because read_thinking() refuses a thinking
            // block with just two members.
            if (!thinking.redacted) json.member("signature", thinking.signature);
            json.end_object();
        }
        json.end_array();
        // The limit is checked again because keys, brackets and escapes make the JSON longer than
        // the bytes that add_replay() counted.
        if (replay.parts_json.size() > limits_.replay_bytes) return fail("ReplayTooLarge");
        return replay;
    }

    const bool wants_schema_;  // the answer is the input of the schema's tool
    bool started_ = false;
    std::vector<Block> blocks_;
    std::vector<BlockCall> calls_;
    std::vector<Thinking> thinking_;
    size_t replay_bytes_ = 0;
    std::string text_, response_id_, model_, stop_text_;
    std::optional<uint64_t> input_, output_, cache_read_, cache_write_;
    std::optional<ModelReply::Stop> stop_;
    std::optional<ModelFailure> refusal_;
};

}  // namespace

std::unique_ptr<Decoder> make_messages_decoder(const StreamCall& call) {
    return std::make_unique<MessagesDecoder>(call);
}

}  // namespace zelk::providers::wire
