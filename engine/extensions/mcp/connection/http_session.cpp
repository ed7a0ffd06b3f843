/*
 * Keeps the rules of a session without any input or output: what happened goes in as a call, and
 * what to do comes out as a list of actions, to be carried out in order. The state goes from none
 * through initializing to ready, and back to initializing when the server has forgotten the
 * session; failed and closed are final. Requests and the listening stream have states of their
 * own, and a request is tied to its session by the era.
 */
#include "engine/extensions/mcp/connection/http_session.h"

#include <algorithm>

namespace zelk::extensions::mcp {
namespace {

using Do = HttpSession::Action::Kind;
constexpr int64_t kResumeMs = 1000, kLongestListenMs = 30'000;
constexpr unsigned kMostResumes = 2, kMostListenTries = 8;

}  // namespace

HttpSession::Request* HttpSession::find(uint64_t id) {
    auto found = std::ranges::find(requests_, id, &Request::id);
    return found == requests_.end() ? nullptr : &*found;
}

// Finds only a request whose exchange runs. One that is held or waiting to resume gives null, so
// late news about it changes nothing.
HttpSession::Request* HttpSession::live(uint64_t id) {
    Request* request = find(id);
    const bool is =
        request && (request->state == Request::State::posted || request->state == Request::State::resumed);
    return is ? request : nullptr;
}

HttpSession::Actions HttpSession::finish(uint64_t id, Do how) {
    answered(id);
    return {{how, id}};
}

void HttpSession::stop_listening(Actions& actions) {
    // A refusal outlives the session: begun() finds it and doesn't listen again.
    if (listening_ == Listening::refused) return;
    if (listening_ != Listening::off) actions.push_back({Do::stop_listening});
    listening_ = Listening::off;
}

void HttpSession::end_all(Actions& actions, Do how) {
    for (const Request& request : requests_) actions.push_back({how, request.id});
    requests_.clear();
}

HttpSession::Actions HttpSession::begin() {
    if (state_ != State::none) return {};
    state_ = State::initializing;
    return {{Do::initialize}};
}

HttpSession::Actions HttpSession::begun(bool has_id) {
    if (state_ != State::initializing) return {};
    state_ = State::ready;
    // Eras aren't used twice, so a request of an older session can be told apart. Era 0 means that
    // the server gave no id, and then there is no session to expire or to end.
    era_ = has_id ? ++last_era_ : 0;
    Actions actions;
    stop_listening(actions);
    actions.push_back({Do::initialized});
    if (listening_ == Listening::off) {
        listening_ = Listening::open;
        actions.push_back({Do::listen});
    }
    // Requests posted in the old session keep their era and aren't sent again here; expired() or
    // resume_due() settles them when their turn comes.
    for (Request& request : requests_) {
        if (request.state != Request::State::held) continue;
        request.state = Request::State::posted;
        request.era = era_;
        actions.push_back({Do::post, request.id});
    }
    return actions;
}

HttpSession::Actions HttpSession::begin_failed() {
    if (state_ != State::initializing) return {};
    state_ = State::failed;
    Actions actions;
    end_all(actions, Do::refused);
    stop_listening(actions);
    return actions;
}

HttpSession::Actions HttpSession::close() {
    Actions actions;
    if (state_ == State::failed || state_ == State::closed) return actions;
    if (state_ == State::ready && era_) actions.push_back({Do::end_session});
    state_ = State::closed;
    end_all(actions, Do::lost);
    stop_listening(actions);
    return actions;
}

HttpSession::Actions HttpSession::post(uint64_t id) {
    // An id that is already known is ignored, so the call isn't posted twice.
    if (find(id)) return {};
    if (state_ == State::failed || state_ == State::closed) return {{Do::refused, id}};
    if (state_ != State::ready) {
        requests_.push_back({.id = id, .state = Request::State::held});
        return {};
    }
    requests_.push_back({.id = id, .state = Request::State::posted, .era = era_});
    return {{Do::post, id}};
}

void HttpSession::position(uint64_t id, std::optional<int64_t> retry_ms, bool has_event_id) {
    Request* request = live(id);
    if (!request) return;
    if (retry_ms) request->retry_ms = retry_ms;
    // Once resumable, a request stays so, even if a later event has no usable id.
    request->resumable = request->resumable || has_event_id;
}

void HttpSession::answered(uint64_t id) {
    std::erase_if(requests_, [&](const Request& request) { return request.id == id; });
}

HttpSession::Actions HttpSession::broke(uint64_t id) {
    Request* request = live(id);
    if (!request) return {};
    // resumes counts over the whole life of the request: after two, the next break makes it lost,
    // even if the resumed streams brought events.
    if (!request->resumable || request->resumes >= kMostResumes) return finish(id, Do::lost);
    request->state = Request::State::waiting;
    return {{Do::resume_after, id, request->retry_ms.value_or(kResumeMs)}};
}

HttpSession::Actions HttpSession::refused(uint64_t id) {
    Request* request = live(id);
    if (!request) return {};
    // A resumed call had been taken by the server and may have run, so it is lost, not refused.
    return finish(id, request->state == Request::State::posted ? Do::refused : Do::lost);
}

// A server that doesn't know the session has not run the call: it goes again, once, in a new one.
HttpSession::Actions HttpSession::expired(uint64_t id) {
    Request* request = live(id);
    if (!request) return {};
    if (request->era == 0 || request->state == Request::State::resumed || request->sent_again)
        return refused(id);
    request->state = Request::State::held;
    request->sent_again = true;
    // Say requests 5 and 6 were posted in era 1. The 404 for 5 begins a new session. If that for 6
    // comes before begun(), it is held and goes with 5; if after, era 2 is ready and 6 is posted
    // at once.
    if (request->era != era_ || state_ != State::ready) {
        if (state_ != State::ready) return {};  // the new one is on its way
        request->state = Request::State::posted;
        request->era = era_;
        return {{Do::post, id}};
    }
    state_ = State::initializing;
    return {{Do::initialize}};
}

HttpSession::Actions HttpSession::resume_due(uint64_t id) {
    Request* request = find(id);
    if (!request || request->state != Request::State::waiting) return {};
    // Event ids belong to the session that they came from, so a newer one can't resume them.
    if (state_ != State::ready || request->era != era_) return finish(id, Do::lost);
    request->state = Request::State::resumed;
    ++request->resumes;
    return {{Do::resume, id}};
}

HttpSession::Actions HttpSession::cancel(uint64_t id) {
    Request* request = find(id);
    if (!request) return {};
    // The server hears of it only if it may know the request: one that is held, or from an older
    // session, is dropped without a word.
    const bool tell =
        request->state != Request::State::held && state_ == State::ready && request->era == era_;
    answered(id);
    return tell ? Actions{{Do::cancelled, id}} : Actions{};
}

void HttpSession::listen_refused() {
    if (listening_ == Listening::open) listening_ = Listening::refused;
}

HttpSession::Actions HttpSession::listen_broke(std::optional<int64_t> retry_ms) {
    if (listening_ != Listening::open) return {};
    listening_ = Listening::waiting;
    if (listen_tries_ >= kMostListenTries) return {};
    // Without a time from the server the waits are 1000, 2000, 4000, 8000 and 16000 ms, then
    // 30000, as 32000 is cut. When the tries are used up, the stream stays waiting with no timer,
    // until a new session opens it.
    const int64_t wait = std::min<int64_t>(1000ll << std::min(listen_tries_, 5u), kLongestListenMs);
    ++listen_tries_;
    return {{Do::listen_after, 0, retry_ms.value_or(wait)}};
}

HttpSession::Actions HttpSession::listen_expired() {
    if (listening_ != Listening::open || !era_) return {};
    // Off, so that begun() opens the stream in the new session. If the state isn't ready, that
    // session is already on its way.
    listening_ = Listening::off;
    if (state_ != State::ready) return {};
    state_ = State::initializing;
    return {{Do::initialize}};
}

HttpSession::Actions HttpSession::listen_due() {
    if (listening_ != Listening::waiting) return {};
    // If a new session is being made, the stream is left off for begun() to open.
    listening_ = Listening::off;
    if (state_ != State::ready) return {};
    listening_ = Listening::open;
    return {{Do::listen}};
}

}  // namespace zelk::extensions::mcp
