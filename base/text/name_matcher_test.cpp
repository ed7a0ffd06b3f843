/*
 * Runs matchers of both kinds against a name that they must choose and one that they must not, and
 * checks the names they spell out. The special texts and the errors come last.
 */
#include "base/text/name_matcher.h"

#include <gtest/gtest.h>

namespace zelk {
namespace {

TEST(NameMatcher, ChoosesByListOrPattern) {
    using Names = std::vector<std::string>;
    struct Case {
        std::string_view matcher, yes, no;
        Names names;
    };
    // The last case hides bars and brackets in classes and behind backslashes. Its parts are
    // "[]|]x", "[^\]]", "a\|b" and "Read", of which only the last is plain.
    for (const Case& c : {
             Case{"Bash||Edit|", "Edit", "Edi", {"Bash", "Edit"}},
             Case{"mcp-tool", "my-mcp-tool", "mcp_tool", {"mcp-tool"}},
             Case{"Edit|Write|mcp__.*", "mcp__a__b", "Read", {"Edit", "Write"}},
             Case{"^(Edit|Write)$", "Write", "Writer", {}},
             Case{"[]|]x|[^\\]]|a\\|b|Read", "]x", "]", {"Read"}},
         }) {
        NameMatcher matcher = *NameMatcher::compile(c.matcher);
        EXPECT_TRUE(matcher.matches(c.yes)) << c.matcher;
        EXPECT_FALSE(matcher.matches(c.no)) << c.matcher;
        EXPECT_EQ(matcher.names(), c.names) << c.matcher;
    }
    EXPECT_TRUE(NameMatcher::compile("")->matches(""));
    EXPECT_TRUE(NameMatcher::compile("*")->matches("any"));
    EXPECT_EQ(NameMatcher::compile("|").error(), "InvalidMatcher");
    EXPECT_EQ(NameMatcher::compile("(?i)bash").error(), "InvalidMatcher");
    // Letters alone would make a valid list, so this shows that the limit holds for lists as well.
    EXPECT_EQ(NameMatcher::compile(std::string(1025, 'a')).error(), "MatcherTooLong");
}

}  // namespace
}  // namespace zelk
