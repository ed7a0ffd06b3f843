/*
 * A row with trouble shows the long message where it fits and else the short one: with the dot in
 * front the long takes 49 columns, within 60 but over 40, and the short takes 31.
 */
#include "engine/tui/view/status_rows.h"

#include <gtest/gtest.h>

#include "engine/tui/render/theme.h"

namespace zelk::tui {
namespace {

TEST(WorkingRow, SaysInShortWhatDoesntFit) {
    TurnStatus status;
    agent::TurnState& trouble = status.trouble.emplace();
    trouble.message = "Sign-in expired · waiting 12m · next try in 30s";
    trouble.short_message = "Sign-in expired · waiting 12m";
    for (const auto& [columns, shown] : {std::pair{60, "Sign-in expired · waiting 12m · next try in 30s"},
                                         {40, "Sign-in expired · waiting 12m"}})
        EXPECT_EQ(working_row(status, 0, columns, Theme(), false)[0].text, "• " + std::string(shown));
}

}  // namespace
}  // namespace zelk::tui
