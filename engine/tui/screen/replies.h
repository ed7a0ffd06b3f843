#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/terminal/style.h"

namespace zelk::tui {

// What a terminal says about its clipboard.
struct ClipboardReplies {
    std::optional<bool> mode;                         // whether it can tell what is there
    std::vector<std::optional<std::string>> packets;  // without their marks; null: broken
};

// Terminals answer questions between the keys. This takes the answers out of what came, and keeps them.
class Replies {
public:
    // What is left for the key decoder, in order. The start of an answer is kept until the rest is there.
    std::string take(std::string_view bytes);

    struct Position {
        int column{}, row{};  // from 0
    };
    // A cursor report looks like a function key with modifiers, so it counts only after a question. Of
    // several the last one stays.
    void expect_position() { ++positions_due_; }
    int positions_due() const { return positions_due_; }
    void give_up_positions() { positions_due_ = 0; }
    // "\x1b[5n" is answered when all before it was read.
    void expect_ready() { ready_due_ = true; }
    bool ready_due() const { return ready_due_; }
    bool answers_due() const { return positions_due_ > 0 || ready_due_; }
    std::optional<Position> position;
    std::optional<terminal::Colour> background;
    std::optional<bool> dark;  // the terminal's word for it, or what the background means
    bool changed{};            // it said so unasked: the background is another one now
    ClipboardReplies clipboard;
    bool tmux{};                // says that it is one; behind a connection no variable does
    bool gnu_screen{}, mosh{};  // the same
    bool attributes{};  // every terminal answers this question: nothing that was asked before still comes

private:
    // Bytes of an answer at the start of the text; 0: none is there; npos: it may be one, but isn't complete.
    size_t take_answer(std::string_view text);
    size_t take_packet(std::string_view text);
    int positions_due_{};
    bool ready_due_{};
    std::string start_;
    int64_t start_ms_{};  // when it came
};

// The colour of an "rgb:RRRR/GGGG/BBBB" with one to four digits each.
std::optional<terminal::Colour> read_reported_colour(std::string_view text);
bool is_dark(const terminal::Colour& exact);

}  // namespace zelk::tui
