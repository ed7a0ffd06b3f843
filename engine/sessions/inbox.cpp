/*
 * Queues mail for an agent under one mutex and hands each message out one way: to the running
 * turn, to a new turn, or back to its sender. A post saves the message in the store first, with
 * the mutex released meanwhile, and so checks the limits twice. For a running turn, next only
 * lists what it may read, and the turn then takes each message by number; one that its sender took
 * back in between is simply gone. The news signal is a Cancel that is replaced once the queue is
 * empty.
 */
#include "engine/sessions/inbox.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <utility>

#include "base/trace/trace.h"
#include "engine/sessions/open_session.h"

namespace zelk::sessions {
namespace {

constexpr size_t kMostMail = 64, kMostMailBytes = 1 << 20;  // of one sender
// Of all together. A session remembers 256 inputs that nobody read, and the person's are among them.
constexpr size_t kMostOfPrograms = 192;

}  // namespace

Inbox::Inbox(std::shared_ptr<OpenSession> store) : store_(std::move(store)) {}

// Whether it can come in now. What programs send is bounded, each kind for itself; a person's prompts aren't.
Result<void> Inbox::check(const Mail& mail) const {
    if (mail.this_turn && !in_turn_) return fail("TurnOver");
    if ((mail.from == SteeringSource::user && !mail.this_turn) || mail.kept_by_sender) return {};
    // Count and bytes include the new message, programs doesn't, hence > for the first two and >=
    // for the third. A sender's 64th message fits; with 192 from programs waiting, the next is
    // refused.
    size_t count = 1, bytes = mail.content.text.size(), programs = 0;
    for (const Mail& other : waiting_) {
        programs += other.from != SteeringSource::user && !other.kept_by_sender;
        if (other.from != mail.from || other.sender != mail.sender || other.this_turn != mail.this_turn ||
            other.kept_by_sender)
            continue;
        ++count;
        bytes += other.content.text.size();
    }
    if (count > kMostMail || bytes > kMostMailBytes ||
        (mail.from != SteeringSource::user && programs >= kMostOfPrograms))
        return fail("QueueFull");
    return {};
}

void Inbox::withdraw(uint64_t input) const {
    // An input of 0 is a message that was never saved.
    if (!store_ || !input) return;
    if (auto done = store_->withdraw_input(input); !done)
        trace("sessions", "a message stays among the waiting ones: {}", done.error().name);
}

// Needs mutex_ held. A requested Cancel stays so, hence the new one; copies that others hold keep
// their state. One that wasn't requested is left, or those who wait on it would miss the next
// mail.
void Inbox::note_if_empty() {
    if (waiting_.empty() && news_.requested()) news_ = Cancel();
}

Result<uint64_t> Inbox::post(Mail mail, bool must_be_saved) {
    std::unique_lock lock(mutex_);
    TRY(check(mail));
    // in_turn_ alone wouldn't show that one turn ended and another began while the message was
    // saved.
    const uint64_t turn = turn_;
    if (store_ && !mail.content.input_id && !mail.kept_by_sender) {
        lock.unlock();
        auto saved = store_->accept_input(mail.content);
        if (saved)
            mail.content.input_id = *saved;
        else if (must_be_saved)
            return std::unexpected(std::move(saved).error());
        else
            trace("sessions", "a waiting message isn't saved: {}", saved.error().name);
        lock.lock();
        // Meanwhile others came, and turns went.
        auto still = mail.this_turn && turn != turn_ ? fail("TurnOver") : check(mail);
        if (!still) {
            // The store is called without the mutex here too, and what it saved is withdrawn
            // because the message never got into the queue.
            lock.unlock();
            withdraw(std::exchange(mail.content.input_id, 0));
            return std::unexpected(std::move(still).error());
        }
    }
    const uint64_t number = mail.number = ++last_;
    waiting_.push_back(std::move(mail));
    changed_.notify_all();
    // Copied under the lock but requested after it: what hangs on it may call the inbox, and the
    // mutex can't be locked twice by one thread.
    const Cancel news = news_;
    lock.unlock();
    news.request();  // runs what others hung on it
    return number;
}

std::optional<Mail> Inbox::take(uint64_t number) {
    std::lock_guard lock(mutex_);
    auto found = std::ranges::find(waiting_, number, &Mail::number);
    if (found == waiting_.end()) return std::nullopt;
    Mail mail = std::move(*found);
    waiting_.erase(found);
    note_if_empty();
    return mail;
}

std::optional<Mail> Inbox::take_back(uint64_t number) {
    auto mail = take(number);
    // By now take has released the mutex. The id is cleared, so that a second post saves the
    // message anew.
    if (mail) withdraw(std::exchange(mail->content.input_id, 0));
    return mail;
}

std::vector<Mail> Inbox::waiting() const {
    std::lock_guard lock(mutex_);
    return {waiting_.begin(), waiting_.end()};
}

Result<void> Inbox::wait(Deadline until, const Cancel& cancel) const {
    std::unique_lock lock(mutex_);
    return wait_until(lock, changed_, until, cancel, [&] { return !waiting_.empty(); });
}

Cancel Inbox::news() const {
    std::lock_guard lock(mutex_);
    return news_;
}

void Inbox::help(SteeringDecision decision) {
    std::lock_guard lock(mutex_);
    // Another model that was chosen before stays chosen.
    if (help_ && !decision.route) decision.route = std::move(help_->route);
    help_ = std::move(decision);
    changed_.notify_all();
}

std::optional<Mail> Inbox::take_next() {
    std::lock_guard lock(mutex_);
    auto next = std::ranges::find(waiting_, false, &Mail::this_turn);
    if (next == waiting_.end()) return std::nullopt;
    Mail mail = std::move(*next);
    waiting_.erase(next);
    note_if_empty();
    return mail;
}

void Inbox::begin_turn() {
    std::lock_guard lock(mutex_);
    // A second call within a turn must neither count it again nor drop help that has come for it.
    if (std::exchange(in_turn_, true)) return;
    ++turn_;
    help_.reset();
}

SteeringDecision Inbox::next(StepBoundary boundary, Deadline until, const Cancel& cancel) {
    const bool takes_mail = boundary != StepBoundary::cancelled;
    std::unique_lock lock(mutex_);
    (void)wait_until(lock, changed_, until, cancel,
                     [&] { return help_ || (takes_mail && !waiting_.empty()); });
    if (help_) return *std::exchange(help_, std::nullopt);  // the mail can wait for the next step
    SteeringDecision decision;
    // A wait that timed out isn't an error: a deadline of 0 ms just looks at what is there.
    if (!takes_mail || cancel.requested()) return decision;  // what is left begins a turn of its own
    // What is only for this turn doesn't wait behind what begins the next one.
    bool joins = true;
    // With a, b, a picture c, d and e for this turn, joins turns false at c: a, b and e are
    // listed, d stays behind c.
    for (const Mail& mail : waiting_) {
        joins = joins && !mail.begins_turn();
        if (joins || mail.this_turn) decision.mail.push_back(mail);
    }
    if (!decision.mail.empty())
        decision.kind = SteeringDecision::Kind::continue_turn;
    else if (!waiting_.empty())
        decision.kind = SteeringDecision::Kind::handoff;
    return decision;
}

std::vector<Mail> Inbox::end_turn() {
    std::vector<Mail> unread;
    {
        std::lock_guard lock(mutex_);
        // Under the same lock as the removal, so no mail for this turn can slip in between and be
        // left behind.
        in_turn_ = false;
        help_.reset();
        std::ranges::copy_if(waiting_, std::back_inserter(unread), &Mail::this_turn);
        std::erase_if(waiting_, std::mem_fn(&Mail::this_turn));
        note_if_empty();
    }
    for (Mail& mail : unread) withdraw(std::exchange(mail.content.input_id, 0));
    return unread;
}

}  // namespace zelk::sessions
