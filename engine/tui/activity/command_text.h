#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/tui/render/line.h"

namespace zelk::tui {

struct Theme;

// What a command prints, as lines: colours and cursor moves are left out, and text after a lone carriage
// return replaces its line, as on a terminal. The two streams may come in pieces that cut anything.
class CommandText {
public:
    CommandText() = default;
    explicit CommandText(size_t most_bytes)
        : most_bytes_(most_bytes) {}  // of memory; lines behind them are only counted
    void write(std::string_view bytes, bool to_stderr);
    void finish();
    bool empty() const { return lines_.empty(); }

    // Lines of it behind a bar; behind the last of them, how many are missing and how the command ended.
    size_t lines() const { return lines_.size(); }
    void rows(size_t first, size_t last, int columns, const Theme& theme, std::vector<Line>& rows) const;
    void end_rows(int columns, std::string_view end, const Theme& theme, std::vector<Line>& rows) const;
    // What it printed last, in so many rows, and how many lines there are above.
    void last_rows(int columns, int most_rows, const Theme& theme, std::vector<Line>& rows) const;

private:
    struct TextLine {
        std::string text;
        bool to_stderr{};
    };
    struct Stream {
        enum class State : uint8_t { text, escape, control, command, command_escape } state{};
        std::string sequence;  // the escape sequence that is being read
        bool returned{};       // a carriage return came last: what follows replaces the line
        size_t line = SIZE_MAX;
    };
    void begin_anew(Stream& stream);  // after a carriage return
    void text(Stream& stream, bool to_stderr, std::string_view bytes);
    void escape(Stream& stream, bool to_stderr, char c);
    TextLine* line(Stream& stream, bool to_stderr);
    void add_row(const TextLine& line, int columns, const Theme& theme, std::vector<Line>& rows) const;

    size_t most_bytes_ = 8 << 20;
    std::vector<TextLine> lines_;
    size_t bytes_ = 0, dropped_ = 0;  // dropped: lines that were too many to keep
    Stream streams_[2];
};

}  // namespace zelk::tui
