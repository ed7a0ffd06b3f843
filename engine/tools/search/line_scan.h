#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "base/error.h"
#include "base/text/literal.h"

namespace zelk::tools {

struct FoundLine {
    uint64_t number{};  // from 1
    std::string text;   // without its end; of a long line at least the bytes that are shown
};
struct FoundLines {
    uint64_t count = 0;
    std::vector<FoundLine> lines;
};

// Finds the lines of open files that hold a text. Uses the same memory for one file after the other, however
// long a line is; one for each thread.
class LineScanner {
public:
    // With `keep_at_most` 0 the lines are only counted.
    LineScanner(const Literal& wanted, size_t keep_at_most);

    // What isn't UTF-8 text has no lines. The path is for the trace.
    Result<FoundLines> scan(int file, std::string_view path);

private:
    void find_lines(std::string_view text);
    void add(std::string_view line);

    const Literal& wanted_;
    size_t keep_at_most_, capacity_;
    std::unique_ptr<char[]> buffer_;

    FoundLines found_;
    uint64_t line_ = 1;
    // A line that doesn't fit is looked at in pieces.
    bool in_long_line_ = false, long_line_fits_ = false;
    std::string long_line_;  // its start
};

}  // namespace zelk::tools
