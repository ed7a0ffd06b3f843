#pragma once
#include <cstdint>
#include <memory>
#include <string_view>

#include "engine/tui/app/agents.h"
#include "engine/tui/app/features.h"
#include "engine/tui/app/loop.h"

namespace zelk::tui {

// Marks the moment from which no call is asked about any more: the last row says so for a while. Whoever
// begins that way has read it once, and isn't told at each start.
class FullAccessMark {
public:
    explicit FullAccessMark(Face& face);

    void follow();
    std::string_view text() const;  // empty: nothing new

private:
    Face& face_;
    AgentId agent_{};
    bool on_{}, noted_{};
    int64_t until_ms_{};
    Waker over_;
};

std::unique_ptr<Feature> mark_full_access(Face& face);

}  // namespace zelk::tui
