/*
 * Builds the sidebar's projects from the engine's sessions and saves what people said of them.
 * read_projects filters the session index, stores a copy of its top-level threads and passes the
 * sessions to group, which hangs children on their parents, sorts by time and puts each thread
 * under its root folder. last_projects feeds the same group from that stored copy when the index
 * can't answer. Folders are compared by project_key, so two spellings with one key are one
 * project. Edits of the lists and names go through change, which works on the store's current
 * contents.
 */
#include "app/state/projects.h"

#include <algorithm>
#include <functional>
#include <map>
#include <set>
#include <unordered_map>

#include "app/state/thread_title.h"
#include "app/state/worktrees/record.h"
#include "base/contains.h"
#include "base/files/file.h"
#include "base/json/edit.h"
#include "base/json/writer.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/trace/trace.h"
#include "engine/sessions/store/index.h"

namespace zelk::app {
namespace {

using Paths = std::vector<std::string>;

// Gives each key once, in the order of first appearance, and no empty key. hide_project relies on
// that when it moves a key to the end.
template <typename Store>  // or its edit
Paths hidden_keys(const Store& store) {
    Paths keys;
    for (const std::string& path : store.list("hidden_projects"))
        if (std::string key = project_key(path); !key.empty() && !contains(keys, key))
            keys.push_back(std::move(key));
    return keys;
}

// Other windows have lists of projects too: each change is made to what is on disk now.
void change(background::AppStore& store, const std::function<void(background::StoreEdit&)>& act) {
    // A failed save is only traced: the caller isn't told and carries on.
    if (auto saved = store.change(act); !saved)
        trace("app", "the list of projects is not saved: {}", saved.error().text);
}

// What a session is, before it has its place in a project.
struct Session {
    SidebarThread thread;
    // The id of the session that began this one; empty for a thread of its own.
    std::string parent;
};

// Newest first. Used with a stable sort, so threads of the same time keep the order they came in.
bool newer(const SidebarThread& a, const SidebarThread& b) { return a.updated_ms > b.updated_ms; }

// Looks only at the first thread, so the threads have to be sorted newest first already. A project
// without threads counts as 0, the oldest.
uint64_t newest(const SidebarProject& project) {
    return project.threads.empty() ? 0 : project.threads.front().updated_ms;
}

// Takes the sessions apart and returns sorted projects. Children are looked up only for top-level
// threads, so a child whose parent isn't one of those doesn't appear. Hidden projects are left out
// along with their threads.
std::vector<SidebarProject> group(const background::AppStore& store, std::vector<Session> sessions) {
    std::unordered_map<std::string, std::vector<SidebarThread>> children;
    std::vector<SidebarThread> threads;
    for (Session& session : sessions) {
        SidebarThread& thread = session.thread;
        // Sessions may carry different time units, so they are brought to milliseconds before
        // anything compares them, and before the title is resolved with the time.
        thread.updated_ms = time_in_ms(thread.updated_ms);
        thread.title = resolve_thread_title(thread.id, thread.title, thread.updated_ms);
        (session.parent.empty() ? threads : children[session.parent]).push_back(std::move(thread));
    }
    // Sorting before the threads are dealt out makes each project's own list newest first, which
    // newest depends on.
    std::ranges::stable_sort(threads, newer);

    const WorktreeRecords worktrees = stored_worktrees(store);
    const Paths hidden = hidden_keys(store);
    // Starts with the hidden keys, so that the loop over the known projects skips those as well as
    // the ones already listed.
    std::set<std::string> seen(hidden.begin(), hidden.end());
    // From a key to an index into projects. An index stays right when the vector grows; a pointer
    // would not.
    std::map<std::string, size_t> places;
    std::vector<SidebarProject> projects;
    for (SidebarThread& thread : threads) {
        if (auto own = children.find(thread.id); own != children.end()) {
            thread.children = std::move(own->second);
            std::ranges::stable_sort(thread.children, newer);
        }
        const std::string folder = resolve_project_root(worktrees, thread.folder);
        const std::string key = project_key(folder);
        if (contains(hidden, key)) continue;
        // The size is the index that the push_back below is about to fill. A key that is already
        // there keeps its old index, and its thread joins that project.
        auto [place, is_new] = places.try_emplace(key, projects.size());
        if (is_new) projects.push_back({folder, project_display_name(store, folder), {}, !is_folder(folder)});
        seen.insert(key);
        projects[place->second].threads.push_back(std::move(thread));
    }
    for (const std::string& path : store.list("known_projects")) {
        const std::string key = project_key(path);
        // A project with threads is listed even if its folder is gone, but one that is merely
        // known must still exist. The insert comes last, so only a path that passed the other
        // tests is marked as seen.
        if (key.empty() || !is_folder(path) || !seen.insert(key).second) continue;
        projects.push_back({path, project_display_name(store, path), {}});
    }
    sort_projects(store, projects);
    return projects;
}

// A title that is missing or isn't readable JSON becomes an empty one.
std::string read_string(const std::optional<std::string>& json) {
    auto document = json::Document::parse(json.value_or(""));
    return document ? std::string(document->root().text()) : std::string();
}

// Sessions that no person began.
bool is_internal(std::string_view folder, std::string_view title) {
    // The folder may match anywhere in the path, but the titles only at their start and in this
    // exact case: "Why You are Zelk" stays in the list.
    return folder.contains("/.zelk/internal") || title.starts_with("INSTANT ") ||
           title.starts_with("You are Glide") || title.starts_with("You are Zelk");
}

}  // namespace

// Each test decides only where the two differ, else the next one is asked: pinned, folder still
// there, has threads, newest thread. Pinned is asked first, so a pinned project whose folder is
// gone still stands above the unpinned ones.
void sort_projects(const background::AppStore& store, std::vector<SidebarProject>& projects) {
    std::ranges::stable_sort(projects, [&](const SidebarProject& a, const SidebarProject& b) {
        const bool a_pinned = store.project_style(a.path).pinned,
                   b_pinned = store.project_style(b.path).pinned;
        if (a_pinned != b_pinned) return a_pinned;
        if (a.gone != b.gone) return b.gone;
        if (a.threads.empty() != b.threads.empty()) return b.threads.empty();
        return newest(a) > newest(b);
    });
}

// Writes the object anew: the other names are copied unchanged, and each entry with this project's
// key is dropped, however its path was spelled. With /a and /b named, renaming /a to " X " leaves
// /b as it was and adds /a as "X". A name that is blank after trimming adds nothing.
void rename_project(background::AppStore& store, std::string_view path, std::string_view name) {
    change(store, [&](background::StoreEdit& edit) {
        auto names = json::Document::parse(edit.pref("project_names"));
        const std::string key = project_key(path);
        std::string out;
        json::Writer writer(out);
        writer.begin_object();
        if (names)
            for (const json::Member& old : names->root().members())
                if (project_key(old.key) != key) writer.key(old.key).raw(old.value.raw());
        if (name = trim(name); !name.empty()) writer.member(path, name);
        writer.end_object();
        edit.set_pref("project_names", out);
    });
}

// A new folder goes to the front of the known ones, and one that is known keeps its place. The
// last folder is set in both cases. An empty key and the root folder are ignored.
void remember_project(background::AppStore& store, std::string_view folder) {
    const std::string key = project_key(folder);
    if (key.empty() || key == "/") return;
    change(store, [&](background::StoreEdit& edit) {
        Paths known = edit.list("known_projects");
        if (std::ranges::none_of(known, [&](const std::string& path) { return project_key(path) == key; })) {
            known.emplace(known.begin(), folder);
            edit.set_list("known_projects", known);
        }
        edit.set_pref("last_cwd", json::quoted(folder));
    });
}

void hide_project(background::AppStore& store, std::string_view folder) {
    const std::string key = project_key(folder);
    if (key.empty()) return;
    change(store, [&](background::StoreEdit& edit) {
        Paths known = edit.list("known_projects");
        std::erase_if(known, [&](const std::string& path) { return project_key(path) == key; });
        edit.set_list("known_projects", known);
        auto last = json::Document::parse(edit.pref("last_cwd"));
        // The preference holds JSON, so it is cleared with the word null. Otherwise the hidden
        // project would remain the last one worked in.
        if (last && project_key(last->root().text()) == key) edit.set_pref("last_cwd", "null");
        Paths hidden = hidden_keys(edit);
        // Erasing first moves a key that was hidden before to the end: hiding a in [a, b] gives
        // [b, a].
        std::erase(hidden, key);
        hidden.push_back(key);
        edit.set_list("hidden_projects", hidden);
    });
}

void show_project(background::AppStore& store, std::string_view folder) {
    change(store, [&](background::StoreEdit& edit) {
        Paths hidden = hidden_keys(edit);
        if (std::erase(hidden, project_key(folder)) > 0) edit.set_list("hidden_projects", hidden);
    });
}

bool is_project_hidden(const background::AppStore& store, std::string_view folder) {
    const std::string key = project_key(folder);
    const Paths hidden = hidden_keys(store);
    return !key.empty() && contains(hidden, key);
}

// Falls back to the stored copy when the index can't be read, or when it yields nothing and has no
// trace of deleted sessions.
std::vector<SidebarProject> read_projects(background::AppStore& store) {
    auto sessions = sessions::SessionStore::of_home();
    auto index = sessions::load_index(*sessions);
    if (!index) {
        trace("app", "the session index can't be read: {}", index.error().name);
        return last_projects(store);
    }
    sessions::refresh_index(*sessions, *index);  // what a killed engine had no time to write

    std::vector<Session> found;
    std::vector<background::ThreadRow> rows;
    // Tells a list that people emptied from an index that was lost. With one deleted entry and
    // nothing else, the empty result is true and replaces the stored copy.
    bool had_any = false;
    for (const sessions::IndexEntry& entry : index->entries()) {
        had_any |= entry.deleted;
        const std::string title = read_string(entry.title_json);
        const bool is_child = entry.role == sessions::SessionRole::child;
        // A child that names no parent has no place to hang, so it is dropped.
        if (entry.deleted || is_internal(entry.workspace, title) || (is_child && !entry.parent)) continue;
        // Only top-level threads are stored, which is why last_projects shows them without
        // children.
        if (!is_child)
            rows.push_back({entry.id, entry.workspace, title, static_cast<int64_t>(entry.updated)});
        found.push_back({{entry.id, title, entry.workspace, entry.updated, is_child ? "child" : "", {}},
                         is_child ? *entry.parent : std::string()});
    }
    if (found.empty() && !had_any) return last_projects(store);  // the index is gone, not the sessions
    if (auto saved = store.save_threads(std::move(rows)); !saved)
        trace("app", "the list of threads is not saved: {}", saved.error().text);
    return group(store, std::move(found));
}

std::vector<SidebarProject> last_projects(background::AppStore& store) {
    std::vector<Session> sessions;
    // The parent stays empty, so each row is a top-level thread. The time was stored in the unit
    // of the index, and group converts it.
    for (const background::ThreadRow& row : store.threads())
        sessions.push_back({{row.id, row.title, row.folder, static_cast<uint64_t>(row.updated), {}, {}}, {}});
    return group(store, std::move(sessions));
}

// Rounds down: 90 minutes give "1h", and 360 days give "12mo", as a month is 30 days. A time in
// the future counts as age 0, so "now"; an unknown time gives an empty text.
std::string relative_age(uint64_t time) {
    const uint64_t then = time_in_ms(time), now = static_cast<uint64_t>(wall_ms());
    if (then == 0) return {};
    constexpr uint64_t kMinute = 60'000, kHour = 60 * kMinute, kDay = 24 * kHour, kMonth = 30 * kDay,
                       kYear = 365 * kDay;
    const uint64_t age = now > then ? now - then : 0;
    auto in = [&](Phrase text, uint64_t unit) {
        return translate(text, {{"n", std::to_string(age / unit)}});
    };
    if (age < kMinute) return translate("now");
    if (age < kHour) return in("{n}m"_t, kMinute);
    if (age < kDay) return in("{n}h"_t, kHour);
    if (age < kMonth) return in("{n}d"_t, kDay);
    return age < kYear ? std::to_string(age / kMonth) + "mo" : std::to_string(age / kYear) + "y";
}

// Tells the unit by the size of the number: seconds from 1e9, milliseconds from 1e10, microseconds
// from 1e15, nanoseconds from 1e18. So 1,700,000,000 and 1,700,000,000,000,000 both give
// 1,700,000,000,000. A result put in again comes out unchanged, so converting twice does no harm.
uint64_t time_in_ms(uint64_t time) {
    if (time < 1'000'000'000) return 0;
    if (time < 10'000'000'000) return time * 1000;
    if (time < 1'000'000'000'000'000) return time;
    return time < 1'000'000'000'000'000'000 ? time / 1000 : time / 1'000'000;
}

}  // namespace zelk::app
