/*
 * Turns the raw bytes of a command's two output streams into stored lines, and those into wrapped,
 * coloured rows. write() runs a small state machine for each stream, so a line or an escape
 * sequence may be cut between calls; both streams put their lines into one list, in the order the
 * lines were opened. Text and lines are charged to a shared byte budget, and once it is spent
 * further lines are only counted. finish() belongs after the last write: it settles what is still
 * open before rows are made. The row methods change nothing and append to the caller's list.
 */
#include "engine/tui/activity/command_text.h"

#include <fmt/format.h>

#include <algorithm>
#include <functional>
#include <utility>

#include "base/text/counted.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "base/text/width.h"
#include "engine/tui/render/code_rows.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {
namespace {

// last_rows() wraps no more than this many bytes of one line. The second limit is on the bytes
// kept of an escape sequence; a longer one is still read to its end.
constexpr size_t kLongLine = 16384, kMostSequence = 64;

// The bar takes four columns, so at four or fewer it is left out and the text gets them all.
Line bar_of(int columns, const Theme& theme) {
    return {{columns > 4 ? "  │ " : "", quiet(theme.tool_stdout), {}}};
}

Line note(std::string_view text, int columns, const Theme& theme) {
    Line row = bar_of(columns, theme);
    append(row, text, quiet(theme.dim));
    return fit_line(std::move(row), columns);
}

// A terminal's: every eight columns, counted from its edge.
std::string with_tab_stops(std::string_view text, int column) {
    std::string out;
    for (size_t at = 0; at < text.size();) {
        const bool tab = text[at] == '\t';
        // Behind a bar of four columns, "a" ends at column 5 and its tab becomes 8 - 5 = 3 spaces;
        // "longer" ends at 10 and gets 8 - 2 = 6, so both reach a tab stop.
        const WidthStep step = tab ? WidthStep{1, 8 - column % 8} : width_step(text, at);
        tab ? out.append(static_cast<size_t>(step.columns), ' ') : out.append(text, at, step.size);
        column += step.columns;
        at += step.size;
    }
    return out;
}

std::string more_lines(size_t count) { return fmt::format("… {} more", counted(count, "line")); }

}  // namespace

// Gives the stream's open line, opening one if there is none, or null when the budget is spent. A
// line that is already open is still returned then. The pointer holds only until lines_ grows
// again, which is why a stream keeps an index.
CommandText::TextLine* CommandText::line(Stream& stream, bool to_stderr) {
    if (stream.line == SIZE_MAX) {
        if (bytes_ >= most_bytes_) return nullptr;
        stream.line = lines_.size();
        lines_.push_back({{}, to_stderr});
        bytes_ += sizeof(TextLine);
    }
    return &lines_[stream.line];
}

void CommandText::begin_anew(Stream& stream) {
    // The mark is cleared even if no line is open. Wiped text gives its bytes back, so a progress
    // bar that rewrites itself a hundred times costs no more than one line.
    if (!std::exchange(stream.returned, false) || stream.line == SIZE_MAX) return;
    std::string& old = lines_[stream.line].text;
    bytes_ -= old.size();
    old.clear();
}

void CommandText::text(Stream& stream, bool to_stderr, std::string_view bytes) {
    TextLine* into = line(stream, to_stderr);
    if (!into) return;
    begin_anew(stream);
    // Opening a line can push bytes_ past the limit, and the inner min keeps the subtraction from
    // wrapping around. With 83 of 90 bytes used, 7 more fit.
    bytes = bytes.substr(0, most_bytes_ - std::min(most_bytes_, bytes_));
    into->text += bytes;
    bytes_ += bytes.size();
}

void CommandText::escape(Stream& stream, bool to_stderr, char c) {
    using State = Stream::State;
    const auto byte = static_cast<unsigned char>(c);
    if (stream.sequence.size() < kMostSequence) stream.sequence += c;
    switch (stream.state) {
        case State::escape:
            if (c == '[') {
                stream.state = State::control;
                return;
            }
            if (c == ']') {
                stream.state = State::command;
                return;
            }
            if (byte >= 0x20 && byte < 0x30) return;  // "(B" and such take one more
            if (byte >= 0x30 && byte < 0x7f) break;
            stream.state = State::text;
            // Not a sequence after all: what was held back is shown in printable form. The state
            // is set back first, so the next byte is read as text.
            return text(stream, to_stderr, printable(stream.sequence));
        case State::control:
            // This wipes only after a carriage return; without one the line stays as it is.
            if (c == 'K' || c == 'J') begin_anew(stream);  // they erase what stands there
            if (byte >= 0x40 && byte < 0x7f) break;
            if (byte >= 0x20 && byte != 0x7f) return;
            stream.state = State::text;
            return text(stream, to_stderr, printable(stream.sequence));
        case State::command:
            if (c == '\a') break;
            if (c == '\x1b') stream.state = State::command_escape;
            return;
        default:
            if (c == '\\') break;
            // Only an escape followed by a backslash ends the string here, so anything else leads
            // back into it, while a second escape may still start the ending.
            if (c != '\x1b') stream.state = State::command;
            return;
    }
    stream.state = State::text;
}

void CommandText::write(std::string_view bytes, bool to_stderr) {
    Stream& stream = streams_[to_stderr];
    while (!bytes.empty()) {
        // Nothing more can be stored from here, so counting line breaks is enough. An open line
        // has to see its own line break first, or it would be counted as dropped.
        if (bytes_ >= most_bytes_ && stream.line == SIZE_MAX && stream.state == Stream::State::text) {
            dropped_ += static_cast<size_t>(std::ranges::count(bytes, '\n'));
            return;
        }
        if (stream.state != Stream::State::text) {
            escape(stream, to_stderr, bytes[0]);
            bytes.remove_prefix(1);
            continue;
        }
        const size_t plain = std::min(bytes.find_first_of("\n\r\x1b"), bytes.size());
        if (plain) text(stream, to_stderr, bytes.substr(0, plain));
        if (plain == bytes.size()) return;
        const char sign = bytes[plain];
        bytes.remove_prefix(plain + 1);
        if (sign == '\x1b') {
            stream.state = Stream::State::escape;
            stream.sequence = sign;
        } else if (sign == '\r') {
            // Only a mark, as "\r\n" must keep its line: the line break below clears the mark
            // before any text can replace what is there.
            stream.returned = true;
        } else {
            // For a blank line this call is what creates it, as no text came to open one.
            if (!line(stream, to_stderr)) ++dropped_;
            stream.returned = false;
            stream.line = SIZE_MAX;
        }
    }
}

void CommandText::finish() {
    std::vector<size_t> wiped;  // lines that a progress bar left blank
    for (bool to_stderr : {false, true}) {
        Stream& stream = streams_[to_stderr];
        if (stream.state != Stream::State::text) text(stream, to_stderr, printable(stream.sequence));
        if (stream.line != SIZE_MAX && lines_[stream.line].text.empty()) wiped.push_back(stream.line);
        stream = {};
    }
    // From the highest index down, so that erasing one line does not move the other. Both streams
    // were reset above and hold no index any more.
    std::ranges::sort(wiped, std::greater());
    for (size_t line : wiped) lines_.erase(lines_.begin() + static_cast<ptrdiff_t>(line));
}

void CommandText::add_row(const TextLine& line, int columns, const Theme& theme,
                          std::vector<Line>& rows) const {
    const Line bar = bar_of(columns, theme);
    std::string shown = printable(line.text, Keep::lines_and_tabs);
    if (shown.contains('\t')) shown = with_tab_stops(shown, line_width(bar));
    Line text;
    append(text, shown, quiet(line.to_stderr ? theme.tool_stderr : theme.tool_stdout));
    wrap(text, {.columns = columns, .first = bar, .rest = bar}, rows);
}

void CommandText::rows(size_t first, size_t last, int columns, const Theme& theme,
                       std::vector<Line>& rows) const {
    for (size_t i = first; i < std::min(last, lines_.size()); ++i) add_row(lines_[i], columns, theme, rows);
}

void CommandText::end_rows(int columns, std::string_view end, const Theme& theme,
                           std::vector<Line>& rows) const {
    if (dropped_) rows.push_back(note(more_lines(dropped_), columns, theme));
    if (!end.empty()) rows.push_back(note(end, columns, theme));
}

void CommandText::last_rows(int columns, int most_rows, const Theme& theme, std::vector<Line>& rows) const {
    size_t first = lines_.size();
    std::vector<std::vector<Line>> shown;
    for (int room = most_rows; first > 0 && room > 0; --first) {
        std::vector<Line>& its = shown.emplace_back();
        const TextLine& last = lines_[first - 1];
        if (last.text.size() > kLongLine)
            add_row({std::string(utf8_suffix(last.text, kLongLine)), last.to_stderr}, columns, theme, its);
        else
            add_row(last, columns, theme, its);
        room -= static_cast<int>(its.size());
        // The topmost line may need more rows than are left, and then keeps only its last ones.
        // With room for 1 and 4 rows made, room is -3 and the first 3 go.
        if (room < 0) its.erase(its.begin(), its.begin() - room);
    }
    // The loop leaves first at the number of lines it did not reach; a line shown in part is not
    // among them.
    if (const size_t hidden = first + dropped_) {
        const std::string count = more_lines(hidden);
        std::string_view hint;
        // The hints go from short to long, so the longest that fits beside the four columns of the
        // bar wins.
        for (std::string_view each : {" (ctrl+o)", " (ctrl+o to view)"})
            if (display_width(count) + display_width(each) + 4 <= columns) hint = each;
        rows.push_back(note(count + std::string(hint), columns, theme));
    }
    for (auto its = shown.rbegin(); its != shown.rend(); ++its)
        std::ranges::move(*its, std::back_inserter(rows));
}

}  // namespace zelk::tui
