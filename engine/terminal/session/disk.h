#pragma once
#include <atomic>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/sync/deadline.h"
#include "base/sync/thread.h"
#include "engine/terminal/session/budget.h"
#include "engine/terminal/session/events.h"
#include "engine/terminal/session/journal.h"

namespace zelk::terminal {

// Makes safe what terminals print: in groups, 50 ms after the first of them, on a thread of its own, so that
// no terminal waits for the disk. For all terminals of one owner.
class Disk {
public:
    // `owners`: see Budget.
    explicit Disk(Folder state, std::string owners = {}, uint64_t most = kMostOfAll)
        : state_(std::move(state)), budget_(std::move(owners), most) {}
    ~Disk();  // all is written

    const Folder& state() const { return state_; }

    struct Group {  // the last one of a terminal counts
        std::shared_ptr<const TerminalRecord> record;
        std::vector<Journal::File> unsynced;  // they come before the record
        std::string checkpoint{};             // the file that the record tells of; empty: as before
        std::vector<TerminalEvent> events{};
    };
    void save(Group group, bool soon);
    // All terminals together hold more than they may.
    bool is_tight() const { return tight_; }
    // Until all that was saved so far is on the disk.
    void settle();

private:
    void run();
    void write(const Group& group);

    const Folder state_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::map<std::string, Group, std::less<>> waiting_;
    Deadline due_;
    bool writing_{}, closing_{};
    uint64_t written_ = 0;  // how often all that waited has been
    struct Files {
        uint64_t journal{}, checkpoint{};  // removed up to this one; written last
        uint64_t size{};
    };
    std::map<std::string, Files, std::less<>> files_;  // of the thread, by terminal
    Budget budget_;                                    // of the thread
    std::atomic<bool> tight_ = false;                  // what that says
    Thread thread_;
};

}  // namespace zelk::terminal
