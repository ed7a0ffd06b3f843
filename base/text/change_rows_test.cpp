/*
 * Writes each row as one line of text, so that a whole result compares with a single string: a
 * mark, the two line numbers and the text, or for a gap its count.
 */
#include "base/text/change_rows.h"

#include <gtest/gtest.h>

#include <string>

namespace zelk {
namespace {

std::string shown(std::string_view before, std::string_view after) {
    std::string out;
    for (const ChangeRow& row : describe_change(before, after, 1).rows) {
        // Indexed by Kind, so the marks must stand in the order same, added, removed, gap.
        out += " +-~"[row.kind];
        out += row.kind == ChangeRow::gap ? std::to_string(row.skipped)
                                          : std::to_string(row.old_number) + ":" +
                                                std::to_string(row.new_number) + std::string(row.text);
        out += '\n';
    }
    return out;
}

// With one line of context, "~1" stands for the line "a" and "~2" for "e" and "f".
TEST(ChangeRows, ShowChangesWithTheirSurroundings) {
    EXPECT_EQ(shown("a\nb\nc\nd\ne\nf\ng\n", "a\nb\nC\nd\ne\nf\ng\nh\n"),
              "~1\n 2:2b\n-3:0c\n+0:3C\n 4:4d\n~2\n 7:7g\n+0:8h\n");
    EXPECT_EQ(shown("a\nb\n", "a\nb"), "~1\n 2:2b\n-3:0(trailing newline removed)\n");
    EXPECT_EQ(shown("a", "a\n"), " 1:1a\n+0:2(trailing newline added)\n");
    EXPECT_EQ(shown("a\r\n", "a\n"), "-1:0a\r\n+0:1a\n");
    EXPECT_EQ(shown("", "a"), "+0:1a\n");
    EXPECT_EQ(shown("a\n", "a\n"), "");

    FileChange change = describe_change("a\nb\n", "x\n");
    EXPECT_EQ(change.added, 1u);
    EXPECT_EQ(change.removed, 2u);
}

}  // namespace
}  // namespace zelk
