#pragma once
#include <deque>
#include <optional>
#include <string>

#include "engine/tui/input/terminal_clipboard.h"

namespace zelk::tui {

class Jobs;
class Screen;

// Brings what is on the clipboard: from the desktop where there is one, else through the terminal, which may
// also tell of pastes by itself. Nothing here waits.
class Paster {
public:
    Paster(Jobs& jobs, Screen& screen) : jobs_(jobs), screen_(screen) {}

    enum class Wanted { image, whatever_is_there };
    void paste(Wanted wanted);

    void read_terminal();  // after Screen::read()
    Deadline due() const { return terminal_.due(); }

    // One of the three; a notice is for the person.
    struct Came {
        std::string image, text, notice;
        std::string_view about = "images";
        bool failed{};
    };
    std::optional<Came> take();

private:
    void say(std::string_view about, std::string text, bool failed = true);
    void take_offer(const TerminalClipboard::Paste& paste);
    void take_found(TerminalClipboard::Found found);

    Jobs& jobs_;
    Screen& screen_;
    TerminalClipboard terminal_;
    std::deque<Came> came_;
};

}  // namespace zelk::tui
