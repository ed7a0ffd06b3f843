#pragma once
#include <optional>
#include <string>
#include <vector>

#include "engine/policy/action.h"
#include "engine/tui/input/key.h"
#include "engine/tui/render/line.h"

namespace zelk::tui {

struct Theme;

// The prompt for one request: exactly what will run, three choices, and room for a word to the model. What
// the model wrote stands in rows of its own and can't reach the texts around it.
class ApprovalCard {
public:
    explicit ApprovalCard(const policy::ApprovalRequest& request);

    // The answer, once a key gives one. Keys that mean nothing here are swallowed all the same.
    std::optional<policy::ApprovalAnswer> key(const Key& key);

    std::vector<Line> view(int columns, int max_rows, const Theme& theme) const;
    // All of the request, for a screen of its own; worth offering when view() cut something.
    std::vector<Line> whole(int columns, const Theme& theme) const;
    bool cut() const { return cut_; }

private:
    std::vector<Line> request_rows(int columns, const Theme& theme) const;
    policy::ApprovalAnswer choose(int option) const;

    const policy::ApprovalRequest& request_;
    int selected_ = 0;
    bool amending_ = false;
    std::string note_;
    mutable bool cut_ = false;
};

}  // namespace zelk::tui
