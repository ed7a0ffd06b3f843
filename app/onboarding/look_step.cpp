/*
 * Builds the step where theme and language are chosen, and the picture of a window that stands
 * beside the choices. A click writes the choice to the store, applies it from there and asks for a
 * new drawing. That drawing reads the store and the current theme again, so the marked card, the
 * words and the picture follow without any state of their own. Only whether the language list is
 * open is kept in the onboarding's memory.
 */
#include <algorithm>

#include "app/characters/sprite.h"
#include "app/config/language.h"
#include "app/config/theme.h"
#include "app/onboarding/pages.h"
#include "app/parts/main_window.h"
#include "app/settings/colour_row.h"
#include "app/state/threads.h"
#include "base/text/interface_language.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// look_choices fills shorter rows up to this number.
constexpr size_t kThemesInARow = 4;

// `share` is a part of the row's width, from 0 to 1: 0.55 becomes 55 percent.
Element swatch_bar(ui::Colour colour, float share, float opacity) {
    return ui::row().height(5).width(ui::percent(100 * share)).radius(ui::kRound).fill(colour.faded(opacity));
}

// A theme in small: two lines of text and a button.
Element theme_swatch(ThemeColours colours, ui::Corners corners, ui::Colour edge) {
    // All colours but the edge come from the theme that is shown, not from the current one, so
    // each card looks the same whatever is chosen.
    const ui::Colour words = ui::rgb(colours.text);
    return ui::column()
        .fill_rest()
        .padding(10)
        .gap(6)
        .radius(corners)
        .fill(ui::rgb(colours.bg))
        .border(1, edge)
        .child(swatch_bar(words, 0.55f, 0.9f))
        .child(swatch_bar(words, 0.36f, 0.45f))
        .child(ui::row().fill_rest())
        .child(ui::row().size(16, 16).rigid().radius(4).fill(ui::rgb(colours.accent)));
}

// One card of the grid: the swatch, its name below, and a click that chooses it. `id` is both what
// is compared with the chosen name and what is stored, so it must be a name that the store's theme
// setting can hold.
Element theme_card_of(Cx& cx, std::string_view chosen, std::string_view id, Phrase label, Element swatch) {
    const Theme& theme = cx.theme();
    const bool selected = chosen == id;
    const auto screen = cx.window();
    // Without a window the taller size is taken.
    const float height = screen && screen->height() < 620 ? 64 : 74;  // the last row's names are seen, too
    return ui::column()
        .id("ob-th-" + std::string(id))
        .fill_rest()
        .padding(6)
        .gap(6)
        .radius(18)
        .fill(selected ? theme.text.faded(0.22f) : ui::Colour())
        .hover({.fill = theme.text.faded(selected ? 0.22f : 0.1f)})
        .cursor(ui::Cursor::hand)
        .on_click(cx.listen([id = std::string(id)](MainWindow& in, Cx& now) {
            (void)in.store->set_text("theme", id);
            // Gets only the window and no name, so the new one has to be in the store before.
            apply_theme(in);
            now.notify();
        }))
        .child(ui::row().height(height).rigid().gap(3).child(std::move(swatch)))
        .child(ui::text(translate(label))
                   .ellipsis()
                   .text_size(13, 18)
                   .padding(6, 0)
                   .weight(selected ? ui::Weight::bold : ui::Weight::medium)
                   .colour(theme.text.faded(selected ? 1 : 0.82f)));
}

// The common look of the button that opens the list and of the languages in it. What a click does
// is added by the caller, as is the arrow.
Element language_row(Cx& cx, std::string id, std::string name, bool selected) {
    const Theme& theme = cx.theme();
    return ui::row()
        .id(std::move(id))
        .height(34)
        .rigid()
        .padding(14, 0)
        .gap(8)
        .align(ui::Align::center)
        .radius(ui::kRound)
        .text_size(13.5f)
        .weight(ui::Weight::medium)
        .fill(theme.text.faded(selected ? 0.24f : 0.1f))
        .hover({.fill = theme.text.faded(selected ? 0.28f : 0.16f)})
        .cursor(ui::Cursor::hand)
        .child(ui::text(std::move(name)));
}

// A button that names the current language, and behind it, while the list is open, one button for
// each language. All are in one wrapping row, so the list grows downwards.
Element languages(MainWindow& window, Cx& cx) {
    const bool open = window.memory.of<OnboardingMemory>().languages_open;
    const std::string_view chosen = chosen_language(*window.store);
    // With nothing chosen, the language in use is named and marked instead.
    const std::string_view code = chosen.empty() ? interface_language() : chosen;
    const auto all = interface_languages();
    const auto now = std::ranges::find(all, code, &InterfaceLanguage::code);
    // A code that is not in the list is shown as English, and then no language in the list is
    // marked.
    const std::string name(now == all.end() ? "English" : now->native_name);
    Element list = ui::row().wrap().gap(6);
    list.add(language_row(cx, "ob-lang", translate("Language") + ": " + name, false)
                 .on_click(cx.listen([](MainWindow& in, Cx& then) {
                     auto& memory = in.memory.of<OnboardingMemory>();
                     // The same button opens and closes the list.
                     memory.languages_open = !memory.languages_open;
                     // The languages are the last thing in look_choices, so an opened list would
                     // otherwise begin at the lower edge and go on out of sight.
                     memory.scroll.to_end();
                     then.notify();
                 }))
                 .child(ui::icon(open ? "chevron-left" : "chevron-right", 12)));
    if (!open) return list;
    // Each language has its own name for itself, so that it is found by someone who can't read the
    // current one.
    for (const InterfaceLanguage& language : all)
        list.add(language_row(cx, "ob-l-" + std::string(language.code), std::string(language.native_name),
                              language.code == code)
                     .on_click(cx.listen([code = std::string(language.code)](MainWindow& in, Cx& then) {
                         // Closed before the new drawing, which then shows only the button with
                         // the new name.
                         in.memory.of<OnboardingMemory>().languages_open = false;
                         (void)in.store->set_text("language", code);
                         // Reads the choice back from the store, so the code must be written
                         // first. The redraw after it translates all words anew.
                         use_chosen_language(*in.store);
                         then.notify();
                     })));
    return list;
}

// Text that nobody reads.
Element line_of(float width, ui::Colour colour) {
    // A fixed width that doesn't shrink, so the bars keep their different lengths.
    return ui::row().size(width, 7).rigid().radius(ui::kRound).fill(colour);
}
Element icon_line(std::string_view icon, float width, const Theme& theme) {
    return ui::row()
        .height(24)
        .gap(8)
        .align(ui::Align::center)
        .child(ui::icon(icon, 14, theme.text_muted))
        .child(line_of(width, theme.tint_strong));
}

// A picture only: nothing in it takes a click. The widths of its parts are shares of `width`,
// while text, icons and paddings keep their size. All colours come from the theme that is passed
// in, which makes it show a newly chosen one.
Element small_window(float width, float height, const Theme& theme) {
    // Rounded on the left only, by the same 20 as the whole, since its right side meets the page.
    Element side = ui::column()
                       .width(0.3f * width)
                       .rigid()
                       .padding(14)
                       .gap(5)
                       .radius(ui::Corners(20, 0, 0, 20))
                       .fill(theme.panel)
                       .child(ui::icon("mark", 22, theme.text).margin(ui::Edges{0, 0, 0, 10}))
                       .child(icon_line("compose", 0.10f * width, theme))
                       .child(icon_line("search", 0.08f * width, theme))
                       .child(icon_line("tides", 0.09f * width, theme))
                       .child(icon_line("crew", 0.07f * width, theme));
    // The empty row that fills the rest pushes the input field to the bottom, whatever the height.
    Element page =
        ui::column()
            .fill_rest()
            .padding(16)
            .gap(9)
            .child(
                ui::row()
                    .justify(ui::Justify::end)
                    .child(ui::row()
                               .padding(12, 8)
                               .radius(14)
                               .fill(theme.surface_high)
                               .child(ui::text(translate("Make the button feel alive")).text_size(12, 17))))
            .child(icon_line("file-edit", 0.22f * width, theme))
            .child(icon_line("terminal", 0.3f * width, theme))
            .child(line_of(0.52f * width, theme.tint_strong))
            .child(ui::row().fill_rest())
            .child(ui::row()
                       .height(44)
                       .rigid()
                       .padding(ui::Edges{14, 0, 8, 0})
                       .radius(16)
                       .align(ui::Align::center)
                       .justify(ui::Justify::between)
                       .fill(theme.surface)
                       .border(1, theme.tint_faint)
                       .child(line_of(70, theme.tint_strong))
                       .child(ui::row()
                                  .size(28, 28)
                                  .rigid()
                                  .centred()
                                  .radius(ui::kRound)
                                  .fill(theme.accent)
                                  .child(ui::icon("arrow-up", 14, theme.on_accent))));
    return ui::row()
        .id("ob-preview")
        .size(width, height)
        .radius(20)
        .clip()
        .fill(theme.bg)
        .border(1, theme.tint_soft)
        .shadow({.y = 18, .blur = 48, .colour = ui::kBlack.faded(theme.dark ? 0.45f : 0.14f)})
        .child(std::move(side))
        .child(std::move(page));
}

}  // namespace

// The cards are made first, one for each preset and the one for the system last, and then dealt
// out into rows. The languages stand below the grid, where opening them moves no card.
Element look_choices(MainWindow& window, Cx& cx) {
    const std::string chosen = theme_name(*window.store);
    const ui::Colour edge = cx.theme().tint_soft;  // a white card on white has one, too
    std::vector<Element> cards;
    for (const ThemePreset& preset : theme_presets())
        cards.push_back(
            theme_card_of(cx, chosen, preset.name, preset.label, theme_swatch(preset.colours, 16, edge)));
    // Half light and half dark, as the system may be either. Only the outer corners are round, so
    // that the halves read as one swatch.
    Element both = ui::row()
                       .fill_rest()
                       .gap(3)
                       .child(theme_swatch({0xffffff, 0x111111, 0x111111}, {16, 0, 0, 16}, edge))
                       .child(theme_swatch({0x111111, 0xf2f2f2, 0xf2f2f2}, {0, 16, 16, 0}, edge));
    cards.push_back(theme_card_of(cx, chosen, "system", "System"_t, std::move(both)));

    // Takes back the padding of 6 inside each card, so that the swatches and not the cards line up
    // with what is above and below.
    Element grid = ui::column().gap(4).margin(ui::Edges{-6, 0, -6, 0});
    for (size_t first = 0; first < cards.size(); first += kThemesInARow) {
        Element line = ui::row().gap(4);
        // Always four cells: ten cards give rows of 4, 4 and 2, and two empty cells keep the last
        // cards as wide as the others.
        for (size_t i = first; i < first + kThemesInARow; ++i)
            line.add(i < cards.size() ? std::move(cards[i]) : ui::row().fill_rest());
        grid.add(std::move(line));
    }
    return ui::column().gap(14).child(std::move(grid)).child(languages(window, cx));
}

// The window as it will look, and who lives in it.
Element look_preview(MainWindow&, Cx& cx, Size size) {
    // At 1280 by 820 the room is 486 and the window in it 447 wide.
    const float room = 0.38f * size.width, width = 0.92f * room;
    // The lower edge stays at 83% of the height and the top follows from it: 328 high at 820, so
    // from 353 to 681.
    const float height = std::min(0.4f * size.height, 0.72f * room), top = 0.83f * size.height - height;
    // The figure's size goes with the small window. It is placed 0.14 of that size below the
    // window's top and added before it, so the window covers what overlaps.
    const float buddy = 0.86f * height, middle = 0.79f * size.width;
    return ui::row()
        .absolute(0, 0)
        .full()
        .child(standing({.id = "ob-buddy", .name = "zelk-idle", .then = {}, .size = buddy}, middle,
                        top + 0.14f * buddy, cx))
        .child(small_window(width, height, cx.theme()).absolute(middle - width / 2, top));
}

}  // namespace zelk::app
