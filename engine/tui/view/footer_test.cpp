/*
 * Compares whole footer rows, their spans joined to plain text, at widths chosen just around the
 * points where a part is cut or left out.
 */
#include "engine/tui/view/footer.h"

#include <gtest/gtest.h>

#include "base/text/cut.h"
#include "engine/tui/render/theme.h"

namespace zelk::tui {
namespace {

TEST(Footer, ShowsWhatFits) {
    Footer footer{.mode = PermissionMode::auto_,
                  .model = "anthropic/claude-opus-4-1",
                  .effort = "high",
                  .context_tokens = 12345,
                  .context_window = 200000,
                  .folder = "~/src/app",
                  .branch = "main",
                  .session_title = "Tests for the parser"};
    struct Case {
        int columns;
        Footer::Armed armed;
        std::string_view shown, errand{};
    };
    using Armed = Footer::Armed;
    // The whole status takes 57 columns and the title 20, so both fit in 80, but not in 60. At 54
    // the place has 13 columns left and its folder is cut.
    for (const Case& c :
         {Case{80, Armed::nothing,
               "  auto · opus 4-1 · high · 12k/200k 6% · ~/src/app (main)   Tests for the parser"},
          Case{60, Armed::nothing, "  auto · opus 4-1 · high · 12k/200k 6% · ~/src/app (main)"},
          Case{54, Armed::nothing, "  auto · opus 4-1 · high · 12k/200k 6% · …c/app (main)"},
          Case{20, Armed::nothing, "  auto · opus 4-1"}, Case{12, Armed::nothing, "  opus 4-1"},
          Case{80, Armed::nothing,
               "  auto · opus 4-1 · high Checking hooks for the model change… Esc twice stops it",
               "Checking hooks for the model change… Esc twice stops it"},
          Case{60, Armed::clear, "  auto · opus 4-1 · high · 12k/200k 6%    esc again to clear"},
          Case{64, Armed::interrupt, "  esc esc to interrupt"},
          Case{30, Armed::exit, "  press ctrl+c again to exit"}}) {
        // One footer serves all cases, so both fields are set each time; a case without an errand
        // clears the one before it.
        footer.armed = c.armed;
        footer.errand = c.errand;
        // The errand takes 55 of 80 columns and one stays free, which leaves 24: just enough for
        // the status up to "high".
        std::string shown;
        for (const Span& span : footer_row(footer, c.columns, built_in_theme(true))) shown += span.text;
        EXPECT_EQ(shown, c.shown) << c.columns;
    }
}

TEST(Footer, NamesTheAgentThatShows) {
    Footer footer{.model = "tiny", .effort = "auto", .agent = "zelk 2"};
    // Without news and title the agent's name stands alone, with no dot after it. With news the
    // text has 24 columns, within the half of 60 that it may fill.
    for (const char* news : {"", "zelk 1 finished"}) {
        footer.news = news;
        std::string shown;
        for (const Span& span : footer_row(footer, 60, built_in_theme(true))) shown += span.text;
        EXPECT_TRUE(shown.ends_with(*news ? " zelk 2 · zelk 1 finished" : " zelk 2")) << shown;
    }
}

TEST(Footer, BeginsWithTheSignInThatIsMissing) {
    const Footer footer{.signed_out = "/login", .model = "openai/gpt-5.1", .effort = "auto"};
    // The sign-in ends at column 12, the mode at 18 and the model at 28. One column less drops the
    // mode and keeps the model; at 20 the model, which would end at 22, goes too.
    for (auto [columns, text] :
         {std::pair{40, "  run /login · ask · gpt-5.1"}, std::pair{28, "  run /login · ask · gpt-5.1"},
          std::pair{27, "  run /login · gpt-5.1"}, std::pair{20, "  run /login"}}) {
        std::string shown;
        for (const Span& span : footer_row(footer, columns, built_in_theme(true))) shown += span.text;
        EXPECT_EQ(shown, text) << columns;
    }
}

}  // namespace
}  // namespace zelk::tui
