/*
 * Checks a table of ids against the window, age and maker read from them, then the limits for
 * newer GPT models and for cache marks.
 */
#include "engine/providers/model_rules.h"

#include <gtest/gtest.h>

namespace zelk::providers {
namespace {

TEST(ModelRules, ReadWhatAnIdTells) {
    struct Case {
        std::string_view id;
        std::optional<uint32_t> window;
        bool recent, claude_or_gpt;
    };
    // The ids sit close to the limits: 5.6 is not recent though 6 is, and 4.6 counts the same with
    // a dot or a dash. "GPT-5" shows that the window ignores case. "mistral/o" has no digit after
    // its o, so it isn't taken for an OpenAI name.
    for (const Case& c : {
             Case{"openai/gpt-5.6-luna", 256'000, false, true},
             Case{"openai/gpt-6", 256'000, true, true},
             Case{"openai/GPT-5", 256'000, false, true},
             Case{"openai/gpt-4o", 128'000, false, true},
             Case{"openai/o3-mini", 200'000, false, true},
             Case{"anthropic/claude-opus-4.6", 1'000'000, true, true},
             Case{"anthropic/claude-opus-4-6", 1'000'000, true, true},
             Case{"anthropic/claude-sonnet-4-20250929", 200'000, false,
                  true},  // a date, not version 4.20250929
             Case{"claude-3-opus", {}, false, true},
             Case{"xai/grok-4-fast", 131'072, false, false},
             Case{"us.anthropic.claude-x", {}, false, true},
             Case{"deepseek/deepseek-v4.1-flash", {}, false, false},
             Case{"mistral/o", {}, false, false},
         }) {
        EXPECT_EQ(context_window_of(c.id), c.window) << c.id;
        EXPECT_EQ(is_recent_claude_or_gpt(c.id), c.recent) << c.id;
        EXPECT_EQ(is_anthropic_or_openai_model(c.id), c.claude_or_gpt) << c.id;
    }
    EXPECT_TRUE(is_gpt_after_5("openai/gpt-6"));
    // Recent, but of another maker.
    EXPECT_FALSE(is_gpt_after_5("anthropic/claude-opus-5"));
    // 5.6 is the first version with these marks, so 5.5 gets none.
    EXPECT_EQ(cache_marks_of("openai/gpt-5.6-luna"), CacheMarks::openai);
    EXPECT_EQ(cache_marks_of("openai/gpt-5.5"), CacheMarks::none);
}

}  // namespace
}  // namespace zelk::providers
