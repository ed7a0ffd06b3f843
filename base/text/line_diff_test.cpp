/*
 * Checks how texts are split, compared, grouped and printed, through the public functions. `shown`
 * squeezes edits into one sign each, `unified` runs the whole chain from two texts to the printed
 * diff, and `same_lines` replays the edits and returns how many lines stay. That number lets the
 * tests on random and large texts judge whether a diff is right and how short it is, without
 * spelling out its edits.
 */
#include "base/text/line_diff.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace zelk {
namespace {

using Lines = std::vector<std::string_view>;

std::string shown(const std::vector<LineEdit>& edits) {
    std::string out;
    // The kind is the index into the signs, so they must stand in the order of the enumerators:
    // same, deleted, inserted.
    for (const LineEdit& edit : edits) out += "=-+"[edit.kind];
    return out;
}

std::string unified(std::string_view before, std::string_view after, size_t context) {
    // The lines are views into `before` and `after`, so both must outlive the call of unified_diff
    // below.
    Lines old_lines = split_lines(before), new_lines = split_lines(after);
    std::vector<LineEdit> edits = diff_lines(old_lines, new_lines);
    return unified_diff(old_lines, new_lines, edits, group_hunks(edits, context));
}

// How many lines stay. The edits must lead from one text to the other.
size_t same_lines(const Lines& old_lines, const Lines& new_lines) {
    uint32_t x = 0, y = 0;
    size_t same = 0;
    for (const LineEdit& edit : diff_lines(old_lines, new_lines)) {
        // Each edit must carry the next index of both sides, even of the side it doesn't touch. So
        // a line that is skipped, repeated or out of order fails here.
        if (edit.old_index != x || edit.new_index != y ||
            (edit.kind == LineEdit::same && old_lines.at(x) != new_lines.at(y))) {
            ADD_FAILURE() << "wrong edit at " << x << ", " << y;
            return 0;
        }
        same += edit.kind == LineEdit::same;
        // A same line moves both indexes, a deleted one x, an inserted one y. For "-=+" between
        // two lists of two lines, (x, y) goes from (0, 0) to (1, 0), (2, 1) and (2, 2).
        x += edit.kind != LineEdit::inserted;
        y += edit.kind != LineEdit::deleted;
    }
    // Without these two checks, edits that stop before the end of a text would pass.
    EXPECT_EQ(x, old_lines.size());
    EXPECT_EQ(y, new_lines.size());
    return same;
}

TEST(LineDiff, SplitsLines) {
    EXPECT_EQ(split_lines(""), Lines{});
    EXPECT_EQ(split_lines("a\n\nb\r\n"), (Lines{"a", "", "b"}));
    // A carriage return at the very end is dropped even without a line feed after it, but one
    // only: "\r\r" leaves "\r".
    EXPECT_EQ(split_lines("\r\n\r\r"), (Lines{"", "\r"}));
}

TEST(LineDiff, PutsDeletionsFirst) {
    EXPECT_EQ(shown(diff_lines({"a"}, {"b"})), "-+");
    // Keeping "a" would be as short as keeping "b". The one that deletes sooner is expected.
    EXPECT_EQ(shown(diff_lines({"a", "b"}, {"b", "a"})), "-=+");
    EXPECT_EQ(shown(diff_lines({}, {})), "");
    EXPECT_EQ(diff_lines({}, {"a", "b"}),
              (std::vector<LineEdit>{{0, 0, LineEdit::inserted}, {0, 1, LineEdit::inserted}}));
}

// Whatever the texts are, the edits must lead from one to the other, and take no more changes than a plain
// dynamic program finds.
TEST(LineDiff, IsRightAndShortest) {
    // The fixed seed makes a failing round come again. Few letters in up to 11 lines give many
    // repeated ones, where several alignments compete.
    std::mt19937 random(7);
    constexpr std::string_view kLetters = "abcd";
    for (int round = 0; round < 300; round++) {
        Lines old_lines(random() % 12), new_lines(random() % 12);
        for (Lines* lines : {&old_lines, &new_lines}) {
            for (std::string_view& line : *lines) line = kLetters.substr(random() % 4, 1);
        }
        // common[i][j] is the most lines that the first i old and the first j new ones can keep in
        // order; row and column 0 stay 0. The changes number old + new - 2 * common, so the most
        // kept lines mean the fewest changes.
        size_t common[13][13] = {};
        for (size_t i = 1; i <= old_lines.size(); i++) {
            for (size_t j = 1; j <= new_lines.size(); j++) {
                common[i][j] = old_lines[i - 1] == new_lines[j - 1]
                                   ? common[i - 1][j - 1] + 1
                                   : std::max(common[i - 1][j], common[i][j - 1]);
            }
        }
        EXPECT_EQ(same_lines(old_lines, new_lines), common[old_lines.size()][new_lines.size()]);
    }
}

TEST(LineDiff, GivesUpOnTextsWithLittleInCommon) {
    std::vector<std::string> texts;
    // All strings are in place before views of them are taken: a short string may hold its bytes
    // within itself, and these move when the vector grows.
    for (int i = 0; i < 2002; i++) texts.push_back(std::to_string(i));
    auto changes = [&](size_t removed, size_t added) {
        // A line that both share lies in the middle of the old lines, and is found only
        // while they are aligned: as it occurs twice, they aren't cut there.
        Lines old_lines(texts.begin(), texts.begin() + removed), new_lines(added, "new");
        old_lines.insert(old_lines.end(), {"shared", "shared", "old"});
        new_lines.push_back("shared");
        new_lines.push_back("new");
        return same_lines(old_lines, new_lines);
    };
    // 1000 old and 1002 new lines share one: 999 go and 1001 come, which makes 2000 changes, just
    // within the limit.
    EXPECT_EQ(changes(997, 1000), 1);
    // One more old line makes 2001 changes, so everything is replaced and even the shared line
    // isn't kept.
    EXPECT_EQ(changes(998, 1000), 0);
}

TEST(LineDiff, AlignsLargeEditsBetweenLinesThatOccurOnce) {
    std::vector<std::string> texts;
    // Every fifth line is the same brace. It can't serve as a place to cut, and is kept only if
    // the parts between the cuts are aligned as well.
    for (int i = 0; i < 10000; i++) texts.push_back(i % 5 == 0 ? "}" : std::to_string(i));
    const Lines old_lines(texts.begin(), texts.end());
    Lines new_lines = old_lines;
    for (size_t i = 0; i < new_lines.size(); i += 9) new_lines[i] = "new";  // 1112 lines
    EXPECT_EQ(same_lines(old_lines, new_lines), 10000 - 1112);
    std::swap(new_lines[11], new_lines[9988]);  // lines that moved must not hide what lies between
    EXPECT_EQ(same_lines(old_lines, new_lines), 10000 - 1112 - 2);
    // A part that was rewritten whole leaves the others aligned.
    std::fill(new_lines.begin() + 3000, new_lines.begin() + 6000, "new");
    // Of the 1112 lines replaced before, 333 lie in the rewritten part, which leaves 779 among the
    // other 7000.
    EXPECT_EQ(same_lines(old_lines, new_lines), 7000 - 779 - 2);
}

TEST(LineDiff, WritesUnifiedHunks) {
    // With one line of context, the five unchanged lines between the changes are too many to join
    // them. In the next case a single one lies between, and one hunk holds both.
    EXPECT_EQ(unified("1\n2\n3\n4\n5\n6\n7\n8\n9\n", "1\ntwo\n3\n4\n5\n6\n7\neight\n9\n", 1),
              "@@ -1,3 +1,3 @@\n 1\n-2\n+two\n 3\n@@ -7,3 +7,3 @@\n 7\n-8\n+eight\n 9\n");
    EXPECT_EQ(unified("1\n2\n3\n", "one\n2\nthree\n", 1), "@@ -1,3 +1,3 @@\n-1\n+one\n 2\n-3\n+three\n");
    // A side without lines names the line before the change, here 0, and in the next case 1. The
    // escape byte is spelled out, while the tab stays.
    EXPECT_EQ(unified("b\n", "\x1b[2J\ta\nb\n", 0), "@@ -0,0 +1,1 @@\n+\\x1b[2J\ta\n");
    EXPECT_EQ(unified("a\nb\nc\n", "a\n", 0), "@@ -2,2 +1,0 @@\n-b\n-c\n");
    EXPECT_EQ(unified("a\n", "a\n", 3), "");

    std::string many;
    for (int i = 0; i < 1500; i++) many += "x\n";
    // 1500 inserted lines still fit, with the @@ line on top of them; one more brings the note.
    EXPECT_FALSE(unified("", many, 3).contains("diff cut"));
    EXPECT_TRUE(unified("", many + "x\n", 3)
                    .ends_with("+x\n... diff cut at 1500 lines; diff a narrower part, such as with read_file "
                               "ranges\n"));
}

}  // namespace
}  // namespace zelk
