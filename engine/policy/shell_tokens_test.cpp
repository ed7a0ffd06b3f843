#include "engine/policy/shell_tokens.h"

#include <gtest/gtest.h>

#include "base/text/cut.h"
#include "engine/conversation/choices.h"

namespace zelk::policy {
namespace {

std::string shown(std::string_view command) {
    auto tokens = shell_tokens(command);
    if (!tokens) return std::string(tokens.error().name);
    Texts texts;
    for (const ShellToken& token : *tokens)
        texts.push_back(token.quoted ? "<" + token.text + ">" : token.text);
    return join(texts, " ");
}

TEST(ShellTokens, ReadsWordsAsAShellDoes) {
    struct Case {
        std::string_view command, tokens;
    };
    for (const Case& c : {Case{" \n\t", ""}, Case{"echo ''", "echo <>"}, Case{"a\\\nb", "ab"},
                          Case{R"("a\b" "a\$b" 'a\b' a\b)", R"(<a\b> <a$b> <a\b> ab)"},
                          Case{"x &>> log;a;;b", "x &>> log ; a ; ; b"},
                          Case{"cat<<<hi 2>&1", "cat <<< hi 2 >& 1"}, Case{"a&&b||c|d&", "a && b || c | d &"},
                          Case{"x &\\\n> y", "x &> y"},  // a continued line inside of an operator
                          Case{"echo {a}", "echo { a }"}, Case{"a\"b c\"'d'", "<ab cd>"},
                          Case{"a\\", "MalformedEscape"}, Case{"'a", "UnbalancedQuote"},
                          Case{std::string_view("'\0", 2), "EmbeddedNul"}, Case{"\xff", "InvalidUtf8"}})
        EXPECT_EQ(shown(c.command), c.tokens) << c.command;
    EXPECT_EQ(shell_tokens("x &\\\n> y")->at(1).raw, "&\\\n>");
}

}  // namespace
}  // namespace zelk::policy
