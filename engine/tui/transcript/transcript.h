#pragma once
#include <memory>
#include <string>
#include <vector>

#include "engine/agent/events.h"
#include "engine/tui/screen/screen.h"

namespace zelk::tui {

struct Theme;

// One agent's conversation as rows for the screen. It takes a turn's events as they come and the stored
// history at once; rows are made for one width and theme, block by block, and kept until a block changes.
class Transcript : public Rows {
public:
    Transcript();
    ~Transcript() override;

    void load(const History& history);
    void apply(const agent::SessionEvent& event);
    void add_notice(std::string text);
    void tick(int64_t now_ms);  // lets streamed text flow and running calls show their time

    void set_layout(int columns, const Theme& theme);
    size_t size() const override;
    const Line& row(size_t index) const override;
    uint64_t generation() const override;

    // The whole conversation with nothing folded, as ctrl+o shows it.
    std::vector<Line> full_view() const;
    std::string last_answer() const;  // for /copy

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace zelk::tui
