#pragma once
#include "engine/agent/subagents/child_agent.h"
#include "engine/agent/subagents/team.h"

namespace zelk::agent {

// One subagent, whether it works or sleeps. Its members change under the team's lock, and only by who holds
// it.
struct Team::Entry {
    std::string id, work_id;  // id: its session's, once it has one
    sessions::ChildSpawn spawn;
    Route route;                                          // that it began with
    std::shared_ptr<const config::AgentProfile> profile;  // null: the main one, or it wasn't read yet
    std::unique_ptr<ChildAgent> agent;                    // null: it sleeps
    std::optional<AgentSession> kept;                     // of one that sleeps and isn't saved
    std::shared_ptr<TurnHost> view;                       // who shows it
    std::optional<ChildOutcome> outcome;                  // of its last work
    std::string failure;                                  // why that failed
    bool is_new = true, working = false, gone = false, stopped_by_user = false;
    bool held = false;   // somebody starts, stops or ends it
    unsigned asked = 0;  // calls into `agent` without holding it: it stays for them
};

// For who changes an entry: one at a time. Not held: it is gone, or the wait was cancelled.
class Team::Hold {
public:
    Hold(const Team& team, EntryRef entry, const Cancel& cancel = Cancel::never()) : team_(team) {
        if (!entry) return;
        std::unique_lock lock(team_.mutex_);
        auto waited =
            wait_until(lock, team_.changed_, {}, cancel, [&] { return !entry->held || entry->gone; });
        if (!waited || entry->gone) return;
        entry->held = true;
        entry_ = std::move(entry);
    }
    ~Hold() {
        if (!entry_) return;
        std::lock_guard lock(team_.mutex_);
        entry_->held = false;
        team_.changed_.notify_all();
    }
    Hold(const Hold&) = delete;
    Hold& operator=(const Hold&) = delete;

    explicit operator bool() const { return entry_ != nullptr; }
    Entry& operator*() const { return *entry_; }
    Entry* operator->() const { return entry_.get(); }

private:
    const Team& team_;
    EntryRef entry_;
};

}  // namespace zelk::agent
