#pragma once
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/sync/deadline.h"
#include "engine/config/settings_change.h"

namespace zelk::tui {

class AgentTab;
class Jobs;

// Keeps choices for later sessions; the running one has them already. They are written in the order in which
// they were made. Of those that still wait for the same key only the last one is.
class SettingSaver {
public:
    explicit SettingSaver(Jobs& jobs) : jobs_(jobs) {}

    // Says so when that failed, and when new sessions in this folder will take another value all the same.
    void save(AgentTab& tab, std::string_view about, config::UserChange change);
    void finish(Deadline deadline);  // waits until all is written

private:
    struct Choice {
        std::string about, workspace;
        config::UserChange change;
    };
    struct Queue {
        std::mutex mutex;
        std::condition_variable written;
        std::vector<Choice> waiting;
        bool writing{};
        std::optional<Choice> take_next();
    };

    Jobs& jobs_;
    std::shared_ptr<Queue> queue_ = std::make_shared<Queue>();  // the work has it too, and goes on to its end
};

}  // namespace zelk::tui
