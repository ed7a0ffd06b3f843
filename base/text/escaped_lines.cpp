/*
 * Escapes text piece by piece. Each piece is split at tabs and line feeds; what lies between goes
 * through write_part(), which opens the line if needed and keeps back the bytes of a character
 * that may go on. After the last piece close() must be called, or those bytes and the line's end
 * are missing from the output.
 */
#include "base/text/escaped_lines.h"

#include "base/text/display.h"
#include "base/text/utf8.h"

namespace zelk {

// How many bytes at the end may be the start of a character that goes on in the next piece.
static size_t unfinished_size(std::string_view text) {
    // For "\xe6\x97" the first step back finds a continuation byte, the second a lead byte of a
    // three-byte character: 3 > 2, so two bytes wait.
    for (size_t back = 1; back <= 3 && back <= text.size(); back++) {
        auto lead = static_cast<unsigned char>(text[text.size() - back]);
        if ((lead & 0xc0) == 0x80) continue;
        size_t size = lead >= 0xf0 ? 4 : lead >= 0xe0 ? 3 : lead >= 0xc2 ? 2 : 1;
        return size > back ? back : 0;
    }
    return 0;
}

void EscapedLines::write_part(std::string& out, std::string_view part, bool complete) {
    if (at_line_start_) out += line_start_;
    at_line_start_ = false;
    std::string joined;
    if (!pending_.empty()) {
        joined = std::move(pending_);
        pending_.clear();
        // part now points into joined, which lives to the end of the call, while pending_ gets new
        // contents below.
        part = joined += part;
    }
    size_t later = complete ? 0 : unfinished_size(part);
    out += printable(part.substr(0, part.size() - later));
    pending_ = part.substr(part.size() - later);
}

void EscapedLines::write(std::string& out, std::string_view text) {
    while (!text.empty()) {
        size_t end = text.find_first_of("\t\n");
        if (end == text.npos) return write_part(out, text, false);
        // A tab or line feed can't be inside a character, so bytes still held back are broken and
        // come out as escapes.
        write_part(out, text.substr(0, end), true);
        if (text[end] == '\n') {
            out += line_end_;
            out += '\n';
            at_line_start_ = true;
        } else {
            out += "    ";
        }
        text.remove_prefix(end + 1);
    }
}

void EscapedLines::close(std::string& out) {
    // A line start comes only after a complete part, so nothing is held back here and no empty
    // line is added.
    if (at_line_start_) return;
    write_part(out, {}, true);
    out += line_end_;
    at_line_start_ = true;
}

}  // namespace zelk
