/*
 * Checks that keys are redacted in titles and previews made from a prompt.
 */
#include "engine/sessions/load/history.h"

#include <gtest/gtest.h>

namespace zelk::sessions {
namespace {

TEST(SessionTitle, HasTheFirstWordsWithoutTheirSecrets) {
    const auto shown = [](std::string text) { return title_from(UserContent{.text = std::move(text)}); };
    const std::string key = "gsk_" + std::string(52, 'a');
    // The blank first line is skipped, and the two spaces behind "try" become one.
    EXPECT_EQ(shown("\n  try  " + key + " here\nnow\nplease").title, "try [redacted] here");
    EXPECT_EQ(shown("try it\nwith " + key).preview, "try it\nwith [redacted]");
}

}  // namespace
}  // namespace zelk::sessions
