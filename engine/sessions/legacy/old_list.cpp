/*
 * Finds the sessions that earlier versions left next to the store's folder and reads them as they
 * are: rows for lists, a whole conversation, or the reason why one can't be opened. Rows come from
 * a catalog while a folder's fingerprint stays the same, and otherwise from summarize_old, run by
 * up to four workers that share their results under one mutex. Whoever reads a single session
 * opens its folder, gets the facts from read_old_session and, where turns are needed, hands those
 * facts to read_old_turns with a callback.
 */
#include "engine/sessions/legacy/old_list.h"

#include <fcntl.h>

#include <algorithm>
#include <atomic>
#include <mutex>
#include <utility>

#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/sync/workers.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/sessions/legacy/leftovers.h"
#include "engine/sessions/legacy/lines.h"
#include "engine/sessions/legacy/resume_catalog.h"
#include "engine/sessions/load/history.h"

namespace zelk::sessions {
namespace {

constexpr size_t kMaxOldRules = 1 << 20;

// Empty when the title wasn't taken from the text. The callers keep even the empty string as the
// preview, which settles it: later prompts aren't tried.
std::string title_of(const UserContent& prompt) {
    const auto shown = title_from(prompt);
    return shown.from_text ? shown.title : "";
}

// Counts the turns that ended, and looks for the first prompt: no line is read more closely than that needs.
Result<void> look_through_events(const Folder& folder, OldSummary& summary) {
    auto file = folder.file("events.jsonl", O_RDONLY);
    if (!file && file.error() == "FileNotFound") return {};
    if (!file) return std::unexpected(file.error());
    constexpr std::string_view kEvent = R"("event":{")";
    OldLines lines(*std::move(file));
    // A prompt was seen whose turn hasn't ended. Further user events leave it true, so they don't
    // count as turns of their own.
    bool open = false;
    while (auto line = TRY(lines.next())) {
        // The key is looked for in the first 200 bytes, so the same characters far inside a long
        // text aren't taken for it.
        const size_t event = line->substr(0, 200).find(kEvent);
        if (event == line->npos) continue;
        const std::string_view kind = line->substr(event + kEvent.size());
        const bool ends = kind.starts_with("turn_completed\"") || kind.starts_with("interrupted\"");
        summary.turns += ends;
        if (kind.starts_with("user\"")) {
            open = true;
            // Parsing costs the most here, so it ends with the first title or preview. A line that
            // doesn't parse sets neither, and the next prompt is tried.
            if (!summary.title && !summary.preview) {
                const auto document = json::Document::parse(std::string(*line), {.max_depth = 256});
                if (document)
                    summary.preview =
                        title_of({.text = std::string((*document)["event"]["user"]["text"].text())});
            }
        } else {
            open = open && !ends;
        }
    }
    // A last turn that was cut off counts too: user, turn_completed, user gives 1 in the loop and
    // 1 here, so 2.
    summary.turns += open;
    return {};
}

// Empty for a subagent's session, which the catalog remembers but no list shows. A title in the
// facts wins over the one in display.json, while a preview from there is taken even beside a
// title.
Result<std::optional<OldSummary>> summarize_old(const Folder& folder, const std::string& id) {
    OldSession old = TRY(read_old_session(folder, id));
    if (old.child) return std::nullopt;
    OldSummary summary{.workspace = old.workspace,
                       .origin = old.origin_workspace,
                       .title = {},
                       .preview = {},
                       .language = old.language,
                       .created_ms = old.created_ms,
                       .updated_ms = std::max(old.created_ms, old.updated_ms),
                       .turns = old.turns.value_or(0)};
    for (auto* path : {&summary.workspace, &summary.origin})
        if ((*path)->empty()) path->reset();
    if (!old.title.empty()) summary.title = old.title;
    if (auto display = read_old_display(folder)) {
        summary.marks |= 1;
        if (!summary.title && !display->title.empty()) summary.title = std::move(display->title);
        if (!display->preview.empty()) summary.preview = std::move(display->preview);
    }
    // read_facts sets no number of turns, so this log is read even when the title is known.
    if (old.layout == OldSession::Layout::events) {
        TRY(look_through_events(folder, summary));
    } else if (!summary.title && !summary.preview) {
        // An error made up to stop read_old_turns from inside the callback. It is told from real
        // errors below and isn't passed on.
        constexpr std::string_view kEnough = "Enough";
        // Facts that say 40 stay at 40, and the first turn is enough for the preview. Without a
        // number, reading goes on to the end and adds 1 for each turn.
        const bool count = !old.turns;
        auto read = read_old_turns(folder, old, [&](OldEntry entry) -> Result<void> {
            const auto* turn = std::get_if<Turn>(&entry.what);
            if (turn && !summary.preview) summary.preview = title_of(turn->user);
            summary.turns += turn && count;
            return turn && !count ? fail(kEnough) : Result<void>();
        });
        if (!read && read.error() != kEnough) return std::unexpected(read.error());
    }
    return summary;
}

IndexEntry entry_of(const std::string& id, const OldSummary& summary) {
    IndexEntry entry;
    entry.id = id;
    entry.workspace = summary.workspace.value_or("");
    entry.origin = summary.origin;
    const std::string title = summary.title.value_or(summary.preview.value_or(""));
    if (!title.empty()) entry.title_json = json::quoted(title, json::Writer::Style::store);
    entry.language_json = json::quoted(summary.language, json::Writer::Style::store);
    entry.created = static_cast<uint64_t>(summary.created_ms);
    entry.updated = static_cast<uint64_t>(summary.updated_ms);
    entry.turns = summary.turns;
    return entry;
}

std::vector<std::string> old_ids(const Folder& sessions) {
    std::vector<std::string> ids;
    for (std::string& name : sessions.names().value_or(std::vector<std::string>()))
        if (is_old_id(name) && name != ".resume-catalog") ids.push_back(std::move(name));
    return ids;
}

}  // namespace

std::vector<OldRow> list_old_sessions(SessionStore& store,
                                      const std::function<bool(const std::string& id)>& known) {
    auto sessions = old_sessions(store);
    if (!sessions) return {};
    std::vector<std::string> ids = old_ids(*sessions);
    std::erase_if(ids, known);
    if (ids.empty()) return {};

    const ResumeCatalog before = read_resume_catalog(*sessions);
    // Built anew from what is there now, so rows of vanished folders fall out. Workers change it
    // and `rows` under the mutex; `before` and `ids` are only read meanwhile and need none.
    ResumeCatalog after;
    std::vector<OldRow> rows;
    std::mutex mutex;
    std::atomic<size_t> next = 0;
    std::atomic<bool> changed = false;
    const std::string path = store.path().substr(0, store.path().rfind('/'));
    constexpr size_t kAlone = 16;
    run_workers(ids.size() <= kAlone ? 1 : std::min(processor_count(), 4u), [&](unsigned) {
        const auto folder_of_all = Folder::open(path);
        // Taking and raising `next` is one atomic step, so no two workers get the same session.
        for (size_t i; folder_of_all && (i = next++) < ids.size();) {
            const std::string& id = ids[i];
            const std::string fingerprint = fingerprint_of_folder(*folder_of_all, id);
            auto cached = before.find(id);
            // An empty fingerprint doesn't count as a match, so that folder is read each time. A
            // cached row without a summary is a subagent's: it is carried over unlisted, which
            // spares reading it again.
            if (cached != before.end() && !fingerprint.empty() && cached->second.fingerprint == fingerprint) {
                std::lock_guard lock(mutex);
                if (cached->second.summary) rows.push_back({entry_of(id, *cached->second.summary), {}});
                after.emplace(id, cached->second);
                continue;
            }
            auto folder = folder_of_all->folder(id);
            auto read = folder ? summarize_old(*folder, id)
                               : fail("InvalidSessionFormat", "its folder can't be opened (" +
                                                                  std::string(folder.error().name) + ")");
            // A folder without a session and an entry that isn't a folder are passed over. Other
            // failures become rows with a problem.
            if (!read && (read.error() == "NotFound" || (!folder && folder.error() == "NotDir"))) continue;
            std::lock_guard lock(mutex);
            if (read) {
                if (*read) rows.push_back({entry_of(id, **read), {}});
                // A folder that changed while it was read may have given a mixed summary. It is
                // shown this once but not cached, so the next listing reads it again.
                if (fingerprint.empty() || fingerprint != fingerprint_of_folder(*folder_of_all, id)) continue;
                after.emplace(id, CatalogRow{fingerprint, *std::move(read)});
                changed = true;
                continue;
            }
            trace("core", "old session {} isn't listed: {} {}", id, read.error().name, read.error().text);
            IndexEntry entry;
            entry.id = id;
            // Without facts, the folder's modification time places the row in lists: 5 seconds
            // become 5000 ms, and a time before 1970 becomes 0 instead of a huge unsigned number.
            if (auto status = folder_of_all->status(id))
                entry.created = entry.updated =
                    static_cast<uint64_t>(std::max<int64_t>(status->st_mtim.tv_sec, 0)) * 1000;
            rows.push_back({std::move(entry), std::move(read).error()});
        }
    });
    // Of 10 cached rows, 9 carried over means one dropped out, and the catalog is written; with
    // all 10 unchanged it is left alone.
    if (changed || after.size() != before.size()) write_resume_catalog(*sessions, after);
    return rows;
}

Result<std::vector<std::string>> list_previous_layout_sessions(SessionStore& store) {
    std::vector<std::string> ids;
    for (OldRow& row : list_old_sessions(store, [&](const std::string& id) { return is_known(store, id); }))
        ids.push_back(std::move(row.entry.id));
    std::ranges::sort(ids);
    return ids;
}

// The note's name is the digest of the workspace's path, so trailing slashes go first: /w/ and /w
// must lead to the same file, while / alone stays.
std::optional<std::string> remembered_old_session(const SessionStore& store, std::string_view workspace) {
    constexpr size_t kMaxName = 256;
    while (workspace.size() > 1 && workspace.ends_with('/')) workspace.remove_suffix(1);
    const std::string home = store.path().substr(0, store.path().rfind("/sessions/"));
    auto folder = Folder::open(home + "/continue", Folder::Mode::require_private);
    if (!folder) return {};
    auto text = read_file(*folder, sha256_hex(workspace), kMaxName);
    if (!text) return {};
    const std::string id(trim(*text));
    // The note must be the id and one newline: `abc` and its newline are 3 + 1 = 4 bytes, but a
    // blank in front makes 5 and is refused.
    if (!text->ends_with('\n') || id.size() + 1 != text->size() || !is_old_id(id)) {
        trace("session", "the remembered session of {} isn't one", workspace);
        return {};
    }
    return id;
}

// Each step hands its error to the next, and whatever fails ends as the empty string. The id is
// checked before it is used as a folder's name.
std::string old_workspace(const SessionStore& store, const std::string& id) {
    auto sessions = is_old_id(id) ? old_sessions(store) : fail("NotFound");
    auto folder = sessions ? sessions->folder(id) : std::unexpected(sessions.error());
    auto old = folder ? read_old_session(*folder, id) : std::unexpected(folder.error());
    return old ? old->workspace : "";
}

Result<OldConversation> read_old_conversation(SessionStore& store, const std::string& id) {
    auto sessions = is_old_id(id) ? old_sessions(store) : fail("NotFound");
    auto folder = sessions ? sessions->folder(id) : std::unexpected(sessions.error());
    if (!folder && folder.error() == "FileNotFound") return fail("NotFound");
    if (!folder) return std::unexpected(folder.error());
    // Stands before the first file is read: a conversation that others could have written is
    // refused as a whole.
    TRY(check_only_owner_writes(*folder, id));
    OldConversation conversation{.session = TRY(read_old_session(*folder, id)), .history = {}};
    if (conversation.session.child) return fail("NotFound");
    auto outputs = folder->folder("tool-results");
    uint64_t turns = 0, compactions = 0;
    TRY(read_old_turns(*folder, conversation.session, [&](OldEntry entry) -> Result<void> {
        HistoryEntry shown;
        if (auto* turn = std::get_if<Turn>(&entry.what)) {
            ++turns;
            for (ToolStep& step : turn->execution.tool_steps)
                for (ToolResult& result : step.tool_results) {
                    if (result.output_handle.empty() || result.output.size() == result.stored_bytes) continue;
                    // The last part of the handle is the file's name: a/b/c gives c. Without a
                    // slash, npos + 1 wraps to 0 and the whole handle stays. If the file can't be
                    // read, the result keeps its preview.
                    const std::string name = result.output_handle.substr(result.output_handle.rfind('/') + 1);
                    auto whole = outputs ? read_file(*outputs, name, 8 << 20) : fail("FileNotFound");
                    if (whole) result.output = *std::move(whole);
                }
            shown = std::move(*turn);
        } else if (auto* compaction = std::get_if<OldCompaction>(&entry.what)) {
            // Earlier turns stay in the history. Three turns, a compaction, two turns and a
            // compaction give removed_turns 3 and 5, compaction_count 1 and 2.
            shown = CompactedSummary{.summary = std::move(compaction->summary.summary),
                                     .removed_turns = turns,
                                     .compaction_count = ++compactions};
        } else {
            return {};
        }
        conversation.history.push_back(std::make_shared<const HistoryEntry>(std::move(shown)));
        return {};
    }));
    return conversation;
}

// Empty when nothing is wrong, and also when there is no session. The first check that fails
// decides what could still be copied, so their order matters: rules come last, when all turns are
// known to be readable.
std::optional<OldProblem> find_old_problem(SessionStore& store, const std::string& id,
                                           const std::function<bool(std::string_view json)>& check_rules) {
    using enum OldProblem::Recovery;
    auto sessions = old_sessions(store);
    auto folder = sessions ? sessions->folder(id) : std::unexpected(sessions.error());
    if (!folder) {
        if (folder.error() == "FileNotFound") return {};
        return OldProblem{"its folder can't be opened (" + std::string(folder.error().name) + ")", nothing};
    }
    auto reason = [](const Error& error) {
        return error.text.empty() ? "its folder can't be read (" + std::string(error.name) + ")" : error.text;
    };
    if (auto safe = check_only_owner_writes(*folder, id); !safe)
        return OldProblem{reason(safe.error()), nothing};
    auto old = read_old_session(*folder, id);
    if (!old && old.error() == "NotFound") return {};
    if (!old) return OldProblem{reason(old.error()), nothing};
    size_t turns = 0;
    auto read = read_old_turns(*folder, *old, [&](const OldEntry& entry) -> Result<void> {
        turns += std::holds_alternative<Turn>(entry.what);
        return {};
    });
    // One turn received before the error is enough for good_turns; a compaction alone isn't.
    if (!read) return OldProblem{reason(read.error()), turns ? good_turns : nothing};
    auto rules = read_file(*folder, "permissions.json", kMaxOldRules);
    // A missing file is no problem, but one that exists must be readable and pass check_rules.
    if (rules ? check_rules(*rules) : rules.error() == "FileNotFound") return {};
    return OldProblem{unusable_rules(rules), without_rules};
}

}  // namespace zelk::sessions
