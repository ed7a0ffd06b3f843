#include "app/state/app.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <condition_variable>
#include <cstdlib>
#include <deque>

#include "app/state/backstage.h"
#include "app/state/composer.h"
#include "app/state/project_list.h"
#include "app/state/session_options.h"
#include "app/state/submit.h"
#include "app/state/threads.h"
#include "app/state/turn.h"
#include "tests/model_server/model_server.h"
#include "tests/temp_folder.h"

namespace zelk::app {
namespace {

using test::ModelServer;

// A window without a picture, in front of real engines: its thread is the test's.
class Window : public testing::Test {
protected:
    Window() {
        home.write(
            ".zelk/settings.json",
            R"({"session_titles":false,"provider":"local","models":{"local":"tiny"},"providers":{"local":{)"
            R"("protocol":"openai-chat-completions","auth":{"type":"none"},"base_url":")" +
                model.url("/v1") + R"("}}})");
        home.write("work/notes.txt", "milk\n");
    }

    void open() {
        store = AppStore::open(home / ".zelk");
        (void)store->set_text("last_cwd", home / "work");
        (void)store->set_text("last_cfg_mode", mode);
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
        const Deadline end = Deadline::in_ms(30'000);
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
    ModelServer model{std::vector<test::ModelAnswer>()};
    test::TempEnvironment home_variable{"HOME", home.path().c_str()}, state_variable{"ZELK_HOME", nullptr},
        program{"ZELK_BIN", std::getenv("ZELK_PROGRAM")};
    std::string mode = "full-access";

    std::mutex mutex;
    std::condition_variable changed;
    std::deque<std::function<void()>> posted;
    int frames = 0;
    std::unique_ptr<AppStore> store;
    std::unique_ptr<App> app;
};

TEST_F(Window, RunsATurnAndOpensItAgainTheNextTime) {
    open();
    ASSERT_TRUE(until_ready());
    EXPECT_TRUE(shown().fresh);
    ASSERT_NE(find_option(shown_options(*app), "model"), nullptr);
    model.add({.calls = {{"todo", R"({"items":[{"content":"look","status":"in_progress"}]})"},
                         {"read_file", R"({"path":"notes.txt"})"}}});
    model.add({.text = "Milk."});
    composer_edited(*app, "what must I buy?");
    submit_composer_message(*app, app->composer.text);
    EXPECT_EQ(app->composer.text, "");
    ASSERT_TRUE(until_idle());
    EXPECT_EQ(transcript(),
              "U:what must I buy?|T:Running todo=completed|P|T:Reading notes.txt=completed|A:Milk.|");
    EXPECT_EQ(shown().title, "What must I buy");
    ASSERT_EQ(app->projects.size(), 1u);
    EXPECT_EQ(app->projects[0].threads[0].title, "What must I buy");
    const std::string id = shown().id;
    close();

    open();
    ASSERT_TRUE(until([&] { return find_sidebar_thread(*app, id) != nullptr; }));
    select_thread(*app, id);
    ASSERT_TRUE(until([&] { return current_thread(*app) && shown().loaded; }));
    EXPECT_TRUE(transcript().ends_with("A:Milk.|")) << transcript();
    EXPECT_EQ(shown().turn_durations.size(), 1u);
    model.add({.text = "Bread, too."});
    submit_composer_message(*app, "anything else?");
    ASSERT_TRUE(until_idle());
    EXPECT_TRUE(transcript().ends_with("U:anything else?|A:Bread, too.|")) << transcript();
    close();
}

// Two calls ask at once: the second question waits its turn, and both get the person's own answer.
TEST_F(Window, AsksOneQuestionAfterTheOther) {
    mode = "ask";
    open();
    ASSERT_TRUE(until_ready());
    model.add({.calls = {{"write_file", R"({"path":"a","content":"a"})"},
                         {"write_file", R"({"path":"b","content":"b"})"}}});
    model.add({.text = "Done."});
    submit_composer_message(*app, "write two files");
    ASSERT_TRUE(until([&] { return shown().pending_permission(); }));
    EXPECT_EQ(shown().pending_permission()->subject, "a");
    answer_permission(*app, "allow_once");
    ASSERT_TRUE(until([&] { return shown().pending_permission(); }));
    EXPECT_EQ(shown().pending_permission()->subject, "b");
    answer_permission(*app, "reject_once");
    ASSERT_TRUE(until_idle());
    EXPECT_EQ(home.read("work/a"), "a");
    EXPECT_EQ(home.read("work/b"), "");
    close();
}

TEST_F(Window, QueuesBehindATurnAndStops) {
    open();
    ASSERT_TRUE(until_ready());
    const std::string first = shown().id;
    model.add({.text = "Slowly", .end = test::ModelAnswer::End::silent});
    submit_composer_message(*app, "begin");
    submit_composer_message(*app, "and then");
    EXPECT_EQ(shown().queued_prompts.size(), 1u);
    ASSERT_TRUE(until([&] { return transcript().ends_with("A:Slowly|"); }));

    // Meanwhile another task runs.
    open_new_task(*app);
    ASSERT_TRUE(until([&] { return current_thread(*app) && shown().id != first; }));
    model.add({.text = "Quick."});
    submit_composer_message(*app, "elsewhere");
    ASSERT_TRUE(until_idle());
    EXPECT_EQ(transcript(), "U:elsewhere|A:Quick.|");
    EXPECT_TRUE(app->threads.at(first).running);

    select_thread(*app, first);
    remove_queued_prompt(*app, 0);
    submit_composer_message(*app, "never sent");
    stop_current_task(*app);
    ASSERT_TRUE(until_idle());
    EXPECT_TRUE(shown().queued_prompts.empty());
    EXPECT_TRUE(transcript().starts_with("U:begin|A:Slowly")) << transcript();
    EXPECT_FALSE(transcript().contains("E:")) << transcript();

    model.add({.text = "One."});
    model.add({.text = "Two."});
    submit_composer_message(*app, "first");
    submit_composer_message(*app, "second");
    ASSERT_TRUE(until_idle());
    EXPECT_TRUE(transcript().ends_with("U:first|A:One.|U:second|A:Two.|")) << transcript();
    close();
}

TEST_F(Window, ReconnectsToAThreadWhoseEngineDied) {
    open();
    ASSERT_TRUE(until_ready());
    model.add({.text = "Half", .end = test::ModelAnswer::End::silent});
    submit_composer_message(*app, "go");
    submit_composer_message(*app, "later");
    ASSERT_TRUE(until([&] { return transcript().ends_with("A:Half|"); }));
    kill(shown().connection->pid(), SIGKILL);
    ASSERT_TRUE(until_idle());
    EXPECT_EQ(transcript(), "U:go|A:Half|E:Session disconnected. Send again to reconnect.|");

    composer_edited(*app, "again");
    submit_composer_message(*app, "again");
    EXPECT_EQ(app->notice, "Reconnecting. Send again in a moment.");
    model.add({.text = "Later."});
    ASSERT_TRUE(until([&] { return current_thread(*app) && shown().loaded; }));
    ASSERT_TRUE(until_idle());  // what was queued before goes first
    EXPECT_EQ(app->composer.text, "again");
    model.add({.text = "Back."});
    submit_composer_message(*app, app->composer.text);
    ASSERT_TRUE(until_idle());
    EXPECT_TRUE(transcript().ends_with("U:later|A:Later.|U:again|A:Back.|")) << transcript();
    close();
}

TEST_F(Window, ChangesOptionsAndKeepsThemForNewTasks) {
    open();
    ASSERT_TRUE(until_ready());
    submit_composer_message(*app, "/mode ASK");
    ASSERT_TRUE(until([&] { return store->text("last_cfg_mode") == "ask"; }));
    EXPECT_EQ(find_option(shown_options(*app), "mode")->current_value, "ask");
    submit_composer_message(*app, "/mode sideways");
    EXPECT_EQ(app->notice, R"(No session mode matches "sideways")");
    const std::string before = shown().id;
    renew_new_task(*app);
    ASSERT_TRUE(until([&] { return current_thread(*app) && shown().id != before; }));
    EXPECT_EQ(find_option(shown_options(*app), "mode")->current_value, "ask");
    close();
}

}  // namespace
}  // namespace zelk::app
