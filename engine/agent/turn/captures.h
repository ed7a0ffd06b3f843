#pragma once
#include <memory>
#include <string>
#include <vector>

#include "engine/agent/session.h"
#include "engine/policy/action.h"
#include "engine/workspace/capture/captures.h"

namespace zelk::agent {

// Keeps the files of the repositories that a turn changes, as they were before its first change and after its
// last step. What became of that stands in the session's log. The turn's thread.
class TurnCaptures {
public:
    // Null where the settings or the session don't want it.
    static std::shared_ptr<TurnCaptures> of(const AgentSession& session);

    // Where the turn will most likely change something; returns at once. Any thread.
    void begin();
    // Before that runs: waits until its repositories are kept, but not for long.
    void before(const policy::Action& action, const Cancel& cancel);
    // Where something may have changed.
    void finish();

private:
    struct Root {
        std::string folder;
        std::shared_ptr<workspace::RunningCapture> start;
        bool changed{};
    };
    explicit TurnCaptures(const AgentSession& session) : session_(session) {}
    void keep_before(const std::string& folder, std::string_view tool, const Cancel& cancel);
    void note(const workspace::CaptureResult& result) const;

    const AgentSession& session_;
    std::mutex mutex_;
    std::vector<Root> roots_;  // the workspace's first
};

}  // namespace zelk::agent
