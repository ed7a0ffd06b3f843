#pragma once
#include <array>
#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <vector>

#include "engine/terminal/vt/grid.h"
#include "engine/terminal/vt/text_pool.h"
#include "engine/terminal/vt/vt_screen.h"

// What a VtScreen consists of, for those in this folder who store one or read it back.
namespace zelk::terminal {

struct Pen {
    Style style;
    uint32_t link{};
};

struct SavedCursor {
    int column{}, row{};
    bool wraps_next{}, origin{};
    Pen pen;
};

// What each of the two screens has of its own.
struct Page {
    Page(int columns, int rows) : grid(columns, rows), end(rows) {}
    VtGrid grid;
    int column{}, row{}, top{}, end;  // the cursor; the rows that scroll
    bool wraps_next{};                // the last column is written: the next character begins a row
    Pen pen;
    std::optional<SavedCursor> saved;
    bool wraps = true, inserts{}, origin{}, blinks = true;
    VtScreen::Cursor::Shape shape{};
};

struct ScreenData {
    explicit ScreenData(const VtScreen::Options& wanted)
        : options(wanted), page(wanted.columns, wanted.rows) {}

    VtScreen::Options options;
    Page page;
    std::optional<Page> primary;  // parked while the alternate screen is shown
    VtScreen::Modes modes;
    bool visible = true;
    std::vector<bool> tabs;
    TextPool marks, links;
    std::deque<std::string> scrollback;
    uint64_t rows_gone{};
    std::array<bool, 2> draws{};  // which of the two character sets is the one for frames
    size_t set{};                 // the one in use
    char32_t repeated{};          // what CSI b prints again
    std::string replies;

    // The character that was printed last: what belongs to it may still come. When it is in the last column,
    // what was there before it, in case it turns out to be wide and moves to the next row.
    struct Last {
        int column{}, row{};
        std::optional<std::array<VtCell, 2>> before;
        int joined = -1;  // the column of the emoji before it, when a joiner stands between the two
    };
    std::optional<Last> last;

    // The parser, which may be within a sequence.
    static constexpr size_t kMostParameters = 16;
    enum class In : uint8_t { text, escape, designation, control, string } in{};
    std::array<uint16_t, kMostParameters> numbers{};
    size_t number{};
    bool any_number{};
    char marker{};
    std::string between, string;  // intermediates; a string with its first byte
    bool string_escape{};
    std::string pending;  // the start of a character

    bool updating{};
    std::string held;
};

ScreenData& data_of(VtScreen& screen);
const ScreenData& data_of(const VtScreen& screen);

}  // namespace zelk::terminal
