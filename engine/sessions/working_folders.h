#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/files/folder.h"

// Where agents work at this moment, whoever started them. Each tells the others by a file that it holds
// locked meanwhile: one that is killed says nothing any more.
namespace zelk::sessions {

// Where it can't be written down, nobody hears of it, and all else goes on.
class BusyFolder {
public:
    // `task`: the session that a person sees. Who else works for it is no stranger. Empty: all others are.
    BusyFolder(const std::string& folder, std::string_view task);
    ~BusyFolder();
    BusyFolder(const BusyFolder&) = delete;
    BusyFolder& operator=(const BusyFolder&) = delete;

    // Nobody works there any more; who comes is noted all the same.
    void rest();
    // Whether another task has worked there meanwhile, be it for a moment.
    bool was_shared() const;
    // Tells the others that this file is changed here, too.
    void changes(const std::string& file) const;
    std::vector<std::string> changed_by_others() const;  // as they have told; real paths

private:
    Folder place_;
    std::string name_;
    Fd file_;
    bool was_shared_ = false;
};

// Whether a task works there, in a folder around it or in one inside it, in any process: nobody else may
// change its files then.
bool is_any_task_running_in(const std::string& folder);

// Whether who works in `task` may change files there. Both are real paths.
bool reaches(const std::string& task, const std::string& folder);

}  // namespace zelk::sessions
