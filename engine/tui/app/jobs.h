#pragma once
#include <functional>
#include <list>
#include <mutex>

#include "base/files/fd.h"
#include "base/sync/cancel.h"
#include "base/sync/thread.h"

namespace zelk::tui {

// Work that the loop must not wait for. Each piece runs on a thread of its own; what it answers runs on the
// loop's, from finish().
class Jobs {
public:
    using Done = std::function<void()>;

    Jobs();
    ~Jobs();  // cancels what runs, and waits for it

    Result<void> start(const char* name, std::function<Done(const Cancel&)> work);
    int event_fd() const { return wake_.get(); }  // readable when something is done
    void finish();

private:
    struct Job {
        Thread thread;
        Done done;
        bool ended{};
    };

    Fd wake_;
    Cancel cancel_;
    std::mutex mutex_;
    std::list<Job> jobs_;
};

}  // namespace zelk::tui
