/*
 * Turns the stored theme preference into the window's palette. The preference is resolved to three
 * colours, background, text and accent, from a preset or from the custom theme's JSON, and
 * build_palette() mixes the others from them. An accent stored on its own overrides that of
 * whichever theme is in use. The colour pickers read through theme_colours(), which resolves the
 * same way as build_theme(), and write through set_theme_colour(), which may turn a preset into a
 * custom theme.
 */
#include "app/config/theme.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <cmath>

#include "base/json/json.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/number.h"

namespace zelk::app {
namespace {

using ui::Colour;
using ui::rgb;

// The first entry is the fallback for unknown names. "dark" and "light" must stay, because the
// desktop's setting is mapped to them by name.
constexpr std::array<ThemePreset, 11> kPresets{{
    {"dark", "Graphite"_t, {0x0a0a0a, 0xf2f2f2, 0xf2f2f2}, true},
    {"black", "Pitch"_t, {0x000000, 0xf5f5f5, 0xf5f5f5}, true},
    {"midnight", "Midnight"_t, {0x0a0e17, 0xf0f4fa, 0x58a6ff}, true},
    {"moss", "Moss"_t, {0x0b120e, 0xedf5f0, 0x34d399}, true},
    {"ember", "Ember"_t, {0x140e0b, 0xf7efe9, 0xfb923c}, true},
    {"plum", "Plum"_t, {0x110c16, 0xf3edfa, 0xa78bfa}, true},
    {"light", "Paper"_t, {0xffffff, 0x111111, 0x111111}, false},
    {"linen", "Linen"_t, {0xf8f5ef, 0x1f1914, 0xc2591a}, false},
    {"sky", "Sky"_t, {0xf4f8fd, 0x0f1b2d, 0x2563eb}, false},
    {"sage", "Sage"_t, {0xf3f8f4, 0x122218, 0x16804a}, false},
    {"rose", "Rose"_t, {0xfdf6f8, 0x241419, 0xd6336c}, false},
}};

constexpr uint32_t kTextOnDark = 0xeceae6, kTextOnLight = 0x1b1a18;

// As people see it, from 0 to 1.
double luminance(uint32_t colour) {
    // Undoes the sRGB curve for one channel, picked by its shift: 16 is red, 8 green, 0 blue. The
    // weights below add up to 1, so black gives 0 and white 1.
    auto linear = [&](int shift) {
        const double c = ((colour >> shift) & 0xff) / 255.0;
        return c <= 0.03928 ? c / 12.92 : std::pow((c + 0.055) / 1.055, 2.4);
    };
    return 0.2126 * linear(16) + 0.7152 * linear(8) + 0.0722 * linear(0);
}

const ThemePreset& preset(std::string_view name) {
    auto found = std::ranges::find(kPresets, name, &ThemePreset::name);
    return found == kPresets.end() ? kPresets.front() : *found;
}

// The accent that people chose for every theme.
std::optional<uint32_t> chosen_accent(const background::AppStore& store) {
    const std::string text = store.text("accent");
    std::string_view digits = text;
    // Drops leading "#" signs; with nothing but "#" the position found is npos, and min() turns
    // that into the whole length.
    digits.remove_prefix(std::min(digits.find_first_not_of('#'), digits.size()));
    if (digits.starts_with('+')) digits.remove_prefix(1);
    return read_number<uint32_t>(digits, 16);
}

ThemeColours custom_colours(const background::AppStore& store) {
    auto custom = json::Document::parse(store.pref("custom_theme"));
    auto colour = [&](std::string_view part) {
        return custom ? parse_colour(custom->root()[part].text()) : std::nullopt;
    };
    ThemeColours colours;
    // Each part that is missing or can't be parsed gets its own default, so a half-broken custom
    // theme still gives three colours. The background comes first, since the default text depends
    // on it.
    colours.bg = colour("bg").value_or(0x101418);
    colours.text = colour("text").value_or(looks_dark(colours.bg) ? kTextOnDark : kTextOnLight);
    auto accent = chosen_accent(store);
    // The accent stored on its own wins over the one inside the custom theme.
    colours.accent = accent ? *accent : colour("accent").value_or(0x6cb6ff);
    return colours;
}

std::string hex(uint32_t colour) { return fmt::format("{:06x}", colour & 0xffffff); }

}  // namespace

// The limit lies above mid grey: 0x808080 has a luminance of about 0.22 and counts as dark.
bool looks_dark(uint32_t colour) { return luminance(colour) < 0.35; }

std::span<const ThemePreset> theme_presets() { return kPresets; }

std::string theme_name(const background::AppStore& store) {
    // Preferences are JSON text, so a string begins with a quote. Anything else, such as null or
    // nothing, means "dark".
    return store.pref("theme").starts_with('"') ? store.text("theme") : "dark";
}

ui::Theme build_theme(const background::AppStore& store, bool desktop_is_dark) {
    const std::string name = theme_name(store);
    const bool blur = store.flag("blur");
    if (name == "custom") {
        const ThemeColours colours = custom_colours(store);
        // A custom theme has no stored flag for dark, so its background decides.
        return build_palette(looks_dark(colours.bg), colours, blur);
    }
    const bool follows_desktop = name == "system" || name.empty();
    const ThemePreset& chosen = preset(follows_desktop ? (desktop_is_dark ? "dark" : "light") : name);
    ThemeColours colours = chosen.colours;
    colours.accent = chosen_accent(store).value_or(colours.accent);
    return build_palette(chosen.is_dark, colours, blur);
}

ui::Theme build_palette(bool is_dark, ThemeColours colours, bool blur) {
    const Colour bg = rgb(colours.bg), text = rgb(colours.text), accent = rgb(colours.accent);
    const Colour over = is_dark ? ui::kWhite : ui::kBlack;
    // Surfaces move from the background towards white in a dark theme and towards black in a light
    // one; tints are that same white or black, made translucent. Weaker text moves towards the
    // background, so a larger number is fainter.
    auto raised = [&](float dark, float light) { return bg.mixed(over, is_dark ? dark : light); };
    auto tint = [&](float dark, float light) { return over.faded(is_dark ? dark : light); };
    auto weaker = [&](float dark, float light) { return text.mixed(bg, is_dark ? dark : light); };
    const float panel = !blur ? 1 : is_dark ? 0.55f : 0.62f;
    // Text on the accent is near-black where the accent is bright: Moss's 0x34d399 has a luminance
    // of about 0.50, over 0.45, while Sky's 0x2563eb, at about 0.15, gets white.
    return {.dark = is_dark,
            .bg = bg,
            .panel = raised(0.03f, 0.035f).faded(panel),
            .tint_faint = tint(0.065f, 0.055f),
            .tint_soft = tint(0.115f, 0.095f),
            .tint_strong = tint(0.14f, 0.13f),
            .surface_low = raised(0.045f, 0.035f),
            .surface = raised(0.07f, 0.045f),
            .surface_alt = raised(0.085f, 0.05f),
            .surface_raised = raised(0.085f, 0.055f),
            .surface_high = raised(0.095f, 0.065f),
            .text = text,
            .text_soft = weaker(0.14f, 0.18f),
            .text_secondary = weaker(0.10f, 0.14f),
            .text_muted = weaker(0.28f, 0.34f),
            .text_faint = weaker(0.42f, 0.48f),
            .accent_soft = accent.faded(is_dark ? 0.34f : 0.24f),
            .accent = accent,
            .accent_strong = accent,
            .on_accent = rgb(luminance(colours.accent) > 0.45 ? 0x0a0a0a : 0xffffff),
            .red = rgb(is_dark ? 0xf87171 : 0xdc2626)};
}

ui::Theme sidebar_theme(const background::AppStore& store, ui::Theme theme) {
    // With blur the panel lets what lies behind it through, and text mixed towards the background
    // could get lost there. The weaker shades are then made from the full text colour at high
    // opacity.
    if (!store.flag("blur")) return theme;
    theme.text_secondary = theme.text;
    theme.text_muted = theme.text.faded(0.94f);
    theme.text_faint = theme.text.faded(0.82f);
    return theme;
}

ThemeColours theme_colours(const background::AppStore& store, bool desktop_is_dark) {
    const std::string name = theme_name(store);
    if (name == "custom") return custom_colours(store);
    const bool follows_desktop = name == "system" || name.empty();
    ThemeColours colours = preset(follows_desktop ? (desktop_is_dark ? "dark" : "light") : name).colours;
    colours.accent = chosen_accent(store).value_or(colours.accent);
    return colours;
}

Result<void> set_theme_colour(background::AppStore& store, ThemePart part, uint32_t colour,
                              bool desktop_is_dark) {
    // Over a preset, a new accent is stored on its own and the preset stays. Other changes start
    // from the colours now shown and save them as a custom theme.
    if (part == ThemePart::accent && theme_name(store) != "custom")
        return store.set_text("accent", hex(colour));
    ThemeColours colours = theme_colours(store, desktop_is_dark);
    switch (part) {
        case ThemePart::bg:
            // Compared before the background is replaced. The text is swapped only when the
            // background crosses between dark and light: 0x0a0a0a to 0x202020 keeps it, 0x0a0a0a
            // to 0xffffff makes it dark.
            if (looks_dark(colour) != looks_dark(colours.bg))
                colours.text = looks_dark(colour) ? kTextOnDark : kTextOnLight;
            colours.bg = colour;
            break;
        case ThemePart::text: colours.text = colour; break;
        case ThemePart::accent: colours.accent = colour; break;
    }
    // The three preferences go in one edit because they depend on each other. The separate accent
    // is cleared, or it would override the custom theme's; its value is already in colours.accent
    // unless a new one was picked.
    return store.change([&](background::StoreEdit& edit) {
        edit.set_pref("custom_theme", fmt::format(R"({{"bg":"{}","text":"{}","accent":"{}"}})",
                                                  hex(colours.bg), hex(colours.text), hex(colours.accent)));
        edit.set_pref("accent", "null");
        edit.set_pref("theme", R"("custom")");
    });
}

std::optional<uint32_t> parse_colour(std::string_view text) {
    text = trim(text);
    text.remove_prefix(std::min(text.find_first_not_of('#'), text.size()));
    std::string digits(text);
    // Short form doubles each digit: "abc" becomes "aabbcc". Lengths other than 3 and 6 are
    // refused.
    if (digits.size() == 3) digits = {text[0], text[0], text[1], text[1], text[2], text[2]};
    return digits.size() == 6 ? read_number<uint32_t>(digits, 16) : std::nullopt;
}

std::string background_image(const background::AppStore& store) {
    std::string path = store.text("bg_image");
    struct stat status{};
    // stat() follows links, so a link to an image counts. A folder or a file that has gone gives
    // an empty path.
    const bool is_file = !path.empty() && ::stat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode);
    return is_file ? path : std::string();
}

}  // namespace zelk::app
