#pragma once
#include <string>
#include <string_view>

#include "app/state/app_state.h"

// Which thread is shown, and the engines behind them: one process for each open thread, one that waits for
// the next new task.
namespace zelk::app {

void open_new_task(App& app);  // in the working folder; the one that is ready, where there is one
void select_thread(App& app, const SidebarThread& thread);
void select_thread(App& app, std::string_view id);  // nothing when the sidebar has no such thread
void fork_thread(App& app, std::string id);         // as a copy, which is shown then

// Throws away tasks that had no prompt yet and prepares a new one: settings that reach an engine only when it
// starts have changed.
void renew_new_task(App& app);

// Folders
void open_project_folder(App& app, std::string folder);  // an existing one; a new task begins there
void create_project_folder(App& app, std::string folder);

// The list in the sidebar
void reload_projects(App& app);
void toggle_thread_archived(App& app, std::string_view id);
void toggle_thread_pinned(App& app, std::string_view id);
void toggle_project_collapsed(App& app, std::string_view folder);
void delete_thread(App& app, std::string id);
const SidebarThread* find_sidebar_thread(const App& app, std::string_view id);

}  // namespace zelk::app
