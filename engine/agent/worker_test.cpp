/*
 * Drives a Worker with a model that answers each request at once, and a host that writes down what
 * it hears. A test hooks into the middle of a turn through `during`, which runs on the worker's
 * thread, or on the caller's in work_off(). The fixture's session and the worker's copy share one
 * inbox, so steer() reaches the worker. wait_for_rest() must come before a test looks at results,
 * as begin() and put_aside() just queue their work.
 */
#include "engine/agent/worker.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <thread>

#include "base/sync/workers.h"
#include "tests/scripted_turn.h"
#include "tests/temp_folder.h"

namespace zelk::agent {
namespace {

using test::steer;
using test::text_of;

// Answers every request, after it has called `during`.
class WorkerTest : public testing::Test {
protected:
    WorkerTest() {
        test::use_local_model(session);
        session.route.provider = std::make_shared<Model>(*this);
    }

    struct Model : test::ScriptedProvider {
        explicit Model(WorkerTest& test_) : ScriptedProvider({}), test(test_) {}
        providers::ModelResult send_chat(const providers::ModelRequest& request,
                                         const providers::ResolvedCredential&,
                                         const std::function<void(const providers::StreamEvent&)>&,
                                         const Cancel& cancel) override {
            if (test.during) test.during(request);
            // Looked at after `during`, so that a test can cancel a turn from within its own
            // request.
            if (cancel.requested())
                return std::unexpected(providers::ModelFailure{.error = {"Cancelled", {}}});
            providers::ModelReply reply;
            reply.message.text = "Done.";
            reply.stop_reason = providers::ModelReply::Stop::stop;
            return reply;
        }
        WorkerTest& test;
    };
    struct Host : TurnHost {
        void report(const SessionEvent& event) override {
            std::lock_guard lock(mutex);
            if (auto* begun = std::get_if<PromptBegun>(&event)) heard.push_back("turn " + begun->prompt.text);
            if (auto* mail = std::get_if<sessions::Mail>(&event))
                heard.push_back("read " + mail->content.text);
            if (auto* end = std::get_if<TurnEnd>(&event)) heard.push_back(end->finish_reason);
            if (std::holds_alternative<AtRest>(event)) heard.emplace_back("rest");
        }
        std::mutex mutex;
        Texts heard;
    };

    // Wait() also succeeds after a turn that failed or was cancelled, so the tests look at the
    // history or at what was heard to tell how it went.
    void wait_for_rest(Worker& worker) { ASSERT_TRUE(worker.wait(Deadline::in_ms(60'000), Cancel::never())); }

    AgentSession session;
    Host host;
    std::function<void(const providers::ModelRequest&)> during;
};

// The text joins the turn that runs, while the mail with the picture ends it with a handoff and
// begins the next one. That makes two turns in the history, and "c" makes a third after the worker
// has rested.
TEST_F(WorkerTest, MailJoinsTheTurnThatRunsOrBeginsTheNext) {
    const auto inbox = session.inbox;
    during = [&](const providers::ModelRequest& request) {
        // Just the very first request has a single message; the later ones must not post the mail
        // again.
        if (request.messages.size() > 1) return;
        steer(session, "and b");
        sessions::Mail picture;
        picture.content = {.text = "see", .images = {{.id = 1, .media_type = "image/png"}}};
        ASSERT_TRUE(inbox->post(std::move(picture)));
    };
    {
        Worker worker(session, host);
        ASSERT_TRUE(worker.begin({.prompt = {.text = "a"}}));
        wait_for_rest(worker);
        EXPECT_EQ(worker.session()->dialogue.history.size(), 2u);
        steer(session, "c");  // wakes it
        wait_for_rest(worker);
        EXPECT_EQ(worker.session()->dialogue.history.size(), 3u);
    }
    // The worker is gone, and its thread with it, so the list can be read without the lock.
    EXPECT_EQ(host.heard, (Texts{"turn a", "read and b", "steering_handoff", "turn see", "assistant", "rest",
                                 "turn c", "assistant", "rest"}));
}

TEST_F(WorkerTest, ARestingConversationIsOnDiskAndComesBackAsItWas) {
    test::TempFolder home;
    test::TempEnvironment zelk_home("ZELK_HOME", (home / "state").c_str());
    session.store = *sessions::OpenSession::create_or_open({.workspace = home.path()});
    std::vector<std::string> asked;  // what the model reads
    during = [&](const providers::ModelRequest& request) {
        asked.emplace_back();
        for (const ModelMessage& message : request.messages) asked.back() += text_of(message) + "\n";
    };
    Worker worker(session, host);
    auto say = [&](std::string prompt) {
        ASSERT_TRUE(worker.begin({.prompt = {.text = std::move(prompt)}}));
        wait_for_rest(worker);
    };
    say("a");
    say("b");
    worker.put_aside();
    // The order is in the queue and at_rest_ is cleared when put_aside() returns, so this waits
    // until the history has really left.
    wait_for_rest(worker);
    EXPECT_TRUE(worker.session()->dialogue.on_disk);
    EXPECT_TRUE(worker.session()->dialogue.history.empty());
    say("c");
    EXPECT_EQ(worker.session()->dialogue.history.size(), 3u);
    ASSERT_EQ(asked.size(), 3u);
    // The third request is made from the history read back from disk. It has to begin with the
    // whole text of the second, or something was lost or changed on the way.
    EXPECT_TRUE(asked[2].starts_with(asked[1])) << asked[1] << "\n---\n" << asked[2];

    worker.put_aside();
    wait_for_rest(worker);
    // With its files gone the history can't come back. The turn must then end in an error before
    // the model is asked: the requests stay at three.
    std::filesystem::remove_all(home / "state/sessions");
    say("d");  // on no account without what was said before
    EXPECT_EQ(asked.size(), 3u);
    std::lock_guard lock(host.mutex);
    EXPECT_EQ(std::ranges::count(host.heard, "error"), 1);
}

TEST_F(WorkerTest, WhoOnlyWaitsDoesTheWorkHimself) {
    Worker worker(session, host);
    std::vector<std::thread::id> threads;
    during = [&](const providers::ModelRequest& request) {
        threads.push_back(std::this_thread::get_id());
        if (request.messages.size() == 1) steer(session, "and b");
    };
    ASSERT_TRUE(worker.work_off({.prompt = {.text = "a"}}, {}));
    // Both requests, for the prompt and for the mail that joined it, ran on this thread. So
    // `threads` needs no lock either.
    EXPECT_EQ(threads, std::vector(2, std::this_thread::get_id()));
    EXPECT_TRUE(session.inbox->waiting().empty());

    Cancel cancel;
    cancel.request();
    // A prompt cancelled beforehand is still worked off without an error, but the model isn't
    // asked: the count stays at two.
    ASSERT_TRUE(worker.work_off({.prompt = {.text = "c"}}, cancel));
    EXPECT_EQ(threads.size(), 2u);
}

TEST_F(WorkerTest, ACancelTakesNoMailAndWhoRestsBeginsNothing) {
    Worker worker(session, host);
    during = [&](auto&) {
        during = {};
        steer(session, "later");
        worker.rest();
        worker.cancel();
    };
    ASSERT_TRUE(worker.begin({.prompt = {.text = "a"}}));
    // The worker rests, so the mail that is left doesn't hold up the wait.
    wait_for_rest(worker);
    EXPECT_EQ(session.inbox->waiting().size(), 1u);
    // The cancelled turn is in the history. Once the rest is over the mail that stayed makes the
    // second.
    EXPECT_EQ(worker.session()->dialogue.history.size(), 1u);
    worker.rest(false);
    wait_for_rest(worker);
    EXPECT_TRUE(session.inbox->waiting().empty());
    EXPECT_EQ(worker.session()->dialogue.history.size(), 2u);
}

TEST_F(WorkerTest, WorkThatHasNotBegunIsCancelledToo) {
    Worker worker(session, host);
    size_t requests = 0;
    during = [&](auto&) { ++requests; };
    // Without the rest the thread could take the mail before it is cancelled.
    worker.rest();
    steer(session, "look around");
    worker.cancel_with_mail();
    worker.rest(false);
    wait_for_rest(worker);
    // The mail is used up by a turn that was over before it asked the model. The next one has a
    // higher number than the mark that cancel_with_mail() left, so it runs.
    EXPECT_TRUE(session.inbox->waiting().empty());
    EXPECT_EQ(requests, 0u);
    steer(session, "again");
    wait_for_rest(worker);
    EXPECT_EQ(requests, 1u);
}

TEST_F(WorkerTest, WhatIsChosenCountsFromTheNextTurn) {
    Worker worker(session, host);
    Texts models;
    during = [&](const providers::ModelRequest& request) {
        models.push_back(request.model);
        ModelRoute route{.model = worker.session()->route.model};
        route.model.model += "+";
        worker.choose(route);
        // session() shows the new route while the turn is still running on the old one.
        EXPECT_EQ(worker.session()->route.model.model, route.model.model);
    };
    for (int i = 0; i < 2; ++i) {
        ASSERT_TRUE(worker.begin({.prompt = {.text = "a"}}));
        wait_for_rest(worker);
    }
    // The first turn runs on "tiny" and chooses "tiny+", the second runs on that and chooses
    // "tiny++", which no turn has used yet.
    EXPECT_EQ(models, (Texts{"tiny", "tiny+"}));
    EXPECT_EQ(worker.session()->route.model.model, "tiny++");
}

// Mail must not get lost between the thread's last look at the inbox and its end. Four senders
// post 200 pieces in all, and each must be heard exactly once, be it as the start of a turn or as
// read within one.
TEST_F(WorkerTest, NoMailIsForgottenWhileItFallsAsleep) {
    constexpr unsigned kSenders = 4, kEach = 50;
    {
        Worker worker(session, host);
        run_workers(kSenders, [&](unsigned number) {
            for (unsigned i = 0; i < kEach; ++i) {
                steer(session, std::to_string(number * kEach + i));
                // Short waits let the thread run dry now and then, so that the next mail meets it
                // as it ends. Whether they time out doesn't matter.
                if (i % 8 == 0) (void)worker.wait(Deadline::in_ms(1), Cancel::never());
            }
        });
        wait_for_rest(worker);
        EXPECT_TRUE(session.inbox->waiting().empty());
    }
    const auto read = std::ranges::count_if(
        host.heard, [](auto& text) { return text.starts_with("turn ") || text.starts_with("read "); });
    EXPECT_EQ(read, kSenders * kEach);
}

}  // namespace
}  // namespace zelk::agent
