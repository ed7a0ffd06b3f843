#include <cstdint>

#include "base/text/utf8.h"
#include "engine/terminal/vt/vt_screen.h"
#include "tests/require.h"

using namespace zelk;
using namespace zelk::terminal;

// What a program may write. The first two bytes choose the screen's size and in what pieces the rest arrives:
// how it is cut changes nothing, and no wide character is ever split.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size < 2) return 0;
    std::string_view bytes(reinterpret_cast<const char*>(data) + 2, size - 2);
    VtScreen::Options options{.columns = 1 + data[0] % 16, .rows = 1 + data[0] / 16, .scrollback = 8};
    VtScreen whole(options), cut(options);
    whole.feed(bytes);
    for (size_t at = 0, piece = 1 + data[1] % 8; at < bytes.size(); at += piece)
        cut.feed(bytes.substr(at, piece));
    // But for emoji that only their last part makes one, or too wide: the screen shows what has come.
    if (!bytes.contains("\u200d") && (options.columns > 1 || !bytes.contains("\ufe0f"))) {
        require(whole.text() == cut.text() && whole.take_replies() == cut.take_replies());
        require(whole.scrollback() == cut.scrollback() && whole.modes() == cut.modes());
    }

    for (int resized = 0; resized < 2; resized++) {
        require(is_utf8(whole.text()));
        VtScreen::Cursor cursor = whole.cursor();
        require(cursor.column >= 0 && cursor.column < whole.columns());
        require(cursor.row >= 0 && cursor.row < whole.rows());
        for (int row = 0; row < whole.rows(); row++)
            for (int column = 0; column < whole.columns(); column += whole.cell(column, row).width) {
                int width = whole.cell(column, row).width;
                require(width == 1 || (width == 2 && column + 1 < whole.columns()));
                require(width == 1 || whole.cell(column + 1, row).width == 0);
                whole.link(whole.cell(column, row));
            }
        whole.resize(1 + data[1] % 16, 1 + data[1] / 16);
        whole.feed(bytes);
    }
    return 0;
}
