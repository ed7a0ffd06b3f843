#pragma once
#include <functional>
#include <memory>
#include <utility>

#include "base/error.h"
#include "base/sync/cancel.h"

namespace zelk::tui {

class Loop;

// Work of one owner: the program, an agent, a panel. Each piece runs on a thread of its own, its answer on
// the loop's. When the owner goes or stops them they are cancelled, nobody waits, and nothing of them comes
// back: an answer may use all that lives as long as its Jobs. The work itself may outlive them, and has
// copies.
class Jobs {
    struct Owner;

public:
    using Done = std::function<void()>;
    class Running {
    public:
        operator const Cancel&() const;
        void tell(Done done) const;  // before the end: an address to open, how far it is

    private:
        friend class Jobs;
        explicit Running(std::shared_ptr<Owner> owner) : owner_(std::move(owner)) {}
        std::shared_ptr<Owner> owner_;
    };

    explicit Jobs(Loop& loop);
    ~Jobs() { stop(); }
    Jobs(const Jobs&) = delete;
    Jobs& operator=(const Jobs&) = delete;

    Result<void> start(const char* name, std::function<Done(const Running&)> work);  // SystemResources
    void stop();
    bool running() const;

private:
    std::shared_ptr<Owner> owner_;  // of what runs now; another one once that was stopped
};

}  // namespace zelk::tui
