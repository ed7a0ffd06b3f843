/*
 * Keeps two JSON lists in the store's preferences, the worktrees and the work begun on them, and
 * tells from the first which project a folder belongs to. Reading parses the stored text into
 * fresh vectors, while changes go through change_worktrees(), which hands both lists to a callback
 * and writes both back within one store edit. Notes of begun work are matched by the worktree's
 * root. The lookups take a list that the caller holds and point into it, so a result is good only
 * as long as that list stays alive and unchanged.
 */
#include "app/state/worktrees/record.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "app/state/projects.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/process/identity.h"

namespace zelk::app {
namespace {

constexpr std::string_view kRecords = "worktrees", kBegun = "worktrees_begun";
// In the order of BegunWork::Kind: the position is the enum's value, when reading and when
// writing. A new kind needs its word here at the same place.
constexpr std::string_view kKinds[]{"make", "merge", "remove"};

std::vector<BegunWork> read_begun(std::string_view json) {
    std::vector<BegunWork> all;
    const auto list = json::Document::parse(std::string(json));
    // Text that doesn't parse counts as an empty list, not as an error.
    if (!list) return all;
    for (json::Value item : list->root().items()) {
        const auto kind = std::ranges::find(kKinds, item["kind"].text());
        // An unknown word has no enum value to cast to, and without a root end_work() could not
        // find the note again.
        if (kind == std::end(kKinds) || item["root"].text().empty()) continue;
        all.push_back({.kind = static_cast<BegunWork::Kind>(kind - std::begin(kKinds)),
                       .root = std::string(item["root"].text()),
                       .message = std::string(item["message"].text()),
                       .process = item["process"].integer().value_or(0),
                       .identity = std::string(item["identity"].text())});
    }
    return all;
}

std::string write_begun(const std::vector<BegunWork>& all) {
    std::string out;
    json::Writer writer(out);
    writer.begin_array();
    for (const BegunWork& work : all)
        writer.begin_object()
            .member("kind", kKinds[static_cast<size_t>(work.kind)])
            .member("root", work.root)
            .member("message", work.message)
            .member("process", work.process)
            .member("identity", work.identity)
            .end_object();
    writer.end_array();
    return out;
}

WorktreeRecords read_worktree_records(std::string_view json) {
    WorktreeRecords records;
    const auto list = json::Document::parse(std::string(json));
    if (!list || !list->root().is(json::Kind::array)) return records;
    for (json::Value item : list->root().items()) {
        WorktreeRecord record;
        bool whole = true;
        // Only the first pair names its type; the others follow it. The loop fills all six fields,
        // and one that is missing or empty makes the record incomplete.
        for (auto [key, text] : {std::pair("project", &record.project),
                                 {"repo", &record.repo},
                                 {"root", &record.root},
                                 {"cwd", &record.cwd},
                                 {"branch", &record.branch},
                                 {"base", &record.base}}) {
            *text = item[key].text();
            whole = whole && !text->empty();
        }
        // An incomplete record is left out, so the next change_worktrees() writes the list without
        // it. The three fields below have defaults instead and never cost a record.
        if (!whole) continue;
        record.created = item["created"].unsigned_().value_or(0);
        record.merged = item["merged"].boolean().value_or(false);
        record.removed = item["removed"].boolean().value_or(false);
        records.push_back(std::move(record));
    }
    return records;
}

std::string write_worktree_records(const WorktreeRecords& records) {
    std::string out;
    json::Writer writer(out);
    writer.begin_array();
    for (const WorktreeRecord& record : records)
        writer.begin_object()
            .member("project", record.project)
            .member("repo", record.repo)
            .member("root", record.root)
            .member("cwd", record.cwd)
            .member("branch", record.branch)
            .member("base", record.base)
            .member("created", record.created)
            .member("merged", record.merged)
            .member("removed", record.removed)
            .end_object();
    writer.end_array();
    return out;
}

}  // namespace

WorktreeRecords stored_worktrees(const background::AppStore& store) {
    return read_worktree_records(store.pref(kRecords));
}

std::vector<BegunWork> begun_works(const background::AppStore& store) {
    return read_begun(store.pref(kBegun));
}

Result<void> change_worktrees(
    background::AppStore& store,
    const std::function<void(WorktreeRecords& records, std::vector<BegunWork>& begun)>& change) {
    // The lists are read inside the edit, not before it, so that the change builds on what is
    // stored at that moment.
    return store.change([&](background::StoreEdit& edit) {
        WorktreeRecords records = read_worktree_records(edit.pref(kRecords));
        std::vector<BegunWork> begun = read_begun(edit.pref(kBegun));
        change(records, begun);
        edit.set_pref(kRecords, write_worktree_records(records));
        edit.set_pref(kBegun, write_begun(begun));
    });
}

Result<void> begin_work(background::AppStore& store, BegunWork::Kind kind, const WorktreeRecord& record,
                        std::string_view message) {
    return change_worktrees(store, [&](WorktreeRecords& records, std::vector<BegunWork>& begun) {
        // Merging and removing work on a record that is already listed; only making adds one, in
        // the same edit as its note.
        if (kind == BegunWork::Kind::make) records.push_back(record);
        // At most one note stands for a root: a newer one replaces it.
        std::erase_if(begun, [&](const BegunWork& work) { return work.root == record.root; });
        begun.push_back({.kind = kind,
                         .root = record.root,
                         .message = std::string(message),
                         .process = ::getpid(),
                         .identity = process_identity(::getpid()).value_or("")});
    });
}

// Drops the note alone. A record that begin_work() added stays in the list.
Result<void> end_work(background::AppStore& store, const std::string& root) {
    return change_worktrees(store, [&](WorktreeRecords&, std::vector<BegunWork>& begun) {
        std::erase_if(begun, [&](const BegunWork& work) { return work.root == root; });
    });
}

const WorktreeRecord* find_worktree(const WorktreeRecords& records, std::string_view folder) {
    if (records.empty()) return nullptr;
    const std::string key = project_key(folder);
    const auto lies_in = [&](std::string_view root) {
        // The root must end where a path part ends: "/a/w1" holds "/a/w1/src" but not "/a/w10",
        // whose character at index 5 is '0'. Equal lengths are tested first, so the index stays
        // within the key.
        return key.starts_with(root) && (key.size() == root.size() || key[root.size()] == '/');
    };
    // Asked for each row of each frame: a root that git wrote is its own key.
    const auto is_key = [](std::string_view root) {
        return root.starts_with('/') && !root.ends_with('/') && !root.contains('\\') && !root.contains("//");
    };
    const auto found = std::ranges::find_if(records, [&](const WorktreeRecord& record) {
        // The root is compared as it stands first; project_key() runs only when that fails and the
        // root isn't in key form, such as "/a/w1/".
        return lies_in(record.root) || (!is_key(record.root) && lies_in(project_key(record.root)));
    });
    return found == records.end() ? nullptr : &*found;
}

const WorktreeRecord* find_live_worktree(const WorktreeRecords& records, std::string_view folder) {
    const WorktreeRecord* found = find_worktree(records, folder);
    return found && !found->removed ? found : nullptr;
}

// Removed records count too, so a task keeps its project after its worktree is gone. A folder in
// no worktree is returned as it is.
std::string resolve_project_root(const WorktreeRecords& records, const std::string& folder) {
    const WorktreeRecord* found = find_worktree(records, folder);
    return found ? found->project : folder;
}

std::string effective_task_folder(const WorktreeRecords& records, const std::string& folder) {
    const WorktreeRecord* found = find_worktree(records, folder);
    struct stat status{};
    // The order matters: `found` is tested before it is followed, and the disk is asked only for a
    // record not marked removed. A failing stat() counts as gone.
    const bool stands =
        found && !found->removed && ::stat(found->root.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
    // Reads as (!found || stands) ? folder : project. For "/a/w1/src" with the root "/a/w1" and
    // the project "/p", the folder is kept while "/a/w1" is a directory, else "/p" is returned.
    // Whether "src" itself exists isn't checked.
    return !found || stands ? folder : found->project;
}

}  // namespace zelk::app
