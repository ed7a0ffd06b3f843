/*
 * Runs typed names against short lists of models and checks the id found, the close ones joined by
 * blanks, and whether the name was ambiguous.
 */
#include "engine/providers/model_names.h"

#include <gtest/gtest.h>

#include "base/text/cut.h"

namespace zelk::providers {
namespace {

TEST(ModelNames, FindTheOneThatIsMeant) {
    struct Case {
        std::string_view name;
        std::vector<std::string> models;
        std::string_view found, close;
        bool ambiguous;
    };
    // "mini" scores 104 in two ids, so neither is found. "opus claude" has its words in another
    // order than the id, which makes it near but not ambiguous. "m" fits five ids equally well, of
    // which the first four are kept.
    for (const Case& c : {
             Case{"GPT-5", {"gpt-5-mini", "gpt-5"}, "gpt-5", "", false},
             Case{"sonnet", {"anthropic/claude-sonnet-4", "gpt-5"}, "anthropic/claude-sonnet-4", "", false},
             Case{"mini", {"gpt-5-mini", "o4-mini", "gpt-5"}, "", "gpt-5-mini o4-mini", true},
             // The part after the slash counts more than a piece of a name.
             Case{"gpt-5", {"x/my-gpt-5-old", "openai/gpt-5"}, "openai/gpt-5", "", false},
             Case{"opus claude", {"claude-opus-4", "claude-haiku"}, "", "claude-opus-4", false},
             Case{"nothing", {"xyz"}, "", "", false},
             Case{"m", {"m1", "m2", "m3", "m4", "m5"}, "", "m1 m2 m3 m4", true},
         }) {
        const ModelMatch match = match_model(c.models, c.name);
        EXPECT_EQ(match.found, c.found) << c.name;
        EXPECT_EQ(join(match.close, " "), c.close) << c.name;
        EXPECT_EQ(match.ambiguous, c.ambiguous) << c.name;
    }
}

}  // namespace
}  // namespace zelk::providers
