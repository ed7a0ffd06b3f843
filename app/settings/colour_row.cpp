/*
 * Draws the row for one theme colour and, under the row that is open, a grid of swatches with a
 * field for a written colour. Which row is open and what the field holds are kept in the window's
 * ColourMemory, shared by the rows, so one grid at most is open. A swatch and the field both end
 * in choose, which stores the colour and then builds the theme anew from the store.
 */
#include "app/settings/colour_row.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "app/parts/main_window.h"
#include "app/parts/outcome.h"
#include "base/text/interface_language.h"
#include "ui/application.h"
#include "ui/input/text_input.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

constexpr int kColumns = 12, kHueRows = 7;
// One grey for each column; they form the last row of the grid.
constexpr uint32_t kGreys[kColumns] = {0x000000, 0x171717, 0x2e2e2e, 0x464646, 0x5d5d5d, 0x747474,
                                       0x8b8b8b, 0xa2a2a2, 0xb9b9b9, 0xd1d1d1, 0xe8e8e8, 0xffffff};

struct ColourMemory {
    // Views one of the literals from key_of, which live as long as the program. Empty means that
    // no grid shows.
    std::string_view open;  // the one row whose grid shows
    ui::Entity<ui::TextInput> hex = ui::make_text_input({});
};

std::string_view key_of(ThemePart part) {
    return part == ThemePart::accent ? "accent" : part == ThemePart::bg ? "bg" : "text";
}
// The mask drops what lies above the lowest 24 bits, so the text has six digits, with zeros in
// front: 0x2e gives "#00002e".
std::string shown_hex(uint32_t colour) { return fmt::format("#{:06x}", colour & 0xffffff); }

// Turns hue, saturation and lightness into 0xRRGGBB. Columns lie 30 degrees apart, so half the
// column number tells the sixth of the colour circle. Column 1 with 0.72 and 0.55: full is 0.648,
// place 0.5, part 0.324 and least 0.226, which makes the channels 223, 140 and 58, or 0xdf8c3a.
uint32_t from_hue(int column, float saturation, float lightness) {
    const float full = (1 - std::abs(2 * lightness - 1)) * saturation, place = static_cast<float>(column) / 2;
    const float part = full * (1 - std::abs(std::fmod(place, 2.f) - 1)), least = lightness - full / 2;
    const float all[6][3] = {{full, part, 0}, {part, full, 0}, {0, full, part},
                             {0, part, full}, {part, 0, full}, {full, 0, part}};
    uint32_t colour = 0;
    // Cutting place down to a whole number picks the table's row, so column must stay within 0 to
    // 11; 12 would read past the end.
    for (float channel : all[static_cast<size_t>(place)])
        colour =
            colour << 8 | static_cast<uint32_t>(std::clamp(std::round((channel + least) * 255), 0.f, 255.f));
    return colour;
}

// Rows 0 to 6 run from light to dark, the outermost two with less saturation; row 7 is the greys.
uint32_t grid_colour(int row, int column) {
    constexpr float kLightness[kHueRows] = {0.92f, 0.82f, 0.68f, 0.55f, 0.42f, 0.28f, 0.14f};
    if (row == kHueRows) return kGreys[column];
    return from_hue(column, row == 0 || row == kHueRows - 1 ? 0.55f : 0.72f, kLightness[row]);
}

void choose(MainWindow& window, ThemePart part, uint32_t colour) {
    const bool dark = ui::Application::current().desktop_is_dark();
    // Stored before apply_theme, which reads the colours back from the store and not from this
    // call.
    show_outcome(window, set_theme_colour(*window.store, part, colour, dark));
    apply_theme(window);
}

Element swatch(Cx& cx, ThemePart part, uint32_t colour, bool chosen) {
    Element dot = ui::row()
                      .id("pk-" + std::string(key_of(part)) + "-" + fmt::format("{:06x}", colour))
                      .size(22, 22)
                      .rigid()
                      .centred()
                      .radius(ui::kRound)
                      .fill(ui::rgb(colour))
                      .cursor(ui::Cursor::hand)
                      .hover({.opacity = 0.85f})
                      .on_click(cx.listen([part, colour](MainWindow& in, Cx& now) {
                          choose(in, part, colour);
                          now.notify();
                      }));
    // The mark is white on dark colours and black on light ones, so that it can be seen on either.
    if (chosen)
        dot.add(
            ui::row().size(8.8f, 8.8f).radius(ui::kRound).fill(looks_dark(colour) ? ui::kWhite : ui::kBlack));
    return dot;
}

// Text that can't be parsed changes no colour; it leads to a message, and the field keeps what was
// written.
void use_written(MainWindow& window, Cx& cx, ThemePart part) {
    if (const auto written = parse_colour(window.memory.of<ColourMemory>().hex->text()))
        choose(window, part, *written);
    else
        show_outcome(window, fail("NoColour", "Use a hex color like #4f8cff"_t));
    cx.notify();
}

Element picker(MainWindow& window, Cx& cx, ThemePart part, uint32_t colour) {
    const Theme& theme = cx.theme();
    Element grid = ui::column().gap(5);
    // The bound is inclusive because the grey row follows the seven hue rows: 8 rows of 12
    // swatches.
    for (int row = 0; row <= kHueRows; ++row) {
        Element line = ui::row().gap(5);
        for (int column = 0; column < kColumns; ++column) {
            // The match is exact, so a written colour that the grid lacks leaves no swatch marked.
            const uint32_t offered = grid_colour(row, column);
            line.add(swatch(cx, part, offered, offered == colour));
        }
        grid.add(std::move(line));
    }
    const auto& hex = window.memory.of<ColourMemory>().hex;
    Element field =
        ui::row()
            .gap(8)
            .align(ui::Align::center)
            .child(settings_field(hex, cx, [part](MainWindow& in, Cx& now) { use_written(in, now, part); })
                       .width(160)
                       .rigid())
            .child(ui::text_button("pk-apply", translate("Use this color"), false, theme)
                       .on_click(cx.listen([part](MainWindow& in, Cx& now) { use_written(in, now, part); })))
            .child(ui::text(translate("Hex, like #4f8cff")).text_size(12).colour(theme.text_faint));
    return ui::column().padding(0, 12).gap(12).child(std::move(grid)).child(std::move(field));
}

}  // namespace

// Asks for no redraw itself.
void close_colour_picker(MainWindow& window) { window.memory.of<ColourMemory>().open = {}; }

void apply_theme(MainWindow& window) {
    ui::Application& application = ui::Application::current();
    application.set_theme(build_theme(*window.store, application.desktop_is_dark()));
}

Element colour_row(MainWindow& window, Cx& cx, ThemePart part, Phrase label, uint32_t colour) {
    const Theme& theme = cx.theme();
    const std::string_view key = key_of(part);
    const bool open = window.memory.of<ColourMemory>().open == key;
    Element pill =
        ui::row()
            .id("cr-" + std::string(key))
            .height(30)
            .padding(ui::Edges{5, 0, 10, 0})
            .gap(8)
            .align(ui::Align::center)
            .radius(15)
            .fill(open ? theme.tint_soft : theme.tint_faint)
            .hover({.fill = theme.tint_soft})
            .cursor(ui::Cursor::hand)
            .text_size(12.5f)
            .colour(theme.text_secondary)
            .on_click(cx.listen([key, colour, open](MainWindow& in, Cx& now) {
                // The value of open is that of the last drawing: a click on the open row closes
                // it, and a click on another moves the grid there. The field is filled anew each
                // time, so text left from another row doesn't carry over.
                auto& memory = in.memory.of<ColourMemory>();
                memory.open = open ? std::string_view() : key;
                memory.hex.cell().value.set_text(shown_hex(colour));
                now.notify();
            }))
            .child(ui::row().size(20, 20).radius(ui::kRound).fill(ui::rgb(colour)).border(1, theme.tint_soft))
            .child(ui::text(shown_hex(colour)));
    Element all = ui::column().child(settings_row(translate(label), {}, std::move(pill), theme));
    if (open) all.add(picker(window, cx, part, colour));
    return all;
}

}  // namespace zelk::app
