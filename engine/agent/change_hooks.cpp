/*
 * Turns changes of a session's settings or model into hook events and collects what the hooks say
 * to them. changes_between and mode_change describe the changes, may_be_refused tells quickly
 * whether hear_changes is worth running, and hear_changes runs the hooks change by change until
 * one denies. Both match hooks against the record that record_of builds, so the quick test and the
 * real run look at the same event.
 */
#include "engine/agent/change_hooks.h"

#include <algorithm>
#include <iterator>

#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/display.h"
#include "engine/agent/conversation/injected_frames.h"
#include "engine/config/words.h"

namespace zelk::agent {
namespace {

using extensions::HookEvent;
using Kind = GuardedChange::Kind;

GuardedChange speed_change(std::string key, bool before, bool after) {
    auto word = [](bool on) { return on ? "on" : "off"; };
    return {Kind::setting, "settings", std::move(key), word(before), word(after)};
}

extensions::HookEventRecord record_of(const AgentSession& session, const GuardedChange& change) {
    const HookEvent event = change.kind == Kind::setting ? HookEvent::config_change
                            : change.kind == Kind::model ? HookEvent::pre_model_switch
                                                         : HookEvent::post_model_switch;
    extensions::HookEventRecord record = session.hooks->record(event, change.source);
    record.permission_mode = session.access->now()->mode;
    if (change.kind == Kind::setting)
        record.fields = {{"source", json::quoted(change.source)},
                         {"key", json::quoted(change.key)},
                         {"old_value", json::quoted(change.old_value)},
                         {"new_value", json::quoted(change.new_value)}};
    else
        record.fields = {{"old_model", json::quoted(change.old_value)},
                         {"new_model", json::quoted(change.new_value)}};
    return record;
}

std::string refusal(const GuardedChange& change, const extensions::HookRunResult& said) {
    const bool model = change.kind == Kind::model;
    if (said.by_changed_hook())
        return (model ? "Model change stopped: " : "Setting change stopped: ") + printable(said.why());
    return std::string("A hook refused ") + (model ? "the model change: " : "this setting change: ") +
           printable(said.why());
}

}  // namespace

std::vector<GuardedChange> changes_between(const ModelChoice& before, const ModelChoice& after) {
    std::vector<GuardedChange> changes;
    // An empty effort counts as "auto", so going from empty to "auto" is no change and no hook
    // hears of it. From empty to "high" gives old value "auto" and new value "high".
    auto effort = [](const ModelChoice& choice) { return choice.effort.empty() ? "auto" : choice.effort; };
    if (effort(before) != effort(after))
        changes.push_back({Kind::setting, "effort", "effort", effort(before), effort(after)});
    if (before.fast_mode != after.fast_mode)
        changes.push_back(speed_change("fast_mode", before.fast_mode, after.fast_mode));
    if (before.ultrafast_mode != after.ultrafast_mode)
        changes.push_back(speed_change("ultrafast_mode", before.ultrafast_mode, after.ultrafast_mode));
    // The model comes last: hear_changes stops at the first refusal, so a refused effort or speed
    // keeps the model hooks from being run.
    if (before.model != after.model) changes.push_back({Kind::model, {}, {}, before.model, after.model});
    return changes;
}

GuardedChange mode_change(PermissionMode before, PermissionMode after) {
    return {Kind::setting, "permissions", "permission_mode", std::string(extensions::hook_mode_word(before)),
            std::string(extensions::hook_mode_word(after))};
}

bool may_be_refused(const AgentSession& session, const std::vector<GuardedChange>& changes) {
    const auto& hooks = session.hooks;
    if (!hooks || changes.empty()) return false;
    // Errs towards true. With hooks that aren't on, or files that aren't current, the answer has
    // to wait for the refresh in hear_changes; listens() decides only when both are in order.
    return !hooks->on() || !hooks->files()->is_current() ||
           std::ranges::any_of(changes, [&](const GuardedChange& change) {
               return hooks->listens(record_of(session, change));
           });
}

ChangeVerdict hear_changes(const AgentSession& session, const std::vector<GuardedChange>& changes,
                           const Cancel& cancel) {
    ChangeVerdict verdict;
    const auto& hooks = session.hooks;
    if (!hooks) return verdict;
    hooks->refresh();
    if (!hooks->on()) return verdict;
    for (const GuardedChange& change : changes) {
        const extensions::HookEventRecord record = record_of(session, change);
        if (!hooks->listens(record)) continue;
        extensions::HookRunResult said = hooks->run(record, cancel);
        // Moved over before the checks for cancel and denial, so the notices of a hook that
        // refused or was interrupted still reach the caller.
        std::ranges::move(said.notices, std::back_inserter(verdict.notices));
        // The refusal stays empty here, just as when nobody objected; only the cancel tells the
        // caller the two apart.
        if (cancel.requested()) return verdict;
        // Kept before the denial is looked at, so context from a hook that refuses is kept too.
        if (said.added_context)
            hooks->keep(hook_context(extensions::event_name(record.event), *said.added_context).content.text);
        if (said.denied()) {
            verdict.refusal = refusal(change, said);
            return verdict;
        }
    }
    return verdict;
}

}  // namespace zelk::agent
