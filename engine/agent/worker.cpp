/*
 * Runs an agent's turns on one thread at a time. begin(), compact() and put_aside() queue orders;
 * run() takes them through next(), ahead of the inbox's mail, and carry_out() does the work on
 * session_, which belongs to that thread. Others see the copy that publish() makes. mutex_ guards
 * the queue and the flags: wake() sets woken_ so that the thread looks once more before it ends,
 * and clears at_rest_ so that wait() can't return too early.
 */
#include "engine/agent/worker.h"

#include <utility>

#include "base/contains.h"
#include "base/trace/trace.h"
#include "engine/agent/compaction/compact.h"
#include "engine/agent/conversation/aside.h"
#include "engine/agent/moments.h"
#include "engine/agent/subagents/team.h"
#include "engine/agent/turn/start.h"

namespace zelk::agent {

// The thread replaces on_news_ itself, so it must not start while listen() is still filling it
// here. With alive_ set, mail that is there already just sets woken_; the thread is then started
// at the end, with the lock.
Worker::Worker(AgentSession session, TurnHost& host) : host_(host), session_(std::move(session)) {
    publish();
    alive_ = true;  // as if it were: nobody starts the thread meanwhile, which listens too
    listen();
    std::lock_guard lock(mutex_);
    alive_ = false;
    if (woken_) (void)wake();
}

// The lock is released before the join, because the thread needs it to finish. on_news_ goes after
// the join, since until then the thread may put a new one in its place.
Worker::~Worker() {
    {
        std::lock_guard lock(mutex_);
        closing_ = resting_ = true;
        orders_.clear();
        if (running_) running_->request();
    }
    thread_.join();
    on_news_.reset();
}

std::shared_ptr<const AgentSession> Worker::session() const {
    std::lock_guard lock(mutex_);
    return published_;
}

// What only a turn may touch isn't in it.
void Worker::publish() {
    auto now = std::make_shared<AgentSession>(session_);
    now->dialogue.memory.reset();
    std::lock_guard lock(mutex_);
    // A route chosen during the turn isn't in session_ yet. Without this the turn's older route
    // would hide it from session().
    if (chosen_) take_route(*now, *chosen_);
    published_ = std::move(now);
}

Result<void> Worker::begin(PromptBegun prompt) { return add({.what = std::move(prompt), .cancel = {}}); }
Result<void> Worker::compact() { return add({.what = Compaction{}, .cancel = {}}); }

void Worker::put_aside() { (void)add({.what = PutAside{}, .cancel = {}}); }

// Where no thread runs, the caller becomes it: alive_ is set, so mail that comes meanwhile starts
// no second one. Otherwise the order goes to the thread that is there. The given cancel ends this
// order, not the wait for what else is left.
Result<void> Worker::work_off(PromptBegun prompt, Cancel cancel) {
    std::unique_lock lock(mutex_);
    if (closing_) return fail("Cancelled");
    orders_.push_back({.what = std::move(prompt), .cancel = std::move(cancel)});
    const bool there = std::exchange(alive_, true);  // a thread, for mail that came first
    woken_ = true;
    at_rest_ = false;
    lock.unlock();
    if (!there) run();
    return wait({}, Cancel::never());
}

Result<void> Worker::add(Order order) {
    std::lock_guard lock(mutex_);
    orders_.push_back(std::move(order));
    auto woken = wake();
    // An order whose thread couldn't be started is taken back, so that it doesn't run later
    // although its caller was told it failed. The lock is held throughout, so the last order is
    // still this one.
    if (!woken) orders_.pop_back();
    return woken;
}

// The choice shows in session() at once, while the thread takes it over in next(). A turn that
// runs is told to try again with it. That happens after the lock is gone, as session() takes it
// again.
void Worker::choose(ModelRoute route) {
    {
        std::lock_guard lock(mutex_);
        auto now = std::make_shared<AgentSession>(*published_);
        take_route(*now, route);
        published_ = std::move(now);
        chosen_ = route;
        if (!running_) return;
    }
    session()->inbox->help({.kind = sessions::SteeringDecision::Kind::retry, .route = std::move(route)});
}

void Worker::cancel() {
    std::vector<Cancel> all;
    std::shared_ptr<sessions::OpenSession> store;
    {
        std::lock_guard lock(mutex_);
        // A second cancel of the same turn isn't noted again.
        if (running_ && !running_->requested()) store = published_->store;
        if (running_) all.push_back(*running_);
        for (const Order& order : orders_) all.push_back(order.cancel);
    }
    // Should the process die now, the turn isn't one that broke off.
    if (store)
        if (auto noted = store->note("turn_cancelling", "{}"); !noted && noted.error() != "NoOpenTurn")
            trace("agent", "the cancellation isn't noted: {}", noted.error().name);
    for (const Cancel& one : all) one.request();
}

// Remembers the number of the last mail that waits; next() cancels the turn of each mail up to it.
// With 3, 4 and 5 waiting, 5 is kept and mail 6 runs as usual. This relies on numbers that grow in
// the order of waiting().
void Worker::cancel_with_mail() {
    {
        std::lock_guard lock(mutex_);
        for (const sessions::Mail& mail : published_->inbox->waiting()) cancelled_mail_ = mail.number;
    }
    cancel();
}

void Worker::rest(bool on) {
    std::lock_guard lock(mutex_);
    // News that came during the rest was dropped by listen()'s callback, so the thread has to look
    // for itself now.
    if (std::exchange(resting_, on) && !on) (void)wake();
}

bool Worker::at_rest() const {
    std::lock_guard lock(mutex_);
    return at_rest_;
}

// Subagents hand over what they found before they rest: so nothing is left once they do, and this worker has
// had nothing to do since before that.
Result<void> Worker::wait(Deadline until, const Cancel& cancel) const {
    constexpr int64_t kMostMs = 1000;  // that mail which just came takes to begin a turn
    for (;;) {
        std::unique_lock lock(mutex_);
        TRY(wait_until(lock, changed_, until, cancel, [&] { return at_rest_; }));
        const auto session = published_;
        const uint64_t orders = orders_taken_;
        lock.unlock();
        if (session->team) TRY(session->team->wait(until, cancel));
        const bool has_mail = contains(session->inbox->waiting(), false, &sessions::Mail::this_turn);
        lock.lock();
        // The lock was released meanwhile. A turn may have begun and ended since, which at_rest_
        // alone wouldn't show, but the count of orders does.
        if (!at_rest_ || orders != orders_taken_) continue;
        if (closing_) return {};
        if (!has_mail || resting_) {
            // Who asked for its leave is answered now: it has ended its turn without doing so.
            lock.unlock();
            if (!session->team || !session->team->busy()) return {};
            session->team->refuse_unanswered();
            continue;
        }
        // The mail is in the inbox, but the thread may not have been woken yet. If no turn begins
        // in that time the wait still ends well; a cancel is passed on.
        const auto begun = wait_until(lock, changed_, until.or_earlier(Deadline::in_ms(kMostMs)), cancel,
                                      [&] { return !at_rest_ || orders != orders_taken_; });
        if (!begun) return cancel.requested() ? begun : Result<void>();
    }
}

// Has the thread look for work; with the lock.
Result<void> Worker::wake() {
    // The lock is held until woken_ is set, so a new thread can't clear it in next() before that.
    if (closing_) return fail("Cancelled");
    if (!alive_) thread_ = TRY(Thread::start("turn", [this] { run(); }));
    alive_ = woken_ = true;
    at_rest_ = false;
    changed_.notify_all();
    return {};
}

// The inbox tells once that something came. From then on the thread looks by itself, and listens again before
// it ends.
void Worker::listen() {
    on_news_.reset();
    on_news_.emplace(session_.inbox->news(), [this] {
        std::lock_guard lock(mutex_);
        if (resting_) return;
        if (auto woken = wake(); !woken) trace("agent", "mail has to wait: {}", woken.error().name);
    });
}

void Worker::run() {
    for (;;) {
        while (auto order = next()) {
            carry_out(*order);
            // This comes before next() can set at_rest_, so whoever waited for rest finds the
            // turn's result in session().
            publish();
            std::lock_guard lock(mutex_);
            running_.reset();
        }
        host_.report(AtRest{});
        // Listening must come before the look at woken_: mail that arrived after next() found
        // nothing then sets it. alive_ is cleared under the same lock, so a later wake() sees that
        // it needs a new thread.
        listen();
        std::lock_guard lock(mutex_);
        if (woken_ && !closing_) continue;
        alive_ = false;
        return;
    }
}

std::optional<Worker::Order> Worker::next() {
    std::lock_guard lock(mutex_);
    woken_ = false;
    std::optional<Order> order;
    // Orders run even while the worker rests; mail is left in the inbox then.
    if (!orders_.empty()) {
        order = std::move(orders_.front());
        orders_.pop_front();
    } else if (auto mail = resting_ ? std::nullopt : session_.inbox->take_next()) {
        order = Order{.what = PromptBegun{.prompt = std::move(mail->content),
                                          .skills = std::move(mail->skills),
                                          .ref = std::move(mail->ref)},
                      .cancel = {}};
        if (mail->number <= cancelled_mail_) order->cancel.request();
    }
    if (order) {
        ++orders_taken_;
        running_ = order->cancel;
        if (chosen_) take_route(session_, *std::exchange(chosen_, std::nullopt));
    } else {
        at_rest_ = true;
        changed_.notify_all();
    }
    return order;
}

void Worker::carry_out(const Order& order) {
    if (std::holds_alternative<PutAside>(order.what)) return put_history_aside(session_);
    // Putting the history aside has returned before this, so it doesn't count as the beginning of
    // the session.
    if (!std::exchange(begun_, true))
        host_.hear({.kind = Moment::Kind::session_begins, .again = session_.dialogue.begun()});
    if (const auto* prompt = std::get_if<PromptBegun>(&order.what)) {
        run_prompt(session_, *prompt, host_, order.cancel);
        session_.dialogue.crashes = 0;  // this process outlived it
    } else {
        (void)compact_session(session_, host_, order.cancel);
    }
}

}  // namespace zelk::agent
