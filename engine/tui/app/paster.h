#pragma once
#include <deque>
#include <optional>
#include <string>

#include "engine/tui/app/agents.h"
#include "engine/tui/app/loop.h"
#include "engine/tui/input/terminal_clipboard.h"

namespace zelk::tui {

class Jobs;
class Screen;

// Brings what is on the clipboard: from the desktop where there is one, else through the terminal, which may
// also tell of pastes by itself. Nothing here waits.
class Paster {
public:
    Paster(Loop& loop, Jobs& jobs, Screen& screen, const Agents& agents)
        : wake_(loop), jobs_(jobs), screen_(screen), agents_(agents) {}

    enum class Wanted { image, text, whatever_is_there };
    void paste(Wanted wanted);

    void read_terminal();  // after Screen::read()

    // One of the three; a notice is for the person.
    struct Came {
        std::string image, text, notice;
        AgentId agent{};  // that showed when it was asked for
        std::string_view about = "images";
        bool failed{};
    };
    std::optional<Came> take();

private:
    void say(std::string_view about, std::string text, bool failed = true);
    void take_offer(const TerminalClipboard::Paste& paste);
    void take_found(TerminalClipboard::Found found);

    Waker wake_;  // when the terminal should have answered
    Jobs& jobs_;
    Screen& screen_;
    const Agents& agents_;
    AgentId asked_by_{};
    TerminalClipboard terminal_;
    std::deque<Came> came_;
};

}  // namespace zelk::tui
