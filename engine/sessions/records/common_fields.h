/*
 * Holds the word tables and `describe` templates for parts that several stored objects share. A
 * FieldWriter or FieldReader calls the `describe` that fits a value's type, and nested values come
 * back here the same way. The order of the calls is the order of the written members, and the
 * `Absent` given with a member decides what happens when it has no value. Where the stored shape
 * differs from the struct, the code branches on `F::kWrites`.
 */
#pragma once
#include "engine/conversation/words.h"
#include "engine/sessions/records/documents.h"
#include "engine/sessions/records/fields.h"
#include "engine/sessions/records/item_json.h"

// What stands alike in the log's items and in a turn's JSON.
namespace zelk::sessions {

// Keyed by `failed`, so false is the good outcome.
inline constexpr auto kStatuses = enum_words<bool>({{false, "success"}, {true, "failure"}});
// Keyed by "edited", the reverse of the presentation's `added`; the ShownChange description turns
// it round in both directions.
inline constexpr auto kFileKinds = enum_words<bool>({{false, "added"}, {true, "edited"}});
inline constexpr auto kLineKinds = enum_words<DiffLine::Kind>({{DiffLine::Kind::context, "context"},
                                                               {DiffLine::Kind::addition, "addition"},
                                                               {DiffLine::Kind::deletion, "deletion"},
                                                               {DiffLine::Kind::elision, "elision"},
                                                               {DiffLine::Kind::notice, "notice"}});
inline constexpr auto kEndings = enum_words<bool>({{false, "cancelled"}, {true, "failed"}});
inline constexpr auto kEndKinds =
    enum_words<ActionEnd::Kind>({{ActionEnd::Kind::exit_code, "exit_code"},
                                 {ActionEnd::Kind::signal, "signal"},
                                 {ActionEnd::Kind::timed_out, "timed_out"},
                                 {ActionEnd::Kind::output_capture_failed, "output_capture_failed"},
                                 {ActionEnd::Kind::started, "started"},
                                 {ActionEnd::Kind::condition_met, "condition_met"},
                                 {ActionEnd::Kind::safety_ceiling, "safety_ceiling"},
                                 {ActionEnd::Kind::cancelled, "cancelled"},
                                 {ActionEnd::Kind::exited, "exited"},
                                 {ActionEnd::Kind::failed, "failed"}});

struct Lifecycle {  // of which turn and call a file change comes
    uint64_t turn_id{};
    std::string call_id;
};

// The kind and the text must be there. A line number without a value is written as null, and
// reading null or nothing leaves the field as it was.
template <typename F>
void describe(F& f, In<F, DiffLine>& line) {
    f.word("kind", line.kind, kLineKinds);
    f("old_line", line.old_line, Absent::null);
    f("new_line", line.new_line, Absent::null);
    f("text", line.text);
}

template <typename F>
void describe(F& f, In<F, TurnFileEntry>& file) {
    f("path", file.path);
    f("new_path", file.new_path, Absent::null);
    f("tool_call_id", file.tool_call_id);
    f("tool_name", file.tool_name);
    // A missing action leaves the field untouched, so it is set first: an entry without one reads
    // as unknown. Only the reader may do this, as the writer's entry is const.
    if constexpr (!F::kWrites) file.action = TurnFileEntry::Action::unknown;
    f.word("action", file.action, kFileActionWords, Absent::defaulted);
    f.word("status", file.failed, kStatuses, Absent::defaulted);
    f("model_view_covers_full_file", file.model_view_covers_full_file, Absent::defaulted);
    f("stale", file.stale, Absent::defaulted);
}

// `defaulted` throughout: zeros and false are written too, and a member that isn't there keeps the
// value the struct already has.
template <typename F>
void describe(F& f, In<F, TokenProgress>& tokens) {
    f("input_tokens", tokens.input_tokens, Absent::defaulted);
    f("output_tokens", tokens.output_tokens, Absent::defaulted);
    f("input_exact", tokens.input_exact, Absent::defaulted);
    f("output_exact", tokens.output_exact, Absent::defaulted);
}

template <typename F>
void describe(F& f, In<F, TurnSummary>& summary) {
    f("started_at_ms", summary.started_at_ms, Absent::defaulted);
    f("completed_at_ms", summary.completed_at_ms, Absent::defaulted);
    f("thinking_duration_ms", summary.thinking_duration_ms, Absent::defaulted);
    f("turn_duration_ms", summary.turn_duration_ms, Absent::defaulted);
    f("token_progress", summary.token_progress, Absent::defaulted);
}

template <typename F>
void describe(F& f, In<F, ContextSource>& source) {
    f("path", source.path);
    f("stamp", source.stamp);
}

template <typename F>
void describe(F& f, In<F, Lifecycle>& id) {
    f("turn_id", id.turn_id);
    f("call_id", id.call_id);
}

// A connection without a fingerprint is never the same again: its replay is of no use to anyone.
inline std::optional<ProviderReplay> useful_replay(const std::optional<ProviderReplay>& replay) {
    // Any kind but a connection passes without a binding. A replay that fails this is dropped
    // whole.
    const bool useful =
        replay && (replay->provider.kind != ProviderKind::connection || replay->provider.binding);
    return useful ? replay : std::nullopt;
}

template <typename F>
void describe(F& f, In<F, ProviderReplay>& replay) {
    // One level down: {"source":{"provider":…,"model":…},"parts_json":…}
    if constexpr (F::kWrites) {
        // Written by hand because a provider is either a bare word or an object, which no
        // `describe` can express.
        f.json().key("source").begin_object().key("provider");
        write_provider(f.json(), replay.provider);
        f.json().member("model", replay.model).end_object();
    } else {
        json::Value source = f.take("source");
        replay.model = source["model"].text();
        auto provider = read_provider(source["provider"]);
        if (provider) replay.provider = *provider;
        // `source` is taken as one member, so the reader's own count doesn't see inside it. The
        // size check does that work: with provider and model both there, a size of 2 leaves no
        // room for a third member, even when the reader isn't strict.
        if (!provider || source.size() != 2 || !source["model"]) f.wrong("InvalidProviderRoute");
    }
    f("parts_json", replay.parts_json);
}

// A file change as people see it.
struct ShownChange {
    CommittedFilePresentation file;
    std::optional<Lifecycle> lifecycle;
};

// Gives nothing for a result without a file change. The lifecycle joins the file's turn with the
// call id of the result.
inline std::optional<ShownChange> shown_change(const ToolResult& result) {
    if (!result.file) return {};
    ShownChange change{*result.file, {}};
    // Turn 0 counts as no turn: the lifecycle stays empty and is written as null.
    if (result.file->turn_id) change.lifecycle = {result.file->turn_id, result.call_id};
    return change;
}

template <typename F>
void describe(F& f, In<F, ShownChange>& change) {
    auto& file = change.file;
    // A local copy, since the stored word says the opposite of the field: `added` true gives
    // `edited` false, written as "added". When reading, the word overwrites it, and it goes back
    // into the field at the end.
    bool edited = !file.added;
    f("path", file.path);
    f.word("kind", edited, kFileKinds);
    f("lines", file.lines);
    f("additions", file.additions);
    f("deletions", file.deletions);
    f("truncated", file.truncated);
    f("previous_content", file.previous_content, Absent::null);
    f("after_content", file.after_content, Absent::null);
    f("lifecycle_id", change.lifecycle, Absent::null);
    // The form decides how a change without a handle looks; in the log's items it is null.
    f("content_handle", file.content_handle, f.form.no_handle());
    f("review_lines", file.review_lines, Absent::left_out);
    // Puts back what the stored form holds differently. The turn comes from the lifecycle, so
    // without one `turn_id` keeps its initial value.
    if constexpr (!F::kWrites) {
        file.added = !edited;
        if (change.lifecycle) file.turn_id = change.lifecycle->turn_id;
    }
}

// Neither member may be missing in the log's form: an empty text is still written as "", and a
// reader that lacks one reports MissingField.
template <typename F>
void describe(F& f, In<F, ToolboxMenuItem>& menu) {
    f("text", menu.text);
    f("entries_hash", menu.entries_hash);
}

// Both members are required here too, so a count of 0 is written out and not dropped.
template <typename F>
void describe(F& f, In<F, ToolboxNotedItem>& noted) {
    f("entries_hash", noted.entries_hash);
    f("compaction_count", noted.compaction_count);
}

}  // namespace zelk::sessions
