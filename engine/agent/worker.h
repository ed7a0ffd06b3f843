#pragma once
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <variant>

#include "base/sync/thread.h"
#include "engine/agent/host.h"

namespace zelk::agent {

// Runs an agent's turns, one after another: mail that its inbox gets joins the one that runs, or begins the
// next. Whoever starts an agent makes a host, which hears all that happens on the worker's thread, and gives
// both to a worker. When nothing is left the thread ends, and the host hears AtRest; new mail starts another.
class Worker {  // any thread
public:
    Worker(AgentSession session, TurnHost& host);  // the host outlives it
    ~Worker();                                     // ends what runs

    // As the last turn left it, with what was chosen since; also while one runs. Its inbox, access, settings
    // and store are the agent's own.
    std::shared_ptr<const AgentSession> session() const;

    // Ahead of the mail. SystemResources.
    Result<void> begin(PromptBegun prompt);
    // The same on the caller's own thread, for who only waits: ends when nothing is left.
    Result<void> work_off(PromptBegun prompt, Cancel cancel);
    Result<void> compact();  // the conversation
    // The conversation leaves memory until the next turn, if it is on disk as it is here.
    void put_aside();

    void choose(ModelRoute route);  // from the next turn on, or the next try of one with trouble
    void cancel();                  // what runs, or was begun; the mail stays
    void cancel_with_mail();        // that waits now: the turns it begins are over at once
    void rest(bool on = true);      // mail begins no turn
    bool at_rest() const;           // it runs nothing, whatever its team does
    Result<void> wait(
        Deadline until,
        const Cancel& cancel) const;  // until nothing is left, in its team too: Timeout, Cancelled

private:
    struct Compaction {};
    struct PutAside {};
    struct Order {
        std::variant<PromptBegun, Compaction, PutAside> what;
        Cancel cancel;
    };
    Result<void> add(Order order);
    Result<void> wake();
    void run();
    std::optional<Order> next();
    void carry_out(const Order& order);
    void publish();
    void listen();

    TurnHost& host_;
    AgentSession session_;  // this and the next: of the thread
    bool begun_ = false;

    mutable std::mutex mutex_;
    mutable std::condition_variable changed_;
    std::shared_ptr<const AgentSession> published_;
    std::optional<ModelRoute> chosen_;
    std::deque<Order> orders_;
    uint64_t orders_taken_ = 0, cancelled_mail_ = 0;  // the number of the last one
    std::optional<Cancel> running_;
    bool at_rest_ = true, resting_ = false, closing_ = false;
    bool alive_ = false, woken_ = false;  // the thread runs; it shall look again before it ends
    Thread thread_;
    std::optional<Cancel::Callback> on_news_;  // of the thread
};

}  // namespace zelk::agent
