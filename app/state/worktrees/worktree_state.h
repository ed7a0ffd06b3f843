#pragma once
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "app/state/worktrees/record.h"
#include "app/state/worktrees/remove.h"

namespace zelk::app {

// What is to be said of a worktree beside its status: at most one thing for each.
struct WorktreeNotice {
    enum class Kind : uint8_t {
        progress,  // git works on it
        success,
        failure,
        main_folder_dirty,  // the merge would run over work in these files
        conflicts,          // …would conflict in them
        confirm_removal,
    } kind{};
    std::string text{};
    std::vector<std::string> files{};
    RemovalReport report{};
};

// Whether a folder can have worktrees.
struct FolderGitState {
    std::string folder;
    std::optional<WorktreeBlock> block;  // what is in the way
    bool is_dirty{}, has_submodules{};
};

struct WorktreeState {
    WorktreeRecords records;                        // as the store has them
    std::map<std::string, WorktreeNotice> notices;  // by the worktree's root, as the next one
    std::map<std::string, RemovalReport> status;    // when the menu last looked

    bool for_new_tasks = false;           // "New worktree" is chosen
    std::optional<FolderGitState> probe;  // of the folder that was last worked in
    size_t starting = 0;                  // tasks whose worktree is being made
    std::set<std::string> first_turns;    // roots of tasks that no engine has kept yet
    bool show_menu = false;               // a wish to the title bar
};

}  // namespace zelk::app
