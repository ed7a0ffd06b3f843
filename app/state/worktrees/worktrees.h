#pragma once
#include <string>
#include <vector>

#include "app/state/app_state.h"

// What the window does with the worktrees of its tasks. All of it on the UI thread; git runs behind the
// scenes, and what comes of it stands in `App::worktrees`.
namespace zelk::app {

void read_worktrees(App& app);   // the list, from the store
void sweep_worktrees(App& app);  // finishes what a killed window had begun
bool is_worktree_busy(const App& app, const WorktreeRecord& record);  // with a task or with git

// The menu of a worktree (app/chat/worktree_menu.h), and what its buttons do.
void worktree_menu_opens(App& app, const WorktreeRecord& record);
void start_worktree_check(App& app, const WorktreeRecord& record, bool for_removal);
void merge_worktree(App& app, const WorktreeRecord& record);
void remove_confirmed_worktree(App& app, const WorktreeRecord& record, const RemovalReport& confirmed);
void cancel_removal(App& app, const std::string& root);
void ask_agent_to_resolve(App& app, const WorktreeRecord& record, const std::vector<std::string>& files);

// Before something is said to a task there. False, with a notice, while git works on it.
bool prepare_worktree_for_message(App& app, const std::string& folder);

// The base no longer has all that is there.
void note_new_work(App& app, const std::string& folder);

// The worktree that would be left without a task if this one were deleted, or nullptr.
const WorktreeRecord* last_task_of_worktree(const App& app, std::string_view thread);

// For open threads whose worktree is gone, by our doing or another window's: they go on in their project.
void leave_removed_worktrees(App& app);

}  // namespace zelk::app
