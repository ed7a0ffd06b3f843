#include "app/start/window_main.h"

#include <cstdio>

#include "app/assets/assets.h"
#include "app/config/network.h"
#include "app/window/open_window.h"
#include "background/providers/provider_repairs.h"
#include "base/files/home.h"
#include "base/process/heap.h"
#include "ui/application.h"
#include "ui/input/text_input.h"

namespace zelk::app {

constexpr int kStartAgain = -1;  // as the version that was just installed

int window_main(int, char**) {
    give_back_what_is_freed();
    use_carried_fonts();
    auto application = ui::Application::start({.asset = asset});
    if (!application) {
        std::fputs("zelk: no display to open a window on\n", stderr);
        return 1;
    }
    std::unique_ptr<background::AppStore> store = background::AppStore::open(state_folder());
    use_network(load_network());
    background::repair_providers(store->text("last_model"));
    ui::set_paste_folder(state_path("attachments"));
    const int status = [&] {
        const auto window = open_main_window(**application, *store);
        const int ended = (*application)->run();
        return window->app.update.restarts ? kStartAgain : ended;
    }();
    application->reset();  // before the store: what works behind the windows still reads it
    if (status != kStartAgain) return status;
    store.reset();  // with the last drafts
    start_again();
    return 1;
}

}  // namespace zelk::app
