/*
 * Fills a turn's draft request with what goes along with the conversation, and reports to the host
 * where the user's choice had to give way. settle_request_options() first completes
 * turn.model.info from the provider's list, because effort, output limit and speed are all read
 * from it. A list that can't be had is no error unless the turn was cancelled: the request then
 * goes by what is already known. learn_window() uses the same lookup without waiting, and
 * lower_effort() picks from the same efforts for a single request.
 */
#include "engine/agent/turn/request_options.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>

#include "base/contains.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/agent/context/context_memory.h"
#include "engine/agent/context/window.h"
#include "engine/agent/turn/effort.h"
#include "engine/agent/turn/start.h"
#include "engine/providers/model_rules.h"

namespace zelk::agent {
namespace {

constexpr int64_t kCatalogueMs = 2000;

// What the provider's list says of the model. A slow list must not hold up the prompt.
Result<bool> look_up_model(RunningTurn& turn, int64_t wait_ms) {
    auto models =
        turn.model.provider->load_models(turn.model.credential, turn.cancel, Deadline::in_ms(wait_ms));
    // Of the three results, an error means that the turn was cancelled, false that no list came,
    // and true that one came, even if the model isn't in it. model.info then stays as it was.
    if (!models) {
        if (turn.cancel.requested()) return std::unexpected(models.error());
        trace("agent", "no model catalogue: {}", models.error().name);
        return false;
    }
    auto found = std::ranges::find(*models, turn.session.route.model.model, &providers::ModelInfo::id);
    if (found != models->end()) turn.model.info = std::move(*found);
    return true;
}

// Waits only for what the request needs: a list of efforts, or whether there is a fast mode.
Result<bool> complete_model_info(RunningTurn& turn) {
    // A chosen level that isn't among the known efforts counts as unknown, since the info at hand
    // may be incomplete: with "low" and "high" known, "medium" makes the list worth waiting for.
    const bool effort_known = !turn.model.effort || contains(turn.model.info.efforts, *turn.model.effort);
    // An answer of no is known as well: only an unset value asks for the list.
    const bool speed_known = !turn.session.route.model.fast_mode || turn.model.info.fast;
    if (!effort_known || !speed_known) return look_up_model(turn, kCatalogueMs);
    if (turn.session.setup.surface == Surface::ask && turn.model.info.context_window) return true;
    // Nothing depends on this lookup, so it gets no time, and its miss is dropped. Returning true
    // keeps the caller from blaming the catalogue.
    TRY(look_up_model(turn, 0));
    return true;
}

void tell_fast_mode_is_off(RunningTurn& turn, bool catalogue_reached) {
    std::string text = "Fast mode is unavailable for this model right now; continuing at standard speed.";
    if (!catalogue_reached) {
        const bool gateway = turn.session.route.model.provider.kind == ProviderKind::gateway;
        text = std::string("zelk couldn't connect to ") + (gateway ? "Sorvane" : "the model provider") +
               " to load the model catalog, so fast mode is off until it loads. Check your network "
               "connection or firewall.";
    }
    turn.host.report(SessionText{SessionText::Kind::notice, std::move(text), {}, {}});
}

// A connection is sent what its settings have for a level, and nothing where they have none.
void tell_effort_is_unsent(RunningTurn& turn) {
    const ProviderRef& provider = turn.session.route.model.provider;
    if (provider.kind != ProviderKind::connection || is_at_bridge(turn.session)) return;
    std::string text = fmt::format(
        "{} isn't told of reasoning effort \"{}\", as its settings list no levels. They belong in "
        "providers.{}.model_defaults.reasoning_efforts.",
        provider.connection, printable(*turn.model.effort), provider.connection);
    // The finished text is the key. It names the connection and the level, so a change of either
    // makes a text that hasn't been told yet.
    if (context_memory(turn.session).first_time(text))
        turn.host.report(SessionText{SessionText::Kind::notice, std::move(text), "effort", {}});
}

// A level that the model is known not to have gives way to the closest one, and the user hears of it.
std::optional<Effort> settle_effort(RunningTurn& turn) {
    if (!turn.model.effort) return {};
    const std::vector<Effort>& offered = turn.model.info.efforts;
    auto effort = closest_effort(offered, *turn.model.effort);
    if (offered.empty()) tell_effort_is_unsent(turn);
    // With an empty list there is nothing to compare with, and the notice above has been tried
    // instead. Where no level is close, effort is empty, and the text speaks of the model's
    // default.
    if (!offered.empty() && effort != turn.model.effort) {
        std::string text =
            fmt::format("{}. zelk uses {} instead.",
                        missing_effort_text(offered, *turn.model.effort, turn.session.route.model.model),
                        effort ? *effort : "the model's default effort");
        turn.host.report(SessionText{SessionText::Kind::notice, std::move(text), "effort", {}});
    }
    return effort;
}

// Models that take it are told of another effort in its place: all before it stays in their cache.
void note_effort_change(RunningTurn& turn) {
    const ModelChoice& choice = turn.session.route.model;
    const auto& now = turn.draft.request.effort;
    if (choice.provider.kind != ProviderKind::gateway || !providers::is_gpt_after_5(choice.model)) return;
    TurnRecord& record = turn.log.record.execution;
    if (record.turn_effort || record.effort_update) return;  // it goes on with a turn that broke off
    // Recorded before the returns below, so the next turn has an effort to compare with even when
    // this one announces no change.
    record.turn_effort = now;
    const auto& history = turn.session.dialogue.history;
    // Searched from the newest entry back, passing over those that aren't turns.
    const auto last = std::find_if(history.rbegin(), history.rend(), [](const auto& entry) {
        return std::holds_alternative<conversation::Turn>(*entry);
    });
    if (!now || last == history.rend()) return;
    // After a turn at "high", one at "low" records "low" as its update and marks the prompt with
    // it. A second turn at "low" ends here.
    if (std::get<conversation::Turn>(**last).execution.turn_effort == now) return;
    record.effort_update = now;
    // The index can lie past the messages; then the record alone tells of the change.
    if (turn.log.prompt_at >= turn.log.messages.size()) return;
    if (auto* prompt = std::get_if<UserMessage>(&turn.log.messages[turn.log.prompt_at])) prompt->effort = now;
}

// The least that the model offers.
std::optional<Effort> least_effort(const std::vector<Effort>& offered) {
    // Tried from the least upwards. A model with other names for its levels gets the first in its
    // list: "medium" from "medium" and "high".
    for (std::string_view level : {"none", "minimal", "low"})
        if (contains(offered, level)) return Effort(level);
    return offered.empty() ? std::nullopt : std::optional(offered.front());
}

}  // namespace

// An unset variable leaves the switch on, and so does a value that isn't in kNo: "OFF" turns it
// off, "2" does not.
bool switched_on(const char* variable) {
    const char* value = std::getenv(variable);
    if (!value) return true;
    constexpr std::string_view kNo[] = {"0", "off", "false", "no"};
    return std::ranges::none_of(kNo, [&](std::string_view no) { return equal_ignoring_case(value, no); });
}

Result<void> learn_window(RunningTurn& turn) {
    // The lookup gets no time, so the window may still be unknown afterwards, and callers must
    // cope with that. A connection isn't asked at all.
    if (!turn.model.info.context_window && turn.session.route.model.provider.kind != ProviderKind::connection)
        TRY(look_up_model(turn, 0));
    return {};
}

Result<void> settle_request_options(RunningTurn& turn) {
    const ModelChoice& choice = turn.session.route.model;
    providers::ModelRequest& request = turn.draft.request;
    // Has to come first: the effort, the output limit and the speed below are read from the info
    // that it completes.
    const bool catalogue_reached = TRY(complete_model_info(turn));

    request.model = choice.model;
    request.session_id = turn.session.setup.session_id;
    request.parent_session_id = turn.session.setup.parent_id;
    request.effort = settle_effort(turn);
    request.max_output_tokens = longest_answer(turn.model.info);
    request.cache = !turn.order.small_talk && switched_on("ZELK_PROMPT_CACHING") &&
                    !context_memory(turn.session).without_cache_marks.contains(choice.provider.connection);
    // Replaces what was settled above with the cheapest form. The limit only ever shrinks: 8000 or
    // none becomes 512, while 300 stays.
    if (turn.order.small_talk) {
        request.effort = least_effort(turn.model.info.efforts);
        request.max_output_tokens = std::min(request.max_output_tokens.value_or(512), 512u);
    }
    // The effort must be final by now, as it goes into the record. Small talk is left out, so its
    // least effort isn't taken for the choice of the turn.
    if (!turn.order.small_talk) note_effort_change(turn);
    // Ultrafast takes precedence over fast mode and has no fallback: where the gateway's info
    // doesn't confirm it, the turn fails. Fast mode merely goes off.
    if (choice.ultrafast_mode) {
        if (choice.provider.kind != ProviderKind::gateway || !choice.model.starts_with("openai/") ||
            !turn.model.info.ultrafast.value_or(false))
            return fail("UltrafastUnavailable");
        request.ultrafast_mode = true;
    } else if (choice.fast_mode) {
        request.fast_mode = turn.model.info.fast.value_or(false);
        if (!turn.model.info.fast) tell_fast_mode_is_off(turn, catalogue_reached);
    }
    trace("agent", "provider_options model={} fast={} effort={}", request.model, request.fast_mode,
          request.effort.value_or("auto"));
    return {};
}

std::optional<Effort> lower_effort(const RunningTurn& turn) {
    const auto& offered = turn.model.info.efforts;
    auto low = closest_effort(offered, "low");
    if (!low) return {};
    if (turn.draft.request.effort) {
        auto now = std::ranges::find(offered, *turn.draft.request.effort);
        // Relies on the efforts being listed from least to most. With "low", "medium", "high", a
        // request at "high" gets "low", and one at "low" gets nothing, as there is no step down to
        // take. An effort that isn't in the list gets "low" too.
        if (now != offered.end() && now <= std::ranges::find(offered, *low)) return {};
    }
    return low;
}

}  // namespace zelk::agent
