#pragma once
#include <optional>
#include <string>

#include "engine/agent/host.h"

namespace zelk::agent {

// What a model is told of where and how it runs: versions, folders, system, shell, date, model; then notes on
// the run. As it is at this moment.
Texts runtime_context(const AgentSession& session);

// Those texts stay in the instructions as they were when the conversation began, so that the provider's cache
// of them holds. When something changes, a block at the end of the conversation replaces them.
struct ToldContext {
    std::optional<Texts> at_start;
    std::string update;  // the newest such block
    std::string team;    // what it was last told of its subagents

    // The block that is due now; empty when the model knows all this.
    std::string news(const Texts& now);
};
ToldContext told_context(const History& history);

}  // namespace zelk::agent
