/*
 * Leads a new user through the steps and decides whether they are shown at all. The step in
 * OnboardingMemory is the whole state: begin_onboarding sets it, show_onboarding_step moves it,
 * finish_onboarding empties it, and while it holds a value the onboarding is on. onboarding_view
 * and the key handler read it without asking, so they may run only in that time.
 */
#include "app/onboarding/onboarding.h"

#include <algorithm>

#include "app/onboarding/pages.h"
#include "app/parts/main_window.h"
#include "app/parts/outcome.h"
#include "app/parts/window_buttons.h"
#include "app/settings/provider_row.h"
#include "app/settings/providers_page.h"
#include "app/sidebar/sidebar_view.h"
#include "app/state/threads.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

// Enter does what the bright button does, Escape goes back; while a key is written, both are the field's.
void take_key(MainWindow& window, Cx& cx, ui::KeyEvent& event) {
    const bool on = event.name() == "enter", back = event.name() == "escape";
    auto& written = window.memory.of<ProvidersMemory>().key_of;
    // A held key counts once, so it can't run through several steps. What returns here isn't
    // stopped and goes on to the field.
    if ((!on && !back) || event.repeated || (on && !written.empty())) return;
    event.stop();
    const OnboardingStep step = *window.memory.of<OnboardingMemory>().step;
    // Only Escape gets here with a key being written: it gives up the key and stays on the step.
    if (!written.empty()) {
        written.clear();
        cx.notify();
    } else if (on && step == OnboardingStep::ready) {
        finish_with_folder(window, cx);
    } else if (on || step != OnboardingStep::cover) {
        // Needs the steps to be numbered in the order they are shown. Escape on the cover does
        // nothing.
        show_onboarding_step(window, cx, static_cast<OnboardingStep>(static_cast<int>(step) + (on ? 1 : -1)));
    }
}

}  // namespace

void begin_onboarding(MainWindow& window) {
    if (window.store->pref("onboarded") != "true" && window.store->problem().empty())  // else nobody knows
        window.memory.of<OnboardingMemory>().step = OnboardingStep::cover;
}

bool shows_onboarding(const MainWindow& window) {
    return window.memory.of<OnboardingMemory>().step.has_value();
}

void show_onboarding_step(MainWindow& window, Cx& cx, OnboardingStep step) {
    auto& memory = window.memory.of<OnboardingMemory>();
    // A step past the last one becomes the last.
    memory.step = std::min(step, OnboardingStep::ready);
    // Each step starts at its top, not where the one before was scrolled to.
    memory.scroll = {};
    clear_outcome(window);
    enter_providers(window);
    cx.notify();
}

void finish_onboarding(MainWindow& window, Cx& cx) {
    (void)window.store->set_flag("onboarded", true);
    // From here on shows_onboarding answers no.
    window.memory.of<OnboardingMemory>().step.reset();
    enter_providers(window);
    renew_new_task(window.app);  // with all that was chosen
    window.app.focus_composer = true;
    cx.notify();
}

// The onboarding is over before the question comes, whatever its answer.
void finish_with_folder(MainWindow& window, Cx& cx) {
    finish_onboarding(window, cx);
    ask_for_project(cx);
}

ui::Element onboarding_view(MainWindow& window, Cx& cx) {
    const auto screen = cx.window();
    // Without a window a common size stands in, so the pages can still be laid out.
    const Size size{screen ? screen->width() : 1280, screen ? screen->height() : 820};
    const OnboardingStep step = *window.memory.of<OnboardingMemory>().step;
    // The first and the last step are drawn by cover_page, those between by setup_page.
    const bool cover = step == OnboardingStep::cover || step == OnboardingStep::ready;
    return ui::column()
        .id("onboarding")
        .full()
        .fill(cx.theme().bg)
        .on_any_key(cx.listen(take_key))
        .child(cover ? cover_page(window, cx, step, size) : setup_page(window, cx, step, size))
        .child(ui::row()  // the window is moved and closed as always
                   .absolute(0, 0, 0)
                   .height(46)
                   .padding(12, 0)
                   .align(ui::Align::center)
                   .justify(ui::Justify::end)
                   .drags_window()
                   .child(window_buttons(cx.theme(), cx)));
}

}  // namespace zelk::app
