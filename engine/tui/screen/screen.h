#pragma once
#include <memory>
#include <optional>
#include <vector>

#include "base/error.h"
#include "engine/tui/render/line.h"

namespace zelk::tui {

struct Size {
    int columns{}, rows{};
    bool operator==(const Size&) const = default;
};
struct Cursor {
    int column{}, row{};  // within `bottom` of the picture
};

// The rows of the conversation, oldest first. Those that have left the top of the screen are the terminal's
// own scrollback and are never painted again, so their text should be final by then.
class Rows {
public:
    virtual ~Rows() = default;
    virtual size_t size() const = 0;
    virtual const Line& row(size_t index) const = 0;
    virtual uint64_t generation()
        const = 0;  // grows when rows were replaced by others: a switch, a new width
};

// What the terminal should show: the end of the conversation, and under it what belongs to the person.
struct Picture {
    const Rows* conversation{};
    std::vector<Line> bottom;  // composer, cards, menus, footer
    std::optional<Cursor> cursor;
    std::optional<std::vector<Line>> full_screen;  // covers all, on the alternate screen
    uint64_t revision{};                           // for is_shown()
};

// The terminal while Zelk has it: takes it over, paints only what differs, in one write for each frame, and
// gives it back as it was however the process ends. All calls come from the thread that owns the terminal.
class Screen {
public:
    static Result<std::unique_ptr<Screen>> open(int in, int out);
    ~Screen();  // restores the terminal

    Size size() const;
    bool resized();  // since the last call

    void paint(const Picture& picture);
    // Whether all of that picture has reached the terminal: a yes to a question counts only then.
    bool is_shown(uint64_t revision) const;

    int out_fd() const;         // to poll for writing while busy()
    bool busy() const;          // output still waits for the terminal
    Result<void> write_more();  // TerminalHungUp

    void set_title(std::string_view title);
    void suspend();  // Ctrl-Z: gives the terminal back, stops, takes it again
    void repaint_all();

private:
    struct State;
    explicit Screen(std::unique_ptr<State> state);
    std::unique_ptr<State> state_;
};

}  // namespace zelk::tui
