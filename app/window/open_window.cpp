/*
 * Builds the main window and ties it to the rest of the application. The state is made first, as
 * an entity; then come the theme, the window on the screen that draws the state through root_view,
 * and one update in which the views are connected and start_app sets the application going. The
 * callbacks for redrawing and notices hold the state weakly, while those for quitting hold it
 * firmly, so that there is still something to save.
 */
#include "app/window/open_window.h"

#include "app/attention/attention_page.h"
#include "app/browser/browser_tab.h"
#include "app/chat/branch_picker.h"
#include "app/chat/composer_view.h"
#include "app/chat/find_bar.h"
#include "app/chat/tool_words.h"
#include "app/config/language.h"
#include "app/config/theme.h"
#include "app/crew/crew_files.h"
#include "app/extensions/extensions.h"
#include "app/folios/folios_tab.h"
#include "app/onboarding/onboarding.h"
#include "app/parts/pages.h"
#include "app/pets/home.h"
#include "app/review/review_tab.h"
#include "app/sidebar/sidebar_view.h"
#include "app/state/app.h"
#include "app/studio/documents.h"
#include "app/window/actions.h"
#include "app/window/canvas.h"
#include "app/window/palette.h"
#include "app/window/root_view.h"
#include "base/process/opener.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "ui/application.h"

namespace zelk::app {

ui::Entity<MainWindow> open_main_window(ui::Application& application, background::AppStore& store) {
    use_chosen_language(store);
    auto window = ui::Entity<MainWindow>::make();
    install_actions(application, window);
    when_nothing_opens([own = window.weak()](const std::string& target) {
        // The change is handed to ui::post and made later, not inside the callback, so target is
        // copied along. The weak handle keeps this hook from holding the window's state alive.
        ui::post([own, target] {
            own.update([&](MainWindow& in, Cx& cx) {
                in.app.toast = translate("No program could open {file}",
                                         {{"file", truncate_with_dots(printable(target), 44)}});
                cx.notify();
            });
        });
    });
    // Called once by hand before the window opens, so that the first frame has its colours, and
    // again when those of the desktop change. It holds application and store by reference, so both
    // must outlive it.
    auto follow_desktop = [&application, &store] {
        application.set_theme(build_theme(store, application.desktop_is_dark()));
    };
    follow_desktop();
    application.on_desktop_colours(follow_desktop);

    auto screen = application.open(
        {.title = "Zelk", .min_width = 820, .min_height = 540, .own_frame = true, .transparent = true},
        ui::view_of(window, root_view));
    window.update([&](MainWindow& in, Cx& cx) {
        // The store goes in before anything else, since views reach it through the window: the
        // palette, for one, dereferences it for the saved prompts. The views are connected before
        // start_app, so they already listen when the state begins to change.
        in.store = &store;
        take_settings(in);
        connect_composer(in, cx);
        connect_sidebar(in, cx);
        connect_palette(in, cx);
        connect_find(in, cx);
        connect_branches(in, cx);
        connect_review(in, cx);
        connect_browser(in, cx);
        for (const PageRow& page : pages())
            if (page.connect) page.connect(in, cx);
        connect_extensions(in, cx);
        start_app(in.app, store,
                  {.post = [](std::function<void()> f) { ui::post(std::move(f)); },
                   // Others look at this window's state too: they hear of what came from elsewhere.
                   .redraw =
                       [own = cx.weak()] {
                           if (const auto main = own.lock())
                               main.update([](MainWindow&, Cx& now) { now.notify(); });
                       },
                   .is_active =
                       [on = std::weak_ptr(screen)] {
                           // Once the window is gone the lock gives null, and the answer is that
                           // it isn't active.
                           auto shown = on.lock();
                           return shown && shown->active();
                       },
                   .quit = [&application] { application.quit(); }});
        in.app.focus_composer = true;
        begin_onboarding(in);
        wake_pets(in, cx, screen);
    });
    // What was written comes first: a logout leaves little time.
    application.on_quit([window] {
        // The handler holds a strong handle, so the state is still there to be written when the
        // application quits.
        save_all_documents(window.cell().value);
        save_written_folio(window.cell().value);
        save_written_page(window.cell().value);
        save_edited_teammate(window.cell().value);
    });
    application.on_quit([window] { stop_app(window.cell().value.app); });
    return window;
}

}  // namespace zelk::app
