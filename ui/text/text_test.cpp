/*
 * Tests layouts through `shape` alone: carets and pointer places must agree, also where the
 * direction of reading changes, and lines must break, align and be cut within their limit.
 * Expected widths are mostly measured by shaping a piece of the same text, so few of the checks
 * depend on the exact size of a letter in the fonts at hand.
 */
#include "ui/text/text.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "ui/text/boundaries.h"

namespace zelk::ui {
namespace {

// The line height is fixed at 20, so line i begins at 20 * i and a y of 10 is the middle of the
// first line.
const TextStyle kPlain{
    .colour = kWhite, .size = 14, .line_height = 20, .font = kSans, .weight = Weight::normal};
constexpr float kEndless = std::numeric_limits<float>::infinity();

// The bytes of one line as the layout counts them, with the spaces at a soft break.
std::string_view line(const Text& text, const TextLayout& shaped, size_t i) {
    return std::string_view(text.text).substr(shaped.lines[i].begin,
                                              shaped.lines[i].end - shaped.lines[i].begin);
}

// Wherever a caret may stand, it is drawn at a place from which the pointer finds it again.
TEST(Text, CaretsAreFoundWhereTheyAreDrawn) {
    for (std::string_view words :
         {"plain words", "e\u0301 and 👩‍👩‍👧 and 👍🏽 are one letter each", "שלום 123 ok",
          "abc שלום עולם def", "\tindented\tcode();", ""}) {
        // The second line puts a line end behind each sample, and turns the empty one into an
        // empty line above another.
        Text text{.text = std::string(words) + "\nsecond line"};
        ShapedText shaped = shape(text, kPlain, kEndless);
        ASSERT_EQ(shaped->lines.size(), 2u);
        // The end of the text is a place for a caret too, so the loop stops only after checking
        // it.
        for (size_t at = 0;; at = next_letter(text.text, at)) {
            Point place = shaped->place_of(at);
            size_t found = shaped->offset_at({place.x, place.y + 10});
            // Where the direction turns two carets stand at one place.
            EXPECT_NEAR(shaped->place_of(found).x, place.x, 0.01f) << words << " at " << at;
            EXPECT_EQ(shaped->place_of(found).y, place.y);
            // Both samples with Hebrew contain this letter. There another offset may be found at
            // the same place, so only the place is compared.
            if (words.find("ש") == std::string_view::npos) {
                EXPECT_EQ(found, at) << words;
            }
            if (at == text.text.size()) break;
        }
    }
}

// Code in a Hebrew sentence reads as code, and takes clicks where it stands.
TEST(Text, WhatIsIsolatedKeepsItsOwnDirection) {
    const std::string before = "אב ", code = "run(x)";
    Text text{.text = before + code + " גד"};
    // Offsets are bytes: two Hebrew letters of two bytes each and a space put the code at 5-11.
    const size_t begin = before.size(), end = begin + code.size();
    text.runs = {{.begin = begin, .end = end, .click = true, .isolated = true}};
    ShapedText shaped = shape(text, kPlain, kEndless);
    // Stops before `end`, whose caret already belongs to the Hebrew text that follows.
    for (size_t at = begin; at + 1 < end; ++at)
        EXPECT_LT(shaped->place_of(at).x, shaped->place_of(at + 1).x) << at - begin;
    EXPECT_GT(shaped->place_of(0).x, shaped->place_of(end - 1).x) << "the sentence begins at its right";
    EXPECT_EQ(shaped->run_at({shaped->place_of(begin).x + 1, 10}), 0);
    EXPECT_EQ(shaped->run_at({shaped->place_of(end - 1).x + 1, 10}), 0);
    // The sentence goes on to the left of the code, so three pixels before its first letter is the
    // space after it.
    EXPECT_EQ(shaped->run_at({shaped->place_of(begin).x - 3, 10}), -1);
}

TEST(Text, HebrewIsCutAtItsLeftAndNumbersStandBeforeLinesOfCode) {
    const std::string words = "שלום עולם ומה שלומך היום";
    const ShapedText cut = shape(Text{.text = words, .wraps = false, .ellipsis = true}, kPlain, 80);
    const float dots = shape("…", kPlain)->width;
    // The dots take the left edge, and the cut text ends where they begin.
    EXPECT_NEAR(cut->place_of(cut->lines[0].end).x, dots, 0.1f);
    EXPECT_NEAR(cut->place_of(0).x, cut->width, 0.1f);

    TextStyle code = kPlain;
    code.font = kMono;
    const ShapedText numbered = shape("12 שלום", code);
    // If the line ran to the left, the number would stand right of the Hebrew word and this would
    // turn around.
    EXPECT_LT(numbered->place_of(0).x, numbered->place_of(3).x);
}

TEST(Text, HebrewBeginsEachLineAtItsRight) {
    for (const Align align : {Align::start, Align::end}) {
        const Text text{.text = "שלום עולם ומה שלומך היום", .align = align};
        const ShapedText shaped = shape(text, kPlain, 80);
        ASSERT_GT(shaped->lines.size(), 1u);
        // At the end the lines share the edge of the limit; at the start they share that of the
        // widest line.
        const float edge = align == Align::end ? 80 : shaped->width;
        for (const TextLayout::Line& own : shaped->lines)
            EXPECT_NEAR(shaped->place_of(own.begin).x, edge, 0.1f) << line(text, *shaped, 0);
    }
}

// Hebrew begins at its right: half of it stands apart from the words before.
TEST(Text, WhatIsSelectedStandsWhereItIsRead) {
    const std::string text = "abc שלום def";
    const ShapedText shaped = shape(text, kPlain);
    const std::vector<Box> all = shaped->boxes_of(0, text.size());
    ASSERT_EQ(all.size(), 1u);
    EXPECT_NEAR(all[0].width, shaped->width, 0.1f);
    const std::vector<Box> half = shaped->boxes_of(0, std::string("abc של").size());
    // The selected half of the Hebrew word is its right one. The other two letters stand between
    // it and "abc ", so the boxes can't join.
    ASSERT_EQ(half.size(), 2u);
    EXPECT_GT(half[1].x, half[0].x + half[0].width);
    EXPECT_NEAR(half[1].x + half[1].width, shape("abc שלום", kPlain)->width, 0.1f);
    // One pixel inside the right edge is the first Hebrew letter, which begins at byte 4 after
    // "abc ".
    EXPECT_EQ(shaped->letter_at({half[1].x + half[1].width - 1, 10}), 4u);
}

TEST(Text, LinesBreakBetweenWordsAndFitTheWidthTheyWereMeasuredAt) {
    Text text{.text = "some words that need more than one line, and averyveryverylongone\n\nend"};
    float width = shape("need more than one line,", kPlain)->width;
    ShapedText shaped = shape(text, kPlain, width);
    size_t expected = 0;
    for (size_t i = 0; i < shaped->lines.size(); i++) {
        const TextLayout::Line& own = shaped->lines[i];
        EXPECT_LE(own.width, width + 0.1f);
        EXPECT_EQ(own.top, static_cast<float>(i) * 20);
        // After a soft break a line begins where the last one ended; after a line end, one byte
        // later. The empty line between the two line ends follows the same rule.
        EXPECT_EQ(own.begin,
                  expected + (text.text[expected] == '\n' ? 1 : 0));  // only line ends are left out
        expected = own.end;
    }
    EXPECT_EQ(expected, text.text.size());
    EXPECT_EQ(line(text, *shaped, 0), "some words that need ");
    EXPECT_EQ(line(text, *shaped, 1), "more than one line, and ");
    text.text = "say zelk --ask, well-known";
    // There is room for "--" on the first line, so a break after these hyphens would show.
    shaped = shape(text, kPlain, shape("say zelk --as", kPlain)->width);
    EXPECT_EQ(line(text, *shaped, 0), "say zelk ") << "an option is one word";
    EXPECT_EQ(line(text, *shaped, 1), "--ask, well-") << "others may break at their hyphen";
    // No room at all: a letter a line, and no end without lines.
    EXPECT_EQ(shape(Text{.text = "ab"}, kPlain, 0)->lines.size(), 2u);
}

TEST(Text, WhatIsCutEndsWithAnEllipsis) {
    struct Case {
        std::string_view text;
        int max_lines;
        bool wraps, cut;
    };
    // The third is cut for its second line though "two" has room, and the last needs both its
    // lines but no dots.
    for (const Case& c :
         {Case{"short", 1, false, false}, Case{"much too long for the room there is", 1, false, true},
          Case{"two\nlines", 1, false, true}, Case{"much too long for the room there is", 2, true, true},
          Case{"much too long", 2, true, false}}) {
        Text text{.text = std::string(c.text), .max_lines = c.max_lines, .wraps = c.wraps, .ellipsis = true};
        ShapedText shaped = shape(text, kPlain, 80);
        EXPECT_LE(shaped->lines.size(), static_cast<size_t>(c.max_lines)) << c.text;
        EXPECT_LE(shaped->width, 80.1f) << c.text;
        const TextLayout::Line& last = shaped->lines.back();
        // Measures the words of the last line without dots; a line with dots must be wider than
        // that.
        float words = shape(line(text, *shaped, shaped->lines.size() - 1), kPlain)->width;
        EXPECT_EQ(last.width > words + 1, c.cut) << c.text;  // the dots need room of their own
    }
}

TEST(Text, RunsTakeClicksWhereTheirLettersAre) {
    Text text{.text = "go to the page now",
              .runs = {{3, 5, {}}, {10, 14, {.weight = Weight::bold}, {}, true, false, true}}};
    ShapedText shaped = shape(text, kPlain, kEndless);
    EXPECT_EQ(shaped->run_at({shaped->place_of(12).x, 10}), 1);
    EXPECT_EQ(shaped->run_at({shaped->place_of(4).x, 10}), -1);  // takes none
    EXPECT_EQ(shaped->run_at({shaped->place_of(16).x, 10}), -1);
    EXPECT_EQ(shaped->run_at({shaped->place_of(12).x, 30}), -1);  // below the text
}

TEST(Text, EqualTextsAreShapedOnce) {
    Text text{.text = "the same words"};
    ShapedText first = shape(text, kPlain, 300);
    // Compares pointers: the second call must give the very same layout, not just an equal one.
    EXPECT_EQ(first, shape(Text{.text = "the same words"}, kPlain, 300));
    TextStyle red = kPlain;
    // Colour doesn't change the shaping, but the layout holds coloured groups, so it has to be
    // another one.
    red.colour = rgb(0xff0000);
    EXPECT_NE(first, shape(text, red, 300));
}

}  // namespace
}  // namespace zelk::ui
