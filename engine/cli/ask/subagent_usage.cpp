/*
 * Adds up token usage for each subagent of a run. The host that listen returns hears one
 * subagent's events, makes another host for each child that begins below it, and all of them write
 * to one list behind one mutex, which all copies out. The hosts share ownership of that list, so
 * one that outlasts the SubagentUsages object still has somewhere to write.
 */
#include "engine/cli/ask/subagent_usage.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "engine/conversation/usage.h"

namespace zelk::cli {

struct SubagentUsages::Shared {
    std::mutex mutex;
    std::vector<SubagentUsage> subagents;
};

class SubagentUsages::Listener final : public agent::TurnHost {
public:
    Listener(std::shared_ptr<Shared> shared, const agent::AgentSession& subagent)
        : shared_(std::move(shared)), id_(subagent.setup.session_id), name_(subagent.setup.agent_name) {}

    void report(const agent::SessionEvent& event) override {
        const auto* end = std::get_if<agent::TurnEnd>(&event);
        if (!end && !std::holds_alternative<agent::PromptBegun>(event)) return;
        std::lock_guard lock(shared_->mutex);
        auto& all = shared_->subagents;
        auto known = std::ranges::find(all, id_, &SubagentUsage::id);
        // The entry is made at the first PromptBegun or TurnEnd, not in listen, so a subagent
        // without turns isn't listed. A later turn under the same id adds to the same entry.
        if (known == all.end()) known = all.insert(all.end(), {.name = name_, .id = id_, .usage = {}});
        if (end) conversation::add_usage(known->usage, end->usage);
    }
    std::shared_ptr<agent::TurnHost> child_begins(const agent::AgentSession& subagent) override {
        return std::make_shared<Listener>(shared_, subagent);
    }

private:
    const std::shared_ptr<Shared> shared_;
    const std::string id_, name_;
};

std::shared_ptr<SubagentUsages::Shared> SubagentUsages::make_shared() { return std::make_shared<Shared>(); }

std::shared_ptr<agent::TurnHost> SubagentUsages::listen(const agent::AgentSession& subagent) {
    return std::make_shared<Listener>(shared_, subagent);
}

std::vector<SubagentUsage> SubagentUsages::all() const {
    std::lock_guard lock(shared_->mutex);
    return shared_->subagents;
}

}  // namespace zelk::cli
