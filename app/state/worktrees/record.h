#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "background/store/app_store.h"

// Which tasks work in a git worktree of their own: one list for all windows, in the store.
namespace zelk::app {

struct WorktreeRecord {
    std::string project;  // the folder that the task belongs to
    std::string repo;     // the main folder: its branch takes the task's work in
    std::string root;     // the worktree
    std::string cwd;      // what `project` is there
    std::string branch, base;
    uint64_t created{};  // milliseconds since 1970
    bool merged{};       // and nothing was said to the task since, nor taken back
    bool removed{};      // the record stays: the task belongs to its project
    bool operator==(const WorktreeRecord&) const = default;
};
using WorktreeRecords = std::vector<WorktreeRecord>;

// What is noted before git makes, merges or removes a worktree, and forgotten when that has ended: a window
// that was killed meanwhile leaves it to the next one (app/state/worktrees/sweep.h).
struct BegunWork {
    enum class Kind : uint8_t { make, merge, remove } kind{};
    std::string root;
    std::string message;  // what the task was to begin with
    int64_t process{};    // of the window that does it
    std::string identity;
};

WorktreeRecords stored_worktrees(const background::AppStore& store);
std::vector<BegunWork> begun_works(const background::AppStore& store);

// Reads both lists, changes and writes them, alone among all windows.
Result<void> change_worktrees(
    background::AppStore& store,
    const std::function<void(WorktreeRecords& records, std::vector<BegunWork>& begun)>& change);

// By this window, from now on until end_work(). One that is to be made comes to the list with it.
Result<void> begin_work(background::AppStore& store, BegunWork::Kind kind, const WorktreeRecord& record,
                        std::string_view message = {});
Result<void> end_work(background::AppStore& store, const std::string& root);

// The one that a folder lies in, or nullptr.
const WorktreeRecord* find_worktree(const WorktreeRecords& records, std::string_view folder);
const WorktreeRecord* find_live_worktree(const WorktreeRecords& records, std::string_view folder);
// Which project a task belongs to that works there.
std::string resolve_project_root(const WorktreeRecords& records, const std::string& folder);
// Where such a task works now: in its project once the worktree is gone. Looks at the disk.
std::string effective_task_folder(const WorktreeRecords& records, const std::string& folder);

}  // namespace zelk::app
