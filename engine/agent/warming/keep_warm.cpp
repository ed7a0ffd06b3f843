/*
 * Decides after an answered request whether its cache is worth keeping, and if so hands a cut-down
 * copy to the session's CacheWarmer. Conditions that rule out warming as a matter of course return
 * silently; those in why_not() leave a trace with the reason.
 */
#include "engine/agent/warming/keep_warm.h"

#include "base/trace/trace.h"
#include "engine/agent/turn/request_options.h"
#include "engine/agent/warming/cache_warmer.h"
#include "engine/providers/gateway/body.h"

namespace zelk::agent {
namespace {

// Only the gateway's Anthropic models forget so soon. Where nobody knows the model, an effort may be a budget
// for thinking, which one token of answer can't hold.
std::string_view why_not(const RunningTurn& turn) {
    // An empty result means that nothing stands against warming; otherwise the first reason that
    // applies is returned.
    const providers::ModelRequest& request = turn.draft.request;
    if (turn.session.route.model.provider.kind != ProviderKind::gateway) return "not_gateway";
    if (!request.cache) return "no_prompt_caching";
    if (request.effort && turn.model.info.efforts.empty()) return "budget_thinking";
    return {};
}

}  // namespace

void keep_warm(const RunningTurn& turn, std::string body, int64_t asked_at_ms, bool calls_follow) {
    const AgentSession& session = turn.session;
    const providers::ModelRequest& request = turn.draft.request;
    if (!session.warmer || body.empty() || turn.order.small_talk || !request.model.starts_with("anthropic/"))
        return;
    const Surface surface = session.setup.surface;
    // With calls to follow, another request will come that can use the cache, so these surfaces
    // are warmed as well.
    if ((surface == Surface::ask || surface == Surface::subagent) && !calls_follow)
        return;  // it was the last
    if (!session.settings->now()->settings.cache_warming || !switched_on("ZELK_CACHE_WARMING")) return;
    if (std::string_view reason = why_not(turn); !reason.empty())
        return trace("cache", "not warmed model={} reason={}", request.model, reason);

    CacheWarmer::Answered answered{.provider = turn.model.provider,
                                   .credential = turn.model.credential,
                                   .settings = session.settings,
                                   .asked_at_ms = asked_at_ms};
    // Without a store the pointer stays empty, and the usage shows up only in take_usage().
    if (session.saved_in()) answered.store = session.store;
    answered.request.model = request.model;
    answered.request.session_id = request.session_id;
    answered.request.parent_session_id = request.parent_session_id;
    answered.request.body = std::move(body);
    // Changes the body in place, so it has to come after the move above and before keep() takes it
    // all.
    providers::ask_for_one_token(answered.request.body, request.max_output_tokens.has_value());
    session.warmer->keep(std::move(answered));
}

}  // namespace zelk::agent
