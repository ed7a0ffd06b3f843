/*
 * Builds the first and the last page of the onboarding, which share one layout: a landscape, a
 * headline over it, figures before both, and words with buttons at the bottom. Nearly all places
 * and sizes are shares of the window's size, so they are worked out anew at each drawing. The step
 * decides which figures stand there, how the bottom is arranged and how much width is left for its
 * words. The buttons lead on to the model step, or end the onboarding with or without asking for a
 * folder.
 */
#include <algorithm>

#include "app/characters/sprite.h"
#include "app/landscape/landscape.h"
#include "app/onboarding/pages.h"
#include "app/parts/main_window.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// At 1280 by 820 the scout's 0.10 and 0.03 give x = 128 and y = (0.83 - 0.03) * 820 = 656: lift is
// taken off the common height.
struct CrewPlace {
    std::string_view role;
    float x, lift, scale;  // of the window's width, of its height, of the common size
};
// Mirrored pairs from the outside in: each pair is larger than the one before, stands no higher,
// and is added after it.
constexpr CrewPlace kCrew[] = {{"scout", 0.10f, 0.03f, 0.88f},    {"writer", 0.90f, 0.03f, 0.88f},
                               {"tester", 0.215f, 0.015f, 0.94f}, {"maker", 0.785f, 0.015f, 0.94f},
                               {"critic", 0.33f, 0, 1},           {"keeper", 0.67f, 0, 1}};

struct SellingPoint {
    std::string_view icon;
    Phrase words;
};
constexpr SellingPoint kPoints[] = {
    {"plug", "60 model providers"_t}, {"retry", "Undo any turn"_t}, {"tides", "Works on a schedule"_t}};

Element selling_points(const Theme& theme, float room) {
    Element points = ui::row().wrap().max_width(room);
    points.style.column_gap = 20, points.style.row_gap = 8;
    for (const SellingPoint& point : kPoints)
        points.add(
            ui::row()
                .gap(7)
                .align(ui::Align::center)
                .child(ui::icon(point.icon, 18, theme.text_muted))
                .child(ui::text(translate(point.words)).text_size(14, 20).colour(theme.text_secondary)));
    return points;
}

Element plain_button(std::string id, Phrase label, const Theme& theme) {
    return ui::text_button(std::move(id), translate(label), false, theme)
        .height(42)
        .padding(18, 0)
        .text_size(14.5f);
}

// The smallest of three limits: the widest line in 88% of the width, at about 0.56 of the size for
// each unit of its weight, and a share of the width and of the height. With a weight of 20 at 1280
// by 820 they are 100.6, 151 and 164, so 100.6 is taken. Weights below 8 count as 8, and 36 is the
// least even where the line is then too wide.
float title_size(const std::vector<std::string>& lines, Size size) {
    float widest = 8;
    for (const std::string& line : lines) widest = std::max(widest, line_weight(line));
    return std::max(
        36.f, std::min({0.88f * size.width / (0.56f * widest), 0.118f * size.width, 0.2f * size.height}));
}

// Used for measuring as well as for drawing, so both must get the same size for the widths to
// agree.
ui::TextStyle plain(float size, float line_height, const Theme& theme) {
    return {.colour = theme.text_secondary,
            .size = size,
            .line_height = line_height,
            .font = ui::kSans,
            .weight = ui::Weight::normal,
            .slant = ui::Slant::upright};
}

// No word is left alone on a line. `low`: two lines are no higher than a button.
Element subtitle(const std::string& words, float room, bool low, const Theme& theme) {
    ui::TextStyle style = plain(17, 25, theme);
    // Holds the style by reference and measures with whatever it is at the call; both uses come
    // before the smaller one is set.
    auto fits = [&](const std::string& line) { return ui::shape(line, style)->width <= room; };
    std::vector<std::string> lines{words};
    if (!fits(words)) {
        lines = balanced_lines(words);
        // Two lines of 20 are 40 high and stay below a button's 42, where two of 25 would not.
        // Without `low` the large text is kept as long as each balanced line fits.
        if (low || !std::ranges::all_of(lines, fits)) style = plain(14, 20, theme);
    }
    return ui::text(join(lines, "\n")).text(style).max_width(room);
}

}  // namespace

Element cover_page(MainWindow&, Cx& cx, OnboardingStep step, Size size) {
    const Theme& theme = cx.theme();
    const bool ready = step == OnboardingStep::ready;
    // Part of the ids below, so that the layers of the two pages are told apart.
    const std::string number = std::to_string(static_cast<int>(step));
    const float width = size.width, height = size.height, margin = size.margin();

    const std::string words = translate(ready ? "Ready to build"_t : "Let’s make something good"_t);
    const std::vector<std::string> lines = ready ? std::vector{words} : balanced_lines(words);
    Element title = headline(lines, title_size(lines, size), width - 2 * margin, theme);

    Element figures = layer("ob-v-" + number, 0.04f);
    // The ready page starts from the full width and later takes the buttons off it; the cover sets
    // it anew.
    float free = width - 2 * margin;  // beside the figure, for the words below
    if (ready) {
        // The common size of the crew, bound by the width in narrow windows and by the height in
        // low ones: 307.2 at 1280 by 820, which makes the scout 270 large.
        const float base = std::min(0.24f * width, 0.4f * height);
        for (const CrewPlace& one : kCrew)
            figures.add(standing({.id = "ob-end-" + std::string(one.role),
                                  .name = std::string(one.role) + "-idle",
                                  .then = {},
                                  .size = one.scale * base},
                                 one.x * width, (0.83f - one.lift) * height, cx));
        // Comes after the crew, in the middle and a little lower than they stand.
        figures.add(standing({.id = "ob-zelk",
                              .name = "zelk-happy",
                              .then = {},
                              .size = std::min(0.56f * height, 0.36f * width)},
                             0.5f * width, 0.86f * height, cx));
    } else {
        const float side = std::min(0.7f * height, 0.5f * width);
        // From the left margin to the figure, which is taken to reach 0.32 of its side from the
        // middle, less a gap of 12. At 1280 by 820 the side is 574, which leaves 444 less the
        // margin.
        free = 0.5f * width - 0.32f * side - margin - 12;
        figures.add(standing({.id = "ob-zelk", .name = "zelk-wave", .then = "zelk-idle", .size = side},
                             0.5f * width, 0.9f * height, cx));
    }

    Element buttons = ui::row().gap(10).rigid();
    // On the cover the buttons share the narrow strip beside the figure and go to a second line
    // when they must.
    if (!ready) buttons = std::move(buttons).wrap().max_width(free);
    if (ready)
        buttons.add(nav_button("ob-open", "folder-open", translate("Open folder"), true, theme)
                        .on_click(cx.listen(finish_with_folder)));
    else
        buttons.add(nav_button("ob-start", "arrow-right", translate("Set up Zelk"), true, theme)
                        .on_click(cx.listen([](MainWindow& in, Cx& now) {
                            show_onboarding_step(in, now, OnboardingStep::model);
                        })));
    // Ends the onboarding on both pages; only the label differs.
    buttons.add(plain_button("ob-cover-later", ready ? "Start building"_t : "Set up later"_t, theme)
                    .on_click(cx.listen(finish_onboarding)));

    const std::string about = translate(ready ? "Open a folder and tell Zelk what you want."_t
                                              : "Zelk plans, builds and checks the work with you."_t);
    // Below the crew there is room for one line only.
    Element below = ready ? ui::row().gap(24).align(ui::Align::center).justify(ui::Justify::between)
                          : ui::column().gap(18);
    // Each button takes the width of its translated label and 68 for what is around it. Labels of
    // 80 and 90 take 306 off, so longer languages leave less for the words.
    if (ready)  // beside the buttons
        for (Phrase label : {"Open folder"_t, "Start building"_t})
            free -= 68 + ui::shape(translate(label), plain(14.5f, 20, theme))->width;
    below.add(subtitle(about, std::min(600.f, free), ready, theme));
    // Only large windows have room for these above the buttons; the ready page never shows them.
    if (!ready && width > 1000 && height > 640) below.add(selling_points(theme, free));
    below.add(std::move(buttons));

    // The figures stand before the headline.
    return ui::row()
        .absolute(0, 0)
        .full()
        .child(
            landscape({.width = width, .height = height, .moves = cx.motion() && cx.window()->active()}, cx))
        .child(ui::row()
                   .absolute(margin, (ready ? 0.13f : 0.095f) * height)
                   .child(enters(std::move(title), "ob-t-" + number, 0)))
        .child(std::move(figures))
        .child(ui::row()
                   .absolute(margin, {}, margin, ready ? 26 : 0.06f * height)
                   .child(enters(std::move(below).fill_rest(), "ob-b-" + number, 0.08f)));
}

}  // namespace zelk::app
