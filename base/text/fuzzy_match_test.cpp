/*
 * Runs fuzzy_match() over a table of queries and fields. Both the field and the tier have to
 * agree, or both sides have to be empty for no match.
 */
#include "base/text/fuzzy_match.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace zelk {
namespace {

TEST(FuzzyMatch, RanksCandidates) {
    using Fields = std::vector<MatchField>;
    struct Case {
        std::string query;
        Fields fields;
        std::optional<FuzzyMatch> match;
    };
    auto at = [](size_t field, MatchTier tier) { return FuzzyMatch{field, tier}; };
    // Some neighbours differ in one point: "ob" runs through "foo-bar" as letters in a row, while
    // "or" doesn't and has no word that starts with o. "--" fits "a--b" as a substring, but in
    // "a-b" it has no letters left to look for. "É" shows that case is ignored for ASCII only.
    for (const Case& c : {
             Case{"  ", {{"x"}}, at(0, MatchTier::exact)},
             Case{"MODEL", {{"model"}}, at(0, MatchTier::exact)},
             Case{"mod", {{"a mod"}, {"x"}, {"model"}, {"mods"}}, at(2, MatchTier::prefix)},
             Case{"ode", {{"model"}}, at(0, MatchTier::substring)},
             Case{"model", {{"x"}, {"model", true}}, at(1, MatchTier::substring)},
             Case{"foo bar", {{"Foo"}, {"bar baz"}}, at(0, MatchTier::words)},
             Case{"foobar", {{"foo-bar"}}, at(0, MatchTier::words)},
             Case{"foo_bar", {{"FooBar"}}, at(0, MatchTier::words)},
             Case{"ab", {{"xa-b"}}, at(0, MatchTier::words)},
             Case{"fb", {{"foo-bar"}}, at(0, MatchTier::initials)},
             Case{"m2", {{"model2"}}, at(0, MatchTier::initials)},
             Case{"bz", {{"cab-bxz"}}, at(0, MatchTier::initials)},
             Case{"ob", {{"foo-bar"}}, at(0, MatchTier::words)},
             Case{"or", {{"foo-bar"}}, {}},  // no word starts with an o
             Case{"fb", {{"x"}, {"foo bar", true}}, {}},
             Case{"foo zap", {{"foo"}}, {}},
             Case{"--", {{"a--b"}}, at(0, MatchTier::substring)},
             Case{"--", {{"a-b"}}, {}},
             Case{"É", {{"é"}}, {}},
             Case{std::string(65, 'a'), {{std::string_view("a")}}, {}},
         }) {
        // The message reads the first field, so a case needs at least one.
        EXPECT_EQ(fuzzy_match(c.query, c.fields), c.match) << c.query << " in " << c.fields[0].text;
    }
}

}  // namespace
}  // namespace zelk
