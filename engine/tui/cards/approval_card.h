#pragma once
#include <optional>
#include <string>
#include <vector>

#include "engine/policy/action.h"
#include "engine/tui/input/key.h"
#include "engine/tui/render/line.h"

namespace zelk::tui {

struct Theme;

// While somebody types, no request takes their keys, and none is answered by them.
inline constexpr int64_t kTypingPauseMs = 700;

// The prompt for one request: exactly what will run, three choices, and room for a word to the model. What
// the model wrote stands in rows of its own and can't reach the texts around it.
class ApprovalCard {
public:
    explicit ApprovalCard(policy::ApprovalRequest request);

    // The answer, once a key gives one. Keys that mean nothing here are swallowed all the same.
    std::optional<policy::ApprovalAnswer> key(const Key& key);

    std::vector<Line> view(int columns, int max_rows, const Theme& theme) const;
    // All of the request, for a screen of its own; worth offering when view() cut something.
    std::vector<Line> whole(int columns, const Theme& theme) const;
    bool hides_command() const;  // view() had no room for all of it: it must be read before a yes

private:
    struct Option {
        policy::ApprovalAnswer::Choice choice{};
        std::string label, note{};
    };
    std::vector<Line> request_rows(int columns, const Theme& theme) const;
    policy::ApprovalAnswer choose(size_t option) const;

    policy::ApprovalRequest request_;
    std::vector<Option> options_;
    size_t selected_ = 0;
    bool amending_ = false;
    int64_t typing_until_ = 0;
    mutable bool cut_ = false;
};

}  // namespace zelk::tui
