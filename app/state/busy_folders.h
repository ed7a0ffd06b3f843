#pragma once
#include <memory>
#include <string>

#include "app/state/app_state.h"
#include "base/files/file.h"

// Where tasks work at this moment. Each window tells the others by a file that it holds locked meanwhile: one
// that is killed says nothing any more.
namespace zelk::app {

class BusyFolder {
public:
    explicit BusyFolder(const std::string& folder);
    ~BusyFolder();
    BusyFolder(const BusyFolder&) = delete;
    BusyFolder& operator=(const BusyFolder&) = delete;

    // Nobody works there any more; who comes is noted all the same.
    void rest();
    // Whether another task has worked there meanwhile, be it for a moment.
    bool was_shared() const;

private:
    Folder place_;
    std::string name_;
    Result<FileLock> lock_ = fail("");
    bool was_shared_ = false;
};

// Whether a task works there, in a folder around it or in one inside it, in any window: nobody else may
// change its files then.
bool is_task_running_in(const App& app, const std::string& folder);
bool is_any_task_running_in(const std::string& folder);  // for threads that don't see the state

}  // namespace zelk::app
