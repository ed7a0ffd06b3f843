/*
 * Checks the table through its text: `table_of` reads a string into a table, the tests edit it,
 * and `written` turns it back for comparison byte for byte. Cells, undo, redo, formula shifts and
 * the row limit are covered, and one test repeats random replacements on a plain list that serves
 * as the expected result. Another checks the numbers, labels and clipped texts of cells without a
 * table.
 */
#include "app/studio/tables/sheet_table.h"

#include <gtest/gtest.h>

#include <cmath>

#include "app/studio/tables/cells.h"
#include "app/studio/tables/row_order.h"

namespace zelk::app {
namespace {

SheetTable table_of(std::string text, char delimiter = ',') {
    DelimitedText read = parse_delimited(std::make_shared<const std::string>(std::move(text)), delimiter);
    return {std::move(read.rows), read.format};
}
std::string written(const SheetTable& table) { return write_delimited(table.rows(), table.format()); }

TEST(SheetTable, ReadsCellsAndWritesTheFileAsItWas) {
    struct Case {
        std::string text;
        std::vector<std::vector<std::string>> rows;
    };
    for (const Case& c : std::vector<Case>{
             {"", {}},
             {"\n", {{""}}},
             {"a\n\n", {{"a"}, {""}}},
             {"a,\"b,c\"\r\nd,e\n", {{"a", "b,c"}, {"d", "e"}}},               // two kinds of line end
             {"a,\"b\nb\",c\n\"\"\"\",x", {{"a", "b\nb", "c"}, {"\"", "x"}}},  // no line end at the end
             {"\"a\"b\"c,d\r\n", {{"ab\"c", "d"}}},      // letters behind the closing quote
             {"a\"b,\"c\n,d\n", {{"a\"b", "c\n,d\n"}}},  // a quote that never closes
             {"a\r\n,\r,\r\n", {{"a"}, {"", "\r", ""}}}}) {
        const SheetTable table = table_of(c.text);
        // Nothing was edited, so the bytes have to match, even with mixed line ends or an open
        // quote.
        EXPECT_EQ(written(table), c.text);
        ASSERT_EQ(table.row_count(), c.rows.size()) << c.text;
        for (size_t row = 0; row < c.rows.size(); ++row) {
            EXPECT_EQ(count_cells(table.rows()[row].text, ','), c.rows[row].size()) << c.text;
            for (size_t column = 0; column < c.rows[row].size(); ++column)
                EXPECT_EQ(table.cell(row, column), c.rows[row][column]) << c.text;
        }
    }
}

TEST(SheetTable, AnEditChangesItsRowAlone) {
    SheetTable table = table_of("\"a\",b\r\n\"c\",d\n\"e\",\"f\"");
    const SheetRows before = table.rows();
    // The same text, a blank cell past the row's end and a blank one past the last row: none is a
    // change, and no history step comes of it, as the undos below show.
    EXPECT_FALSE(table.apply_cell_edits({{1, 1, "d"}, {1, 5, ""}, {9, 0, ""}}));
    EXPECT_TRUE(table.apply_cell_edits({{1, 1, "x\"y"}, {1, 3, "z"}}));
    EXPECT_EQ(written(table), "\"a\",b\r\nc,\"x\"\"y\",,z\n\"e\",\"f\"");
    EXPECT_EQ(before[1].text, "\"c\",d");  // a save that runs meanwhile sees the old ones
    // Past the end: rows up to there, all gone by one undo.
    EXPECT_TRUE(table.apply_cell_edits({{4, 0, "n"}, {0, 0, ""}}));
    // The old last row had no line end and now gets that of the file, taken from its first line.
    // Row 3 is blank with four columns, so it has three commas.
    EXPECT_EQ(written(table), ",b\r\nc,\"x\"\"y\",,z\n\"e\",\"f\"\r\n,,,\r\nn,,,");
    EXPECT_EQ(table.undo(), 0u);
    EXPECT_EQ(table.undo(), 1u);
    EXPECT_EQ(written(table), "\"a\",b\r\n\"c\",d\n\"e\",\"f\"");
    EXPECT_EQ(table.redo(), 1u);
    EXPECT_TRUE(table.apply_cell_edits({{0, 0, "1"}}));
    EXPECT_FALSE(table.redo());
}

TEST(SheetTable, AnOpenQuoteTakesNoOtherRows) {
    SheetTable table = table_of("b,1\na,\"2\n3");
    EXPECT_TRUE(table.apply_cell_edits({{0, 0, "c"}}));
    EXPECT_EQ(written(table), "c,1\na,\"2\n3");
    EXPECT_TRUE(table.apply_cell_edits({{2, 0, "d"}}));
    // Now a row stands behind the open quote, so it is closed in writing. `d,` has its comma
    // because the table has two columns.
    EXPECT_EQ(written(table), "c,1\na,\"2\n3\"\nd,");
}

TEST(SheetTable, StopsAtTheMostRowsThatItMayHave) {
    std::string text;
    for (size_t i = 0; i < kMostRows; ++i) text += "1\n";
    auto read = [](const std::string& t) {
        return parse_delimited(std::make_shared<const std::string>(t), ',');
    };
    EXPECT_TRUE(read(text).complete);
    // The text ends with a line feed, so this `1` is row 500,001.
    const DelimitedText cut = read(text + "1");
    EXPECT_FALSE(cut.complete);
    EXPECT_EQ(cut.rows.size(), kMostRows);
}

// The same changes on a plain list of lines: blocks are cut, joined and shared all the time.
TEST(SheetRows, AreTheSameAsAPlainList) {
    std::vector<std::string> list;
    std::string text;
    for (int i = 0; i < 5000; ++i) list.push_back(std::to_string(i)), text += list.back() + "\n";
    SheetTable table = table_of(text);
    uint32_t random = 7;
    // Starts from a fixed number and wraps at 32 bits, so that each run takes the same steps.
    // `below` must not be 0.
    auto next = [&](size_t below) { return (random = random * 1664525 + 1013904223) % below; };
    for (int round = 0; round < 600; ++round) {
        // Mostly 0 to 2 rows go and 0 to 3 come. Each 50th round may take up to 2999, and each
        // 40th may bring as many.
        const size_t at = next(list.size()),
                     count = std::min<size_t>(next(round % 50 == 0 ? 3000 : 3), list.size() - at);
        RowsWriter fresh(',');
        std::vector<std::string> lines;
        for (size_t i = next(round % 40 == 0 ? 3000 : 4); i > 0; --i) {
            lines.push_back(std::to_string(next(1000)));
            fresh.row(LineEnd::as_file, lines.back());
        }
        table.replace_rows(at, count, fresh.finish());
        list.erase(list.begin() + static_cast<long>(at), list.begin() + static_cast<long>(at + count));
        list.insert(list.begin() + static_cast<long>(at), lines.begin(), lines.end());
    }
    std::string expected;
    for (const std::string& line : list) expected += line + "\n";
    EXPECT_EQ(written(table), expected);
    // More than 200 rows a block on average, so small pieces must have been joined again.
    EXPECT_LT(table.rows().blocks(), list.size() / 200);
    // The result holds a value even for row 0, so only an empty history ends the loop.
    while (table.undo()) {}
    while (table.redo()) {}
    EXPECT_EQ(written(table), expected);
}

TEST(SheetTable, FormulasFollowTheirCells) {
    const std::string rows = "1,=A1*2,=SUM(A1:A5)\n2,=a$2,=B5\n3,=A3+$A$4,x\n4,\"=SUM(A2:A3,A3)\",\n5,,\n";
    SheetTable table = table_of(rows);
    EXPECT_TRUE(table.insert_row(1));
    // Row 2 and those behind it move down: `A1` stays, `A1:A5` grows to `A1:A6`, and `a$2` becomes
    // `A$3`.
    EXPECT_EQ(written(table),
              "1,=A1*2,=SUM(A1:A6)\n,,\n2,=A$3,=B6\n3,=A4+$A$5,x\n4,\"=SUM(A3:A4,A4)\",\n5,,\n");
    table.undo();
    EXPECT_EQ(written(table), rows);
    EXPECT_TRUE(table.delete_rows({{1, 2}, {4, 1}}));
    // The runs count from 0, so they are rows 2, 3 and 5 in the formulas. A range that loses only
    // some of its rows shrinks; one that is wholly gone becomes `#REF!`.
    EXPECT_EQ(written(table), "1,=A1*2,=SUM(A1:A2)\n4,\"=SUM(#REF!,#REF!)\",\n");
    table.undo();
    EXPECT_TRUE(table.insert_column(0));
    EXPECT_EQ(table.cell(0, 3), "=SUM(B1:B5)");
    EXPECT_EQ(table.cell(1, 0), "");
    table = table_of(rows);
    EXPECT_TRUE(table.delete_columns(0, 1));
    EXPECT_EQ(written(table),
              "=#REF!*2,=SUM(#REF!)\n=#REF!,=A5\n=#REF!+#REF!,x\n\"=SUM(#REF!,#REF!)\",\n,\n");
    // The count stays though the rows have only two cells now, so 3 columns are still all of them
    // and deleting them is refused.
    EXPECT_EQ(table.column_count(), 3u);
    EXPECT_FALSE(table.delete_columns(0, 3));
}

TEST(Cells, KnowNumbersAndWriteThem) {
    struct Case {
        std::string_view text;
        std::optional<double> value;
    };
    // A number too large for a double still counts, as infinity, and one too small as 0, while the
    // word `inf` is just text.
    for (const Case& c :
         {Case{"12", 12}, Case{"  42 ", 42}, Case{"\u00a0-3.5", -3.5}, Case{"+.5", .5}, Case{"1e3", 1000},
          Case{"5.", 5}, Case{"1e999", INFINITY}, Case{"-1e-999", 0}, Case{"1,5", {}}, Case{"12 kg", {}},
          Case{"inf", {}}, Case{"1e", {}}, Case{"1-2", {}}, Case{"+-1", {}}, Case{"4 2", {}},
          Case{"0x10", {}}, Case{"", {}}, Case{"-", {}}})
        EXPECT_EQ(read_cell_number(c.text), c.value) << c.text;
    struct Shown {
        double value;
        std::string_view text;
    };
    for (const Shown& c : {Shown{0.1 + 0.2, "0.3"}, Shown{-0.0, "0"}, Shown{100, "100"}, Shown{1e15, "1e15"},
                           Shown{1.5e-10, "1.5e-10"}, Shown{-1e-10, "-1e-10"}, Shown{123456.5, "123456.5"},
                           Shown{1.0 / 3, "0.3333333333"}, Shown{INFINITY, "inf"}})
        EXPECT_EQ(format_number(c.value), c.text);
    for (auto [column, label] :
         {std::pair(0, "A"), std::pair(27, "AB"), std::pair(701, "ZZ"), std::pair(702, "AAA")})
        EXPECT_EQ(column_label(static_cast<size_t>(column)), label);
    EXPECT_EQ(clip_display_text("a\tb\u0085" + std::string(200, 'x')), "a b " + std::string(156, 'x') + "…");
}

// Each with a text of its own, as sorted formulas have it: more than a block can number.
TEST(SheetTable, KeepsManyRowsApart) {
    RowsBuilder rows(',');
    for (int i = 0; i < 140'000; ++i) {
        const auto text = std::make_shared<const std::string>(std::to_string(i));
        rows.add(text, 0, text->size());
    }
    SheetTable table(rows.finish(), {});
    std::vector<ReferenceShift::Run> odd;
    // 70,000 runs of one row each. What is row `i` afterwards was row `2 * i` before.
    for (size_t i = 1; i < 140'000; i += 2) odd.emplace_back(i, 1);
    EXPECT_TRUE(table.delete_rows(odd));
    ASSERT_EQ(table.row_count(), 70'000u);
    for (size_t i = 0; i < 70'000; i += 777) EXPECT_EQ(table.cell(i, 0), std::to_string(2 * i));
}

TEST(SheetTable, TellsAHeaderFromARow) {
    EXPECT_TRUE(looks_like_header_row(table_of("name,price\nbolt,2\n").rows()));
    EXPECT_FALSE(looks_like_header_row(table_of("bolt,2\nnut,1\n").rows()));
    EXPECT_FALSE(looks_like_header_row(table_of("name\n").rows()));
}

}  // namespace
}  // namespace zelk::app
