#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "background/store/app_store.h"
#include "base/text/interface_language.h"
#include "ui/theme.h"

// The colours of the window: three of a theme give all the others.
namespace zelk::app {

struct ThemeColours {
    uint32_t bg = 0, text = 0, accent = 0;  // 0xRRGGBB
};
struct ThemePreset {
    std::string_view name;  // as the preference has it
    Phrase label;
    ThemeColours colours;
    bool is_dark;
};
std::span<const ThemePreset> theme_presets();

// The chosen one: a preset's name, "system" or "custom".
std::string theme_name(const background::AppStore& store);
ui::Theme build_theme(const background::AppStore& store, bool desktop_is_dark);
ui::Theme build_palette(bool is_dark, ThemeColours colours, bool blur);
ui::Theme sidebar_theme(const background::AppStore& store,
                        ui::Theme theme);  // legible over a translucent panel

// What the colour pickers show.
ThemeColours theme_colours(const background::AppStore& store, bool desktop_is_dark);
enum class ThemePart { bg, text, accent };
Result<void> set_theme_colour(background::AppStore& store, ThemePart part, uint32_t colour,
                              bool desktop_is_dark);

bool looks_dark(uint32_t colour);                                 // as people see it
std::optional<uint32_t> parse_colour(std::string_view text);      // "#4f8cff", "abc"
std::string background_image(const background::AppStore& store);  // its path; empty: none

}  // namespace zelk::app
