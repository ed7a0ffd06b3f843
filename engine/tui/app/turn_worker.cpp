/*
 * Carries prompts, answers and events between the loop's thread and the one that runs a turn.
 * start() or compact() opens that thread; from there report() and next_input() fill events_ and
 * signal an eventfd, and take_events() empties the list on the loop. steer() and retry() go the
 * other way, through fields under mutex_ that next_input() waits for. running_ and the join belong
 * to the loop: take_events() settles both, so a new run must wait until it has taken the end of
 * the last.
 */
#include "engine/tui/app/turn_worker.h"

#include <sys/eventfd.h>

#include <algorithm>
#include <utility>

#include "engine/agent/compaction/compact.h"

namespace zelk::tui {

TurnWorker::TurnWorker(agent::AgentSession& session)
    : session_(session), wake_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

TurnWorker::~TurnWorker() { cancel_.request(); }

void TurnWorker::wake() const { eventfd_write(wake_.get(), 1); }

std::vector<agent::SessionEvent> TurnWorker::take_events() {
    eventfd_t count;
    // Read before the events are taken: an event that comes in between then costs one empty
    // wake-up, where the other order could swallow its signal and leave it lying.
    eventfd_read(wake_.get(), &count);
    std::vector<agent::SessionEvent> events;
    bool ended = false;
    {
        std::lock_guard lock(mutex_);
        events.swap(events_);
        ended = std::exchange(compacted_, false);
    }
    // The end is the last that a turn reports.
    if (ended || (!events.empty() && std::holds_alternative<agent::TurnEnd>(events.back()))) {
        thread_.join();
        running_ = false;
    }
    return events;
}

Result<void> TurnWorker::start(agent::PromptBegun begun) {
    // A new one, so that a cancel() of the run before doesn't end this one. If the thread can't
    // start, TRY returns first and running_ stays false.
    cancel_ = Cancel();
    thread_ = TRY(Thread::start(
        "turn", [this, begun = std::move(begun)] { agent::run_prompt(session_, begun, *this, cancel_); }));
    running_ = true;
    return {};
}

Result<void> TurnWorker::compact() {
    cancel_ = Cancel();
    thread_ = TRY(Thread::start("compact", [this] {
        (void)agent::compact_session(session_, *this, {}, cancel_);  // it tells how it went
        {
            std::lock_guard lock(mutex_);
            // Stands in for the TurnEnd that take_events() otherwise looks for; without it the
            // thread wouldn't be joined there.
            compacted_ = true;
        }
        wake();
    }));
    running_ = true;
    return {};
}

void TurnWorker::cancel() { cancel_.request(); }

void TurnWorker::steer(UserContent content) {
    std::lock_guard lock(mutex_);
    steering_.push_back(std::move(content));
    changed_.notify_all();
}

std::vector<UserContent> TurnWorker::take_unread() {
    std::lock_guard lock(mutex_);
    std::vector<UserContent> unread(std::make_move_iterator(steering_.begin()),
                                    std::make_move_iterator(steering_.end()));
    steering_.clear();
    return unread;
}

std::optional<UserContent> TurnWorker::take_back() {
    std::lock_guard lock(mutex_);
    auto newest = std::ranges::find_if(steering_.rbegin(), steering_.rend(),
                                       [](const UserContent& content) { return content.images.empty(); });
    if (newest == steering_.rend()) return std::nullopt;
    UserContent content = std::move(*newest);
    // base() of a reverse iterator points one past its element, hence the next(). Of [A, image, B]
    // this takes B, of [A, image] it takes A.
    steering_.erase(std::next(newest).base());
    return content;
}

std::vector<std::string> TurnWorker::waiting() const {
    std::lock_guard lock(mutex_);
    std::vector<std::string> texts;
    for (const UserContent& content : steering_) texts.push_back(content.text);
    return texts;
}

void TurnWorker::retry(std::optional<agent::ModelRoute> route) {
    std::lock_guard lock(mutex_);
    retry_ = true;
    // Without a route, one from an earlier call that no turn has taken yet stays.
    if (route) route_ = std::move(route);
    changed_.notify_all();
}

void TurnWorker::report(const agent::SessionEvent& event) {
    {
        std::lock_guard lock(mutex_);
        events_.push_back(event);
        // Enough because take_events() empties the whole list: the first event's signal covers
        // those behind it.
        if (events_.size() > 1) return;  // the loop knows already
    }
    wake();
}

agent::SteeringDecision TurnWorker::next_input(agent::StepBoundary boundary, Deadline until) {
    const bool takes_mail = boundary != agent::StepBoundary::cancelled;
    std::unique_lock lock(mutex_);
    (void)wait_until(lock, changed_, until, cancel_,
                     [&] { return retry_ || (takes_mail && !steering_.empty()); });
    agent::SteeringDecision decision;
    if (std::exchange(retry_, false)) {
        decision.kind = agent::SteeringDecision::Kind::retry;
        decision.route = std::exchange(route_, std::nullopt);
    }
    if (!takes_mail || cancel_.requested()) return decision;  // what is left begins a turn of its own
    // Stops at the first prompt with images, so the order holds: of [A, image, B] the turn gets A,
    // and the next call finds the image in front and hands off. Either outcome replaces a retry as
    // the decision's kind, but the route stays set.
    for (; !steering_.empty() && steering_.front().images.empty(); steering_.pop_front()) {
        events_.push_back(
            agent::SessionText{agent::SessionText::Kind::user_feedback, steering_.front().text, {}, {}});
        UserMessage message;
        message.content = std::move(steering_.front());
        message.kind = UserMessage::Kind::steering;
        decision.messages.push_back(std::move(message));
        decision.kind = agent::SteeringDecision::Kind::continue_turn;
    }
    if (!decision.messages.empty())
        wake();
    else if (!steering_.empty())
        decision.kind = agent::SteeringDecision::Kind::handoff;
    return decision;
}

Result<policy::ApprovalAnswer> TurnWorker::approve(const policy::ApprovalRequest& request,
                                                   const Cancel& cancel) {
    // The answer must hold the type that fits the question, since std::get throws on another.
    return std::get<policy::ApprovalAnswer>(TRY(questions_.ask(request, cancel)));
}

Result<Texts> TurnWorker::ask(const std::vector<tools::UserQuestion>& questions, const Cancel& cancel) {
    return std::get<Texts>(TRY(questions_.ask(questions, cancel)));
}

}  // namespace zelk::tui
