#pragma once
#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

namespace zelk {

// What a change of a file looks like to those who approve, read or review it: the changed lines with their
// numbers, a few unchanged ones around them, and a gap for each longer stretch.
struct ChangeRow {
    enum Kind : uint8_t { same, added, removed, gap };
    Kind kind{};
    std::string_view text;                // of the old or the new content, without its line feed
    uint32_t old_number{}, new_number{};  // from 1, 0 on the side that lacks the line
    size_t skipped{};                     // of a gap: how many lines it stands for
    bool operator==(const ChangeRow&) const = default;
};

struct FileChange {
    std::vector<ChangeRow> rows;  // none when nothing changed
    size_t added{}, removed{};
};

// A line feed that came or went at the end of the file is a row of its own. The rows point into the contents.
FileChange describe_change(std::string_view before, std::string_view after, size_t context = 5);

}  // namespace zelk
