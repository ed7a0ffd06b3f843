#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace zelk::app {

// Footnotes and lists of terms, which the parser doesn't know, as quotes that begin with a mark of their own.
// The marks are no characters, so no text has them. What is code stays as it is. Tables whose header is
// underlined with less than the parser wants get more.
constexpr std::string_view kNoteMark = "\ufdd0", kTermMark = "\ufdd1", kMeaningMark = "\ufdd2";

struct MarkedText {
    std::string text;                // empty: there was nothing to mark
    std::vector<std::string> notes;  // their names, in order
};
MarkedText mark_notes_and_terms(std::string_view text);

}  // namespace zelk::app
