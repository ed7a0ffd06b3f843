/*
 * Puts together the page for the three steps between the cover and the end. All of them share the
 * backdrop, a heading at the left and a footer to move with; the step decides what fills the
 * column and what stands beside it. Buttons and dots change nothing here but call
 * show_onboarding_step(), after which the page is built for the new step. Below a width of 1000
 * the column takes all of it, and what is only there to look at is left out.
 */
#include <algorithm>

#include "app/characters/sprite.h"
#include "app/landscape/landscape.h"
#include "app/onboarding/pages.h"
#include "app/parts/main_window.h"
#include "app/parts/settings_memory.h"
#include "base/text/interface_language.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

struct StepWords {
    Phrase title, about;
};
// The step's value is the index, so the order has to be that of OnboardingStep. The cover's place
// is empty, and there is none for `ready`: heading() may only be asked for the steps between.
constexpr StepWords kWords[] = {
    {},
    {"Pick your model"_t, "Use an account you already have. You can add more later."_t},
    {"Make it look right"_t, "Click a theme to try it on."_t},
    {"What do you make?"_t, "Saved only on this computer."_t},
};

// Doesn't check the ends. The footer stands only on the steps from model to role, so one back is
// at least the cover and one on at most `ready`.
OnboardingStep moved(OnboardingStep step, int by) {
    return static_cast<OnboardingStep>(static_cast<int>(step) + by);
}

Element rail(Cx& cx, OnboardingStep shown) {
    const Theme& theme = cx.theme();
    Element dots = ui::row().gap(2).align(ui::Align::center);
    // The cover and the end have no dot. Those up to the shown step are in full colour, the shown
    // one is twice as wide, and a click may leap over steps.
    for (OnboardingStep step : {OnboardingStep::model, OnboardingStep::look, OnboardingStep::role})
        // Larger than it looks, for the pointer.
        dots.add(
            ui::row()
                .id("ob-rail", static_cast<size_t>(step))
                .padding(4, 10)
                .cursor(ui::Cursor::hand)
                .on_click(cx.listen([step](MainWindow& in, Cx& now) { show_onboarding_step(in, now, step); }))
                .child(ui::row()
                           .size(step == shown ? 44 : 22, 5)
                           .radius(ui::kRound)
                           .fill(theme.text.faded(step > shown ? 0.28f : 1))));
    return dots;
}

Element footer(MainWindow& window, Cx& cx, OnboardingStep step, Size size) {
    const Theme& theme = cx.theme();
    // Only the words and the weight of the button change: without a model that is ready it leads
    // on just the same.
    const bool skips = step == OnboardingStep::model && !window.memory.of<SettingsMemory>().ready;
    // The handler keeps copies of both numbers, since it runs long after this function has
    // returned.
    auto go = [&](int by) {
        return cx.listen(
            [step, by](MainWindow& in, Cx& now) { show_onboarding_step(in, now, moved(step, by)); });
    };
    return ui::row()
        .absolute(size.margin(), {}, size.margin(), 24)
        .align(ui::Align::center)
        .justify(ui::Justify::between)
        .child(nav_button("ob-back", "arrow-left", "", false, theme).padding(13, 0).gap(0).on_click(go(-1)))
        .child(rail(cx, step))
        .child(nav_button("ob-next", "arrow-right", translate(skips ? "Skip for now"_t : "Continue"_t),
                          !skips, theme)
                   .on_click(go(1)));
}

Element heading(MainWindow& window, Cx& cx, OnboardingStep step, Size size, float column) {
    const Theme& theme = cx.theme();
    // A step past `role` would read behind the end of the table.
    const StepWords& words = kWords[static_cast<size_t>(step)];
    Element block = ui::column()
                        .rigid()
                        .gap(4)
                        .child(headline({translate(words.title)}, std::clamp(0.046f * size.width, 36.f, 62.f),
                                        column, theme))
                        .child(ui::text(translate(words.about))
                                   .text_size(16, 23)
                                   .weight(ui::Weight::medium)
                                   .colour(theme.text.faded(0.84f)));
    if (step == OnboardingStep::role) block.add(notification_switch(window, cx));
    // The step's number is in the name, which sets the heading apart from that of the step before.
    return enters(std::move(block), "ob-q-" + std::to_string(static_cast<int>(step)), 0);
}

// The sky, and over it what keeps the words legible.
void add_backdrop(Element& page, Cx& cx, Size size) {
    const ui::Colour bg = cx.theme().bg;
    // The landscape rests when motion is off, and also while the window isn't the active one.
    const bool moves = cx.motion() && cx.window()->active();
    page.add(landscape({.width = size.width, .height = size.height, .moves = moves}, cx));
    // The shade reaches to 72 percent of a wide window, well past the column, which ends at 56.
    page.add(ui::row()
                 .absolute(0, 0, {}, 0)
                 .width(size.wide() ? 0.72f * size.width : size.width)
                 .gradient({.angle = 90,
                            .from = bg.faded(0.74f),
                            .to = bg.faded(0),
                            .from_at = size.wide() ? 0.45f : 0.8f}));
}

}  // namespace

Element setup_page(MainWindow& window, Cx& cx, OnboardingStep step, Size size) {
    const std::string number = std::to_string(static_cast<int>(step));
    const float width = size.width, height = size.height, margin = size.margin();
    // A width of 1200 has a margin of 66 and a column of 606. At 800 it is 44, and the column
    // takes the other 712.
    const float column = size.wide() ? 0.56f * width - margin : width - 2 * margin;
    Element page = ui::row().absolute(0, 0).full();
    add_backdrop(page, cx, size);

    Element scene = layer("ob-st-" + number, 0.05f);
    // The role's figures are the choice itself, so they show at any width. The preview and the
    // lone figure only accompany the column and need a wide window. In a narrow one the scene
    // isn't added at all.
    if (step == OnboardingStep::role)
        page.add(std::move(scene).child(role_stage(window, cx, size)));
    else if (size.wide() && step == OnboardingStep::look)
        page.add(std::move(scene).child(look_preview(window, cx, size)));
    else if (size.wide())
        page.add(std::move(scene).child(
            standing({.id = "ob-buddy",
                      .name = window.memory.of<SettingsMemory>().ready ? "zelk-happy" : "zelk-idle",
                      .then = {},
                      .size = std::min(0.68f * height, 0.4256f * width)},
                     0.79f * width, 0.83f * height, cx)));

    Element content = ui::column().gap(22).child(heading(window, cx, step, size, column));
    if (step == OnboardingStep::role) {
        // Has no lower edge, unlike the other steps: the figures fill the page below the heading,
        // and there is nothing to scroll.
        content = std::move(content).absolute(margin, 60).width(column);
    } else {
        Element body = step == OnboardingStep::model ? provider_grid(window, cx, column, height > 700)
                                                     : look_choices(window, cx);
        // The 84 keep the column clear of the footer, whose buttons are 42 high and end 24 above
        // the edge, which leaves 18 between them.
        content = std::move(content).absolute(margin, 60, {}, 84).width(column);
        // The margin of -16 and the padding of 16 cancel out: the content stays in line with the
        // heading while the scrolled box reaches further to both sides. The body is rigid so that
        // it keeps its height and scrolls. The position lies in OnboardingMemory, where
        // provider_grid() can send it to the end.
        content.add(enters(ui::column()
                               .id("ob-scroll")
                               .fill_rest()
                               .margin(ui::Edges{-16, 0, -16, 0})
                               .padding(16, 0)
                               .scroll_y(window.memory.of<OnboardingMemory>().scroll)
                               .child(std::move(body).rigid()),
                           "ob-c-" + number, 0.04f));
    }
    // The footer comes last and so lies over everything else on the page.
    return std::move(page).child(std::move(content)).child(footer(window, cx, step, size));
}

}  // namespace zelk::app
