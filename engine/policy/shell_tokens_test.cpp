/*
 * Runs a table of commands through shell_tokens and compares the tokens, joined by `_`, or the
 * error's name with the expected text.
 */
#include "engine/policy/shell_tokens.h"

#include <gtest/gtest.h>

#include "base/text/cut.h"

namespace zelk::policy {
namespace {

TEST(ShellTokens, ReadsWordsAsAShellDoes) {
    struct Case {
        std::string_view command, tokens;
    };
    // `echo_` ends in the joiner because `''` is an empty second token. The NUL case needs its
    // explicit length, and its open quote goes unreported because the text is checked before it is
    // split.
    for (const Case& c : {Case{" \n\t", ""}, Case{"echo ''", "echo_"}, Case{"a\\\nb", "ab"},
                          Case{R"("a\b" "a\$b" 'a\b' a\b)", R"(a\b_a$b_a\b_ab)"},
                          Case{"x &>> log;a;;b", "x_&>>_log_;_a_;_;_b"},
                          Case{"cat<<<hi 2>&1", "cat_<<<_hi_2_>&_1"}, Case{"a&&b||c|d&", "a_&&_b_||_c_|_d_&"},
                          Case{"x &\\\n> y", "x_&>_y"},  // a continued line inside of an operator
                          Case{"echo {a}", "echo_{_a_}"}, Case{"a\"b c\"'d' '|'", "ab cd_|"},
                          Case{"a\\", "MalformedEscape"}, Case{"'a", "UnbalancedQuote"},
                          Case{std::string_view("'\0", 2), "EmbeddedNul"}, Case{"\xff", "InvalidUtf8"}}) {
        const auto tokens = shell_tokens(c.command);
        EXPECT_EQ(tokens ? join(*tokens, "_") : tokens.error().name, c.tokens) << c.command;
    }
}

}  // namespace
}  // namespace zelk::policy
