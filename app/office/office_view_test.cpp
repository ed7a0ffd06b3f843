/*
 * Checks the small rules that the workbook's view goes by: which texts count as numbers, which
 * rows as totals, and how columns are lettered.
 */
#include <gtest/gtest.h>

#include "app/office/viewer_state.h"

namespace zelk::app {
namespace {

TEST(WorkbookView, KnowsTotalsNumbersAndColumns) {
    struct Case {
        std::string_view text;
        bool holds;
    };
    for (const Case& c : {Case{"(1,234.50)", true}, Case{"-5", true}, Case{"12%", true}, Case{"€10", true},
                          Case{"1e6", true}, Case{".5", true}, Case{"NaN", true}, Case{"inf", true},
                          Case{"-", false}, Case{"€ 5", false}, Case{"5-", false}, Case{"1 000", false},
                          Case{"0x1F", false}, Case{"12 kg", false}, Case{"", false}})
        EXPECT_EQ(looks_numeric(c.text), c.holds) << c.text;
    for (const Case& c : {Case{" Grand Total ", true}, Case{"TOTALS", true}, Case{"Total:", false},
                          Case{"Grand  Total", false}}) {
        // The first row says "Total" as well, which shows that row 0 is never taken for a total.
        const OfficeDocument table = build_table_document("", {{"Total"}, {std::string(c.text)}});
        const OfficeSheet& sheet = std::get<OfficeWorkbook>(table.holds).sheets[0];
        EXPECT_EQ(is_total_row(sheet, 1), c.holds) << c.text;
        EXPECT_FALSE(is_total_row(sheet, 0));
    }
    std::string letters;
    // Letters have no zero: 26 single ones cover 0 to 25, and 26 * 26 pairs cover 26 to 701, so
    // 702 is the first with three.
    for (size_t column : {0, 25, 26, 51, 52, 701, 702}) letters += workbook_column_letters(column) + " ";
    EXPECT_EQ(letters, "A Z AA AZ BA ZZ AAA ");
}

}  // namespace
}  // namespace zelk::app
