/*
 * Prints what the command knows about a folder's hooks: the whole list, one hook in full, or the
 * log of past runs. run_list, run_show and run_log each build their whole answer as one string,
 * JSON for programs or text for people, and write it out once at the end. The first two draw on
 * the HookSet that the context already holds and share state_of, so a hook's state comes out the
 * same in both. run_log reads the log itself and doesn't look at the set.
 */
#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "base/files/home.h"
#include "base/files/path.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/sync/date.h"
#include "base/text/counted.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "engine/cli/console.h"
#include "engine/cli/hooks/context.h"
#include "engine/extensions/hooks/run_log.h"

namespace zelk::cli::hooks {
namespace {

using extensions::HookSet;
using extensions::HookTrust;

// The order matters: summary uses these values as indexes, so trusted must stay 0, waiting 1,
// changed 2 and disabled 3. A fifth state would also need a larger array there.
enum class State : uint8_t { trusted, waiting, changed, disabled };
struct StateWords {
    std::string_view json, shown;
};
// Each state has a word for programs and one for people. They differ for some: a trusted hook has
// the status "trusted" in JSON but "runs" in the table.
constexpr auto kStates = enum_table<State, StateWords>({{State::trusted, {"trusted", "runs"}},
                                                        {State::waiting, {"waiting", "waits for trust"}},
                                                        {State::changed, {"changed", "changed"}},
                                                        {State::disabled, {"disabled", "disabled"}}});

// Being disabled wins over trust, so a hook that is both trusted and disabled reads as disabled.
// Trust belongs to the hook's group, not to the hook itself. Whatever is neither trusted nor
// changed counts as waiting, so a further kind of trust would land there too.
State state_of(const HookSet& set, const HookSet::Hook& hook) {
    if (hook.disabled) return State::disabled;
    const HookTrust trust = set.group_of(hook).trust;
    return trust == HookTrust::trusted   ? State::trusted
           : trust == HookTrust::changed ? State::changed
                                         : State::waiting;
}

// Writes members into an object that the caller has opened and must close; run_show adds more
// members after these. Values go out as they are, without printable, since the JSON writer takes
// them. An empty matcher is handed to write_or_null.
void write_hook(json::Writer& out, const HookSet& set, const HookSet::Hook& found) {
    const extensions::HookDefinition& hook = *found.definition;
    out.member("id", hook.id).member("event", extensions::event_name(hook.event));
    write_or_null(out, "matcher", hook.matcher_text);
    out.member("command", extensions::command_text(hook.command))
        .member("layer", extensions::layer_name(hook.source))
        .member("file", set.group_of(found).file)
        .member("status", kStates[state_of(set, found)].json);
}

// The answer of run_list for programs. It has the same hooks and problems as the text, and adds
// the servers and the folder's fingerprint, which the text leaves out.
std::string list_json(const Context& context) {
    std::string text;
    json::Writer out(text);
    out.begin_object()
        .member("kind", context.kind)
        .member("enabled", context.on)
        .member("workspace", context.workspace)
        .member("trust_refused", context.set.trust_refused);
    out.key("hooks").begin_array();
    for (const HookSet::Hook& hook : context.set.hooks) {
        out.begin_object();
        write_hook(out, context.set, hook);
        out.end_object();
    }
    out.end_array().key("problems").begin_array();
    for (const extensions::HookProblem& problem : context.set.problems)
        out.begin_object()
            .member("file", problem.file)
            .member("where", problem.path)
            .member("message", problem.message)
            .end_object();
    out.end_array();
    // The folder is looked at anew here, while the hooks above come from the context's set. The
    // fingerprint written as "seen" is the value that run_trust compares with its own look when it
    // gets it back through kSeen. Both sides must therefore take it from look_at_folder.
    const extensions::FolderBrings brings = extensions::look_at_folder(context.workspace);
    write_servers(out, brings);
    out.member("seen", brings.fingerprint()).end_object();
    return text + "\n";
}

// Counts the hooks by state and makes one sentence of it. Running and waiting are named even at
// zero, changed and disabled only when there are some. With two trusted hooks and one changed, the
// counts are 2, 0, 1, 0: the sentence says 2 running, 0 waiting and 1 changed, and leaves disabled
// out.
std::string summary(const Context& context) {
    std::array<size_t, 4> count{};
    for (const HookSet::Hook& hook : context.set.hooks)
        ++count[static_cast<size_t>(state_of(context.set, hook))];
    const size_t all = context.set.hooks.size(), waiting = count[1], changed = count[2], disabled = count[3];
    std::string text =
        fmt::format("{}: {} running, {} waiting for trust", counted(all, "hook"), count[0], waiting);
    if (changed) text += fmt::format(", {} changed", changed);
    if (disabled) text += fmt::format(", {} disabled", disabled);
    text += ".";
    // The hint is left out when the trust file was refused, because run_trust would then stop with
    // an error too.
    if ((waiting || changed) && !context.set.trust_refused) text += " Run zelk hook trust to trust them.";
    return text + "\n";
}

}  // namespace

// Problems in hook files don't make this fail: they are listed after the hooks, or after the note
// that there are none, and the status stays 0.
Result<int> run_list(const Context& context) {
    if (context.json) {
        TRY(write_out(list_json(context)));
        return 0;
    }
    std::string text = "Hooks for " + printable(context.workspace) +
                       (context.on ? "\n" : " (experimental.hooks is off: no hook runs)\n");
    if (context.set.hooks.empty()) {
        text += "No hooks for this workspace.\nzelk reads hook files from:\n";
        for (const std::string& path :
             {state_path("hooks.json"), join_path(context.workspace, ".zelk/hooks.json")})
            text += "  " + shown_path(path) + "\n";
    } else {
        std::vector<Row> rows{{{"ID", "EVENT", "MATCHER", "STATUS", "FILE"}}};
        // Ids and matchers come from hook files, so they pass through printable before they reach
        // a terminal. An empty matcher shows as "-", which keeps the column filled.
        for (const HookSet::Hook& hook : context.set.hooks) {
            const std::string& matcher = hook.definition->matcher_text;
            rows.push_back(
                {{printable(hook.definition->id), std::string(extensions::event_name(hook.definition->event)),
                  matcher.empty() ? "-" : printable(matcher),
                  std::string(kStates[state_of(context.set, hook)].shown),
                  shown_path(context.set.group_of(hook).file)}});
        }
        text += table(rows) + "\n" + summary(context);
    }
    if (context.set.trust_refused)
        text += "\nThe trust file was refused, so no hook runs. See the problems below.\n";
    if (!context.set.problems.empty()) text += "\nProblems:\n";
    for (const extensions::HookProblem& problem : context.set.problems)
        text += "  " + shown_path(problem.file) +
                (problem.path.empty() ? "" : " (" + printable(problem.path) + ")") + ": " +
                printable(problem.message) + "\n";
    TRY(write_out(text));
    return 0;
}

Result<int> run_show(const Context& context, const std::string& id) {
    // Takes the first hook with exactly this id; the JSON and text answers both describe that one.
    const auto found = std::ranges::find(context.set.hooks, id,
                                         [](const HookSet::Hook& hook) { return hook.definition->id; });
    if (found == context.set.hooks.end()) return context.unknown_hook(id);
    const extensions::HookDefinition& hook = *found->definition;
    // Dividing by 1000.0 keeps fractions: 1500 ms becomes 1.5, where a whole-number division would
    // give 1. The text is made once for both answers, and raw below puts it into the JSON as a
    // number, not as a quoted string.
    const std::string timeout = fmt::format("{}", hook.timeout_ms / 1000.0);
    const std::string_view on_failure = hook.block_on_failure ? "block" : "proceed";
    std::string text;
    if (context.json) {
        json::Writer out(text);
        out.begin_object().member("kind", context.kind).key("hook").begin_object();
        write_hook(out, context.set, *found);
        out.member("type", "command").key("timeout_seconds").raw(timeout);
        out.member("on_failure", on_failure).key("named_files").begin_array().end_array();
        out.member("named_files_dropped", 0).end_object().end_object();
        text += "\n";
    } else {
        text = fmt::format(
            "id: {}\nevent: {}\nmatcher: {}\ncommand: {}\nlayer: {}\nfile: {}\nstatus: {}\ntype: "
            "command\ntimeout_seconds: {}\non_failure: {}\n",
            printable(hook.id), extensions::event_name(hook.event),
            hook.matcher_text.empty() ? "none" : printable(hook.matcher_text),
            printable(extensions::command_text(hook.command)), extensions::layer_name(hook.source),
            shown_path(context.set.group_of(*found).file), kStates[state_of(context.set, *found)].shown,
            timeout, on_failure);
    }
    TRY(write_out(text));
    return 0;
}

// An empty log is no error: programs get an empty "entries" array, people a sentence with the
// log's path. Lines that couldn't be read don't stop the answer either; their number is told after
// the entries. Only a failed read of the log ends in fail, with the error's name as its code.
Result<int> run_log(const Context& context, uint64_t limit) {
    const auto log = extensions::read_hook_log(limit);
    if (!log)
        return context.fail(log.error().name, "could not read the run log: " + std::string(log.error().name));
    std::string text;
    if (context.json) {
        json::Writer out(text);
        out.begin_object().member("kind", context.kind).member("file", extensions::hook_log_path());
        out.key("entries").begin_array();
        for (const extensions::HookLogEntry& entry : log->entries) {
            out.begin_object().member("time_ms", entry.time_ms).member("event", entry.event);
            write_or_null(out, "match", entry.match);
            out.member("surface", entry.surface);
            write_or_null(out, "session_id", entry.session_id);
            out.member("ran", entry.ran).member("decision", entry.decision);
            write_or_null(out, "decided_by", entry.decided_by);
            write_or_null(out, "reason", entry.reason);
            out.member("notices", entry.notices).end_object();
        }
        out.end_array().member("skipped_lines", log->unreadable).end_object();
        TRY(write_out(text + "\n"));
        return 0;
    }
    if (log->entries.empty()) {
        text = "No hook has run yet.\nLog: " + shown_path(extensions::hook_log_path()) + "\n";
    } else {
        std::vector<Row> rows{{{"TIME", "EVENT", "MATCH", "RAN", "DECISION", "BY"}}};
        for (const extensions::HookLogEntry& entry : log->entries) {
            // A time that can't be turned into local time shows as "unknown" and the row stays.
            // Programs get the plain milliseconds instead. Padding with zeros, month 3 as 03,
            // keeps the column even.
            const auto time = local_time(entry.time_ms);
            rows.push_back(
                {.cells = {time ? fmt::format("{:04}-{:02}-{:02} {:02}:{:02}:{:02}", time->year, time->month,
                                              time->day, time->hour, time->minute, time->second)
                                : "unknown",
                           printable(entry.event), entry.match ? printable(*entry.match) : "-",
                           std::to_string(entry.ran), printable(entry.decision),
                           entry.decided_by ? printable(*entry.decided_by) : "-"},
                 .below = entry.reason ? "  reason: " + printable(*entry.reason) + "\n" : ""});
        }
        text = table(rows);
    }
    if (log->unreadable) text += fmt::format("{} could not be read.\n", counted(log->unreadable, "line"));
    TRY(write_out(text));
    return 0;
}

}  // namespace zelk::cli::hooks
