/*
 * Checks formulas from the outside: each test builds a delimited text, parses it into rows,
 * evaluates it and compares what the cells show or hold. The first cases cover grammar, functions
 * and errors in one small row. The later ones are about scale, with long chains of cells, ranges
 * that grow, shrink or slide, a very wide table, and the limit on the cells that one formula may
 * read.
 */
#include <gtest/gtest.h>

#include "app/studio/tables/cells.h"
#include "app/studio/tables/formula_values.h"
#include "app/studio/tables/sheet_table.h"

namespace zelk::app {
namespace {

// With ";" between cells, the commas between a function's arguments need no quotes.
SheetRows rows_of(std::string text) {
    return parse_delimited(std::make_shared<const std::string>(std::move(text)), ';').rows;
}
std::string value_at(const SheetRows& rows, size_t row, size_t column) {
    // Every call evaluates the whole sheet anew, so tests that look at many cells of a large one
    // keep the values and call find() themselves.
    const SharedValues values = evaluate_formulas(rows, 0, 0, Cancel::never());
    const CellValue* value = values->find(row, column);
    return value ? value->shown() : "no formula";
}

TEST(Formula, GivesItsValue) {
    struct Case {
        std::string formula, value;
    };
    // The outermost expression takes one level of the 64, so 63 parentheses are the most that
    // pass; the cases below try one more as well. The chain has 100,001 ones and must not use up
    // any depth, as additions are read in a loop.
    const std::string deep(63, '('), close(63, ')'), chain = [] {
        std::string text = "=1";
        for (int i = 0; i < 100'000; ++i) text += "+1";
        return text;
    }();
    for (const Case& c : std::vector<Case>{{"=1+2*3", "7"},
                                           {"=(1+2)*3", "9"},
                                           {"=-2*-3", "6"},
                                           {"=--5", "5"},
                                           {"= 1 + 2 ", "3"},
                                           {"=2-", "#ERROR"},
                                           {"=10/0", "#DIV/0!"},
                                           {"=AVERAGE()", "#DIV/0!"},
                                           {"=SUM()", "0"},
                                           {"=MIN(D1:D3)", "0"},
                                           {"=A1+1", "#VALUE!"},  // a text
                                           {"=SUM(A1,2)", "2"},
                                           {"=COUNT(A1:C1)", "2"},
                                           {"=B1*2", "24"},  // " 12 "
                                           {"=sum(b1:c1)", "15"},
                                           {"=avg(b1,c1)", "7.5"},
                                           {"=SUMM(B1)", "#NAME?"},
                                           {"=SUM", "#NAME?"},
                                           {"=SUM(1,2,3)", "6"},
                                           {"=B1:C1", "#VALUE!"},
                                           {"=SUM(1,)", "#ERROR"},
                                           {"=B1>1", "#ERROR"},
                                           {"=2^3", "#ERROR"},
                                           {"=#REF!+1", "#REF!"},
                                           {"=\"a \"\"b\"\"\"", "a \"b\""},
                                           {"=\"12\"+1", "#VALUE!"},  // a text as it is written, too
                                           {"=A1", "abc"},
                                           {"=D9", ""},
                                           {"=-D9", "0"},
                                           {"=MAX(A1:C1,40)/COUNT(1/0,1)", "40"},
                                           {"=SUM(B1,1/0)", "#DIV/0!"},
                                           {"=" + deep + "1" + close, "1"},
                                           {"=(" + deep + "1" + close + ")", "#ERROR"},
                                           {chain, "100001"}}) {
        // A1 is a text, B1 a number between spaces, C1 is 3 and D1 is empty; the formula comes
        // fifth, in E1. append_cell takes care of formulas that hold quotes.
        std::string row = "abc; 12 ;3;;";
        append_cell(row, c.formula, ';');
        EXPECT_EQ(value_at(rows_of(row + "\n"), 0, 4), c.value) << c.formula.substr(0, 80);
    }
}

TEST(Formula, NeedsOthers) {
    // A1 and B1 need each other, and C1 needs itself. D1 stands outside the circle but takes over
    // its error. E1 lies in its own range, which is a cycle even though COUNT passes over errors.
    const SheetRows circle = rows_of("=B1;=A1;=C1;=A1+1;=COUNT(E1:F1);5\n");
    for (size_t column = 0; column < 5; ++column) EXPECT_EQ(value_at(circle, 0, column), "#CYCLE") << column;
    // One that refers to the row below, a hundred thousand times.
    std::string chain;
    // 99,999 formulas stand above a plain 1, and asking for the first needs all of them, so each
    // adds 1 to reach 100000.
    for (int i = 1; i < 100'000; ++i) chain += "=A" + std::to_string(i + 1) + "+1\n";
    EXPECT_EQ(value_at(rows_of(chain + "1\n"), 0, 0), "100000");
}

TEST(Formula, AddsUpRanges) {
    std::string text;
    double sum = 0;
    std::vector<std::string> running;
    for (int i = 1; i <= 3000; ++i) {
        const std::string row = std::to_string(i);
        // Three kinds of range: one that grows from a fixed start, a window of up to four rows
        // with a further argument, and one that shrinks towards the last row.
        text += std::to_string(i % 7) + ".1;=SUM(A$1:A" + row + ");=SUM(B" +
                std::to_string(std::max(1, i - 3)) + ":B" + row + ",1);=MAX(A" + row + ":A3000)\n";
        running.push_back(format_number(sum += i % 7 + .1));
    }
    const SheetRows rows = rows_of(text);
    const SharedValues values = evaluate_formulas(rows, 1500, 1510, Cancel::never());
    // Rows 1500 to 1510 are evaluated before the others, yet the rows outside them must have their
    // values too.
    for (const size_t row : {0u, 1023u, 1024u, 1505u, 2999u}) {
        EXPECT_EQ(values->find(row, 1)->shown(), running[row]);
        double window = 0;
        for (size_t i = row < 3 ? 0 : row - 3; i <= row; ++i) window += values->find(i, 1)->amount;
        EXPECT_EQ(values->find(row, 2)->amount, window + 1);
    }
    // This is the largest of A2996 to A3000, whose numbers are 0.1, 1.1, 2.1, 3.1 and 4.1.
    EXPECT_EQ(values->find(2995, 3)->shown(), "4.1");
}

// What is left from each row on: each range is a new one, and together they have 20 million cells.
TEST(Formula, AddsUpManyLongRanges) {
    constexpr size_t kRows = 4500;
    std::string text;
    for (size_t i = 1; i <= kRows; ++i)
        text += std::to_string(i) + ";=SUM(A" + std::to_string(i) + ":A4500);=MAX(A" + std::to_string(i) +
                ":A4500)\n";
    const SheetRows rows = rows_of(text);
    const SharedValues values = evaluate_formulas(rows, 0, 0, Cancel::never());
    for (size_t row = 0; row < kRows; row += 333) {
        // The sum of 1 to 4500 without the rows above: 10,127,250 for the first row. The largest
        // number is in the last row, so each MAX is 4500.
        const auto left = static_cast<double>(kRows * (kRows + 1) / 2 - row * (row + 1) / 2);
        EXPECT_EQ(values->find(row, 1)->amount, left);
        EXPECT_EQ(values->find(row, 2)->amount, kRows);
    }
}

TEST(Formula, FindsTheCellsOfAWideTable) {
    constexpr size_t kColumns = 18'000;
    std::string numbers, totals, more;
    // Column i holds i in the second row. From the third column on the first row has no cell, so
    // the total is i, and the last row adds both to 2 * i.
    for (size_t i = 0; i < kColumns; ++i) {
        const std::string label = column_label(i), end(i + 1 < kColumns, ';');
        numbers += std::to_string(i) + end;
        totals += "=SUM(" + label + "1:" + label + "2)" + end;
        more += "=" + label + "2+" + label + "3" + end;
    }
    const SheetRows rows = rows_of("1;2\n" + numbers + "\n" + totals + "\n" + more + "\n");
    const SharedValues values = evaluate_formulas(rows, 0, 9, Cancel::never());
    for (size_t i = 2; i < kColumns; ++i) {
        ASSERT_EQ(values->find(2, i)->amount, i);
        ASSERT_EQ(values->find(3, i)->amount, 2 * i);
    }
}

TEST(Formula, StopsAtTooManyCells) {
    std::string wide(999, ';'), text;
    // ALL is column 1 * 676 + 12 * 26 + 12 = 1000, the full width. The first range has exactly the
    // 4,000,000 cells allowed, the second 5,000,000.
    for (int i = 0; i < 5000; ++i) text += wide + "\n";
    text += "=SUM(A1:ALL4000);=SUM(A1:ALL5000)\n";
    const SheetRows rows = rows_of(text);
    EXPECT_EQ(value_at(rows, 5000, 0), "0");
    EXPECT_EQ(value_at(rows, 5000, 1), "#LIMIT");
}

}  // namespace
}  // namespace zelk::app
