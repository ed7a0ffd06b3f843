/*
 * Tests the inbox from one thread without a store, then with a session on disk, then with several
 * senders racing against one reader. The helpers build mail of each kind, and next does what a
 * turn does: it asks for a decision without waiting and takes what was listed. The saved cases
 * look at what a session still has when it is opened again, and the race counts where each message
 * went.
 */
#include "engine/sessions/inbox.h"

#include <gtest/gtest.h>

#include <atomic>
#include <map>
#include <mutex>

#include "base/sync/thread.h"
#include "engine/sessions/open_session.h"
#include "tests/temp_folder.h"

namespace zelk::sessions {
namespace {

using Kind = SteeringDecision::Kind;

Mail text_mail(std::string text) { return {.content = {.text = std::move(text)}, .skills = {}, .ref = {}}; }
// The picture makes begins_turn() true, so this mail can't join a running turn and holds back what
// is behind it.
Mail picture(std::string text) {
    Mail mail = text_mail(std::move(text));
    mail.content.images.push_back({.id = 1, .media_type = "image/png"});
    return mail;
}
Mail for_this_turn(std::string text) {
    Mail mail = text_mail(std::move(text));
    mail.this_turn = true;
    return mail;
}
std::string texts(const std::vector<Mail>& mail) {
    std::string all;
    for (const Mail& one : mail) all += one.content.text + " ";
    return all;
}
SteeringDecision next(Inbox& inbox, StepBoundary boundary = StepBoundary::model) {
    // A deadline of 0 ms makes this a look and not a wait. Inbox::next leaves the mail in the
    // queue, so each message must be taken, or the next call would list it again.
    SteeringDecision decision = inbox.next(boundary, Deadline::in_ms(0), Cancel::never());
    for (const Mail& mail : decision.mail) EXPECT_TRUE(inbox.take(mail.number)) << mail.content.text;
    return decision;
}

TEST(Inbox, ATurnReadsWhatCanJoinItAndLeavesTheRestInOrder) {
    Inbox inbox;
    EXPECT_EQ(inbox.post(for_this_turn("early")).error(), "TurnOver");
    inbox.begin_turn();
    for (Mail mail : {text_mail("a"), text_mail("b"), picture("c"), text_mail("d"), for_this_turn("e")})
        ASSERT_TRUE(inbox.post(mail));
    const Cancel news = inbox.news();
    EXPECT_TRUE(news.requested());
    // At a cancelled boundary mail is neither waited for nor handed out, so all five messages are
    // still there for the next call.
    EXPECT_EQ(next(inbox, StepBoundary::cancelled).kind, Kind::none);
    SteeringDecision read = next(inbox);
    EXPECT_EQ(read.kind, Kind::continue_turn);
    EXPECT_EQ(texts(read.mail), "a b e ");
    // Now c is the oldest and d stands behind it. Neither may join, which makes it a handoff with
    // an empty list.
    EXPECT_EQ(next(inbox).kind, Kind::handoff) << "a turn's steering has no pictures";
    ASSERT_TRUE(inbox.post(for_this_turn("f")));
    EXPECT_EQ(texts(inbox.end_turn()), "f ");
    EXPECT_EQ(inbox.post(for_this_turn("late")).error(), "TurnOver");

    EXPECT_EQ(inbox.take_next()->content.text, "c");
    EXPECT_TRUE(inbox.news().requested());
    EXPECT_EQ(inbox.take_next()->content.text, "d");
    EXPECT_FALSE(inbox.take_next());
    // Taking d emptied the queue, so there is a new signal; the copy made above stays requested.
    EXPECT_FALSE(inbox.news().requested());
}

TEST(Inbox, HelpComesBeforeMailAndOnlyToTheTurnThatWaited) {
    Inbox inbox;
    // No turn runs yet, and begin_turn drops this help.
    inbox.help({.kind = Kind::retry});
    inbox.begin_turn();
    EXPECT_EQ(next(inbox).kind, Kind::none) << "meant for the turn before";
    inbox.help({.kind = Kind::retry, .route = ModelRoute{.model = {.model = "other"}}});
    // Has no route of its own and so keeps "other" from the call before.
    inbox.help({.kind = Kind::retry});
    ASSERT_TRUE(inbox.post(text_mail("a")));
    // Help gets through even at a cancelled boundary and comes alone: "a" waits for the next call.
    SteeringDecision helped = next(inbox, StepBoundary::cancelled);
    EXPECT_EQ(helped.kind, Kind::retry);
    ASSERT_TRUE(helped.route);
    EXPECT_EQ(helped.route->model.model, "other");
    EXPECT_EQ(texts(next(inbox).mail), "a ");
}

TEST(Inbox, ProgramsCantFloodItNorKeepAPersonOut) {
    Inbox inbox;
    Mail event = text_mail("event");
    event.from = SteeringSource::mailbox;
    // All have the same empty sender name, so the 65th is over that sender's limit.
    for (int i = 0; i < 64; ++i) ASSERT_TRUE(inbox.post(event));
    EXPECT_EQ(inbox.post(event).error(), "QueueFull");
    // One message each from 128 senders, and the 64 from before, make 192, the most that programs
    // may have together. Senders are new each time, so it is the shared limit that stops the next.
    for (int i = 0; i < 128; ++i) {
        event.sender = std::to_string(i);
        ASSERT_TRUE(inbox.post(event));
    }
    event.sender = "one more";
    EXPECT_EQ(inbox.post(event).error(), "QueueFull") << "many that say little";
    event.kept_by_sender = true;
    EXPECT_TRUE(inbox.post(event)) << "a report always comes";
    EXPECT_TRUE(inbox.post(text_mail(std::string(2 << 20, 'x'))));
    inbox.begin_turn();
    // One byte over 1 MiB. Mail for this turn is bounded even when a person sends it, unlike the 2
    // MiB prompt above.
    EXPECT_EQ(inbox.post(for_this_turn(std::string((1 << 20) + 1, 'x'))).error(), "QueueFull");
    EXPECT_TRUE(inbox.post(for_this_turn("x")));
}

class SavedInbox : public testing::Test {
protected:
    // Opens the session anew and lists the inputs that no turn has read. A session that can't be
    // opened gives its error's name, which then shows in the failed comparison.
    std::string left_in(const std::string& id) {
        auto session = OpenSession::create_or_open({.kind = SessionSelector::Kind::by_id, .id = id});
        std::string all;
        if (!session) return std::string(session.error().name);
        const auto loaded = (*session)->load();
        for (const UserContent& input : loaded->open_inputs) all += input.text + " ";
        return all;
    }
    // Must stand before zelk_home_, whose initializer uses it.
    test::TempFolder home_;
    test::TempEnvironment zelk_home_{"ZELK_HOME", (home_ / "state").c_str()};
};

TEST_F(SavedInbox, OnlyWhatNobodyHasComesBackWithTheSession) {
    std::shared_ptr<OpenSession> store = *OpenSession::create_or_open({.workspace = "/project"});
    const std::string id = store->id();
    auto own = std::make_unique<Inbox>(store);
    Inbox& inbox = *own;
    ASSERT_TRUE(store->begin_turn({.text = "go"}, false));
    inbox.begin_turn();
    ASSERT_TRUE(inbox.post(text_mail("kept"), true));
    const uint64_t number = *inbox.post(text_mail("taken"));
    ASSERT_TRUE(inbox.post(for_this_turn("refused")));
    // Saved inputs are numbered from 1 and "kept" was the first, so "taken" has 2.
    EXPECT_EQ(inbox.waiting().at(1).content.input_id, 2u);
    auto taken = inbox.take_back(number);
    ASSERT_TRUE(taken);
    EXPECT_EQ(taken->content.input_id, 0u) << "it is saved anew when it is sent again";
    EXPECT_FALSE(inbox.take_back(number));
    EXPECT_EQ(inbox.end_turn().size(), 1u);

    // A closed store can't save any more: a message that must be saved is refused, the other comes
    // in unsaved.
    ASSERT_TRUE(store->close());
    EXPECT_FALSE(inbox.post(text_mail("must"), true));
    EXPECT_TRUE(inbox.post(text_mail("may")));
    EXPECT_EQ(texts(inbox.waiting()), "kept may ");
    // The inbox shares the store, so both must go before the session is opened again.
    own.reset();
    store.reset();
    // "taken" and "refused" were withdrawn and "may" was never saved, which leaves one.
    EXPECT_EQ(left_in(id), "kept ");
}

TEST_F(SavedInbox, EachMessageGoesOneWayWhateverRacesForIt) {
    constexpr unsigned kSenders = 4;
    constexpr int kEach = 60;
    std::shared_ptr<OpenSession> store = *OpenSession::create_or_open({.workspace = "/project"});
    Inbox inbox(store);
    std::mutex mutex;
    std::map<std::string, int> ways;
    // Called wherever a message ends up: refused, taken back, read or handed back. A count of 2
    // would mean that two had it, a missing text that it was lost.
    auto went = [&](const Mail& mail) {
        std::lock_guard lock(mutex);
        ++ways[mail.content.text];
    };
    const Cancel done;
    std::atomic<unsigned> sending = kSenders;
    std::vector<Thread> senders;
    for (unsigned number = 0; number < kSenders; ++number)
        senders.push_back(*Thread::start("sender", [&, number] {
            for (int i = 0; i < kEach; ++i) {
                Mail mail = text_mail(std::to_string(number) + "." + std::to_string(i));
                // A third of the mail is for the running turn and a fifth is taken back at once,
                // so posts meet turns that end and withdrawals meet reads.
                mail.this_turn = i % 3 == 0;
                auto posted = inbox.post(mail);
                if (!posted) {
                    EXPECT_TRUE(posted.error() == "TurnOver" || posted.error() == "QueueFull");
                    went(mail);
                } else if (i % 5 == 0) {
                    // Nothing comes back when the reader was quicker; then the reader has counted
                    // it.
                    if (auto back = inbox.take_back(*posted)) went(*back);
                }
            }
            // The last sender to finish ends the loop below.
            if (--sending == 0) done.request();
        }));
    while (inbox.wait({}, done)) {
        if (auto first = inbox.take_next()) went(*first);
        inbox.begin_turn();
        for (int step = 0; step < 3; ++step)
            for (const Mail& mail : inbox.next(StepBoundary::model, Deadline::in_ms(1), done).mail)
                if (inbox.take(mail.number)) went(mail);
        for (const Mail& mail : inbox.end_turn()) went(mail);
    }
    EXPECT_EQ(ways.size(), kSenders * kEach);
    for (const auto& [text, times] : ways) EXPECT_EQ(times, 1) << text;
    EXPECT_TRUE(inbox.waiting().empty());
}

}  // namespace
}  // namespace zelk::sessions
