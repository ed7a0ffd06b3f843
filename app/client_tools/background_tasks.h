#pragma once
#include <condition_variable>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "base/error.h"
#include "base/process/child.h"
#include "base/sync/thread.h"

namespace zelk::app {

// Shell commands that run beside the agent's work. All of them end with the window; a task that is over keeps
// the end of its output for a while.
class BackgroundTasks {
public:
    static BackgroundTasks& of_window();

    struct Look {
        std::string id, command;
        bool finished = false;
        std::optional<int> exit_code;  // none: it runs, or a signal ended it
        uint64_t seconds = 0;          // since it began
        std::string output;            // its last bytes
    };

    Result<std::string> start(std::string command, const std::string& folder);  // the id
    std::optional<Look> look(const std::string& id, size_t output_bytes) const;
    // The same once it has finished, or at the deadline. Cancelled.
    Result<std::optional<Look>> wait(const std::string& id, size_t output_bytes, Deadline until,
                                     const Cancel& cancel) const;
    bool stop(const std::string& id);  // with all that it started; false: there is none
    void stop_all();
    std::vector<Look> list() const;  // the oldest first

private:
    struct Task;
    std::shared_ptr<Task> find(const std::string& id) const;
    void forget_old();

    mutable std::mutex mutex_;
    std::map<uint64_t, std::shared_ptr<Task>> tasks_;  // by their numbers
    uint64_t last_ = 0;
};

}  // namespace zelk::app
