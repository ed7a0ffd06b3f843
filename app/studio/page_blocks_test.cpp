/*
 * Sends long Markdown through page_blocks and checks that no piece is larger than a page should
 * make at once, and that the pieces together still hold everything, by adding up items, rows, text
 * and styles. The last test reads a list twice to see how few blocks one added item changes.
 */
#include "app/studio/page_blocks.h"

#include <gtest/gtest.h>

#include <functional>

#include "app/studio/reading_pane.h"

namespace zelk::app {
namespace {

TEST(PageBlocks, LongOnesComeInPiecesThatHoldAllOfThem) {
    std::string text = "Short\n\n";
    for (int i = 0; i < 1000; ++i) text += std::to_string(i + 1) + ". item\n";
    text += "\n|a|b|\n|---|---|\n";
    for (int i = 0; i < 1000; ++i) text += "|" + std::to_string(i) + "|two words|\n";
    std::string code;
    for (int i = 0; i < 5000; ++i) code += "int a" + std::to_string(i) + ";\n";
    text += "\n```cpp\n" + code + "```\n";
    for (int i = 0; i < 1000; ++i) text += "some **bold words** and ";
    const std::vector<PageBlock> page = page_blocks(read_markdown(text));
    // The heading and one of the widest rows are enough to get the columns of the whole table,
    // which each piece has to carry instead of its own.
    const auto columns = table_columns(read_markdown("|a|b|\n|---|---|\n|999|two words|")[0]);
    size_t items = 0, rows = 0, bold = 0;
    std::string words, lines;
    for (const PageBlock& each : page) {
        EXPECT_LE(each.block.children.size(), 60U);
        EXPECT_LE(each.block.rows.size(), 60U);
        if (each.table) {
            EXPECT_EQ(each.table->columns, columns);
        }
        items += each.block.children.size(), rows += each.block.rows.size();
        if (each.code) {
            // The line feed between two pieces belongs to neither, so it is put back here.
            lines += each.block.words.text + "\n";
            EXPECT_EQ(*each.code->whole + "\n", code);
        }
        if (each.block.kind != MarkdownBlock::paragraph) continue;
        words += each.block.words.text;
        for (const InlineStyle& style : each.block.words.styles) bold += style.end - style.begin;
    }
    EXPECT_EQ(items, 1000U);
    // The heading is a row, too.
    EXPECT_EQ(rows, 1001U);
    EXPECT_EQ(lines, code);
    // A style cut in two still covers the same bytes in all.
    EXPECT_EQ(bold, 1000 * std::string_view("bold words").size());
    // "Short" has 5 bytes and each repeat 20; the blank at the very end is dropped, which leaves
    // 20,004.
    EXPECT_EQ(words.size(), 5 + 1000 * std::string_view("some bold words and ").size() - 1);
    EXPECT_FALSE(page[0].goes_on || page[0].more);
    // The list comes right after the short paragraph, so its first piece is the second block.
    EXPECT_TRUE(page[1].more && !page[1].goes_on && page[2].goes_on);
}

// However much stands in one quote or one item: a page makes what it shows.
TEST(PageBlocks, WhatHoldsManyBlocksIsCutWithItsMarks) {
    // Three cases in one text: a quote of 3000 paragraphs, an item with 3000 items within, and a
    // quote around a single paragraph of 80,000 bytes.
    std::string quote, item = "- top\n", line = "\n> ";
    for (int i = 0; i < 3000; ++i) quote += "> a\n>\n", item += "  - a\n";
    for (int i = 0; i < 20'000; ++i) line += "one ";
    size_t paragraphs = 0, pieces = 0, words = 0;
    // Counts a block with all it holds, however deep, and adds to the sums on the way.
    const std::function<size_t(const MarkdownBlock&)> count = [&](const MarkdownBlock& block) {
        size_t all = 1;
        for (const MarkdownBlock& child : block.children) all += count(child);
        paragraphs += block.kind == MarkdownBlock::paragraph;
        words += block.words.text.size();
        return all;
    };
    for (const PageBlock& each : page_blocks(read_markdown(quote + "\n" + item + line))) {
        EXPECT_LE(count(each.block), 600U);
        EXPECT_LE(each.block.words.text.size(), 10'000U);
        ++pieces;
    }
    // One byte for each "a", 3 for "top", and the long paragraph without its last blank: 86,002.
    EXPECT_EQ(words, 3000 + 3000 + 3 + 20'000 * 4 - 1U);
    EXPECT_GT(pieces, 20U);
    EXPECT_GT(paragraphs, 6001U);
}

TEST(PageBlocks, NoCellOrHeadingIsLaidOutWithABookInIt) {
    std::string book;
    // Each round leaves 5 bytes of text, two of them for one letter, and a style of its own, so
    // both characters and styles lie around the cut.
    for (int i = 0; i < 10'000; ++i) book += "**ö** x ";
    for (const PageBlock& each :
         page_blocks(read_markdown("# " + book + "\n\n|a|\n|---|\n|" + book + "|\n"))) {
        EXPECT_LE(each.block.words.text.size(), 8000U);
        for (const auto& row : each.block.rows) {
            // 8000 bytes and the three of the ellipsis.
            EXPECT_LE(row[0].text.size(), 8003U);
            for (const InlineStyle& style : row[0].styles) EXPECT_LE(style.end, row[0].text.size());
        }
    }
}

TEST(PageBlocks, OfALongListOnlyThePieceWithTheChangeIsMadeAnew) {
    std::string before, after;
    for (int i = 0; i < 1000; ++i) {
        before += "- item " + std::to_string(i) + "\n";
        after += (i == 500 ? "- new\n" : "") + std::string("- item ") + std::to_string(i) + "\n";
    }
    const auto read = read_changed(ReadingPane().blocks, before);
    const ChangedBlocks changed = read_changed(read.blocks, after);
    EXPECT_GT(read.blocks->size(), 20U);
    // Pieces cut by count alone would all shift by one item from the new one on, and differ to the
    // end of the list.
    EXPECT_LE(changed.new_end - changed.from, 3U);
}

}  // namespace
}  // namespace zelk::app
