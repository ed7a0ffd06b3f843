/*
 * Writes turns, messages, tool calls and history entries as JSON and reads them back. The describe
 * templates name a type's members for both directions, and F::kWrites parts the places where
 * writing and reading differ. The TurnForm that travels with the fields carries the schema, the
 * handling of picture bytes and how much of a turn the reader has. A wrong member is noted in the
 * field object while the code goes on, and comes out at the end as an InvalidSessionFormat error.
 */
#include "engine/sessions/records/turn_json.h"

#include <algorithm>
#include <span>

#include "base/files/image_type.h"
#include "base/text/ascii.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "engine/config/words.h"
#include "engine/sessions/records/common_fields.h"
#include "engine/sessions/records/item_check.h"
#include "engine/sessions/store/blobs.h"
#include "engine/sessions/store/saved_outputs.h"

namespace zelk::sessions {
namespace {

// 20 MiB, or 20971520 bytes. Holds for the size that a reference states as well as for the bytes
// themselves.
constexpr uint64_t kMaxPicture = 20 << 20;
constexpr auto kAvailable = enum_words<bool>({{false, "unavailable"}, {true, "available"}});
constexpr auto kTerminalEnds = enum_words<bool>({{false, "failed"}, {true, "returned"}});
constexpr auto kOrigins = enum_words<bool>({{false, "turn"}, {true, "compaction"}});

struct TurnForm {
    unsigned schema{};
    bool first{};  // one of the first versions' files: members may be missing, and text is only text
    PictureBytes pictures;
    // Set by the functions that read and null while writing; the reading code uses it without a
    // test.
    PictureSource* source = nullptr;
    TurnPart had;

    // False for a file of the first versions whatever its number: with schema 3 there, since(3) is
    // false although form.schema >= 3 holds.
    bool since(unsigned version) const { return !first && schema >= version; }

    // In an early file a member may be missing unless it is marked never. In later ones just those
    // marked left_out may, so a member marked null or defaulted has to be there.
    bool may_miss(Absent absent) const {
        return first ? absent != Absent::never : absent == Absent::left_out;
    }
    Absent no_handle() const { return first ? Absent::null : Absent::left_out; }
    void write_bytes(json::Writer& out, std::string_view bytes) const {
        if (first)
            out.value(bytes);  // U+FFFD stands for what is broken: programs must be able to read the rest
        else
            out.begin_object().member("encoding", "base64").member("data", base64(bytes)).end_object();
    }
    bool read_bytes(json::Value found, std::string& bytes) const {
        // This form is for bytes that are not UTF-8: base64 that decodes to valid text, such as
        // aGk= for hi, is refused. So is an object with a third member.
        auto data = from_base64(found["data"].text());
        if (first || found.size() != 2 || found["encoding"].text() != "base64" || !data || is_utf8(*data))
            return false;
        bytes = *std::move(data);
        return true;
    }
};
using TurnWriterFields = BasicFieldWriter<TurnForm>;
using TurnReaderFields = BasicFieldReader<TurnForm>;

// A copy's place is below the session, wherever that lies.
std::string stored_snapshot_path(std::string_view path) {
    // A relative path is kept as it is. Of an absolute one the last part remains:
    // /data/s1/images/a.png becomes images/a.png.
    if (!path.starts_with('/')) return std::string(path);
    while (path.ends_with('/')) path.remove_suffix(1);
    return "images/" + std::string(path.substr(path.rfind('/') + 1));
}

template <typename F>
concept OfTurn = std::is_same_v<F, TurnWriterFields> || std::is_same_v<F, TurnReaderFields>;

// ---- messages ----

void write_picture_bytes(TurnWriterFields& f, const ImageAttachment& image) {
    // Picks the shortest way that the reader can follow: digest and size if it knows the picture,
    // else a place in the list beside the JSON if there is one, else the bytes inline. The place
    // is the list's length before the push, so the order of writing is the order in which the
    // reader must take them. An image without bytes or path, but with a digest, is marked dropped.
    const PictureBytes& pictures = f.form.pictures;
    const bool known =
        is_digest(image.snapshot_sha256) && pictures.known && pictures.known->contains(image.snapshot_sha256);
    if (!image.bytes) {
        const bool dropped = image.snapshot_path.empty() && !image.snapshot_sha256.empty();
        if (dropped) f.json().member("dropped", true);
    } else if (image.bytes->empty()) {  // they lie in a blob, and nobody asked for them
    } else if (known) {
        f.json().member("inline_ref", image.snapshot_sha256).member("inline_size", image.bytes->size());
    } else if (pictures.beside) {
        f.json().member("inline_blob", pictures.beside->size());
        pictures.beside->push_back(image.bytes);
    } else {
        f("inline_data", *image.bytes);
    }
}

void read_picture_bytes(TurnReaderFields& f, ImageAttachment& image) {
    std::optional<std::string> data, digest;
    std::optional<uint64_t> place, size;
    bool dropped = false;
    f("inline_data", data, Absent::left_out);
    f("inline_ref", digest, Absent::left_out);
    f("inline_blob", place, Absent::left_out);
    f("inline_size", size, Absent::left_out);
    f("dropped", dropped, Absent::left_out);
    if (f.form.first) return;

    PictureSource& source = *f.form.source;
    // Data, reference, place and dropped rule each other out. The size isn't counted, since it
    // goes with a reference.
    if (data.has_value() + digest.has_value() + place.has_value() + dropped > 1)
        return f.wrong("PictureTwice");
    if (digest) {
        if (!is_digest(*digest) || !size || *size < 1 || *size > kMaxPicture ||
            image.snapshot_sha256 != *digest)
            return f.wrong("PictureReference");
        // A picture that isn't found is no error: the image keeps its digest and has no bytes. The
        // same goes for a source without a read function. Other failures of the read are passed
        // on.
        auto bytes = source.read ? source.read(*digest) : fail("NotFound");
        if (!bytes && bytes.error() != "NotFound") return f.wrong(bytes.error().name);
        if (bytes && bytes->size() != *size) return f.wrong("PictureSize");
        if (bytes) data = *std::move(bytes);
    } else if (place) {
        // The pictures beside are used once and in turn: with next at 1, place 1 is right, while 0
        // and 2 are out of order.
        if (!source.beside || *place != source.next || *place >= source.beside->size())
            return f.wrong("PictureOrder");
        data = *(*source.beside)[source.next++];
    }
    // Without bytes, a dropped picture or a reference that wasn't found needs a valid digest and
    // no path. Another image has both path and digest, or neither.
    const bool digest_only = dropped || digest;
    if (data) {
        // The type is told from the bytes and has to agree with the stated one. Bytes exclude a
        // snapshot path but need a digest.
        const bool fits = data->size() <= kMaxPicture && image_type(*data) == image.media_type;
        if (!fits || !image.snapshot_path.empty() || image.snapshot_sha256.empty())
            return f.wrong("PictureType");
        image.bytes = std::make_shared<const std::string>(*std::move(data));
    } else if (digest_only ? !image.snapshot_path.empty() || !is_digest(image.snapshot_sha256)
                           : image.snapshot_path.empty() != image.snapshot_sha256.empty()) {
        f.wrong("PictureCopy");
    }
}

template <OfTurn F>
void describe(F& f, In<F, ImageAttachment>& image) {
    f("id", image.id, f.form.first ? Absent::defaulted : Absent::never);
    f("path", image.path);
    f("media_type", image.media_type);
    if constexpr (F::kWrites) {
        const bool has_bytes = image.bytes && !image.bytes->empty();  // readers take one or the other
        f("snapshot_path", has_bytes ? std::string() : stored_snapshot_path(image.snapshot_path),
          Absent::null);
        f("snapshot_sha256", image.snapshot_sha256, Absent::null);
        write_picture_bytes(f, image);
    } else {
        f("snapshot_path", image.snapshot_path, Absent::left_out);
        f("snapshot_sha256", image.snapshot_sha256, Absent::left_out);
        // Has to come after the members above, because it checks the bytes against the media type,
        // path and digest just read.
        read_picture_bytes(f, image);
    }
    f("source_ref", image.source_ref, Absent::left_out);
    if (!image.source_ref.empty() && !is_label(image.source_ref, 512)) f.wrong("SourceReference");
}

template <OfTurn F>
void describe(F& f, In<F, UserContent>& user) {
    f("text", user.text);
    f("images", user.images, Absent::defaulted);
    f("work_id", user.work_id, Absent::left_out);
    if (user.work_id.size() > 128) f.wrong("WorkId");
}

// ---- calls and their results ----

template <OfTurn F>
void describe(F& f, In<F, ToolCall>& call) {
    f("id", call.id);
    f("name", call.name);
    f("arguments_json", call.arguments_json);
    f("provider_result", call.provider_result, Absent::null);
    if constexpr (!F::kWrites) {
        // Arguments that don't parse are replaced by {} and the call is marked, so later code
        // still finds an object. Valid JSON of another kind, such as [1], is marked but kept.
        const auto arguments = json::Document::parse(call.arguments_json, {.max_depth = 256});
        if (!arguments) {
            call.argument_integrity = ToolCall::Arguments::malformed_json;
            call.arguments_json = "{}";
        } else if (!arguments->root().is(json::Kind::object)) {
            call.argument_integrity = ToolCall::Arguments::non_object_json;
        }
    }
}

template <OfTurn F>
void describe(F& f, In<F, ReplayFile>& file) {
    bool available = !file.unavailable;
    f.word("kind", available, kAvailable);
    if (available) {
        f("handle", file.handle);
        f("framed_bytes", file.framed_bytes);
    }
    if constexpr (!F::kWrites) file.unavailable = !available;
}

template <OfTurn F>
void describe_replay(F& f, std::string_view name, In<F, ReplayFile>& file) {
    std::optional<ReplayFile> there;
    // A file with no handle that isn't unavailable either counts as none and is written as null.
    // Read back, null leaves file untouched.
    if (F::kWrites && (file.unavailable || !file.handle.empty())) there = file;
    f(name, there, Absent::null);
    if constexpr (!F::kWrites)
        if (there) file = *std::move(there);
}

template <OfTurn F>
void describe(F& f, In<F, ActionEnd>& end) {
    using enum ActionEnd::Kind;
    f.word("kind", end.kind, kEndKinds);
    const bool counted = end.kind == exit_code || end.kind == signal || end.kind == exited;
    std::optional<int64_t> value;
    if (F::kWrites && counted) value = end.value;
    f("value", value, Absent::null);
    if constexpr (!F::kWrites) {
        end.value = value.value_or(0);
        // Casting shows whether the number fits: a signal has to lie in 0 to 4294967295, so -1
        // fails, and the value of exited has to fit a signed 32-bit integer. An exit_code may use
        // all 64 bits. The other kinds must have null here.
        const bool fits = end.kind == signal   ? end.value == static_cast<uint32_t>(end.value)
                          : end.kind == exited ? end.value == static_cast<int32_t>(end.value)
                                               : true;
        if (counted != value.has_value() || !fits) f.wrong("EndingValue");
    }
}

struct TerminalEnd {
    ActionEnd end;
};

template <OfTurn F>
void describe(F& f, In<F, TerminalEnd>& terminal) {
    auto& end = terminal.end;
    bool returned = end.kind != ActionEnd::Kind::failed;
    f.word("kind", returned, kTerminalEnds);
    // A failure has a code in place of an outcome, so a reader has to set the kind itself below.
    if (returned) return f("outcome", end);
    f.word("code", end.code, kTerminalFailureWords);
    if constexpr (!F::kWrites) end.kind = ActionEnd::Kind::failed;
}

template <OfTurn F>
void describe_endings(F& f, In<F, ToolResult>& result) {
    using enum ActionEnd::Kind;
    f("command_process_presentation", result.process, Absent::null);
    if (!f.form.since(4)) return;
    std::optional<TerminalEnd> terminal;
    if (F::kWrites && result.terminal_action) terminal.emplace(*result.terminal_action);
    f("terminal_action_presentation", terminal, Absent::null);
    if constexpr (!F::kWrites) {
        if (terminal) result.terminal_action = terminal->end;
        // Both tests lean on the order of ActionEnd::Kind: a process ending lies before started, a
        // terminal one from started on, with signal as the exception. A new kind has to be put on
        // the right side.
        if (result.process && result.process->kind >= started) f.wrong("ProcessEnding");
        if (terminal && terminal->end.kind < started && terminal->end.kind != signal)
            f.wrong("TerminalEnding");
    }
}

void describe_images(TurnWriterFields& f, const ToolResult& result) {
    // A handle stands in for the list: if there is one, the images themselves aren't written, and
    // the reader refuses both together.
    if (!result.image_handle.empty()) return f("tool_image_handle", result.image_handle);
    if (result.images.empty()) return;
    const auto list = image_list_json(result.images, f.form.pictures.known);
    if (!list) return f.wrong(list.error().name);
    f.json().key("tool_images").raw(*list);
}

void describe_images(TurnReaderFields& f, ToolResult& result) {
    f("tool_image_handle", result.image_handle, Absent::left_out);
    const json::Value list = f.take("tool_images");
    if (!list) return;
    auto images = read_image_list(list, f.form.source->read);
    if (!images || !result.image_handle.empty()) return f.wrong("ToolImages");
    result.images = *std::move(images);
}

template <OfTurn F>
void describe(F& f, In<F, ToolResult>& result) {
    const TurnForm& form = f.form;
    const Absent absent = form.first ? Absent::left_out : Absent::null;
    f("tool_call_id", result.call_id);
    f("tool_name", result.tool_name);
    f.word("status", result.failed, kStatuses);
    f("output", result.output);
    f("output_handle", result.output_handle, absent);
    f("preview", result.preview, absent);
    f("output_bytes", result.output_bytes);
    f("stored_output_bytes", result.stored_bytes);
    // The JSON has a single flag for this, so whatever isn't complete comes back as partial.
    bool truncated = result.completeness != ToolResult::Completeness::complete;
    f("truncated", truncated);
    if constexpr (!F::kWrites)
        if (truncated) result.completeness = ToolResult::Completeness::partial;
    f("provider_native", result.provider_native);
    if (form.since(10)) {
        f("review_feedback", result.review_feedback);
        // Review feedback is allowed just on a failed result that isn't provider_native, in
        // writing and reading alike.
        if (result.review_feedback && (!result.failed || result.provider_native)) f.wrong("ReviewFeedback");
    }
    f("created_at_ms", result.created_at_ms);
    // Compares the number itself and not since(), so that early files of schema 2 and 3 have these
    // members too. The early form ends at the since(3) test below.
    if (form.schema >= 2) {
        f("permission_feedback", result.permission_feedback);
        std::optional<ShownChange> change;
        if constexpr (F::kWrites) change = shown_change(result);
        f("committed_file_presentation", change, form.since(3) ? Absent::null : Absent::left_out);
        if (change && !content_source_holds(change->file)) f.wrong("FileContent");
        if constexpr (!F::kWrites)
            if (change)
                result.file = std::make_shared<const CommittedFilePresentation>(std::move(change->file));
    }
    if (!form.since(3)) return;
    describe_replay(f, "command_output_replay", result.command_replay);
    describe_endings(f, result);
    if (form.since(8)) describe_images(f, result);
}

// ---- a turn ----

template <OfTurn F>
void describe(F& f, In<F, ToolStep>& step) {
    f("assistant", step.assistant.text, Absent::null);
    if (f.form.since(9)) {
        if constexpr (F::kWrites)
            f("provider_replay", useful_replay(step.assistant.replay), Absent::null);
        else
            f("provider_replay", step.assistant.replay, Absent::null);
    }
    const Absent absent = f.form.first ? Absent::defaulted : Absent::never;
    f("tool_calls", step.assistant.tool_calls, absent);
    f("tool_results", step.tool_results, absent);
    // Not stored but derived: a step without calls is a message that stands alone.
    if constexpr (!F::kWrites) step.assistant.standalone = step.assistant.tool_calls.empty();
}

template <OfTurn F>
void describe(F& f, In<F, SteeringEntry>& entry) {
    f("text", entry.text);
    f("assistant_prefix", entry.assistant_prefix, Absent::null);
    f("after_tool_step_count", entry.after_tool_step_count);
}

template <OfTurn F>
void describe(F& f, In<F, ContextNote>& note) {
    f("text", note.text);
    f("after_tool_step_count", note.after_tool_step_count);
    f("sources", note.sources);
}

// A list of which the reader may have the start.
void rest(TurnWriterFields& f, std::string_view name, const auto& list, size_t had) {
    // Skips what the reader has: of five steps with had at 3, the last two are written. A had
    // beyond the end gives an empty list; without std::min, subspan would be undefined there.
    f(name, std::span(list).subspan(std::min(had, list.size())));
}
void rest(TurnReaderFields& f, std::string_view name, auto& list, size_t) {
    f(name, list, f.form.first ? Absent::defaulted : Absent::never);
}

void read_steering(TurnReaderFields& f, TurnRecord& turn) {
    // Early files before schema 3, and schema 6 of the later ones, hold steering as bare strings
    // without a place. These are put behind the last step, so tool_steps has to be read first.
    const bool plain = f.form.first ? f.form.schema < 3 : f.form.schema == 6;
    if (!plain) return rest(f, "steering", turn.steering, 0);
    Texts texts;
    rest(f, "steering", texts, 0);
    for (std::string& text : texts)
        turn.steering.push_back({.text = std::move(text), .after_tool_step_count = turn.tool_steps.size()});
}

// Each stands behind the one before it, and none behind the last step.
bool in_order(const auto& list, size_t steps) {
    // Once the list is sorted, testing its last place is enough. Equal places pass: with three
    // steps 1, 1, 3 is fine, while 1, 3, 2 is not.
    return std::ranges::is_sorted(list, {}, [](auto& entry) { return entry.after_tool_step_count; }) &&
           (list.empty() || list.back().after_tool_step_count <= steps);
}

template <OfTurn F>
void describe_toolbox(F& f, In<F, TurnRecord>& turn) {
    std::optional<ToolboxMenuItem> menu;
    std::optional<ToolboxNotedItem> noted;
    // The hash decides whether there is a menu or a note: a menu text without its hash isn't
    // written. A missing compaction count goes out as 0 and comes back as 0.
    if constexpr (F::kWrites) {
        if (turn.toolbox_menu_hash) menu = {turn.toolbox_menu, *turn.toolbox_menu_hash};
        if (turn.toolbox_noted_hash)
            noted = {*turn.toolbox_noted_hash, turn.toolbox_noted_compactions.value_or(0)};
    }
    f("toolbox_menu", menu, Absent::null);
    f("toolbox_noted", noted, Absent::null);
    if constexpr (!F::kWrites) {
        if (menu) turn.toolbox_menu = std::move(menu->text), turn.toolbox_menu_hash = menu->entries_hash;
        if (noted)
            turn.toolbox_noted_hash = noted->entries_hash,
            turn.toolbox_noted_compactions = noted->compaction_count;
    }
}

template <OfTurn F>
void describe(F& f, In<F, TurnRecord>& turn) {
    const TurnForm& form = f.form;
    unsigned schema = form.schema;
    // In reading, the number lands in a local variable that goes no further, since read_turn has
    // already picked the form by it.
    f("schema_version", schema, form.first ? Absent::defaulted : Absent::never);
    rest(f, "tool_steps", turn.tool_steps, form.had.steps);
    rest(f, "files", turn.files, form.had.files);
    // A writer puts steering in whatever the schema is; a reader looks for it in early files and
    // from schema 6 on.
    if constexpr (F::kWrites)
        rest(f, "steering", turn.steering, form.had.steering);
    else if (form.first || form.since(6))
        read_steering(f, turn);
    if (form.since(11)) f("context_notes", turn.context_notes);
    if (form.since(12)) f("runtime_context", turn.runtime_context, Absent::null);
    if (form.since(13)) describe_toolbox(f, turn);
    if (form.since(14)) {
        f("turn_effort", turn.turn_effort, Absent::null);
        f("effort_update", turn.effort_update, Absent::null);
    }
    if (form.since(5)) f("turn_summary", turn.turn_summary, Absent::null);
}

template <OfTurn F>
void describe(F& f, In<F, CompactedSummary>& summary) {
    f("summary", summary.summary);
    f("removed_turn_count", summary.removed_turns);
    f("compaction_count", summary.compaction_count);
    if constexpr (!F::kWrites) {  // these are read from earlier versions and written no more
        std::optional<Texts> messages, feedback;
        f("root_user_messages", messages, Absent::left_out);
        f("permission_feedback", feedback, Absent::left_out);
        // These are defaults, which the stored flags then override, so the order matters. With 4
        // turns removed, the messages count as complete if their list is there, and the feedback
        // doesn't; with none removed both do.
        summary.root_user_messages_complete = !summary.removed_turns || messages;
        summary.permission_feedback_complete = !summary.removed_turns;
        f("root_user_messages_complete", summary.root_user_messages_complete, Absent::left_out);
        f("permission_feedback_complete", summary.permission_feedback_complete, Absent::left_out);
        summary.root_user_messages = std::move(messages).value_or(Texts());
        summary.permission_feedback = std::move(feedback).value_or(Texts());
    }
}

struct CancelledCommand {
    ReplayFile output;
    std::string artifact;
};

template <OfTurn F>
void describe(F& f, In<F, CancelledCommand>& command) {
    describe_replay(f, "output_replay", command.output);
    f("command_artifact_handle", command.artifact, Absent::null);
}

template <OfTurn F>
void describe(F& f, In<F, Interruption>& how) {
    f("tool_call", how.tool_call, Absent::null);
    f("completed_tool_names", how.completed_tools, f.form.first ? Absent::defaulted : Absent::never);
    f.word("terminal_reason", how.failed, kEndings, Absent::left_out);
    // Written for a compaction alone. Without the member a reader keeps the default, which spares
    // other interruptions the word.
    if (!F::kWrites || how.by_compaction)
        f.word("cancellation_origin", how.by_compaction, kOrigins, Absent::left_out);
}

template <OfTurn F>
void describe_command(F& f, In<F, Interruption>& how) {
    std::optional<CancelledCommand> command;
    if constexpr (F::kWrites) {
        const ReplayFile& output = how.command_replay;
        if (!how.cancelled_command.empty() || !output.handle.empty() || output.unavailable ||
            !how.command_artifact.empty())
            command = {output, how.command_artifact};
    }
    f("cancelled_command", command, Absent::left_out);
    if constexpr (!F::kWrites) {
        if (!command) return;
        how.command_replay = std::move(command->output);
        how.command_artifact = std::move(command->artifact);
        // The id isn't stored in this object but comes from the interrupted tool call, so describe
        // has to read tool_call before this runs. Without such a call cancelled_command stays
        // empty.
        if (how.tool_call) how.cancelled_command = how.tool_call->id;
    }
}

std::unexpected<Error> misformed(std::string_view what, std::string_view why) {
    // Gives texts such as: a turn has messages out of order. A new reason should read on from has.
    return fail("InvalidSessionFormat", std::string(what) + " has " + std::string(why));
}

template <typename T>
Result<std::string> written(std::string_view what, const T& value, const TurnForm& form) {
    std::string out;
    TurnWriterFields f(out, form);
    f.write(value);
    if (!f.failure().empty()) return misformed(what, f.failure());
    return out;
}

TurnForm form_of(const TurnRecord& turn, const PictureBytes& pictures) {
    return {.schema = schema_of(turn), .pictures = pictures};
}

bool is_empty(const TurnRecord& turn) {
    // Schema 10 here means that context notes, runtime context, toolbox hashes and efforts are all
    // unset, as each of them would raise it.
    return turn.tool_steps.empty() && turn.files.empty() && turn.steering.empty() && !turn.turn_summary &&
           schema_of(turn) == 10;
}

// An earlier version kept commands that went on in the background as entries of their own.
std::string historical_command_text(std::string text, std::string_view log,
                                    const std::optional<std::string>& url) {
    // The text done with log L and url U gives done, a line break and the bracketed note ending in
    // former log=L; recorded url=U]. An empty log or a missing url leaves its part out.
    if (!text.empty() && !text.ends_with('\n')) text += '\n';
    text += "[Historical command record: zelk no longer owns or controls this process";
    if (!log.empty()) text.append("; former log=").append(log);
    if (url) text.append("; recorded url=").append(*url);
    return text + ']';
}

}  // namespace

unsigned schema_of(const TurnRecord& turn) {
    // Picks the lowest schema with room for what the turn holds, testing the newest members first:
    // notes together with an effort give 14, since 11 would lose the effort. A member put behind a
    // new since() has to be tested here as well, or the writer leaves it out, and read_turn has to
    // accept the new number.
    if (turn.turn_effort || turn.effort_update) return 14;
    if (turn.toolbox_menu_hash || turn.toolbox_noted_hash) return 13;
    if (!turn.runtime_context.empty()) return 12;
    return turn.context_notes.empty() ? 10 : 11;
}

Result<std::string> turn_json(const TurnRecord& turn, const PictureBytes& pictures, const TurnPart& had) {
    TurnForm form = form_of(turn, pictures);
    form.had = had;
    return written("a turn", turn, form);
}

Result<std::string> first_schema_turn_json(const TurnRecord& turn) {
    // With first set, since() is false throughout, so just the old members are written.
    return written("a turn", turn, {.schema = 3, .first = true});
}

Result<std::string> user_json(const UserContent& user, const PictureBytes& pictures) {
    return written("a message", user, {.schema = 14, .pictures = pictures});
}

Result<std::string> tool_calls_json(const std::vector<ToolCall>& calls) {
    return written("a tool call", calls, {.schema = 14});
}

Result<std::string> history_entry_json(const HistoryEntry& entry, const PictureBytes& pictures) {
    std::string out;
    const auto* turn = std::get_if<Turn>(&entry);
    TurnWriterFields f(out, turn ? form_of(turn->execution, pictures) : TurnForm{.schema = 14});
    // Opened by hand, because the members of an interruption or a summary lie directly in the
    // entry's object and not in one of their own.
    f.json().begin_object();
    if (!turn) {
        f("kind", std::string("compacted_summary"));
        describe(f, std::get<CompactedSummary>(entry));
    } else {
        f("kind", std::string(turn->interruption ? "interrupted" : "assistant"));
        f("user", turn->user);
        if (turn->interruption) {
            f("assistant", turn->assistant.text, Absent::null);
            describe(f, *turn->interruption);
        } else {
            f("assistant", turn->assistant.text);
            f("provider_replay", useful_replay(turn->assistant.replay), Absent::null);
        }
        // An interrupted turn with an empty record goes without execution; for a finished one the
        // reader demands it.
        if (!turn->interruption || !is_empty(turn->execution)) f("execution", turn->execution);
        if (turn->interruption) describe_command(f, *turn->interruption);
    }
    f.json().end_object();
    if (!f.failure().empty()) return misformed("an entry", f.failure());
    return out;
}

Result<TurnRecord> read_turn(json::Value stored, PictureSource& pictures, bool first_schemas,
                             const TurnPart& had) {
    TurnRecord turn;
    if (first_schemas && (!stored || stored.is(json::Kind::null))) return turn;
    const json::Value version = stored["schema_version"];
    // Capped before it is narrowed: 4294967297 would otherwise become 1 in 32 bits. A version that
    // isn't a number counts as 0 and is refused. A missing one counts as 1 in early files and is
    // refused in later ones.
    const auto schema = static_cast<unsigned>(std::min<uint64_t>(version.unsigned_().value_or(0), 99));
    TurnForm form{
        .schema = version || !first_schemas ? schema : 1, .first = first_schemas, .source = &pictures};
    if (form.schema < 1 || form.schema > (first_schemas ? 3 : 14))
        return misformed("a turn", "an unknown schema");

    TurnReaderFields f(stored, !first_schemas, form);
    describe(f, turn);
    // Places count the steps of the whole turn, so those that the reader had are added. With 3 had
    // and 2 read, a message after step 5 is fine and one after step 6 isn't.
    const size_t steps = had.steps + turn.tool_steps.size();
    if (!in_order(turn.steering, steps) || !in_order(turn.context_notes, steps))
        f.wrong("messages out of order");
    for (std::optional<Effort>* effort : {&turn.turn_effort, &turn.effort_update}) {
        if (!*effort) continue;
        *effort = config::parse_effort(**effort);
        if (!*effort) f.wrong("an unknown effort");
    }
    // schema_of gives 14 just for a turn with an effort or an update, so a turn with neither
    // contradicts its own number.
    if (form.since(14) && !turn.turn_effort && !turn.effort_update) f.wrong("no effort");
    // A turn without context has null here, as one of schema 13 or 14 may; an empty list is
    // refused.
    if (form.since(12) && stored["runtime_context"].is(json::Kind::array) && turn.runtime_context.empty())
        f.wrong("an empty context");
    if (const auto& summary = turn.turn_summary;
        summary && (summary->started_at_ms < 0 || summary->completed_at_ms < summary->started_at_ms))
        f.wrong("impossible times");
    if (const std::string_view wrong = f.finish(); !wrong.empty()) return misformed("a turn", wrong);
    return turn;
}

Result<UserContent> read_user(json::Value stored, PictureSource& pictures, bool first_schemas) {
    TurnReaderFields f(stored, !first_schemas, {.schema = 14, .first = first_schemas, .source = &pictures});
    UserContent user;
    describe(f, user);
    if (const std::string_view wrong = f.finish(); !wrong.empty()) return misformed("a message", wrong);
    return user;
}

Result<HistoryEntry> read_history_entry(json::Value stored, PictureSource& pictures, bool first_schemas) {
    // This schema is for the entry alone. execution goes through read_turn, which picks its form
    // by its own schema_version.
    TurnReaderFields f(stored, !first_schemas, {.schema = 14, .first = first_schemas, .source = &pictures});
    std::string kind;
    f("kind", kind);
    HistoryEntry entry;
    if (kind == "compacted_summary") {
        describe(f, entry.emplace<CompactedSummary>());
    } else {
        Turn& turn = entry.emplace<Turn>();
        turn.user = TRY(read_user(f.take("user"), pictures, first_schemas));
        const json::Value execution = f.take("execution");
        if (kind == "assistant") {
            f("assistant", turn.assistant.text);
            f("provider_replay", turn.assistant.replay, Absent::left_out);
            // An interrupted turn may lack it, since the writer leaves out an empty record.
            if (!execution && !first_schemas) f.wrong("no execution");
        } else if (kind == "background_command") {
            // Comes back as a plain answer whose text tells of the command; expect_url and the
            // record's id are read but not kept. With no interruption set, history_entry_json
            // would write the entry as assistant.
            std::string log, id;
            std::optional<std::string> url;
            bool expects_url = false;
            f("assistant", turn.assistant.text, Absent::left_out);
            f("log_path", log);
            f("url", url, Absent::null);
            f("expect_url", expects_url);
            f("background_record_id", id, Absent::null);
            turn.assistant.text = historical_command_text(std::move(turn.assistant.text), log, url);
        } else if (kind == "interrupted") {
            f("assistant", turn.assistant.text, Absent::null);
            describe(f, turn.interruption.emplace());
            describe_command(f, *turn.interruption);
        } else {
            f.wrong("an unknown kind");
        }
        if (execution) turn.execution = TRY(read_turn(execution, pictures, first_schemas));
    }
    if (const std::string_view wrong = f.finish(); !wrong.empty()) return misformed("an entry", wrong);
    return entry;
}

}  // namespace zelk::sessions
