#pragma once
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engine/agent/events.h"
#include "engine/tui/cards/attention.h"
#include "engine/tui/input/key.h"
#include "engine/tui/render/line.h"

namespace zelk::tui {

// What can be done about trouble with the model that only the person can end.
enum class WaitAction { retry, sign_in, use_gemini_key, change_model, open_screen, stop };

class WaitCard {
public:
    explicit WaitCard(const agent::TurnState& state, std::string subagent = {});  // whose it is, if one's
    void update(const agent::TurnState& state);  // the same trouble, a second later

    bool key(const Key& key);  // whether it means something here
    std::optional<WaitAction> take_action() { return std::exchange(action_, std::nullopt); }

    std::vector<Line> view(int columns, int rows, const Theme& theme,
                           Attention attention = Attention::listens) const;

private:
    std::string label(WaitAction action) const;

    std::string trouble_, detail_;
    std::optional<agent::TurnFailureKind> need_;
    const std::string subagent_;
    std::vector<WaitAction> actions_;
    size_t selected_ = 0;
    std::optional<WaitAction> action_;
};

}  // namespace zelk::tui
