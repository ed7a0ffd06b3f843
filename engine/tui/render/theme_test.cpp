/*
 * Checks how a setting is turned into a theme, and how the band behind prompts gets its colour.
 * The expected values are those of the themes that come with the program, so a change to their
 * colours has to be made here too.
 */
#include "engine/tui/render/theme.h"

#include <gtest/gtest.h>

namespace zelk::tui {
namespace {

Colour rgb(uint8_t r, uint8_t g, uint8_t b) { return {Colour::Kind::rgb, r, g, b}; }

TEST(Theme, IsWhatTheSettingNames) {
    Theme named = theme_of_setting("didiv", true);
    EXPECT_EQ(named.name, "didiv");
    // Whole styles are compared, so a stray bold or inverse would fail as well.
    EXPECT_EQ(named.link, (Style{.text = rgb(82, 168, 255)}));
    EXPECT_EQ(named.syntax_comment, (Style{.text = rgb(161, 161, 161), .italic = true}));
    EXPECT_EQ(named.selection, (Style{.text = rgb(237, 237, 237), .background = rgb(69, 69, 69)}));
    EXPECT_EQ(theme_of_setting("Didiv", false).name, "zelk-light");  // names of themes are exact
    EXPECT_EQ(theme_of_setting("DARK", false).name, "zelk-dark");    // words are not
    EXPECT_EQ(theme_of_setting("OFF", true).error, (Style{.text = {Colour::Kind::indexed, 1}}));
    EXPECT_EQ(theme_of_setting("beige", false).agent6.text, rgb(0x6f, 0x28, 0x5c));
}

TEST(Theme, ShadesTheBandBehindPrompts) {
    // The dark shade of 0 is 2040 / 100, cut to 20; the light one of 255 is 24225 / 100, cut to
    // 242.
    EXPECT_EQ(make_theme(config::themes::own_colours(false), rgb(0, 0, 0)).card.background, rgb(20, 20, 20));
    EXPECT_EQ(make_theme(config::themes::own_colours(true), rgb(255, 255, 255)).card.background,
              rgb(242, 242, 242));
    // No background is passed on from a setting, so the band comes from the palette.
    EXPECT_EQ(theme_of_setting("", true).card.background, (Colour{Colour::Kind::indexed, 236}));
}

}  // namespace
}  // namespace zelk::tui
