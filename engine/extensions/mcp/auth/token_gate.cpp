/*
 * Tracks the requests that are under way and answers each event with the actions that the caller
 * must carry out. Requests that need a newer token are parked, and the refreshing_ flag makes only
 * the first of them ask for a refresh. A token generation, raised with each new token, tells
 * whether a refused request was sent with the current one.
 */
#include "engine/extensions/mcp/auth/token_gate.h"

#include <algorithm>
#include <utility>

namespace zelk::extensions::mcp {

using Kind = TokenGate::Action::Kind;

TokenGate::Actions TokenGate::send(uint64_t request, bool token_is_old) {
    Request& added = requests_.emplace_back(Request{.id = request});
    if (refreshing_ || (token_is_old && has_token_ && can_refresh_)) {
        added.parked = true;
        return std::exchange(refreshing_, true) ? Actions{} : Actions{{Kind::refresh}};
    }
    // Generation 0 means sent without a token; real ones start at 1, so a later sign-in counts as
    // newer.
    added.generation = has_token_ ? generation_ : 0;
    return {{Kind::send, request}};
}

void TokenGate::done(uint64_t request) {
    std::erase_if(requests_, [&](const Request& each) { return each.id == request; });
}

TokenGate::Actions TokenGate::rejected(uint64_t request) {
    auto found = std::ranges::find(requests_, request, &Request::id);
    if (found == requests_.end() || found->parked) return {};
    // Each request gets one second try; `again` stays set while it is parked, so the next refusal
    // ends it.
    if (!found->again) {
        found->again = true;
        if (has_token_ && generation_ > found->generation) {  // a newer one came meanwhile
            found->generation = generation_;
            return {{Kind::send, request}};
        }
        if (refreshing_ || (has_token_ && can_refresh_)) {
            found->parked = true;
            return std::exchange(refreshing_, true) ? Actions{} : Actions{{Kind::refresh}};
        }
    }
    requests_.erase(found);
    return {{Kind::fail, request}};
}

TokenGate::Actions TokenGate::release() {
    Actions actions;
    for (Request& request : requests_) {
        if (!std::exchange(request.parked, false)) continue;
        request.generation = generation_;
        actions.push_back({Kind::send, request.id});
    }
    return actions;
}

TokenGate::Actions TokenGate::fail_parked(Kind how) {
    Actions actions;
    for (const Request& request : requests_)
        if (request.parked) actions.push_back({how, request.id});
    // Those not parked are still on the wire and stay.
    std::erase_if(requests_, [](const Request& request) { return request.parked; });
    return actions;
}

TokenGate::Actions TokenGate::refreshed(Refresh how) {
    // signed_in() and signed_out() clear the flag, so an answer that comes with no refresh awaited
    // changes nothing.
    if (!std::exchange(refreshing_, false)) return {};
    if (how == Refresh::failed) return fail_parked(Kind::fail_for_now);
    if (how == Refresh::refused) {
        has_token_ = can_refresh_ = false;
        return fail_parked(Kind::fail);
    }
    ++generation_;
    has_token_ = true;
    return release();
}

TokenGate::Actions TokenGate::signed_in(bool can_refresh) {
    ++generation_;
    has_token_ = true;
    can_refresh_ = can_refresh;
    refreshing_ = false;
    return release();
}

TokenGate::Actions TokenGate::signed_out() {
    has_token_ = can_refresh_ = refreshing_ = false;
    return fail_parked(Kind::fail);
}

}  // namespace zelk::extensions::mcp
