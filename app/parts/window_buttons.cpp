/*
 * Builds the row of three window buttons, whose clicks call a method of the window they belong to.
 */
#include "app/parts/window_buttons.h"

#include "app/parts/main_window.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {

ui::Element window_buttons(const ui::Theme& theme, Cx& cx) {
    // The listener copies the method's pointer, as `what` is gone when act() returns; the window
    // is asked for at the click and may be missing.
    auto act = [&](void (ui::Window::*what)()) {
        return cx.listen([what](MainWindow&, Cx& now) {
            if (auto in = now.window()) (in.get()->*what)();
        });
    };
    return ui::row()
        .gap(6)
        .rigid()
        .align(ui::Align::center)
        .child(ui::window_button("win-min", theme).on_click(act(&ui::Window::minimise)))
        .child(ui::window_button("win-max", theme).on_click(act(&ui::Window::toggle_maximised)))
        .child(ui::window_button("win-close", theme).on_click(act(&ui::Window::close)));
}

}  // namespace zelk::app
