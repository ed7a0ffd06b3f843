#include "app/onboarding/onboarding.h"

#include <algorithm>

#include "app/onboarding/pages.h"
#include "app/settings/outcome.h"
#include "app/settings/provider_row.h"
#include "app/state/threads.h"
#include "app/window/main_window.h"
#include "app/window/title_bar.h"
#include "ui/window/window.h"

namespace zelk::app {

void begin_onboarding(MainWindow& window) {
    if (window.store->pref("onboarded") != "true")
        window.memory.of<OnboardingMemory>().step = OnboardingStep::cover;
}

bool shows_onboarding(const MainWindow& window) {
    return window.memory.of<OnboardingMemory>().step.has_value();
}

void show_onboarding_step(MainWindow& window, Cx& cx, OnboardingStep step) {
    window.memory.of<OnboardingMemory>().step = std::min(step, OnboardingStep::ready);
    clear_outcome(window);
    enter_providers(window);
    cx.notify();
}

void finish_onboarding(MainWindow& window, Cx& cx) {
    (void)window.store->set_flag("onboarded", true);
    window.memory.of<OnboardingMemory>().step.reset();
    clear_outcome(window);
    enter_providers(window);
    renew_new_task(window.app);  // with all that was chosen
    window.app.focus_composer = true;
    cx.notify();
}

ui::Element onboarding_view(MainWindow& window, Cx& cx) {
    const auto screen = cx.window();
    const Size size{screen ? screen->width() : 1280, screen ? screen->height() : 820};
    const OnboardingStep step = *window.memory.of<OnboardingMemory>().step;
    const bool cover = step == OnboardingStep::cover || step == OnboardingStep::ready;
    return ui::column()
        .id("onboarding")
        .full()
        .fill(cx.theme().bg)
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
