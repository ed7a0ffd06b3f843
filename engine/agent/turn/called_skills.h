#pragma once
#include "engine/agent/turn/running_turn.h"

namespace zelk::agent {

// The folder's skills, as they are on disk when a turn begins.
class SkillLook {
public:
    explicit SkillLook(const AgentSession& session);  // has it begun, and waits for nothing

    // Waits until it is over, but not for long where the prompt asks for no skill: then the turn goes on with
    // those that are known. Answers what the model reads of the skills that the prompt asks for, or that were
    // `chosen` from a list by their locations. Cancelled and the errors of load_called_skills.
    Result<std::string> settle(const RunningTurn& turn, const Texts& chosen) const;

private:
    std::shared_ptr<extensions::SkillCatalog> skills_;
    uint64_t look_{};
};

}  // namespace zelk::agent
