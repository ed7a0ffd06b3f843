#pragma once
#include <functional>
#include <memory>
#include <vector>

#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/prompt_area.h"
#include "engine/tui/app/terminal_reports.h"
#include "engine/tui/view/layer.h"

namespace zelk::tui {

class Loop;

// What an agent wants from the person, each on a card over the composer: a permission, an answer, a decision
// about trouble with its model. It may come while somebody types. So a card listens only once it was on the
// screen for a moment and the typing has paused, and while a text stands in the composer only after it was
// chosen with the arrows. What is typed before that goes where it went all along.
class Cards {
public:
    struct Around {
        Loop& loop;
        Layers& layers;
        AgentTab& tab;
        PromptArea& prompt;
        std::function<void()> change_model;  // as a card about trouble offers it
    };
    explicit Cards(Around around) : around_(std::move(around)) {}

    void update();  // takes up what waits now
    bool open() const;
    AgentState state() const;  // of an agent that waits for an answer; else finished

private:
    using State = std::weak_ptr<const AgentState>;  // lives as long as its card
    Around around_;
    std::vector<State> states_;  // the oldest first
    State trouble_;
};

}  // namespace zelk::tui
