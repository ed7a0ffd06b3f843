#include "engine/tui/activity/command_text.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/text/display.h"
#include "engine/tui/render/code_rows.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {
namespace {

constexpr size_t kMostBytes = 8 << 20, kMostLineBytes = 16384, kMostSequence = 64;

}  // namespace

CommandText::TextLine* CommandText::line(Stream& stream, bool to_stderr) {
    if (stream.line == SIZE_MAX) {
        if (bytes_ >= kMostBytes) return nullptr;
        stream.line = lines_.size();
        lines_.push_back({{}, to_stderr});
    }
    return &lines_[stream.line];
}

void CommandText::text(Stream& stream, bool to_stderr, std::string_view bytes) {
    TextLine* into = line(stream, to_stderr);
    if (!into) return;
    if (std::exchange(stream.returned, false)) into->text.clear();
    bytes = bytes.substr(0, kMostLineBytes - std::min(kMostLineBytes, into->text.size()));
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
            if (byte >= 0x20 && byte < 0x7f) break;
            stream.state = State::text;
            return text(stream, to_stderr, printable(stream.sequence));
        case State::control:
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
            if (c != '\x1b') stream.state = State::command;
            return;
    }
    stream.state = State::text;
}

void CommandText::write(std::string_view bytes, bool to_stderr) {
    Stream& stream = streams_[to_stderr];
    while (!bytes.empty()) {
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
            stream.returned = true;
        } else {
            if (!line(stream, to_stderr)) ++dropped_;
            stream.returned = false;
            stream.line = SIZE_MAX;
        }
    }
}

void CommandText::finish() {
    for (bool to_stderr : {false, true}) {
        Stream& stream = streams_[to_stderr];
        if (stream.state != Stream::State::text) text(stream, to_stderr, printable(stream.sequence));
        stream = {};
    }
}

void CommandText::rows(int columns, int most_rows, std::string_view end, const Theme& theme,
                       std::vector<Line>& rows) const {
    const Line bar{{columns > 4 ? "  │ " : "", quiet(theme.tool_stdout), {}}};
    const size_t start = rows.size(), most = static_cast<size_t>(most_rows);
    size_t hidden = dropped_;
    for (size_t i = 0; i < lines_.size(); ++i) {
        if (rows.size() - start >= most) {
            hidden += lines_.size() - i;
            break;
        }
        const Style& style = quiet(lines_[i].to_stderr ? theme.tool_stderr : theme.tool_stdout);
        Line text;
        append(text, printable(lines_[i].text, Keep::lines_and_tabs), style);
        wrap(text, {.columns = columns, .first = bar, .rest = bar}, rows);
        if (rows.size() - start > most) {
            rows.resize(start + most);
            ++hidden;
        }
    }
    if (!end.empty()) {
        Line row = bar;
        append(row, end, quiet(theme.dim));
        rows.push_back(fit_line(std::move(row), columns));
    }
    if (!hidden) return;
    const std::string count = fmt::format("… {} {} more", hidden, hidden == 1 ? "line" : "lines");
    Line more = bar;
    for (std::string_view hint : {" (ctrl+o to view)", " (ctrl+o)", ""}) {
        if (display_width(count) + display_width(hint) + 4 > columns && !hint.empty()) continue;
        append(more, count + std::string(hint), quiet(theme.dim));
        break;
    }
    rows.push_back(fit_line(std::move(more), columns));
}

}  // namespace zelk::tui
