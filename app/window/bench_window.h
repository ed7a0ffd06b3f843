/*
 * Gives benchmarks the main window without a screen, in two ways. `DrawnWindow` puts the root view
 * over state made by hand, so a conversation can be shown or changed directly. `OpenedWindow` goes
 * through `open_main_window` with a prepared home folder, for what a real start involves. Both
 * move the window's time on with `pass_time` and let go of the window before the state it shows.
 */
#pragma once
#include <chrono>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "app/assets/assets.h"
#include "app/parts/main_window.h"
#include "app/parts/settings_memory.h"
#include "app/state/app.h"
#include "app/window/open_window.h"
#include "app/window/root_view.h"
#include "tests/temp_folder.h"
#include "ui/application.h"
#include "ui/window/window.h"

// The main window as benchmarks draw it: without a screen.
namespace zelk::app {

// About one frame at 60 a second.
constexpr std::chrono::milliseconds kFrame(16);

// No engine stands behind it, and nothing of the person's.
struct DrawnWindow {
    DrawnWindow() {
        use_carried_fonts();
        application = *ui::Application::start({.headless = true, .asset = asset});
        window = application->open({}, ui::view_of(main, root_view));
        main.update([&](MainWindow& in, Cx&) {
            // A bare pointer: `store` stays the owner and is declared before `main`, so it is
            // destroyed after it.
            in.store = store.get();
            // Makes the settings count as read, though nothing has read them.
            in.memory.of<SettingsMemory>().ready = true;
        });
    }
    ~DrawnWindow() {
        // The window goes first, as its view draws from `main`; the application and the store are
        // still there for both.
        window.reset();
        main = {};
    }
    // The state points to this object's own store, so a copy would share what it doesn't own.
    DrawnWindow(const DrawnWindow&) = delete;
    DrawnWindow& operator=(const DrawnWindow&) = delete;

    // Shows a task with this conversation, whose turns took so many seconds, and lets what moves come to
    // rest.
    void show(std::vector<TranscriptItem> items, std::map<size_t, uint64_t> seconds = {}) {
        main.update([&](MainWindow& in, Cx& cx) {
            ThreadState thread{.id = "t", .folder = home.path(), .title = "T", .loaded = true};
            thread.items = std::move(items);
            thread.turn_durations = std::move(seconds);
            in.app.current_thread_id = "t";
            // The id is the same each time, so another call replaces the conversation and they
            // don't pile up.
            in.app.threads.insert_or_assign("t", std::move(thread));
            cx.notify();
        });
        // Half a second of the window's time, about 30 frames, so that a measurement afterwards
        // begins with a still picture.
        window->pass_time(std::chrono::milliseconds(500));
    }
    // Changes something, with the frame that shows it.
    template <typename Change>
    void update(Change change) {
        // The change and the notice that it happened go together; the frame that follows then has
        // something to draw.
        main.update([&](MainWindow& in, Cx& cx) {
            change(in, cx);
            cx.notify();
        });
        window->pass_time(kFrame);
    }

    const test::TempFolder home;
    std::unique_ptr<background::AppStore> store = background::AppStore::open("/nowhere");
    std::unique_ptr<ui::Application> application;
    ui::Entity<MainWindow> main = ui::Entity<MainWindow>::make();
    std::shared_ptr<ui::Window> window;
};

// The one that a person opens, who is set up; no engine starts.
struct OpenedWindow {
    OpenedWindow() {
        use_carried_fonts();
        // The store is filled before the window opens, so that the window finds a person who is
        // past onboarding and has a last folder.
        store = background::AppStore::open(home / ".zelk");
        (void)store->set_flag("onboarded", true);
        (void)store->set_text("last_cwd", home.path());
        application = *ui::Application::start({.headless = true, .asset = asset});
        main = open_main_window(*application, *store);
        // The application is new, so its first window is the one just opened.
        window = application->windows()[0];
        window->pass_time(std::chrono::milliseconds(500));
    }
    ~OpenedWindow() {
        // The app is stopped while its window and its state still exist; only then are they let
        // go.
        stop_app(main.cell().value.app);
        window.reset();
        main = {};
    }
    OpenedWindow(const OpenedWindow&) = delete;
    OpenedWindow& operator=(const OpenedWindow&) = delete;

    const test::TempFolder home;
    // Set before the store and the application are made. HOME leads into the temporary folder, and
    // /bin/false, which ends at once with a failure, stands where the engine's program would be.
    const test::TempEnvironment home_variable{"HOME", home.path().c_str()},
        state_variable{"ZELK_HOME", nullptr}, program{"ZELK_BIN", "/bin/false"};
    std::unique_ptr<background::AppStore> store;
    std::unique_ptr<ui::Application> application;
    ui::Entity<MainWindow> main;
    std::shared_ptr<ui::Window> window;
};

}  // namespace zelk::app
