// window_sample                  opens a window with every element in every state
// window_sample PREFIX           writes it to PREFIX-dark.png and PREFIX-light.png
// window_sample PREFIX chat      the main window with a conversation; "asking": one that waits for an answer;
//                                "home": before the first message; "settings/about": that page; "first/2":
//                                that step of the first start. A width and a height may follow, and then keys
//                                to press, "ctrl-shift-p", elements to click, "@tb-more", text to type,
//                                "=words", menus that open, "%changes", files that open beside the
//                                conversation, "+notes.md", and how wide that is, "|600". LANGUAGE says in
//                                which language, ZELK_HOME with whose settings.
#include <cstdio>
#include <cstdlib>
#include <string>
#include <string_view>

#include "app/assets/assets.h"
#include "app/chat/find_bar.h"
#include "app/config/language.h"
#include "app/files/files_tab.h"
#include "app/onboarding/pages.h"
#include "app/panel/panel.h"
#include "app/state/backstage.h"
#include "app/window/actions.h"
#include "app/window/palette.h"
#include "app/window/root_view.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/text/ascii.h"
#include "tests/temp_folder.h"
#include "tests/window/chat_sample.h"
#include "tests/window/reference_pages.h"
#include "tests/window/sample.h"
#include "ui/application.h"
#include "ui/state/loop.h"

using namespace zelk;

int main(int argc, char** argv) {
    if (argc == 3 && std::string_view(argv[1]) == "--docs")
        return test::write_reference_pages(argv[2]) ? 0 : (std::puts("can't write the pages"), 1);
    app::use_carried_fonts();
    auto application = ui::Application::start({.headless = argc > 1, .asset = app::asset});
    if (!application) return std::puts("no display"), 1;
    (*application)->bind(ui::text_input_keys());
    (*application)->set_theme(ui::dark_sample_theme());
    auto sample = ui::Sample::make();
    ui::View view = ui::view_of(sample, ui::sample_view);
    const test::TempFolder home;
    const test::TempEnvironment own{
        "ZELK_HOME", std::getenv("ZELK_HOME") ? std::getenv("ZELK_HOME") : home.path().c_str()};
    auto store = background::AppStore::open(state_folder());
    auto main_window = ui::Entity<app::MainWindow>::make();
    if (argc > 2) {
        app::fill_with_sample(main_window.cell().value, argv[2]);
        main_window.cell().value.store = store.get();
        if (std::string_view(argv[2]).starts_with("first/"))
            main_window.cell().value.memory.of<app::OnboardingMemory>().step =
                static_cast<app::OnboardingStep>(argv[2][6] - '0');
        view = ui::view_of(main_window, app::root_view);
        app::install_actions(**application, main_window);
        main_window.update([&](app::MainWindow& in, app::Cx& cx) {
            in.app.backstage = std::make_unique<app::Backstage>(
                in.app, *store,
                app::WindowHost{.post = [](std::function<void()> act) { ui::post(std::move(act)); },
                                .redraw = [] {},
                                .is_active = [] { return true; },
                                .quit = [] {}});
            app::connect_palette(in, cx);
            app::connect_find(in, cx);
        });
    }
    app::use_chosen_language(*store);
    ui::WindowOptions options{.title = "Sample"};
    const bool sized = argc > 4 && is_digit(argv[3][0]);
    if (sized) options.width = std::stof(argv[3]), options.height = std::stof(argv[4]);
    auto window = (*application)->open(options, view);
    if (argc < 2) return (*application)->run();
    window->pass_time(std::chrono::milliseconds(300));
    for (int i = sized ? 5 : 3; i < argc; ++i) {
        const std::string_view step = argv[i];
        if (step.starts_with('='))
            window->type(step.substr(1));
        else if (step.starts_with('@') && !window->click(step.substr(1)))
            return std::puts("nothing to click there"), 1;
        else if (step.starts_with('%'))
            main_window.update([&](app::MainWindow& in, app::Cx& cx) {
                in.open_menu = step.substr(1);
                cx.notify();
            });
        else if (step.starts_with('|'))
            main_window.cell().value.memory.of<app::PanelMemory>().width = std::stof(argv[i] + 1);
        else if (step.starts_with('+')) {
            main_window.update([&](app::MainWindow& in, app::Cx& cx) {
                app::open_in_panel(in, cx, std::string(step.substr(1)));
            });
            window->wait_for([] { return !ui::loop::work_is_out(); });
            window->pass_time(std::chrono::milliseconds(300));
        } else if (!step.starts_with('@'))
            window->key(step);
    }
    window->wait_for([] { return !ui::loop::work_is_out(); });
    for (bool dark : {true, false}) {
        (*application)->set_theme(dark ? ui::dark_sample_theme() : ui::light_sample_theme());
        window->pass_time(std::chrono::milliseconds(300));
        window->wait_for([] { return !ui::loop::work_is_out(); });
        // Characters come from another thread.
        const Deadline drawn =
            Deadline::in_ms(main_window->memory.of<app::OnboardingMemory>().step ? 400 : 0);
        window->wait_for([&] { return drawn.passed(); });
        std::string path = std::string(argv[1]) + (dark ? "-dark.png" : "-light.png");
        if (!replace_user_file(path, window->picture().png())) return std::puts("can't write the picture"), 1;
    }
}
