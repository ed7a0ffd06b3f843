#pragma once
#include <sys/types.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/sync/cancel.h"

namespace zelk {

// A process and everything that it started, as far as /proc tells. A member is only ever signalled while its
// number still belongs to the process that was found under it. For one thread at a time.
class ProcessTree {
public:
    explicit ProcessTree(pid_t root) : root_{root} {}

    // Looks for new descendants. A root that has ended is no error: what it started is still watched.
    Result<void> look();
    // The same for a process that adopts what its descendants leave behind: takes in its own children too,
    // reaps those that ended (but never the root) and forgets what is gone.
    Result<void> look_and_reap();

    struct Tally {
        uint64_t signalled = 0;
        uint64_t elsewhere = 0;  // skipped: they left the session
    };
    // Children before their parents. KILL stops all of them first, so that none can start another between
    // the kills. Members in the `spared` process group (the caller's own) get nothing.
    Tally signal(int signal, pid_t spared_group = 0);
    // KILL for those that are still in that session.
    Tally kill_in_session(pid_t session);

    // Stops the tree, and looks again, until nothing new turns up: a KILL after this reaches also what was
    // just being started. `what` begins the lines of the trace.
    void freeze(std::string_view what);

    bool alive() const;

    std::vector<pid_t> descendants() const;

private:
    struct Member {
        pid_t pid = 0;
        uint64_t start_time = 0;
        bool stopped_by_us = false;
    };
    Result<void> add_children_of(Member parent);
    void send(Member& member, int signal, pid_t spared_group, pid_t session, Tally& tally);
    Tally kill_all(pid_t spared_group, pid_t session);
    void unreadable(pid_t pid);

    Member root_;
    bool root_found_ = false, told_unreadable_ = false;
    std::vector<Member> members_;  // in the order in which they were found
};

// Ends a tree step by step, for a loop that calls it again and again: TERM once, then KILL when the grace has
// passed, or at once when forced.
class TreeEnding {
public:
    explicit TreeEnding(int64_t grace_ms) : grace_ms_(grace_ms) {}
    void step(ProcessTree& tree, bool forced, int64_t now_ms, pid_t spared_group = 0);

private:
    int64_t grace_ms_, asked_at_ = -1;
    bool killed_ = false;
};

// Kills what runs in the session that an unreaped child of ours led, and waits up to a second for its end.
// Whether there was anything. `leader_too`: of a terminal that still has it.
bool end_led_session(pid_t leader, bool leader_too = false);

}  // namespace zelk
