/*
 * Builds a headless main window over an on-disk store in a temporary home and gives tests helpers
 * to click, type and wait for text. A test calls open() itself, since no SetUp does, so it can
 * write files under home first. The helpers after it go through window, which is null until then.
 */
#pragma once
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "app/assets/assets.h"
#include "app/state/app.h"
#include "app/window/open_window.h"
#include "tests/model_server/model_server.h"
#include "tests/temp_folder.h"
#include "ui/application.h"
#include "ui/window/scene.h"

namespace zelk::app {

// The whole window, without a screen: it drives a real engine in front of a stand-in for the model.
class MainWindowTest : public testing::Test {
protected:
    void open() {
        store = background::AppStore::open(home / ".zelk");
        for (const char* off : {"sound", "notifications"}) (void)store->set_flag(off, false);
        (void)store->set_flag("onboarded", true);
        (void)store->set_text("last_cwd", home / "work");
        application = *ui::Application::start({.headless = true, .asset = asset});
        main = open_main_window(*application, *store);
        // Index 0 is the main window because it is the first one opened on this fresh application.
        window = application->windows()[0];
    }
    void connect_provider() {
        // The adjacent literals join first, then the URL lands between the quote that ends one and
        // the quote that starts the next. The last three braces close local, providers and the
        // root object.
        home.write(
            ".zelk/settings.json",
            R"({"session_titles":false,"provider":"local","models":{"local":"tiny"},"providers":{"local":{)"
            R"("protocol":"openai-chat-completions","auth":{"type":"none"},"base_url":")" +
                model.url("/v1") + R"("}}})");
    }
    void TearDown() override {
        // main is still empty if the test never called open(). The app is stopped while window and
        // application still exist; store goes later, with the members.
        if (main) stop_app(main.cell().value.app);
        window.reset();
        main = {};
        application.reset();
    }

    bool sees(std::string_view id, std::string_view words) {
        bool found = window->wait_for([&] { return window->text_of(id).contains(words); });
        if (!found)
            ADD_FAILURE() << id << " shows: " << window->text_of(id) << " / " << window->text_of("main");
        // The failure is non-fatal, so callers can use the result to stop early.
        return found;
    }
    void double_click(std::string_view id) {
        window->tree();
        const auto at = window->scene().place_on(id);
        ASSERT_TRUE(at) << id;
        // Sends press 1, release, press 2, release, all at the same spot.
        for (int clicks : {1, 2}) window->press(*at, clicks), window->release(*at);
    }
    // Once somebody can have seen what they answer.
    bool click_answer(std::string_view id) {
        window->pass_time(std::chrono::milliseconds(300));
        return window->click(id);
    }
    void say(std::string_view prompt) {
        // A failed assertion leaves only this helper; the calling test carries on.
        ASSERT_TRUE(window->wait_for([&] { return current_thread(std::as_const(main->app)) != nullptr; }));
        window->type(prompt);
        window->key("enter");
    }

    test::TempFolder home;
    test::ModelServer model{std::vector<test::ModelAnswer>()};
    // Must follow home, whose path it reads. Members are destroyed in reverse, so these outlive
    // store and application.
    test::TempEnvironment home_variable{"HOME", home.path().c_str()}, state_variable{"ZELK_HOME", nullptr},
        key{"SORVANE_API_KEY", nullptr};
    std::unique_ptr<background::AppStore> store;
    std::unique_ptr<ui::Application> application;
    ui::Entity<MainWindow> main;
    std::shared_ptr<ui::Window> window;
};

}  // namespace zelk::app
