/*
 * Checks the layout by whole trees: each case builds a tree, lays it out in a window of 200 by 100
 * and compares the boxes below the root, written as one string, with the expected text. Texts are
 * measured by counting letters, so the numbers can be worked out by hand. The last test is about
 * elements themselves and needs no layout.
 */
#include "ui/window/layout.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>

namespace zelk::ui {
namespace {

// A text in letters of 10 by 20 pixels that wraps between words and stands on a baseline at 15.
Element text(std::string words, float letter = 10) {
    // Breaks greedily, as the words come. "one two three" in a room of 100 reaches 30, then 70,
    // then would reach 130, so the third word starts a second line: 70 wide and 40 high.
    return measured([words = std::move(words), letter](float width) {
        float line = 0, widest = 0;
        int lines = 1;
        for (size_t from = 0; from <= words.size();) {
            size_t to = std::min(words.find(' ', from), words.size());
            float word = letter * static_cast<float>(to - from);
            // A word at the start of a line stays there even if it is wider than the room, so the
            // least width of a text is its longest word.
            if (line > 0 && line + letter + word > width) ++lines, line = 0;
            line += (line > 0 ? letter : 0) + word;
            widest = std::max(widest, line);
            from = to + 1;
        }
        return Measured{widest, 2 * letter * static_cast<float>(lines), 1.5f * letter};
    });
}

Element box(Length width, Length height) { return row().size(width, height); }

// "x,y wxh" for everything below the element, children in brackets.
std::string boxes(const Element& element) {
    // The root is left out, as its box is the window. The %g format rounds to six digits, which
    // hides the noise of float sums: 17.9 is printed as such.
    std::string out;
    for (const Element& child : element.children) {
        char place[80];
        const Box& b = child.box;
        std::snprintf(place, sizeof place, "%g,%g %gx%g", b.x, b.y, b.width, b.height);
        out.append(out.empty() ? "" : " | ").append(place);
        if (!child.children.empty()) out.append(" [").append(boxes(child)).append("]");
    }
    return out;
}

// The tree is laid out in place, so a case serves for one run. The string lists siblings in the
// order of the tree, not by where they end up.
struct Case {
    const char* what;
    Element tree;  // fills a window of 200 by 100
    const char* boxes;
};

void check(std::initializer_list<Case> cases) {
    for (const Case& c : cases) {
        Element& tree = const_cast<Element&>(c.tree);
        lay_out(tree, 200, 100);
        EXPECT_EQ(boxes(tree), c.boxes) << c.what;
    }
}

// Some of the sums: 20 and 60 leave 120 free, which factors 1 and 3 split into 30 and 90, giving
// 50 and 150. With padding 10 and 5 and a border of 1 the content starts at 11,6, and the margins
// 1, 2, 3, 4 move the first box to 12,8; its height is 88 less 2 and 4, and the next box starts at
// 12 + 30 + 3 = 45. Half of the inner 180 would be 90, but the maximum of 40 percent makes it 72.
TEST(Layout, SharesTheRoomAlongTheDirection) {
    check({
        {"children follow one another and stretch across",
         row().gap(10).child(box(30, {})).child(box(40, 20)), "0,0 30x100 | 40,0 40x20"},
        {"columns too", column().gap(10).child(box({}, 30)).child(box(40, 20)), "0,0 200x30 | 0,40 40x20"},
        {"padding and border are inside, margins outside",
         row().padding(10, 5).border(1).child(box(30, {}).margin({1, 2, 3, 4})).child(box(10, 10)),
         "12,8 30x82 | 45,6 10x10"},
        {"what is free goes by factors, on top of the basis",
         row().child(box(20, 10).grow()).child(box(60, 10).grow(3)), "0,0 50x10 | 50,0 150x10"},
        {"factors below one leave room free", row().child(box(0, 10).grow(0.5)), "0,0 100x10"},
        {"a child that meets its maximum leaves its share to the others",
         row().child(box({}, 10).grow().max_width(40)).child(box({}, 10).grow()), "0,0 40x10 | 40,0 160x10"},
        {"what is missing is taken by size, never from rigid ones",
         row().child(box(100, 10)).child(box(200, 10)).child(box(50, 10).rigid()),
         "0,0 50x10 | 50,0 100x10 | 150,0 50x10"},
        {"a child that meets its minimum leaves the rest to the others",
         row().child(box(150, 10).min_width(140)).child(box(150, 10)), "0,0 140x10 | 140,0 60x10"},
        {"shares of the parent's inner size",
         column().padding(10).child(box(percent(50), percent(25)).max_width(percent(40))), "10,10 72x20"},
        {"a share of a height that the content decides is no height",
         row().align(Align::start).child(column().child(box(10, percent(50)).child(box(10, 30)))),
         "0,0 10x30 [0,0 10x30 [0,0 10x30]]"},
    });
}

// The first text is 270 long and gets 200, so it takes two lines. The long word needs 160 and
// can't shrink below that, so the box beside it gives up 60 of its 100. The menu is 10 + 5 + 40 =
// 55 wide, which shows that a label counts with its content while the width is open, though it is
// given only the rest later. In the last case 5 letters of 3.3 and twice 0.7 make 17.9.
TEST(Layout, FitsTexts) {
    check({
        {"a text wraps where the row ends",
         row().align(Align::start).child(text("one two three four five six")), "0,0 200x40"},
        {"and pushes down what follows",
         column().child(column().padding(50, 0).child(text("one two three"))).child(box({}, 5)),
         "0,0 200x40 [50,0 100x40] | 0,40 200x5"},
        {"it keeps its longest word", row().child(text("incomprehensible")).child(box(100, 10)),
         "0,0 160x100 | 160,0 40x10"},
        {"unless it clips",
         row().child(text("incomprehensible").fill_rest().clip()).child(box(100, 10).rigid()),
         "0,0 100x100 | 100,0 100x10"},
        {"a menu is as wide as its widest row, though the labels only take what is left",
         row()
             .align(Align::start)
             .child(column()
                        .child(row().gap(5).child(box(10, 10)).child(text("ab").fill_rest()))
                        .child(row().gap(5).child(box(10, 10)).child(text("abcd").fill_rest()))),
         "0,0 55x40 [0,0 55x20 [0,0 10x10 | 15,0 40x20] | 0,20 55x20 [0,20 10x10 | 15,20 40x20]]"},
        {"fractions don't wrap a text that gets its own width",
         row().align(Align::start).child(row().padding(0.7f).child(text("a b c", 3.3f))),
         "0,0 17.9x8 [0.7,0.7 16.5x6.6]"},
    });
}

// Centered, the two boxes leave 140 free along the row and start at 70. On a baseline, the large
// letter has 30 above it and the small one 4 + 15 = 19, so the padded box moves down by 11; the
// empty box stands on the line with its lower edge, at 30 - 5 = 25. In the wrapping row the open
// heights stretch to 20 and 30, those of their own lines, and not to the window's 100.
TEST(Layout, Aligns) {
    auto two = [](Element parent) { return std::move(parent).child(box(20, 10)).child(box(40, 30)); };
    check({
        {"start", two(row().align(Align::start)), "0,0 20x10 | 20,0 40x30"},
        {"center", two(row().align(Align::center).justify(Justify::center)), "70,45 20x10 | 90,35 40x30"},
        {"end", two(column().align(Align::end).justify(Justify::end)), "180,60 20x10 | 160,70 40x30"},
        {"between", two(row().justify(Justify::between)), "0,0 20x10 | 160,0 40x30"},
        {"one for itself",
         row().align(Align::end).child(box(9, 9)).child(box(9, 9).align_self(Align::center)),
         "0,91 9x9 | 9,45.5 9x9"},
        {"texts of two sizes stand on one line, also inside a padded box",
         row()
             .align(Align::baseline)
             .child(text("a", 20))
             .child(row().padding(4).child(text("b")))
             .child(box(5, 5)),
         "0,0 20x40 | 20,11 18x28 [24,15 10x20] | 38,25 5x5"},
        {"lines wrap, and stretch to the highest of their own",
         row().wrap().gap(10).child(box(90, 20)).child(box(90, {})).child(box(150, 30)).child(box(20, {})),
         "0,0 90x20 | 100,0 90x20 | 0,30 150x30 | 160,30 20x30"},
        {"a wrapping row takes the height of its lines",
         column().child(row().wrap().child(box(150, 20)).child(box(150, 20))).child(box({}, 5)),
         "0,0 200x40 [0,0 150x20 | 0,20 150x20] | 0,40 200x5"},
    });
}

// The two boxes of 80 keep their height although only 100 shows. The empty column stretches to
// 150, since along a scrolling axis the line grows with its highest child. The code has 32 letters
// and spaces and stays 320 wide in a window of 200.
TEST(Layout, WhatScrollsHasAllTheRoomItWants) {
    check({
        {"nothing shrinks along the way", column().scroll_y(Scroll()).child(box(9, 80)).child(box(9, 80)),
         "0,0 9x80 | 0,80 9x80"},
        {"a page in a row takes its own height, or that of the view",
         row().scroll_y(Scroll()).child(column().child(box(9, 150))).child(column()),
         "0,0 9x150 [0,0 9x150] | 9,0 0x150"},
        {"lines of code aren't broken",
         column().scroll_x(Scroll()).child(text("ab cd ef gh ij kl mn op qr st uv")), "0,0 320x20"},
    });
}

// Edges count from within the border: the area is 196 by 96, so the far edges of 5 put the box at
// 171,71, and the border of 2 makes that 173,73. The flow child starts after border and padding,
// at 12,12, as if the absolute one weren't there.
TEST(Layout, PlacesAbsoluteElements) {
    check({
        {"by near and far edges, inside the border and outside the flow",
         row().border(2).padding(10).child(box(20, 20).absolute({}, {}, 5, 5)).child(box(30, 10)),
         "173,73 20x20 | 12,12 30x10"},
        {"between two edges", row().child(row().absolute(10, 20, 30, percent(10))), "10,20 160x70"},
        {"as large as its content",
         row().child(row().padding(5).absolute(percent(50), 0).child(text("ab cd"))),
         "100,0 60x30 [105,5 50x20]"},
    });
}

// The listener captures its own index by value, so a click on the third row adds 2. The list
// itself has just an id and children and so goes without the extra part that its rows need for
// their listeners.
TEST(Element, KeepsNamesAndListeners) {
    int clicks = 0;
    Element list = column().id("list");
    for (size_t i = 0; i < 3; ++i)
        list.add(row().id("row", i).on_click(
            [&clicks, i](const PointerEvent&) { clicks += static_cast<int>(i); }));
    EXPECT_EQ(list.children[2].key, "row/2");
    PointerEvent event;
    list.children[2].more->on.click(event);
    EXPECT_EQ(clicks, 2);
    EXPECT_FALSE(list.more);
}

}  // namespace
}  // namespace zelk::ui
