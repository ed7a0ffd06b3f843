/*
 * Finds the hooks that an event is for, runs their commands one after the other and makes one
 * result of all the answers. The listeners answer first; then each matching hook gets the event as
 * JSON, and its outcome goes into the verdict together with how its matcher knew the target.
 * Asking whether anybody hears an event walks the same matches without running a command, so both
 * go by the same rules. Nothing is kept between two calls but what the run log and the trace write
 * down.
 */
#include "engine/extensions/hooks/run.h"

#include <algorithm>
#include <utility>

#include "base/contains.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/process/child.h"
#include "base/trace/trace.h"
#include "engine/config/agent_environment.h"
#include "engine/conversation/tool_facts.h"
#include "engine/extensions/hooks/combine.h"
#include "engine/extensions/hooks/run_log.h"

namespace zelk::extensions {
namespace {

using Known = HookVerdict::Known;

// Tries the names from the surest to the weakest and returns at the first that fits, since the
// verdict is told which kind it was. An event without a subject fits each of its hooks, whatever
// the matcher says.
std::optional<Known> matches(const HookDefinition& hook, const HookEventRecord& record) {
    if (hook.event != record.event) return std::nullopt;
    const auto subject = rules_of(record.event).subject;
    if (subject == EventRules::Subject::none || hook.matcher.matches(record.match_target))
        return Known::by_name;
    // Only tools go by more than one name; for other subjects the target itself had to match.
    if (subject != EventRules::Subject::tool) return std::nullopt;
    if (!record.foreign_name.empty() && hook.matcher.matches(record.foreign_name)) return Known::by_name;
    if (const ToolFacts* tool = facts_of(record.match_target))
        for (std::string_view name : tool->foreign_names)
            if (!name.empty() && hook.matcher.matches(name)) return Known::by_name;
    const std::string& full = record.permission_name;
    if (full.empty()) return std::nullopt;
    if (hook.matcher.matches(full)) return Known::by_older_name;
    if (!record.is_older_name) return std::nullopt;
    bool found = false;
    // A name that another tool has now doesn't end the search, as a later one may be free. With
    // the names "a" and "b", both older names of this tool and "a" now another's, "a" only sets
    // `found` and "b" returns by_older_name.
    for (const std::string& name : hook.matcher.names()) {
        if (!record.is_older_name(name, full)) continue;
        if (!record.is_anothers || !record.is_anothers(name)) return Known::by_older_name;
        found = true;
    }
    // With nothing but names that now belong to others, the hook still counts where the event can
    // be denied, and is passed over elsewhere.
    return found && rules_of(record.event).deny ? std::optional(Known::by_anothers_name) : std::nullopt;
}

// Calls `take` with each hook that the event is for; it answers whether to go on.
template <typename Take>
void each_match(const HookSet& set, const HookEventRecord& record, bool trusted_only, Take take) {
    // `events` has one bit for each kind of event: for number 3 the set is shifted right by 3 and
    // its lowest bit tells whether to look at the hooks at all.
    if (set.trust_refused || !(set.events >> std::to_underlying(record.event) & 1)) return;
    for (const HookSet::Hook& hook : set.hooks) {
        // Hooks whose trust is waiting are left out here, but changed ones go through: run_hooks
        // has to see them to report them as skipped.
        if (hook.disabled || (trusted_only && set.group_of(hook).trust == HookTrust::waiting)) continue;
        if (const auto known = matches(*hook.definition, record); known && !take(hook, *known)) return;
    }
}

std::vector<std::string> environment_of(const HookEventRecord& record) {
    // A subagent's name means something only in its parent's session, so here the parent's id goes
    // before its own. The JSON input has the record's own session id.
    auto entries = config::agent_environment(
        {.session_id = record.parent_id.empty() ? record.session_id.value_or("") : record.parent_id,
         .agent_name = record.agent_name.value_or("")});
    const std::pair<std::string_view, std::string_view> more[] = {
        {"ZELK_PROJECT_DIR", record.project_dir},
        {"ZELK_HOOK_EVENT", event_name(record.event)},
        {"CLAUDE_PROJECT_DIR", record.project_dir}};
    // Inherited entries with these names go first, so that each stands in the list once. The '='
    // must follow directly: "ZELK_HOOK_EVENT_X=1" isn't taken for ZELK_HOOK_EVENT.
    std::erase_if(entries, [&](std::string_view entry) {
        return std::ranges::any_of(more, [&](auto& one) {
            return entry.starts_with(one.first) && entry.substr(one.first.size()).starts_with('=');
        });
    });
    for (auto [name, value] : more) entries.push_back(std::string(name).append("=").append(value));
    return entries;
}

HookOutcome run_command(const HookDefinition& hook, const HookEventRecord& record,
                        const std::vector<std::string>& environment, const std::string& input, Deadline until,
                        const Cancel& cancel) {
    using Kind = HookOutcome::Kind;
    Command command{.argv = hook.command.argv, .cwd = record.cwd, .environment = environment};
    // A shell hook has its whole text in the first argument; any other is started as it is, with
    // no shell to split or expand its words.
    if (hook.command.shell) command.argv = {"/bin/sh", "-c", hook.command.argv[0]};
    // The earlier limit wins: a hook that may take 60 s gets 5 s when that is all the event has
    // left.
    const RunLimits limits{.deadline = Deadline::in_ms(hook.timeout_ms).or_earlier(until),
                           .stop_at_limit = true,
                           .grace = std::chrono::milliseconds(0)};
    auto ran = zelk::run(std::move(command), limits, cancel, input);
    // A cancel shows up either here as an error or below as the reason for the stop. Both give the
    // same outcome, so that it isn't reported as a hook that couldn't start.
    if (!ran && ran.error() == "Cancelled") return {.kind = Kind::cancelled};
    if (!ran)
        return {.kind = Kind::spawn_failed,
                .message = ran.error() == "TooManyChildren"
                               ? "zelk could not start the hook: too many hook processes are running"
                               : hook.command.argv[0] + ": " + std::string(ran.error().name)};
    switch (ran->stop) {
        case RunResult::Stop::none: break;
        case RunResult::Stop::cancelled: return {.kind = Kind::cancelled};
        case RunResult::Stop::timeout: return {.kind = Kind::timed_out};
        case RunResult::Stop::output_limit: return {.kind = Kind::output_too_large};
    }
    // Only a normal exit has a code that can be read as an answer; otherwise the value from the
    // child's end goes along with the kind.
    if (ran->end.kind != ChildEnd::Kind::exited) return {.kind = Kind::signaled, .value = ran->end.value};
    return read_hook_output(record.event, ran->end.value, ran->out, ran->err, hook.block_on_failure);
}

// What the commands read.
std::string hook_input(const HookEventRecord& record) {
    std::string text;
    json::Writer out(text);
    out.begin_object();
    write_or_null(out, "session_id", record.session_id);
    out.key("transcript_path").null().member("cwd", record.cwd);
    out.member("permission_mode", hook_mode_word(record.permission_mode))
        .member("hook_event_name", event_name(record.event))
        .member("zelk_surface", surface_word(record.surface));
    if (record.turn_id) out.member("zelk_turn_id", *record.turn_id);
    if (record.agent_id) out.member("agent_id", std::to_string(*record.agent_id));
    // The value goes in as it is, so a field must hold complete JSON already; a plain text without
    // quotes would spoil the whole input.
    for (const HookField& field : record.fields) out.key(field.key).raw(field.json);
    out.end_object();
    return text;
}

}  // namespace

std::string_view surface_word(Surface surface) {
    switch (surface) {
        case Surface::interactive: return "interactive";
        case Surface::ask: return "ask";
        case Surface::acp: return "acp";
        case Surface::libzelk: return "libzelk";
        case Surface::subagent: break;
    }
    return "subagent";
}

std::string_view hook_mode_word(PermissionMode mode) {
    return mode == PermissionMode::ask ? "ask" : mode == PermissionMode::auto_ ? "auto" : "full-access";
}

bool hears(const HookSet* set, const HookEventRecord& record, const HookRunOptions& options) {
    bool found = std::ranges::any_of(
        options.listeners, [&](const HookListener& one) { return contains(one.events, record.event); });
    // The callback sets `found` and returns false, which ends the walk at the first match. A hook
    // with a changed file counts too, though it would be skipped.
    if (set && !found)
        each_match(*set, record, options.trusted_only, [&](auto&, auto) { return !(found = true); });
    return found;
}

HookRunResult run_hooks(const HookSet* set, const HookEventRecord& record, const HookRunOptions& options,
                        const Cancel& cancel) {
    HookVerdict verdict(record.event);
    // These are asked before cancel and deadline are looked at, which happens only ahead of each
    // command.
    for (const HookListener& listener : options.listeners)
        if (contains(listener.events, record.event)) verdict.add(listener.name, listener.answer(record));
    std::string input;
    std::vector<std::string> environment;
    auto run_one = [&](const HookSet::Hook& found, Known known) {
        const HookDefinition& hook = *found.definition;
        // Returning false ends the walk, so no later hook starts either. Only a cancel is noted in
        // the verdict; time that ran out is just traced.
        if (cancel.requested() || options.until.passed()) {
            if (cancel.requested()) verdict.cancelled();
            trace("hooks", "hook {} {} not started: there is no time left", hook.id,
                  event_name(record.event));
            return false;
        }
        // What it does now nobody has seen.
        if (options.trusted_only && set->group_of(found).trust == HookTrust::changed) {
            trace("hooks", "hook {} {} did not run: its hook file changed since the person trusted it",
                  hook.id, event_name(record.event));
            // The verdict has to know of it, since otherwise the result would look as if no such
            // hook existed. The hooks after it still get their turn.
            verdict.skip_changed(hook);
            return true;
        }
        // Built for the first command that really starts and shared by the later ones. Empty means
        // not built yet, as the finished text has at least its braces.
        if (input.empty()) {
            input = hook_input(record);
            environment = environment_of(record);
        }
        const int64_t began = monotonic_ms();
        HookOutcome outcome = run_command(hook, record, environment, input, options.until, cancel);
        const int64_t took = std::max<int64_t>(monotonic_ms() - began, 0);
        if (outcome.kind == HookOutcome::Kind::answered)
            trace("hooks", "hook {} {} answered in {} ms", hook.id, event_name(record.event), took);
        else
            trace("hooks", "hook {} {} failed ({}) in {} ms", hook.id, event_name(record.event),
                  outcome.word(), took);
        verdict.add(hook, std::move(outcome), known);
        // Goes on whatever the answer was: a hook that denies doesn't keep the later ones from
        // running.
        return true;
    };
    if (set) each_match(*set, record, options.trusted_only, run_one);
    HookRunResult result = verdict.finish();
    // When nothing ran and nothing was skipped, the log gets no line.
    if (result.ran || result.skipped) log_hook_run(record, result);
    return result;
}

}  // namespace zelk::extensions
