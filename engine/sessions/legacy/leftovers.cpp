/*
 * Deals with the folders that sessions of the old layout leave beside the store once they were
 * converted. A folder is removed when its digest still equals the fingerprint noted at conversion,
 * so what was added or left out since keeps it in place. Removal goes through a trash folder,
 * which the next sweep empties if it was cut short. For folders of subagents that remain, a list
 * gives the reason in words, pieced together from the conversion's note, the old parent folder and
 * the store.
 */
#include "engine/sessions/legacy/leftovers.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>

#include "base/files/file.h"
#include "base/json/json.h"
#include "base/text/cut.h"
#include "base/text/plain_name.h"
#include "base/trace/trace.h"
#include "engine/sessions/legacy/old_files.h"
#include "engine/sessions/legacy/old_session.h"
#include "engine/sessions/log/summary.h"
#include "engine/sessions/store/index.h"

namespace zelk::sessions {
namespace {

constexpr std::string_view kTrash = "trash+v1";

// What its conversion noted of a session.
struct ConversionNote {
    std::string fingerprint;  // of the old folder, when all of it arrived
    std::vector<std::string> left_out;
    uint64_t left_out_total{};
};
// Reads the note out of the converted session's own log. An error means that the log couldn't be
// opened or read, or that the note isn't JSON; nullopt means a session in the store that carries
// no note. Callers treat the two differently.
Result<std::optional<ConversionNote>> conversion_of(SessionStore& store, const std::string& id) {
    const StoredLog log = TRY(open_log(store, id));
    const LogSummary summary = TRY(summarize_log(log.file.get(), log.end));
    const auto& noted = summary.state.setting(SessionSettingKey::v1_source);
    if (!noted) return std::nullopt;
    const auto document = TRY(json::Document::parse(*noted));
    ConversionNote conversion{.fingerprint = std::string(document["fingerprint"].text()),
                              .left_out = {},
                              .left_out_total = document["left_out_total"].unsigned_().value_or(0)};
    for (json::Value file : document["left_out"].items())
        conversion.left_out.emplace_back(file["file"].text());
    // The total may be larger than the list of names, but not smaller: three names and no total
    // give 3.
    conversion.left_out_total = std::max<uint64_t>(conversion.left_out_total, conversion.left_out.size());
    return conversion;
}

// Asks owner.json first, then control.json, and takes the first parent_id that isn't empty. A file
// that is missing, too large or not JSON counts like one without a parent, and the result is empty
// if neither names one.
std::string parent_in(const Folder& folder) {
    constexpr size_t kMaxMark = 512 << 10;
    auto marks = folder.folder("subagent");
    for (std::string_view name : {"owner.json", "control.json"}) {
        auto text = marks ? read_file(*marks, name, kMaxMark) : fail("FileNotFound");
        auto document = text ? json::Document::parse(*std::move(text)) : std::unexpected(text.error());
        if (document && !(*document)["parent_id"].text().empty())
            return std::string((*document)["parent_id"].text());
    }
    return {};
}

std::string why_converted_stays(const ConversionNote& conversion) {
    if (conversion.left_out_total == 0)
        return "zelk converted it already, so anything an older zelk added since stays only in this folder";
    // A file is named just where it is the sole one left out and its name was noted. A total of 1
    // without a name falls through to the sentence with the number.
    if (conversion.left_out_total == 1 && conversion.left_out.size() == 1)
        return fmt::format("zelk converted it already without {}, so this folder keeps it",
                           conversion.left_out[0]);
    return fmt::format("zelk converted it already without {} of its files, so this folder keeps them",
                       conversion.left_out_total);
}

// Goes from the old folder of the parent to its converted log, and the first finding that explains
// the case wins. The order counts: a parent that is itself a child is told as nested, whether that
// shows in its old folder or in the store.
std::string why_never_converted(SessionStore& store, const Folder& sessions, const std::string& parent) {
    if (parent.empty()) return "it names no parent session, so no zelk opens it";
    const std::string nested = "it is a subagent of the earlier subagent " + parent + ", which no zelk opens";
    auto folder = sessions.folder(parent);
    auto old = folder ? read_old_session(*folder, parent) : fail("NotFound");
    if (old && old->child) return nested;
    // NotFound is no answer yet, since the parent may live on in the store alone. Other errors
    // mean that the folder is there but can't be read.
    if (!old && old.error() != "NotFound")
        return "its parent session " + parent + " can't be read, so it stays with it";
    auto log = open_log(store, parent);
    auto summary = log ? summarize_log(log->file.get(), log->end) : std::unexpected(log.error());
    // Here the parent has no readable log in the store. Whether its old folder could be read
    // decides between a parent that wasn't converted and one that is gone.
    if (!summary)
        return old ? "its parent session " + parent + " can't be converted, so it stays with it"
                   : "its parent session " + parent + " is gone, so no zelk opens it";
    if (summary->origin.role == SessionRole::child) return nested;
    return "its parent " + parent + " does not list it, so no zelk opens it";
}

}  // namespace

// The old sessions lie in the folder that holds the store: for a store at /a/b/c this opens /a/b.
Result<Folder> old_sessions(const SessionStore& store) {
    return Folder::open(store.path().substr(0, store.path().rfind('/')));
}

// Names that pass are used to rename and remove whole folders, so "." and ".." must not. "v2" is
// refused in upper case too, "latest" just as written.
bool is_old_id(std::string_view name) {
    return is_plain_name(name, 255, "-.") && name != "." && name != ".." && name != "latest" &&
           !equal_ignoring_case(name, "v2");
}

// A session that was deleted stays known, though the store no longer has it.
bool is_known(SessionStore& store, const std::string& id) {
    if (store.session(id)) return true;
    const auto entry = last_told(store, id);
    return entry && entry->deleted;
}

// Answers false whenever it can't be sure: no converted log, no note, no fingerprint, or a digest
// that can't be taken. sweep_old_folders() removes a folder on the strength of this answer.
bool all_has_arrived(SessionStore& store, const std::string& id, const Folder& folder) {
    const auto conversion = conversion_of(store, id);
    if (!conversion || !*conversion || (*conversion)->fingerprint.empty()) return false;
    const auto digest = OldFiles(folder).digest();
    const bool same = digest && *digest == (*conversion)->fingerprint;
    if (!same) trace("convert", "old folder {} holds something else than was converted", id);
    return same;
}

// Doesn't check what the folder holds, so all_has_arrived() has to be asked first. Failure is
// traced and not returned.
void retire_old_folder(const SessionStore& store, const std::string& id) {
    auto removed = [&]() -> Result<void> {
        const Folder sessions = TRY(old_sessions(store));
        const Folder trash = TRY(sessions.folder(kTrash, Folder::Mode::require_private, true));
        // Something of the same id may be left from a removal that was cut short, and a rename
        // onto a folder that isn't empty fails.
        TRY(trash.remove_tree(id));
        // The rename takes the folder out of the sessions in one step, so a removal that stops
        // halfway leaves its rest in the trash and not a half-empty session.
        TRY(sessions.rename(id, trash, id));
        return trash.remove_tree(id);
    }();
    trace("convert", "old folder {}: {}", id, removed ? "removed" : removed.error().name);
}

void sweep_old_folders(SessionStore& store) {
    auto sessions = old_sessions(store);
    if (!sessions) return;
    if (auto trash = sessions->folder(kTrash, Folder::Mode::require_private))
        for (const std::string& name : trash->names().value_or(std::vector<std::string>()))
            (void)trash->remove_tree(name);
    for (const std::string& id : sessions->names().value_or(std::vector<std::string>())) {
        if (!is_old_id(id) || !store.session(id)) continue;
        auto folder = sessions->folder(id);
        if (!folder) continue;
        // Declared outside the block below so that the lock is held while the digest is taken and
        // the folder removed, until this round of the loop ends.
        std::optional<FileLock> lock;
        // If it can't be told whether the lock file exists, it counts as there and the lock is
        // tried.
        if (folder->exists("session.lock").value_or(true)) {
            // Doesn't wait: a folder whose lock can't be had at once is left for a later sweep.
            auto taken = take_lock(*folder, "session.lock", Deadline::in_ms(0));
            if (!taken) continue;
            lock = *std::move(taken);
        }
        if (all_has_arrived(store, id, *folder)) retire_old_folder(store, id);
    }
}

// Lists old folders of subagents, sorted by id. When `stop` ends it early, `complete` is false and
// what was found so far is returned. An empty `stop` is allowed, and a missing sessions folder
// gives an empty list.
Result<std::vector<KeptFolder>> list_kept_folders(SessionStore& store, bool& complete,
                                                  const std::function<bool()>& stop) {
    complete = true;
    std::vector<KeptFolder> kept;
    auto sessions = old_sessions(store);
    if (!sessions)
        return sessions.error() == "FileNotFound" ? Result<std::vector<KeptFolder>>(kept)
                                                  : std::unexpected(sessions.error());
    auto names = TRY(sessions->names());
    std::ranges::sort(names);
    for (const std::string& id : names) {
        if (stop && stop()) {
            complete = false;
            break;
        }
        if (!is_old_id(id)) continue;
        auto folder = sessions->folder(id);
        auto old = folder ? read_old_session(*folder, id) : std::unexpected(folder.error());
        // A folder that can't be read as an old session is passed over, like one that isn't a
        // child.
        if (!old || !old->child) continue;
        const auto conversion = conversion_of(store, id);
        if (conversion) {
            // A converted session without a note is treated as one that left nothing out.
            const ConversionNote noted = conversion->value_or(ConversionNote());
            kept.push_back({id, why_converted_stays(noted)});
        } else if (conversion.error() == "NotFound") {
            kept.push_back({id, why_never_converted(store, *sessions, parent_in(*folder))});
        } else {
            kept.push_back(
                {id, fmt::format("zelk can't read its converted copy ({}), so this folder stays as it is",
                                 conversion.error().name)});
        }
    }
    return kept;
}

// Counts folders and not files: one that left out five files adds 1. `stop` is called without a
// check here, so it must be set; when it says so, the count so far is returned.
size_t count_left_out_folders(SessionStore& store, const std::function<bool()>& stop) {
    size_t count = 0;
    const auto sessions = old_sessions(store);
    if (!sessions) return 0;
    for (const std::string& id : sessions->names().value_or(std::vector<std::string>())) {
        if (stop()) break;
        if (!is_old_id(id) || !store.session(id)) continue;
        const auto conversion = conversion_of(store, id);
        count += conversion && *conversion && (*conversion)->left_out_total > 0;
    }
    return count;
}

}  // namespace zelk::sessions
