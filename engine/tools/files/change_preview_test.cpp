/*
 * Compares previews and reviews as plain text, with one sign before each row for its kind. The
 * table runs through the ways in which the preview chooses rows, and the checks after it look at
 * the counts and at the full review. Control characters are escaped in the preview but kept in the
 * review.
 */
#include "engine/tools/files/change_preview.h"

#include <gtest/gtest.h>

namespace zelk::tools {
namespace {

std::string counted(int lines) {
    std::string text;
    for (int i = 1; i <= lines; ++i) text += std::to_string(i) + "\n";
    return text;
}

std::string show(const std::vector<DiffLine>& lines) {
    // Indexes the signs by the number of the kind, so their order must follow that of
    // DiffLine::Kind.
    std::string text;
    for (const DiffLine& line : lines)
        text += std::string(1, " +-~!"[static_cast<int>(line.kind)]) + line.text + "\n";
    return text;
}

TEST(ChangePreview, ShowsAChangeInSixLines) {
    std::string text = counted(30), other = text, twice = text;
    // The line feed in front keeps the search from matching the end of a longer number, as "3"
    // would in "13".
    other.replace(other.find("\n15\n"), 4, "\nx\ty\x1b\n");
    twice.replace(twice.find("\n25\n"), 4, "\n");
    twice.replace(twice.find("\n3\n"), 3, "\n");
    struct Case {
        std::optional<std::string> before;
        std::string after, shown;
    };
    for (const Case& c : {
             // Two changed rows in one place leave room for both neighbours. The next case changes
             // two places and gets none.
             Case{text, other, " 14\n-15\n+x    y\\x1b\n 16\n"},
             Case{text, twice, "-3\n-25\n"},
             Case{"a", "a\n", " a\n+(trailing newline added)\n"},
             Case{{}, counted(10), "+1\n+2\n+3\n~⋯ +5 omitted\n+9\n+10\n"},
             Case{{}, "", "!empty file\n"},
             Case{"", "", "!no content changes\n"},
             Case{"x\n", std::string(5000, 'y') + "\n", "-x\n+" + std::string(4093, 'y') + "...\n"},
         })
        EXPECT_EQ(show(present_change("f", c.before, c.after)->lines), c.shown);

    auto change = present_change("f", text, other);
    EXPECT_EQ(change->additions, 1u);
    EXPECT_FALSE(change->truncated);
    EXPECT_EQ(show(*change->review_lines),
              "~9 unchanged lines ⋯\n 10\n 11\n 12\n 13\n 14\n-15\n+x\ty\x1b\n 16\n 17\n 18\n 19\n 20\n~10 "
              "unchanged "
              "lines ⋯\n");
    EXPECT_EQ(show(*present_change("f", "", "\xff\n")->review_lines), "+\\xff\n");
}

}  // namespace
}  // namespace zelk::tools
