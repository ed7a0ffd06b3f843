/*
 * Keeps the requests that wait for an answer, each with three times at which it would be given up;
 * the earliest counts, and kNever stands for no limit. open adds a request, progress, pause and
 * unreadable move its times, and close or take_over removes it. take_over gives one at a time, so
 * it is called until it gives none.
 */
#include "engine/extensions/mcp/connection/requests.h"

#include <algorithm>

namespace zelk::extensions::mcp {
namespace {

constexpr size_t kMostWaiting = 64;

}  // namespace

// Ids count from 1 and aren't used again, so a late answer can't hit a newer request.
std::optional<uint64_t> Requests::open(Kind kind, int64_t now) {
    if (waiting_.size() == kMostWaiting) return std::nullopt;
    const bool timed = kind == Kind::list || kind == Kind::call;
    waiting_.push_back({.id = ++last_id_,
                        .kind = kind,
                        .idle_at = timed ? now + limits_.idle : kNever,
                        .hard_at = timed ? now + limits_.hard : kNever,
                        .grace_at = kNever});
    return last_id_;
}

std::optional<Requests::Kind> Requests::kind(uint64_t id) const {
    auto found = std::ranges::find(waiting_, id, &Waiting::id);
    return found == waiting_.end() ? std::nullopt : std::optional(found->kind);
}

bool Requests::close(uint64_t id) {
    return std::erase_if(waiting_, [&](auto& each) { return each.id == id; }) > 0;
}

bool Requests::progress(uint64_t id, double value, int64_t now) {
    auto found = std::ranges::find(waiting_, id, &Waiting::id);
    // A repeated or lower value buys no time.
    if (found == waiting_.end() || (found->progress && value <= *found->progress)) return false;
    found->progress = value;
    // It is still at work, so the unreadable line wasn't its answer. hard_at stays.
    found->grace_at = kNever;
    if (found->idle_at != kNever) found->idle_at = now + limits_.idle;
    return true;
}

void Requests::pause(bool paused, int64_t now) {
    // Only the end of a pause renews the idle time; hard_at runs on throughout.
    if (paused_ && !paused)
        for (Waiting& request : waiting_)
            if (request.idle_at != kNever) request.idle_at = now + limits_.idle;
    paused_ = paused;
}

void Requests::unreadable(std::optional<uint64_t> id, int64_t now) {
    for (Waiting& request : waiting_) {
        const bool plain = request.kind != Kind::listen && request.kind != Kind::initialize;
        // The earlier time stays: lines at 10 s and 20 s both leave it at 40 s.
        if (plain && (!id || *id == request.id))
            request.grace_at = std::min(request.grace_at, now + limits_.grace);
    }
}

int64_t Requests::due(const Waiting& request) const {
    return std::min({paused_ ? kNever : request.idle_at, request.hard_at, request.grace_at});
}

std::optional<Requests::Over> Requests::take_over(int64_t now) {
    auto found = std::ranges::find_if(waiting_, [&](const Waiting& request) { return due(request) <= now; });
    if (found == waiting_.end()) return std::nullopt;
    const Over over{found->id, found->kind, found->grace_at <= now};
    waiting_.erase(found);
    return over;
}

int64_t Requests::due() const {
    int64_t next = kNever;
    for (const Waiting& request : waiting_) next = std::min(next, due(request));
    return next;
}

std::vector<uint64_t> Requests::waiting() const {
    std::vector<uint64_t> ids;
    for (const Waiting& request : waiting_) ids.push_back(request.id);
    return ids;
}

}  // namespace zelk::extensions::mcp
