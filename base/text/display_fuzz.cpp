/*
 * Gives arbitrary bytes to the text functions and requires of the results what callers count on:
 * valid UTF-8, a width or size within the limit, and steps that reach the end.
 */
#include <cstdint>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "base/text/width.h"
#include "tests/require.h"

using namespace zelk;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::string_view text(reinterpret_cast<const char*>(data), size);
    require(is_utf8(to_valid_utf8(text)));
    std::string shown = printable(text);
    // An escape is plain ASCII, so a second pass must find nothing left to change.
    require(is_utf8(shown) && printable(shown) == shown);
    for (int columns : {0, 1, 7, 80}) {
        require(display_width(fit_columns(text, columns)) <= columns);
        require(display_width(fit_words(text, columns)) <= columns);
        require(display_width(one_line(text, columns)) <= columns);
        require(cut_printable(text, columns).size() <= static_cast<size_t>(columns));
        require(cut_middle(text, columns).size() <= static_cast<size_t>(columns));
    }
    // An empty unit would leave at where it is, and the loop would not end.
    for (size_t at = 0; at < size;) {
        std::string_view unit = unbreakable_start(text.substr(at));
        require(!unit.empty());
        at += unit.size();
    }
    return 0;
}
