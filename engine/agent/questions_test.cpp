/*
 * Tests that answers reach the thread that asked, that late, repeated or mismatched ones are
 * refused, and that a server's question ends at its deadline. Loop plays the answering side: the
 * callback counts news, and wait_for sleeps on that count until the wanted number of questions is
 * open.
 */
#include "engine/agent/questions.h"

#include <gtest/gtest.h>

#include <atomic>

#include "base/sync/thread.h"
#include "base/sync/workers.h"

namespace zelk::agent {
namespace {

using policy::ApprovalAnswer;

// What a loop has: it sleeps until something comes or goes.
class Loop {
public:
    Questions questions{[this] {
        std::lock_guard lock(mutex_);
        ++news_;
        changed_.notify_all();
    }};
    std::vector<Questions::Waiting> wait_for(size_t count) {
        std::unique_lock lock(mutex_);
        for (;;) {
            // The count is noted before the list is read, so news that comes between the two makes
            // the wait below return at once instead of being lost.
            const int seen = news_;
            lock.unlock();
            auto waiting = questions.waiting();
            lock.lock();
            if (waiting.size() == count) return waiting;
            // After a minute without news the list is returned as it is, so that a test fails on
            // its size and doesn't hang.
            if (!wait_until(lock, changed_, Deadline::in_ms(60'000), Cancel::never(),
                            [&] { return news_ != seen; }))
                return waiting;
        }
    }

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    int news_ = 0;
};

TEST(Questions, EachThreadGetsTheAnswerToItsOwn) {
    constexpr int kThreads = 8, kEach = 50;
    Loop loop;
    std::atomic<int> right = 0;
    run_workers(kThreads + 1, [&](unsigned number) {
        // Worker 0 answers and the other eight ask 50 times each, which makes the 400 answers the
        // loop below counts.
        if (number > 0) {
            for (int i = 0; i < kEach; ++i) {
                policy::ApprovalRequest request;
                request.reason = std::to_string(number) + "." + std::to_string(i);
                auto answer = loop.questions.ask(request, Cancel::never());
                // The note brings the asker's own reason back, so an answer given to the wrong
                // thread wouldn't be counted.
                right += answer && std::get<ApprovalAnswer>(*answer).note == request.reason;
            }
            return;
        }
        for (int answered = 0; answered < kThreads * kEach;)
            for (const Questions::Waiting& waiting : loop.questions.waiting()) {
                const std::string& reason = std::get<policy::ApprovalRequest>(*waiting.asked).reason;
                const ApprovalAnswer yes{ApprovalAnswer::Choice::once, reason};
                EXPECT_TRUE(loop.questions.answer(waiting.number, yes));
                EXPECT_FALSE(loop.questions.answer(waiting.number, yes)) << "a second answer";
                ++answered;
            }
    });
    EXPECT_EQ(right, kThreads * kEach);
    EXPECT_TRUE(loop.questions.waiting().empty());
}

TEST(Questions, AnAnswerCountsOnlyForWhatStillWaits) {
    Loop loop;
    const Cancel cancel;
    Result<Questions::Answer> first = fail("None"), second = fail("None");
    auto asks_first = Thread::start("first", [&] {
        first = loop.questions.ask(std::vector<tools::UserQuestion>{{"Which?", {}}}, cancel);
    });
    // Waiting for the first question before the second thread starts fixes their order in the
    // list.
    const uint64_t withdrawn = loop.wait_for(1).at(0).number;
    auto asks_second = Thread::start(
        "second", [&] { second = loop.questions.ask(policy::ApprovalRequest{}, Cancel::never()); });
    auto waiting = loop.wait_for(2);
    ASSERT_EQ(waiting.size(), 2u);
    EXPECT_EQ(waiting[0].number, withdrawn) << "the oldest first";
    const uint64_t open = waiting[1].number;

    cancel.request();
    // The list shrinks to one only after the cancelled ask has erased its entry, so the late
    // answer below surely finds nothing.
    waiting = loop.wait_for(1);
    EXPECT_EQ(waiting.at(0).number, open);
    EXPECT_FALSE(loop.questions.answer(withdrawn, Texts{"late"}));
    // Texts is another alternative of the variant than ApprovalAnswer, so it is refused and the
    // question stays open for the right answer.
    EXPECT_FALSE(loop.questions.answer(open, Texts{"for another card"}));
    EXPECT_TRUE(loop.questions.answer(open, ApprovalAnswer{ApprovalAnswer::Choice::deny, "no"}));
    // Both threads write their results through references, so they are joined before these are
    // read.
    asks_first->join();
    asks_second->join();
    EXPECT_EQ(first.error(), "Cancelled");
    ASSERT_TRUE(second);
    EXPECT_EQ(std::get<ApprovalAnswer>(*second).note, "no");
    // This cancel was requested above, so ask returns before it lists anything.
    EXPECT_EQ(loop.questions.ask(policy::ApprovalRequest{}, cancel).error(), "Cancelled");
}

TEST(Questions, AServersQuestionEndsInTime) {
    Questions questions;
    auto answer = questions.ask(extensions::ServerQuestion{.until = Deadline::in_ms(1)}, Cancel::never());
    EXPECT_EQ(answer.error(), "Timeout");
    EXPECT_TRUE(questions.waiting().empty());
}

}  // namespace
}  // namespace zelk::agent
