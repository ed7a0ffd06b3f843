/*
 * Cuts model text into lines and words and reads its numbers. The pieces are views into the
 * caller's text, which must outlive them, and taking one shortens the view that was passed in.
 */
#include "app/studio/models/model_text.h"

#include <charconv>
#include <limits>

#include "base/text/ascii.h"
#include "base/text/cut.h"

namespace zelk::app {

std::optional<std::string_view> take_line(std::string_view& text) {
    // An empty line still comes back as a line, so only the end of the text stops a caller's loop.
    if (text.empty()) return {};
    const size_t end = text.find('\n');
    const std::string_view line = text.substr(0, end);
    text.remove_prefix(end == text.npos ? text.size() : end + 1);
    return without_return(line);
}

std::string_view take_piece(std::string_view& line) {
    size_t begin = 0;
    while (begin < line.size() && is_white_space(static_cast<unsigned char>(line[begin]))) begin++;
    size_t end = begin;
    while (end < line.size() && !is_white_space(static_cast<unsigned char>(line[end]))) end++;
    const std::string_view piece = line.substr(begin, end - begin);
    line.remove_prefix(end);
    return piece;
}

std::optional<float> read_model_number(std::string_view text) {
    // from_chars takes no leading plus, so it is removed here; "+-1" would then pass as -1 and is
    // refused.
    if (text.starts_with('+')) {
        text.remove_prefix(1);
        if (text.starts_with('-')) return {};
    }
    double value = 0;
    const char* end = text.data() + text.size();
    const auto read = std::from_chars(text.data(), end, value);
    // The whole text must be used up, so "1.5x" is refused.
    if (read.ptr != end || text.empty() || read.ec == std::errc::invalid_argument) return {};
    // Too large or too small to tell; the exponent's sign says which.
    if (read.ec == std::errc::result_out_of_range)
        value = text.find("e-") != text.npos || text.find("E-") != text.npos
                    ? 0
                    : std::numeric_limits<double>::infinity() * (text[0] == '-' ? -1 : 1);
    return static_cast<float>(value);
}

}  // namespace zelk::app
