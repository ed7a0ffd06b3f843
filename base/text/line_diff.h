#pragma once
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace zelk {

// The lines of a text, without their ends (LF or CR LF). They point into it; an empty text has none.
std::vector<std::string_view> split_lines(std::string_view text);

// How one list of lines becomes another: every old line occurs once, as same or deleted, every new
// one once, as same or inserted, both in order. Where a line exists on one side only, the other
// index is that of the next.
struct LineEdit {
    enum Kind : uint8_t { same, deleted, inserted };
    uint32_t old_index{};
    uint32_t new_index{};
    Kind kind{};
    bool operator==(const LineEdit&) const = default;
};

// The shortest way. Texts with more than 2000 changed lines are cut at the lines that occur once on both
// sides, and aligned between these. Where that, too, takes too long, all old lines go and all new ones come.
std::vector<LineEdit> diff_lines(const std::vector<std::string_view>& old_lines,
                                 const std::vector<std::string_view>& new_lines);

// Changes that lie close together, with up to `context` unchanged lines around them:
// edits[first] to edits[end].
struct Hunk {
    size_t first{}, end{};
    bool operator==(const Hunk&) const = default;
};
std::vector<Hunk> group_hunks(const std::vector<LineEdit>& edits, size_t context);

// The hunks as a unified diff, without a header. Lines are made printable and cut at 2000 bytes, the whole at
// 1500 lines with a note.
std::string unified_diff(const std::vector<std::string_view>& old_lines,
                         const std::vector<std::string_view>& new_lines, const std::vector<LineEdit>& edits,
                         const std::vector<Hunk>& hunks);

}  // namespace zelk
