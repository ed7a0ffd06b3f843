#pragma once
#include <memory>
#include <vector>

#include "engine/tui/app/agents.h"
#include "engine/tui/app/terminal_reports.h"

namespace zelk::tui {

struct Face;

// What agents want from the person, each on a card over the composer: a permission, an answer, a decision
// about trouble with a model. It shows with its agent, and with those that this one works for. It may come
// while somebody types. So a card listens only once it was on the screen for a moment and the typing has
// paused, and where a text stood beside it only after somebody turned to it with the arrows. What is typed
// before that goes where it went all along, but for keys that would choose from the card: they do nothing.
class Cards {
public:
    explicit Cards(Face& face) : face_(face) {}

    void update();                          // takes up what waits now
    bool open(AgentId agent) const;         // one of this agent's
    AgentState state(AgentId agent) const;  // of an agent that waits for an answer; else finished

private:
    struct Open {
        AgentId agent{};
        bool trouble{};
        std::weak_ptr<const AgentState> state;  // lives as long as its card
    };
    Face& face_;
    std::vector<Open> open_;  // the oldest first
};

}  // namespace zelk::tui
