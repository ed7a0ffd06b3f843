#pragma once
#include <condition_variable>
#include <cstdlib>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "app/state/app.h"
#include "app/state/backstage.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/temp_folder.h"

namespace zelk::app {

// A window without a picture, in front of real engines: its thread is the test's own.
class TestWindow {
public:
    TestWindow() {
        test::use_model(home, model.url("/v1"), R"("session_titles":false,)");
        home.write("work/notes.txt", "milk\n");
    }

    void open() {
        store = background::AppStore::open(home / ".zelk");
        (void)store->set_text("last_cwd", home / "work");
        test::choose_mode(mode);
        (void)store->set_flag("sound", false);
        (void)store->set_flag("notifications", false);
        app = std::make_unique<App>();
        start_app(*app, *store,
                  {.post =
                       [this](std::function<void()> f) {
                           std::lock_guard lock(mutex);
                           posted.push_back(std::move(f));
                           changed.notify_all();
                       },
                   .redraw = [this] { ++frames; },
                   .is_active = [] { return true; }});
    }
    void close() {
        stop_app(*app);
        app.reset();
        posted.clear();
        store.reset();
    }

    // Lets the window's thread work until the condition holds.
    template <typename Condition>
    bool until(Condition condition) {
        const Deadline end = Deadline::in_ms(120'000);
        while (!condition()) {
            std::unique_lock lock(mutex);
            if (!changed.wait_until(lock, end.at(), [&] { return !posted.empty(); })) return false;
            auto next = std::move(posted.front());
            posted.pop_front();
            lock.unlock();
            next();
        }
        return true;
    }
    bool until_ready() {
        return until([&] { return current_thread(*app) != nullptr; });
    }
    bool until_idle() {
        return until([&] { return current_thread(*app) && !current_thread(*app)->running; });
    }
    ThreadState& shown() { return *current_thread(*app); }

    // The transcript in short: one letter and text for each item.
    std::string transcript() {
        std::string all;
        for (const TranscriptItem& item : shown().items) {
            if (auto* user = std::get_if<UserMessage>(&item)) all += "U:" + user->text;
            if (auto* agent = std::get_if<AgentMessage>(&item)) all += "A:" + agent->text;
            if (auto* call = std::get_if<ToolCallItem>(&item)) all += "T:" + call->title + "=" + call->status;
            if (auto* error = std::get_if<ErrorNotice>(&item)) all += "E:" + error->text;
            if (std::holds_alternative<PlanItem>(item)) all += "P";
            if (auto* notice = std::get_if<Notice>(&item)) all += "N:" + notice->title;
            all += "|";
        }
        return all;
    }

    test::TempFolder home;
    test::ModelServer model{std::vector<test::ModelAnswer>()};
    test::TempEnvironment home_variable{"HOME", home.path().c_str()}, state_variable{"ZELK_HOME", nullptr},
        program{"ZELK_BIN", std::getenv("ZELK_PROGRAM")};
    std::string mode = "full-access";

    std::mutex mutex;
    std::condition_variable changed;
    std::deque<std::function<void()>> posted;
    int frames = 0;
    std::unique_ptr<background::AppStore> store;
    std::unique_ptr<App> app;
};

}  // namespace zelk::app
