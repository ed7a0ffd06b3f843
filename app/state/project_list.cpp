/*
 * Keeps the sidebar's projects and tasks in step with the store, the running tasks and the
 * person's clicks. The archived, pinned and collapsed sets exist twice, in the window and in the
 * store; a change re-reads the stored list inside one edit and updates both. The project list is
 * read in a background job and handed to take_projects(), which merges in the running tasks that
 * the read didn't return. Deleting a task first clears it from the window, then deletes its
 * session in a job, and clears its stored traces once that has succeeded.
 */
#include "app/state/project_list.h"

#include <algorithm>

#include "app/state/backstage.h"
#include "app/state/checkpoints/store.h"
#include "app/state/composer.h"
#include "app/state/projects.h"
#include "app/state/rooms.h"
#include "app/state/thread_title.h"
#include "app/state/threads.h"
#include "app/state/turn.h"
#include "app/state/worktrees/worktrees.h"
#include "base/error_words.h"
#include "base/files/home.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "engine/sessions/store/store.h"

namespace zelk::app {
namespace {

// The pointer leads into the project vectors and is valid until their rows are next added, removed
// or moved.
SidebarThread* find_row(App& app, std::string_view id) {
    for (SidebarProject& project : app.projects)
        for (SidebarThread& thread : project.threads)
            if (thread.id == id) return &thread;
    return nullptr;
}

using Ids = std::set<std::string>;

constexpr std::string_view kArchived = "archived_threads", kPinned = "pinned_threads",
                           kCollapsed = "collapsed_projects";

// Collapsed projects are compared by project_key() instead of the stored text, and entries whose
// key is empty are left out.
Ids read_ids(std::string_view key, const std::vector<std::string>& list) {
    Ids ids;
    for (const std::string& each : list)
        if (std::string id = key == kCollapsed ? project_key(each) : each; !id.empty())
            ids.insert(std::move(id));
    return ids;
}

// A failed save becomes a notice and isn't reported to the caller, which carries on.
void change_store(App& app, const std::function<void(background::StoreEdit&)>& change) {
    if (auto saved = app.backstage->store.change(change); !saved)
        app.notice = translate("Could not be saved: {error}", {{"error", saved.error().text}});
}

// Puts them into the list, or takes them out. Other windows have changed it too: what they did stays.
void change_list(App& app, std::string_view key, Ids& shown, const std::vector<std::string>& ids,
                 bool there) {
    // The list is read anew inside the edit. If this window shows a, and another has added b, then
    // adding c stores a, b and c.
    change_store(app, [&](background::StoreEdit& edit) {
        shown = read_ids(key, edit.list(key));
        // The casts give both branches one type, as insert() and erase() return different ones.
        for (const std::string& id : ids) there ? void(shown.insert(id)) : void(shown.erase(id));
        edit.set_list(key, {shown.begin(), shown.end()});
    });
}

void toggle(App& app, std::string_view key, Ids& shown, const std::string& id) {
    // The direction follows what this window showed when the person clicked, not what another
    // window may have stored since.
    change_list(app, key, shown, {id}, !shown.contains(id));
}

// What the window's store has of a task.
void forget_task(App& app, const std::string& id) {
    change_store(app, [&](background::StoreEdit& edit) {
        // Both lists are brought up to date in the same edit, and written back only if the task
        // was in them.
        for (auto [key, shown] :
             {std::pair(kArchived, &app.archived_threads), {kPinned, &app.pinned_threads}}) {
            *shown = read_ids(key, edit.list(key));
            if (shown->erase(id) > 0) edit.set_list(key, {shown->begin(), shown->end()});
        }
        edit.set_pref(turn_times_pref(id), "");
    });
    for (std::string key :
         {thread_draft(id), queue_draft(id), unheard_draft(id), commit_draft(thread_draft(id))})
        app.backstage->store.save_draft(std::move(key), "");
}

void forget_pages(std::vector<Page>& pages, const std::string& id) {
    // Pages are equal by kind and part, so pages of other kinds stay in the history.
    std::erase(pages, Page{Page::Kind::task, id});
}

}  // namespace

void read_lists(App& app) {
    const background::AppStore& store = app.backstage->store;
    app.archived_threads = read_ids(kArchived, store.list(kArchived));
    app.pinned_threads = read_ids(kPinned, store.list(kPinned));
    app.collapsed_projects = read_ids(kCollapsed, store.list(kCollapsed));
    read_worktrees(app);
}

void reload_projects(App& app) {
    Backstage& backstage = *app.backstage;
    // The job holds the store by reference, so the store must outlive it.
    backstage.run([&store = backstage.store](const Cancel&) { return read_projects(store); }, take_projects);
}

void take_projects(App& app, std::vector<SidebarProject> projects) {
    // An empty result leaves the shown list as it is.
    if (!projects.empty()) app.projects = std::move(projects);
    // The list just taken over may lack tasks held by this window, or carry older titles for them.
    // Known rows get the current title, and the others are added again.
    for (auto& [id, thread] : app.threads) {
        if (thread.fresh) continue;
        if (find_row(app, id))
            show_title(app, thread);
        else
            add_to_projects(app, thread);  // it runs, and the index has not heard of it
    }
}

void add_to_projects(App& app, const ThreadState& thread) {
    background::AppStore& store = app.backstage->store;
    // A task in a worktree is listed under the project that the worktree belongs to; its row keeps
    // the task's own folder.
    const std::string folder = resolve_project_root(app.worktrees.records, thread.folder);
    remember_project(store, folder);
    // After a kill, no session may tell of it, nor of those before it that no engine has heard yet.
    std::string begun = thread.id;
    // The folder's draft is a list of ids, one per line, newest first. An earlier id stays while
    // its own unheard draft has text: from "a" and "b", with b's draft empty, a new task c makes
    // "c" and "a".
    const std::string before = store.draft(unheard_draft(folder));
    for (const std::string_view id : split(before, '\n'))
        if (id != thread.id && !store.draft(unheard_draft(id)).empty()) begun.append("\n").append(id);
    store.save_draft(unheard_draft(folder), std::move(begun));
    SidebarThread row{.id = thread.id,
                      .title = is_placeholder_title(thread.title) ? translate("New task") : thread.title,
                      .folder = thread.folder,
                      .updated_ms = static_cast<uint64_t>(wall_ms())};
    // Compared by key, since one folder can be written in different ways.
    const std::string key = project_key(folder);
    for (SidebarProject& project : app.projects) {
        if (project_key(project.path) != key) continue;
        project.threads.insert(project.threads.begin(), std::move(row));
        return sort_projects(store, app.projects);
    }
    // Reached when no listed project matches, so the project is added with this task as its first
    // row.
    SidebarProject project{folder, project_display_name(store, folder), {}};
    project.threads.push_back(std::move(row));
    app.projects.insert(app.projects.begin(), std::move(project));
    sort_projects(store, app.projects);
}

void show_title(App& app, const ThreadState& thread) {
    // A placeholder leaves the row's present title alone.
    SidebarThread* row = is_placeholder_title(thread.title) ? nullptr : find_row(app, thread.id);
    if (row) row->title = thread.title;
}

void show_activity(App& app, std::string_view id) {
    for (SidebarProject& project : app.projects) {
        auto row = std::ranges::find(project.threads, id, &SidebarThread::id);
        if (row == project.threads.end()) continue;
        // Set before the rotation, after which the iterator stands on another row. Rotating moves
        // the row to the front and keeps the order of the rest: a, b, c becomes c, a, b for c.
        row->updated_ms = static_cast<uint64_t>(wall_ms());
        std::rotate(project.threads.begin(), row, row + 1);
    }
    sort_projects(app.backstage->store, app.projects);
}

const SidebarThread* find_sidebar_thread(const App& app, std::string_view id) {
    // The cast allows one search for both uses; find_row() changes nothing and the result is const
    // again.
    return find_row(const_cast<App&>(app), id);
}

std::string first_project_folder(const App& app) {
    // Projects marked as gone are passed over; if none is left, the home folder serves.
    const auto first = std::ranges::find(app.projects, false, &SidebarProject::gone);
    return first == app.projects.end() ? home_folder() : first->path;
}

void toggle_thread_archived(App& app, std::string_view id) {
    toggle(app, kArchived, app.archived_threads, std::string(id));
}

void toggle_thread_pinned(App& app, std::string_view id) {
    toggle(app, kPinned, app.pinned_threads, std::string(id));
}

void toggle_project_collapsed(App& app, std::string_view folder) {
    if (std::string key = project_key(folder); !key.empty())
        toggle(app, kCollapsed, app.collapsed_projects, key);
}

void change_project_style(App& app, std::string_view folder,
                          const std::function<void(background::ProjectStyle&)>& change) {
    change_store(app, [&](background::StoreEdit& edit) {
        // The style is read and written within one edit, so fields that `change` doesn't touch
        // keep their stored values.
        background::ProjectStyle style = edit.project_style(folder);
        change(style);
        edit.set_project_style(folder, style);
    });
}

void toggle_project_pinned(App& app, std::string_view folder) {
    const bool pinned = app.backstage->store.project_style(folder).pinned;
    change_project_style(app, folder, [pinned](background::ProjectStyle& style) { style.pinned = !pinned; });
    // The edit above touches just the store; the sidebar shows the change after this reload.
    reload_projects(app);
}

void archive_threads(App& app, const std::vector<std::string>& ids) {
    change_list(app, kArchived, app.archived_threads, ids, true);
}

void remove_project(App& app, std::string_view folder) {
    const std::string key = project_key(folder);
    hide_project(app.backstage->store, folder);
    // The working folder alone doesn't tell: the current task may be in a worktree with another
    // key. So the project's rows are compared too, while they still exist.
    bool was_shown = project_key(app.working_folder) == key;
    std::erase_if(app.projects, [&](const SidebarProject& project) {
        if (project_key(project.path) != key) return false;
        for (const SidebarThread& thread : project.threads) {
            app.unread_threads.erase(thread.id);
            was_shown |= thread.id == app.current_thread_id;
        }
        return true;
    });
    if (app.collapsed_projects.contains(key))
        change_list(app, kCollapsed, app.collapsed_projects, {key}, false);
    if (!was_shown) return;
    // Asked after the erase, so the choice is among the projects that remain.
    app.working_folder = first_project_folder(app);
    app.current_thread_id.clear();
    open_new_task(app);
}

// Takes the id by value, since it may come from a row or from current_thread_id, both of which are
// changed below while the id is still needed.
void delete_thread(App& app, std::string id) {
    // A worktree's last task can't be deleted before the worktree; the person is led to the menu
    // for it instead.
    if (const WorktreeRecord* record = last_task_of_worktree(app, id)) {
        app.notice = translate("Remove this task's worktree first. It holds the branch {branch}.",
                               {{"branch", record->branch}});
        // Copied because the pointer leads into the app's records, which selecting a task might
        // change.
        const WorktreeRecord shown = *record;
        select_thread(app, std::string_view(id));
        app.worktrees.show_menu = true;
        return worktree_menu_opens(app, shown);
    }
    // The running turn is cancelled while the thread still has its connection, before
    // close_thread().
    if (auto thread = app.threads.find(id); thread != app.threads.end() && thread->second.connection)
        thread->second.connection->notify("session/cancel", session_params(id));
    close_thread(app, id);
    tell_rooms(&Room::task_closes, id);
    app.unread_threads.erase(id);
    // Otherwise a step back or forward could lead to the deleted task.
    forget_pages(app.back_history, id);
    forget_pages(app.forward_history, id);
    for (SidebarProject& project : app.projects)
        std::erase_if(project.threads, [&](auto& row) { return row.id == id; });
    if (app.current_thread_id == id) {
        app.current_thread_id.clear();
        open_new_task(app);
    }
    Backstage& backstage = *app.backstage;
    backstage.run(
        [&backstage, id](const Cancel& stop) {
            backstage.engines.wait_for_endings(stop);  // its engine holds the session until then
            // Checkpoints and rooms follow only a successful deletion, so a session that stays
            // keeps its checkpoints.
            auto deleted = sessions::delete_session(*sessions::SessionStore::of_home(), id);
            if (deleted) forget_checkpoints(id, stop);
            if (deleted) tell_rooms(&Room::task_deleted, id);
            return deleted;
        },
        [id](App& state, Result<void> deleted) {
            // A session that wasn't found counts as deleted: its marks and drafts in the store
            // still have to go.
            if (deleted || deleted.error() == "NotFound") {
                forget_task(state, id);
            } else {
                state.notice =
                    translate("The chat could not be deleted: {error}",
                              {{"error", deleted.error() == "Busy" ? translate("it is open elsewhere")
                                                                   : error_reason(deleted.error().name)}});
            }
            // Needed after a failure too: the row was already taken out above, and reading the
            // projects again can bring it back.
            reload_projects(state);
        });
}

}  // namespace zelk::app
