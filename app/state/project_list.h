#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "app/state/app_state.h"
#include "background/store/app_store.h"

// The projects and threads of the sidebar, as they change.
namespace zelk::app {

void read_lists(App& app);       // what is archived, pinned and folded, from the store
void reload_projects(App& app);  // from the session index, behind the scenes
void take_projects(App& app, std::vector<SidebarProject> projects);
void add_to_projects(App& app, const ThreadState& thread);  // a new thread, as the first of its project
void show_title(App& app, const ThreadState& thread);
void show_activity(App& app, std::string_view id);  // the newest of its project from now on
std::string first_project_folder(const App& app);   // where a task can begin; home: there is none
const SidebarThread* find_sidebar_thread(const App& app, std::string_view id);

void toggle_thread_archived(App& app, std::string_view id);
void toggle_thread_pinned(App& app, std::string_view id);
void toggle_project_collapsed(App& app, std::string_view folder);
void toggle_project_pinned(App& app, std::string_view folder);
void change_project_style(App& app, std::string_view folder,
                          const std::function<void(background::ProjectStyle&)>& change);
// From the list, and from what is shown; its threads are kept. Opening the folder brings it back.
void remove_project(App& app, std::string_view folder);
void archive_threads(App& app, const std::vector<std::string>& ids);

// Throws the thread away, with its stored session.
void delete_thread(App& app, std::string id);

}  // namespace zelk::app
