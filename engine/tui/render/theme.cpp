/*
 * Builds a Theme, the styles the renderer draws with, from the colours that the configuration
 * holds. make_theme copies slot after slot through kPlaces, then sets the terminal's own colours
 * and works out the band behind prompts. theme_of_setting chooses the colours for a setting, and
 * built_in_theme keeps the program's own two themes ready. The configuration's functions ask
 * whether the theme is light, while those here take dark, so the flag is turned round at each
 * call.
 */
#include "engine/tui/render/theme.h"

#include "base/process/environment.h"
#include "engine/config/themes/find_theme.h"

namespace zelk::tui {
namespace {

using namespace config::themes;

// Where each slot of a theme file goes.
constexpr Style Theme::* kPlaces[] = {&Theme::border,
                                      &Theme::hint,
                                      &Theme::statusline,
                                      &Theme::tag,
                                      &Theme::subtitle,
                                      &Theme::notice_label,
                                      &Theme::notice_text,
                                      &Theme::dim,
                                      &Theme::warning,
                                      &Theme::success,
                                      &Theme::error,
                                      &Theme::added,
                                      &Theme::removed,
                                      &Theme::added_word,
                                      &Theme::removed_word,
                                      &Theme::selection,
                                      &Theme::selected_completion,
                                      &Theme::permission_auto,
                                      &Theme::accent,
                                      &Theme::card_marker,
                                      &Theme::card_accent,
                                      &Theme::code,
                                      &Theme::task_completed,
                                      &Theme::heading,
                                      &Theme::quote,
                                      &Theme::list_marker,
                                      &Theme::rule,
                                      &Theme::tool_stdout,
                                      &Theme::tool_stderr,
                                      &Theme::link,
                                      &Theme::agent1,
                                      &Theme::agent2,
                                      &Theme::agent3,
                                      &Theme::agent4,
                                      &Theme::agent5,
                                      &Theme::agent6,
                                      &Theme::added_marker,
                                      &Theme::removed_marker,
                                      &Theme::syntax_keyword,
                                      &Theme::syntax_string,
                                      &Theme::syntax_number,
                                      &Theme::syntax_comment,
                                      &Theme::syntax_function,
                                      &Theme::syntax_variable,
                                      &Theme::syntax_operator,
                                      &Theme::syntax_constant,
                                      &Theme::syntax_type,
                                      &Theme::syntax_punctuation};
// This checks the number of places, not their order. Place i takes looks[i], so two swapped
// entries would still compile and give each other's colours.
static_assert(std::size(kPlaces) == kSlots);

// No paint gives the default Colour. For a palette colour, r holds the palette's number and not an
// amount of red.
Colour colour_of(const Paint& paint) {
    if (paint.kind == Paint::Kind::none) return {};
    return {paint.kind == Paint::Kind::exact ? Colour::Kind::rgb : Colour::Kind::indexed, paint.r, paint.g,
            paint.b};
}

Style style_of(const Look& look) {
    return {.text = colour_of(look.text),
            .background = colour_of(look.background),
            .bold = look.bold,
            .italic = look.italic,
            .inverse = look.inverse};
}

}  // namespace

Theme make_theme(const Colours& colours, Colour background) {
    Theme theme{.name = colours.name, .dark = !colours.light, .shows_code = colours.shows_code};
    for (size_t i = 0; i < kSlots; ++i) theme.*kPlaces[i] = style_of(colours.looks[i]);
    // This style has no slot in kPlaces and comes from a field of its own.
    theme.syntax_called = style_of(colours.called);
    if (colours.name == "off") return theme;  // its band would be a colour that the terminal hasn't
    theme.foreground = colour_of(colours.foreground);
    theme.background = colour_of(colours.background);
    // A background that the theme sets itself wins over the terminal's, as it is what the prompts
    // will stand on.
    if (theme.background != Colour()) background = theme.background;
    if (background.kind == Colour::Kind::rgb) {
        auto shade = [&](int part) {
            // A dark theme moves each part 8% of the way to 255 (2040 is 8 * 255), so 0 becomes 20
            // and 255 stays 255. A light one takes 5% off, so 255 becomes 242. Both results fit
            // into a byte. The theme's own dark flag decides, not how bright the background is.
            return static_cast<uint8_t>(theme.dark ? (part * 92 + 2040) / 100 : part * 95 / 100);
        };
        theme.card.background = {Colour::Kind::rgb, shade(background.r), shade(background.g),
                                 shade(background.b)};
    } else {
        // Without exact parts there is nothing to shade, so fixed palette entries serve for both
        // text and band.
        auto palette = [](uint8_t number) { return Colour{.kind = Colour::Kind::indexed, .r = number}; };
        theme.card = {.text = palette(theme.dark ? 255 : 235), .background = palette(theme.dark ? 236 : 255)};
    }
    return theme;
}

// Both themes are built at the first call and live until the program ends, so the reference can be
// kept.
const Theme& built_in_theme(bool dark) {
    // The light theme must come first, since false picks index 0.
    static const Theme themes[] = {make_theme(own_colours(true)), make_theme(own_colours(false))};
    return themes[dark];
}

Theme theme_of_setting(std::string_view setting, bool dark) {
    const std::string_view word = reserved_word(setting);
    if (word == "off") return make_theme(terminal_colours(!dark));
    // These two words override what the caller passed; any other reserved word leaves dark as it
    // was.
    if (word == "light" || word == "dark") dark = word == "dark";
    // Names are looked up only for a setting that is neither empty nor reserved, so a theme named
    // like a reserved word can't be reached here. A name that isn't found falls through to the
    // program's own theme.
    if (word.empty() && !setting.empty())
        if (const NamedTheme theme = config::themes::find_theme(setting, !dark); theme.colours)
            return make_theme(*theme.colours);
    return make_theme(own_colours(!dark));
}

}  // namespace zelk::tui
