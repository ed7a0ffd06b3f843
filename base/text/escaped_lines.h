#pragma once
#include <string>
#include <string_view>

namespace zelk {

// Writes text that arrives in pieces as printable lines, each between a start and an end of its own (a
// gutter, a colour). A character may be split between two pieces; tabs become four blanks.
class EscapedLines {
public:
    EscapedLines(std::string line_start, std::string line_end)
        : line_start_(std::move(line_start)), line_end_(std::move(line_end)) {}

    void write(std::string& out, std::string_view text);
    void close(std::string& out);  // the last line, when it is still open

private:
    void write_part(std::string& out, std::string_view part, bool complete);

    std::string line_start_, line_end_;
    std::string pending_;  // the start of a character
    bool at_line_start_ = true;
};

}  // namespace zelk
