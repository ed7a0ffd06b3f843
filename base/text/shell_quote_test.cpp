#include "base/text/shell_quote.h"

#include <gtest/gtest.h>

namespace zelk {
namespace {

TEST(ShellQuote, QuotesOnlyWhatAShellWouldChange) {
    EXPECT_EQ(shell_join({"src/a-b_1.c", "a b", "", "it's", "$HOME", "é"}),
              R"(src/a-b_1.c 'a b' '' 'it'\''s' '$HOME' 'é')");
}

}  // namespace
}  // namespace zelk
