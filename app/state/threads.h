#pragma once
#include <string>
#include <string_view>

#include "app/state/app_state.h"

// Which thread is shown, and the engines behind them: one process for each open thread, and one that waits
// for the next new task.
namespace zelk::app {

void open_new_task(App& app);  // in the working folder; the one that is ready, where there is one
void select_thread(App& app, const SidebarThread& thread);
void select_thread(App& app, std::string_view id);  // nothing when the sidebar has no such thread
void show_thread(App& app, const std::string& id, const std::string& folder);  // one that is open
void fork_thread(App& app, std::string id);  // as a copy, which is shown then
void reconnect(App& app);                    // the shown thread, whose engine is gone
void take_first_words(App& app);             // of new tasks that a killed window left without a session
std::string preparing_notice();              // stands until a new task can begin
std::string reconnecting_notice();           // stands until it is there again

void open_project_folder(App& app, std::string folder);    // a new task begins there
void create_project_folder(App& app, std::string folder);  // with all that is missing above it

// Starts the engine for the next new task in the working folder, unless there is one.
void prepare_new_task(App& app);
// The same, after throwing away those that had no prompt yet: settings that an engine
// reads at its start changed.
void renew_new_task(App& app);

void use_thread(App& app, const std::string& id);    // as the last one; others long unused leave the memory
void close_thread(App& app, const std::string& id);  // its engine ends; the conversation is stored

}  // namespace zelk::app
