/*
 * Turns the items of a stored conversation into JSON and back. A describe() names an item's
 * members once and serves both ways: F is a FieldWriter that puts the fields out or a FieldReader
 * that fills them in, and F::kWrites splits the places where the two differ. write_item checks the
 * bounds before it writes; read_item fills a fresh body, asks the reader what went wrong and then
 * checks the same bounds. A changed member in a describe() therefore changes both what is written
 * and what is expected of items already stored.
 */
#include "engine/sessions/records/item_json.h"

#include <algorithm>

#include "base/text/base64.h"
#include "engine/sessions/records/common_fields.h"
#include "engine/sessions/records/item_check.h"

namespace zelk::sessions {
namespace {

// The words stand in stored items, the enumerators only in memory: an enumerator can be renamed
// freely, but a changed word no longer matches what was written before.
constexpr auto kArguments =
    enum_words<ToolCall::Arguments>({{ToolCall::Arguments::valid, "valid"},
                                     {ToolCall::Arguments::malformed_json, "malformed_json"},
                                     {ToolCall::Arguments::non_object_json, "non_object_json"}});
constexpr auto kIdentities = enum_words<ToolCall::Identity>({{ToolCall::Identity::valid, "valid"},
                                                             {ToolCall::Identity::absent, "absent"},
                                                             {ToolCall::Identity::empty, "empty"},
                                                             {ToolCall::Identity::wrong_type, "wrong_type"}});
// A flag kept as a word: true is stored as "provider_executed". kPurposes does the same for calls
// made for a compaction.
constexpr auto kProvenances = enum_words<bool>({{false, "zelk_local"}, {true, "provider_executed"}});
constexpr auto kCompleteness =
    enum_words<ToolResult::Completeness>({{ToolResult::Completeness::complete, "complete"},
                                          {ToolResult::Completeness::partial, "partial"},
                                          {ToolResult::Completeness::unknown, "unknown"}});
constexpr auto kPurposes = enum_words<bool>({{false, "turn"}, {true, "compaction"}});
constexpr auto kOutcomes =
    enum_words<ModelCallRecord::Outcome>({{ModelCallRecord::Outcome::completed, "completed"},
                                          {ModelCallRecord::Outcome::failed, "failed"},
                                          {ModelCallRecord::Outcome::cancelled, "cancelled"}});

}  // namespace

// ---- what the items are made of ----

template <typename F>
void describe(F& f, In<F, ImageAttachment>& image) {
    f("id", image.id, Absent::defaulted);
    f("path", image.path);
    f("media_type", image.media_type);
    if constexpr (F::kWrites) {
        // Tests the pointer, not the length: a picture that was read but not yet fetched has a
        // digest and empty bytes, and so goes out again as the same reference instead of as empty
        // inline data.
        bool in_blob = image.bytes && !image.snapshot_sha256.empty();
        if (!in_blob) {
            f("snapshot_path", image.snapshot_path, Absent::null);
            f("snapshot_sha256", image.snapshot_sha256, Absent::null);
            // Reached with bytes only when there is no digest to name them by; a picture without
            // bytes leaves this empty and is known by its paths.
            f("inline_data", image.bytes ? base64(*image.bytes) : std::string(), Absent::null);
        }
        f("source_ref", image.source_ref, Absent::left_out);
        if (in_blob) f("blob", image.snapshot_sha256);
    } else {
        std::string data, blob;
        f("snapshot_path", image.snapshot_path, Absent::null);
        f("snapshot_sha256", image.snapshot_sha256, Absent::null);
        f("inline_data", data, Absent::null);
        f("source_ref", image.source_ref, Absent::null);
        f("blob", blob, Absent::null);
        f.take("blob_path"), f.take("fitted");  // earlier versions had a copy that was made to fit
        // A picture comes in one of two forms: a blob's name alone, or the snapshot members and
        // inline data. Both together would leave open which bytes count, so the mixture is
        // refused.
        if (!blob.empty()) {
            if (!data.empty() || !image.snapshot_path.empty() || !image.snapshot_sha256.empty())
                return f.wrong("InvalidSessionFormat");
            image.snapshot_sha256 = std::move(blob);
            // Empty but not null: this is the mark by which blob_to_fetch tells a picture whose
            // bytes are still to be fetched from one that has no bytes at all.
            image.bytes = std::make_shared<const std::string>();
        } else if (!data.empty()) {
            auto bytes = from_base64(data);
            if (!bytes) return f.wrong("InvalidSessionFormat");
            image.bytes = std::make_shared<const std::string>(std::move(*bytes));
        }
    }
}

// Stores the file change that a result shows. What shown_change gives is held in a local, so
// dropping the review lines there leaves the result itself as it was; they travel in a
// FileReviewItem. When read, result.file is set only if the member held a change.
template <typename F>
void describe_change(F& f, In<F, ToolResult>& result) {
    std::optional<ShownChange> change;
    if constexpr (F::kWrites) {
        change = shown_change(result);
        if (change) change->file.review_lines.reset();  // a side item of their own
    }
    f("committed_file_presentation", change, Absent::null);
    if constexpr (!F::kWrites) {
        if (change) result.file = std::make_shared<const CommittedFilePresentation>(std::move(change->file));
    }
}

// How a command or a terminal's action ended: {"exit_code":1}, {"timed_out":{}}, {"returned":{"exited":0}}…
void write_ending(json::Writer& out, const ActionEnd& end, bool of_terminal) {
    using enum ActionEnd::Kind;
    out.begin_object();
    // A failure stands at the top even for a terminal, without the "returned" around it:
    // {"failed":…} with the word for its code.
    if (end.kind == failed) {
        out.member("failed", kTerminalFailureWords[end.code]).end_object();
        return;
    }
    if (of_terminal) out.key("returned").begin_object();
    out.key(kEndKinds[end.kind]);
    // These three kinds carry a number; the others say all by their name and get an empty object,
    // as in {"timed_out":{}}.
    if (end.kind == exit_code || end.kind == signal || end.kind == exited) {
        out.value(end.value);
    } else {
        out.begin_object().end_object();
    }
    if (of_terminal) out.end_object();
    out.end_object();
}

// The reverse of write_ending. An ending is an object with exactly one member, whose name is the
// kind; false means that the shape or the word isn't known, or that the kind doesn't belong to
// this sort of action. `end` may be partly set only on the way to true.
bool read_ending(json::Value found, bool of_terminal, ActionEnd& end) {
    using enum ActionEnd::Kind;
    if (found.size() != 1) return false;
    if (of_terminal) {
        // Looked for before "returned", since a terminal's failure has no such wrapper.
        if (json::Value code = found["failed"]) {
            auto known = kTerminalFailureWords.find(code.text());
            if (!known) return false;
            end.kind = failed;
            end.code = *known;
            return true;
        }
        found = found["returned"];
        if (found.size() != 1) return false;
    }
    const json::Member member = *found.members().begin();
    const auto kind = kEndKinds.find(member.key);
    // Relies on the order of ActionEnd::Kind: kinds before `started` belong to commands, those
    // from `started` up to but without `failed` to terminals, and `signal` is let in for terminals
    // by name. An unknown word gives an empty optional, which compares less than any kind and
    // equals none, so it fits neither. A new enumerator must go into the right range.
    const bool fits =
        of_terminal ? kind == signal || (kind >= started && kind < failed) : kind && *kind < started;
    if (!fits) return false;
    end.kind = *kind;
    // {"exit_code":1} keeps its 1; {"timed_out":{}} holds no integer and gets 0.
    end.value = member.value.integer().value_or(0);
    return true;
}

// Goes around the usual field calls because the member's shape depends on the kind. Written, the
// member is there even without an ending, as null; read, null and a missing member both leave
// `end` empty, and anything else has to pass read_ending or the item fails.
template <typename F>
void describe_ending(F& f, std::string_view name, In<F, std::optional<ActionEnd>>& end, bool of_terminal) {
    if constexpr (F::kWrites) {
        f.json().key(name);
        if (end) {
            write_ending(f.json(), *end, of_terminal);
        } else {
            f.json().null();
        }
    } else {
        json::Value found = f.take(name);
        if (!found || found.is(json::Kind::null)) return;
        if (!read_ending(found, of_terminal, end.emplace())) f.wrong("InvalidPresentation");
    }
}

// Stores a replay's handle and its length as a pair of members in the item itself, not as an
// object of their own; results and interruptions share it.
template <typename F>
void describe_replay_file(F& f, In<F, ReplayFile>& file) {
    // Both or neither.
    f("command_replay_ref", file.handle, Absent::null);
    std::optional<uint64_t> bytes;
    // The handle decides, not the length: a replay of 0 framed bytes is written as 0 and not as
    // null, so that the pair is whole when read.
    if (F::kWrites && !file.handle.empty()) bytes = file.framed_bytes;
    f("command_replay_bytes", bytes, Absent::null);
    if constexpr (!F::kWrites) {
        // True when just one of the two is there. A handle without a length gives false == false,
        // a length without a handle true == true; with both or neither the sides differ and the
        // item passes.
        if (bytes.has_value() == file.handle.empty()) f.wrong("InvalidConversationEvent");
        file.framed_bytes = bytes.value_or(0);
    }
}

// ---- the items ----

template <typename F>
void describe(F& f, In<F, UserContent>& user) {
    f("text", user.text);
    f("images", user.images, Absent::defaulted);
    f("work_id", user.work_id, Absent::null);
}

template <typename F>
void describe(F& f, In<F, AssistantMessage>& message) {
    f("text", message.text);
    // The writer puts out what useful_replay leaves of the replay, the reader takes what it finds.
    // A message read back can thus hold less than the one that was written.
    if constexpr (F::kWrites)
        f("provider_replay", useful_replay(message.replay), Absent::null);
    else
        f("provider_replay", message.replay, Absent::null);
    f("standalone_response", message.standalone, Absent::defaulted);
}

// The integrity and identity words record what was wrong with a call as it came in, so a call with
// malformed arguments can be stored and read back as such.
template <typename F>
void describe(F& f, In<F, ToolCall>& call) {
    f("call_id", call.id);
    f("tool_name", call.name);
    f("arguments_json", call.arguments_json);
    f.word("argument_integrity", call.argument_integrity, kArguments, Absent::defaulted);
    f("provisional_id", call.provisional_id, Absent::null);
    f("provider_result", call.provider_result, Absent::null);
    f.word("final_identity", call.final_identity, kIdentities, Absent::defaulted);
    f.word("provenance", call.provider_executed, kProvenances, Absent::defaulted);
}

// Holds what is known about a result; the output itself stays out and is reached through
// artifact_ref. The members without an Absent have to be there when read. The last four parts have
// shapes of their own and are left to the helpers above, whose false or true tells a command's
// ending from a terminal's.
template <typename F>
void describe(F& f, In<F, ToolResult>& result) {
    f("call_id", result.call_id);
    f("tool_name", result.tool_name);
    f.word("status", result.failed, kStatuses);
    f("artifact_ref", result.output_handle);
    f("tool_image_handle", result.image_handle, Absent::null);
    f("output_bytes", result.output_bytes, Absent::null);
    f("stored_bytes", result.stored_bytes);
    f.word("completeness", result.completeness, kCompleteness);
    f("preview", result.preview, Absent::null);
    f("provider_native", result.provider_native, Absent::defaulted);
    f("review_feedback", result.review_feedback, Absent::left_out);
    f("created_at_ms", result.created_at_ms, Absent::defaulted);
    f("permission_feedback", result.permission_feedback, Absent::defaulted);
    describe_change(f, result);
    describe_replay_file(f, result.command_replay);
    describe_ending(f, "command_process_presentation", result.process, false);
    describe_ending(f, "terminal_action_presentation", result.terminal_action, true);
}

template <typename F>
void describe(F& f, In<F, SteeringEntry>& steering) {
    f("text", steering.text);
}

template <typename F>
void describe(F& f, In<F, TurnEndItem>& end) {
    f("files", end.files, Absent::defaulted);
    f("turn_summary", end.summary, Absent::null);
}

// Flattens the parts of `how` that belong to this item in among its own members, so its replay and
// artifact stand beside the partial text.
template <typename F>
void describe(F& f, In<F, InterruptionItem>& item) {
    f.word("reason", item.how.failed, kEndings);
    f("partial_text", item.partial_text, Absent::null);
    describe_replay_file(f, item.how.command_replay);
    f("command_artifact_ref", item.how.command_artifact, Absent::null);
    f("files", item.files, Absent::defaulted);
    f("turn_summary", item.summary, Absent::null);
    // The origin is written for a compaction alone. When read, a missing origin or any other word
    // means that no compaction cancelled the turn.
    std::string origin = F::kWrites && item.how.by_compaction ? "compaction" : "";
    f("cancellation_origin", origin, Absent::left_out);
    if constexpr (!F::kWrites) item.how.by_compaction = origin == "compaction";
}

template <typename F>
void describe(F& f, In<F, ContextNote>& note) {
    f("text", note.text);
    f("sources", note.sources, Absent::defaulted);
}

template <typename F>
void describe(F& f, In<F, RuntimeContextItem>& item) {
    f("messages", item.messages);
}

template <typename F>
void describe(F& f, In<F, TurnEffortItem>& item) {
    f("effort", item.effort);
    f("update", item.update, Absent::left_out);
}

template <typename F>
void describe(F& f, In<F, ModelCallRecord>& call) {
    f("at_ms", call.at_ms);
    f("elapsed_ms", call.elapsed_ms, Absent::defaulted);
    f.word("purpose", call.for_compaction, kPurposes, Absent::defaulted);
    // Set before the word is read, so that a record without an outcome counts as failed rather
    // than as whatever the type starts with.
    if constexpr (!F::kWrites) call.outcome = ModelCallRecord::Outcome::failed;
    f.word("outcome", call.outcome, kOutcomes, Absent::defaulted);
    f("provider", call.provider);
    f("model", call.model);
    f("served_by", call.served_by, Absent::null);
    f("served_model", call.served_model, Absent::null);
    f("generation_id", call.generation_id, Absent::null);
    f("finish", call.finish, Absent::null);
    f("failure", call.failure, Absent::null);
    f("retry_after_s", call.retry_after_s, Absent::null);
    f("next_try", call.next_try, Absent::null);
    f("retry_cause", call.retry_cause, Absent::null);
    f("recovered_on_try", call.recovered_on_try, Absent::null);
    f("resent_as_try", call.resent_as_try, Absent::null);
    f("resent_cause", call.resent_cause, Absent::null);
    f("showed_text", call.showed_text, Absent::defaulted);
    f("input_tokens", call.input_tokens, Absent::null);
    f("output_tokens", call.output_tokens, Absent::null);
    f("after_tool_step_count", call.after_tool_step_count, Absent::defaulted);
    f("after_steering_count", call.after_steering_count, Absent::defaulted);
    if constexpr (F::kWrites) {
        // The estimate is kept as JSON text and put out as it is. An empty one has to become null,
        // or the key would stand without a value.
        f.json().key("request_estimate").raw(call.request_estimate.empty() ? "null" : call.request_estimate);
    } else {
        json::Value estimate = f.take("request_estimate");
        // Anything but an object, null included, leaves the estimate empty, which the writer turns
        // into null again.
        if (estimate.is(json::Kind::object)) call.request_estimate = estimate.raw();
        // A cause that couldn't stand on one line costs the cause, not the record.
        for (std::string* cause : {&call.retry_cause, &call.resent_cause})
            if (!is_label(*cause, 256)) cause->clear();
    }
}

// ---- side items ----

template <typename F>
void describe(F& f, In<F, FileReviewItem>& review) {
    // In JSON the turn and the call form one lifecycle_id, in the type they are two fields. The
    // local is filled from the fields for the writer; for the reader it starts empty and is taken
    // apart afterwards.
    Lifecycle id{review.turn_id, review.lifecycle_call_id};
    f("call_id", review.call_id);
    f("lifecycle_id", id);
    f("rows", review.rows);
    if constexpr (!F::kWrites) {
        review.turn_id = id.turn_id;
        review.lifecycle_call_id = std::move(id.call_id);
    }
}

template <typename F>
void describe(F& f, In<F, McpBridgeCall>& call) {
    f("call_id", call.call_id);
    f("request_id", call.request_id);
    f("tool", call.tool);
    f("outcome", call.outcome);
}

template <typename F>
void describe(F& f, In<F, DisplayOutputItem>& item) {
    f("call_id", item.call_id);
    f("display_output", item.display_output);
}

// Serves more than one kind of entry, so the entry's kind and not this body says what happened to
// the call.
template <typename F>
void describe(F& f, In<F, CallItem>& item) {
    f("call_id", item.call_id);
}

template <typename F>
void describe(F& f, In<F, CancelledWaitItem>& item) {
    f("call_id", item.call_id);
    f("subagents", item.subagents, Absent::null);
}

template <typename F>
void describe(F& f, In<F, OpenedRecordItem>& item) {
    f("call_id", item.call_id);
    f("kind", item.kind);
    f("target", item.target);
}

template <typename F>
void describe(F& f, In<F, CancelQuestionItem>& item) {
    f("asks", item.asks);
}

template <typename F>
void describe(F& f, In<F, AuthorItem>& item) {
    f("by", item.by);
}

template <typename F>
void describe(F& f, In<F, FailureItem>& item) {
    f("text", item.text);
}

template <typename F>
void describe(F& f, In<F, ChildReportItem>& item) {
    f("child", item.child);
    f("work_id", item.work_id);
}

template <typename F>
void describe(F& f, In<F, TurnContinuedItem>& item) {
    f("extends", item.extends, Absent::left_out);
    f("crashes", item.crashes, Absent::left_out);
}

template <typename F>
void describe(F& f, In<F, OwnResendItem>& item) {
    // `try` is a C++ keyword and can't name a field, so the member and the field differ here.
    f("try", item.try_number);
    f("cause", item.cause, Absent::left_out);
}

namespace {

// Side items may grow members; a conversation item with one that isn't known can't be trusted.
template <typename Body>
constexpr bool kStrict =
    !(std::is_same_v<Body, FileReviewItem> || std::is_same_v<Body, McpBridgeCall> ||
      std::is_same_v<Body, DisplayOutputItem> || std::is_same_v<Body, CallItem> ||
      std::is_same_v<Body, CancelledWaitItem> || std::is_same_v<Body, OpenedRecordItem> ||
      std::is_same_v<Body, CancelQuestionItem> || std::is_same_v<Body, AuthorItem> ||
      std::is_same_v<Body, ChildReportItem> || std::is_same_v<Body, TurnContinuedItem> ||
      std::is_same_v<Body, OwnResendItem> || std::is_same_v<Body, ModelCallRecord> ||
      std::is_same_v<Body, FailureItem>);

}  // namespace

// The check comes first, so an item that readers would refuse fails here and yields no text.
template <typename Body>
Result<std::string> write_item(const Body& body) {
    TRY(check_item(body));
    std::string out;
    FieldWriter(out).write(body);
    return out;
}

template <typename Body>
Result<Body> read_item(std::string_view json, json::Document& document) {
    // JSON nested deeper than 256 levels fails here, before a single member is looked at.
    TRY(document.read(json, {.max_depth = 256}));
    return read_item<Body>(document.root());
}

template <typename Body>
Result<Body> read_item(json::Value stored) {
    // A type is strict until it stands in the list of kStrict. A new side item has to be added
    // there, or a member that it gains later makes it unreadable for code that doesn't know the
    // member.
    FieldReader fields(stored, kStrict<Body>);
    Body body;
    describe(fields, body);
    // finish() gives the name of the error, empty if there is none. It is asked before check_item,
    // because a body whose members were missing or wrong is only half filled, and the bounds would
    // then blame the wrong thing.
    if (std::string_view wrong = fields.finish(); !wrong.empty()) return fail(wrong);
    TRY(check_item(body));
    return body;
}

// The templates are defined in this file and only declared in the header, so each body type has to
// be instantiated here. A type left out of the list still compiles where it is used, but fails to
// link.
#define ZELK_ITEM(Body)                                                 \
    template Result<std::string> write_item(const Body&);               \
    template Result<Body> read_item(std::string_view, json::Document&); \
    template Result<Body> read_item(json::Value)
ZELK_ITEM(UserContent);
ZELK_ITEM(AssistantMessage);
ZELK_ITEM(ToolCall);
ZELK_ITEM(ToolResult);
ZELK_ITEM(SteeringEntry);
ZELK_ITEM(TurnEndItem);
ZELK_ITEM(InterruptionItem);
ZELK_ITEM(ContextNote);
ZELK_ITEM(RuntimeContextItem);
ZELK_ITEM(ToolboxMenuItem);
ZELK_ITEM(ToolboxNotedItem);
ZELK_ITEM(TurnEffortItem);
ZELK_ITEM(ModelCallRecord);
ZELK_ITEM(FileReviewItem);
ZELK_ITEM(McpBridgeCall);
ZELK_ITEM(DisplayOutputItem);
ZELK_ITEM(CallItem);
ZELK_ITEM(CancelledWaitItem);
ZELK_ITEM(OpenedRecordItem);
ZELK_ITEM(CancelQuestionItem);
ZELK_ITEM(AuthorItem);
ZELK_ITEM(FailureItem);
ZELK_ITEM(ChildReportItem);
ZELK_ITEM(TurnContinuedItem);
ZELK_ITEM(OwnResendItem);
#undef ZELK_ITEM

// Null bytes and bytes that are filled both give nothing; only the empty string set by the reader
// gives the digest. The view points into the image, so it ends with the image or with a change of
// its digest.
std::string_view blob_to_fetch(const ImageAttachment& image) {
    return image.bytes && image.bytes->empty() ? std::string_view(image.snapshot_sha256) : std::string_view();
}

}  // namespace zelk::sessions
