/*
 * Lets threads sleep on a question until another thread answers it by number. Each ask owns one
 * list entry, which it inserts and erases itself; answer only fills it in and wakes the askers.
 * The mutex guards the list and the counter, and the callback runs with it released, so the
 * callback may itself call waiting or answer.
 */
#include "engine/agent/questions.h"

#include <algorithm>
#include <utility>

namespace zelk::agent {

void Questions::tell() const {
    if (changed_) changed_();
}

Result<Questions::Answer> Questions::ask(Asked asked, const Cancel& cancel) {
    if (cancel.requested()) return fail("Cancelled");
    const auto* server = std::get_if<extensions::ServerQuestion>(&asked);
    const Deadline until = server ? server->until : Deadline();
    auto shown = std::make_shared<const Asked>(std::move(asked));

    std::unique_lock lock(mutex_);
    // A list keeps this iterator valid while other threads insert and erase their own entries.
    const auto open = open_.insert(open_.end(), Open{{++last_, std::move(shown)}, {}});
    lock.unlock();
    tell();
    lock.lock();
    auto waited = wait_until(lock, answered_, until, cancel, [&] { return open->answer.has_value(); });
    // Who answered was told that it counts, even if a cancel came at the same moment.
    std::optional<Answer> answer = std::move(open->answer);
    open_.erase(open);
    lock.unlock();
    // No second tell for an answered question: answer has already announced that it is gone.
    if (answer) return *std::move(answer);
    tell();
    return std::unexpected(std::move(waited).error());
}

std::vector<Questions::Waiting> Questions::waiting() const {
    std::lock_guard lock(mutex_);
    std::vector<Waiting> waiting;
    for (const Open& open : open_)
        if (!open.answer) waiting.push_back(open);
    return waiting;
}

bool Questions::answer(uint64_t number, Answer answer) {
    {
        std::lock_guard lock(mutex_);
        auto open = std::ranges::find(open_, number, &Open::number);
        if (open == open_.end() || open->answer || open->asked->index() != answer.index()) return false;
        open->answer = std::move(answer);
        // The askers share one condition variable, so all must wake for the right one to see its
        // entry.
        answered_.notify_all();
    }
    tell();
    return true;
}

}  // namespace zelk::agent
