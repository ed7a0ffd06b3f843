#pragma once
#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "engine/terminal/vt/grid.h"

namespace zelk::terminal {

struct ScreenData;

// A terminal without a window: takes what a program writes and holds what a person would see. Anything may be
// fed; what isn't understood, or is too long to be meant, changes nothing. Rows and columns count from 0.
class VtScreen {
public:
    struct Options {
        int columns = 80, rows = 24;
        size_t scrollback = 0;          // how many rows that left the top are kept
        bool line_feed_returns = true;  // output that comes without carriage returns lies as it was meant
    };
    VtScreen() : VtScreen(Options{}) {}
    explicit VtScreen(const Options& options);
    ~VtScreen();
    VtScreen(VtScreen&&) noexcept;

    // At most 262144 cells.
    static bool is_size(int columns, int rows);

    // A synchronized update shows when it is complete.
    void feed(std::string_view bytes);
    void resize(int columns, int rows);
    // What the terminal answers to the program's questions since the last call.
    std::string take_replies();
    // Gets the sequences that mean nothing to the screen itself, without their ESC and end: titles
    // ("]0;name"), questions for colours ("]11;?"), progress.
    void on_other(std::function<void(std::string_view)> take);

    int columns() const;
    int rows() const;
    std::string row_text(int row) const;  // without blanks at its end
    std::string text() const;             // all rows, with line feeds between them
    const VtCell& cell(int column, int row) const;
    std::string_view link(const VtCell& cell) const;  // its address
    const std::deque<std::string>& scrollback() const;
    uint64_t rows_gone() const;  // that have ever left the top or were wiped, kept or not

    struct Cursor {
        int column{}, row{};
        bool visible = true, blinks = true;
        enum class Shape : uint8_t { block, underline, bar } shape{};
    };
    Cursor cursor() const;

    // What whoever sends keys to the program must know.
    struct Modes {
        bool alternate_screen{}, cursor_keys{}, keypad{}, bracketed_paste{}, focus{}, extended_keys{};
        uint8_t mouse{};  // bits: 1000, 1002, 1003, 1005, 1006, 1015
        bool wraps = true, inserts{}, origin{};
        bool operator==(const Modes&) const = default;
    };
    const Modes& modes() const;

private:
    friend ScreenData& data_of(VtScreen& screen);
    friend const ScreenData& data_of(const VtScreen& screen);
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace zelk::terminal
