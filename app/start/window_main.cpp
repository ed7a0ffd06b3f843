#include "app/start/window_main.h"

#include <cstdio>

#include "app/assets/assets.h"
#include "app/config/theme.h"
#include "app/state/app.h"
#include "app/window/root_view.h"
#include "base/files/home.h"
#include "ui/application.h"

namespace zelk::app {

int window_main(int, char**) {
    use_carried_fonts();
    auto started = ui::Application::start({.asset = asset});
    if (!started) {
        std::fputs("zelk: no display to open a window on\n", stderr);
        return 1;
    }
    ui::Application& application = **started;
    const std::unique_ptr<AppStore> store = AppStore::open(state_folder());
    application.bind(ui::text_input_keys());
    application.set_theme(build_theme(*store, application.desktop_is_dark()));
    ui::set_paste_folder(state_path("attachments"));

    auto window = ui::Entity<MainWindow>::make();
    auto screen = application.open(
        {.title = "Zelk", .min_width = 820, .min_height = 540, .own_frame = true, .transparent = true},
        ui::view_of(window, root_view));
    window.update([&](MainWindow& in, Cx& cx) {
        in.store = store.get();
        connect_composer(in, cx);
        connect_sidebar(in, cx);
        connect_settings(in, cx);
        start_app(in.app, *store,
                  {.post = [](std::function<void()> f) { ui::post(std::move(f)); },
                   .redraw = ui::redraw,
                   .is_active = [screen] { return screen->active(); }});
        in.app.focus_composer = true;
    });
    application.on_quit([window] { stop_app(window.cell().value.app); });
    return application.run();
}

}  // namespace zelk::app
