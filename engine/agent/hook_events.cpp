/*
 * Turns moments of an agent's work into records that the user's hooks read, and runs those hooks.
 * hook_record picks the event, checks that something listens, and fills in names, permission mode
 * and fields; run_hooks takes the finished record, runs it and reports the notices to the host.
 * Calls that the agent's commands make don't pass through there: hooks_of installs a guard that
 * sends them to hear_command_call. notify_waiting starts its hooks beside the work and takes no
 * answer from them.
 */
#include "engine/agent/hook_events.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/agent/failure_words.h"
#include "engine/policy/mcp_names.h"
#include "engine/policy/outcomes.h"
#include "engine/policy/target.h"
#include "engine/tools/command_calls.h"
#include "engine/tools/files/seen_files.h"
#include "engine/tools/files/undo.h"
#include "engine/tools/mcp/folder_servers.h"
#include "engine/tools/shell/arguments.h"

namespace zelk::agent {
namespace {

using extensions::HookEvent;
using extensions::HookEventRecord;
using extensions::HookField;
using enum HookEvent;

// The result is JSON to be put in raw: an absent count reads null, which a hook can tell from 0.
std::string number(const std::optional<uint64_t>& value) { return value ? std::to_string(*value) : "null"; }

// As it is where it is JSON, else as a string.
std::string any_json(const std::string& text) {
    // {"a":1} goes in as an object, while a plain done becomes the string "done". What is nested
    // too deep to parse goes in as a string, too.
    const auto document = json::Document::parse(text, {.max_depth = 256});
    return document ? std::string(document->root().raw()) : json::quoted(text);
}

// Encoded alike however the model wrote it, for scripts that only look for a word: "\u002d" is "-".
std::string input_json(const ToolCall& call) {
    // Only shell calls are rewritten; where that yields nothing, the arguments are taken as the
    // model wrote them.
    const auto plain =
        call.name == "shell" ? tools::shell::with_command_in_place(call.arguments_json) : std::nullopt;
    const auto input = json::Document::parse(plain.value_or(call.arguments_json), {.max_depth = 1024});
    // Hooks can count on an object: arguments that don't parse, or are an array or a bare value,
    // become {}.
    return input && input->root().is(json::Kind::object) ? json::compact(input->root()) : "{}";
}

std::string batch_json(std::span<const ToolCall> calls) {
    std::string text;
    json::Writer out(text);
    out.begin_array();
    for (const ToolCall& call : calls) {
        out.begin_object().member("tool_name", call.name).member("tool_use_id", call.id);
        out.key("tool_input").raw(input_json(call)).end_object();
    }
    out.end_array();
    return text;
}

// Any purpose other than "manual" counts as "auto". The word is both what pre_compact and
// post_compact are matched by and their "trigger" field.
std::string_view trigger_of(const Moment& compaction) {
    return compaction.purpose == "manual" ? "manual" : "auto";
}

// Nothing means that the moment has no event for hooks. Two moments depend on who the agent is: a
// subagent's start and its offered answer have events of their own.
std::optional<HookEvent> event_of(const AgentSession& session, const Moment& moment) {
    using enum Moment::Kind;
    const bool child = session.setup.surface == Surface::subagent;
    switch (moment.kind) {
        case session_begins: return child ? subagent_start : session_start;  // told by meet_hooks
        case turn_begins: return user_prompt_submit;
        case request_sent: return pre_model_request;
        case request_ended: return post_model_request;
        case call_read: return pre_tool_use;
        case leave_wanted: return permission_request;
        case leave_refused: return permission_denied;
        case call_ended:
            // A call that ended without having run has no post event. One that ran must have its
            // result in results[0].
            if (!moment.ran) return std::nullopt;
            return moment.results[0]->failed ? post_tool_use_failure : post_tool_use;
        case calls_ended: return post_tool_batch;
        case answer_offered: return child ? subagent_stop : stop;
        case compacting: return pre_compact;
        // After a compaction that failed, hooks that heard pre_compact get no post_compact.
        case compacted: return moment.error ? std::nullopt : std::optional(post_compact);
        case turn_ends:
            // Only failed and interrupted turns have an event here. A completed one was heard as
            // stop or subagent_stop when its answer was offered.
            if (moment.end->outcome == TurnEnd::Outcome::failed) return stop_failure;
            if (moment.end->outcome == TurnEnd::Outcome::interrupted) return interrupt;
            return std::nullopt;
        default: return std::nullopt;
    }
}

// Appends to a list that it doesn't own, so it must not be used once the record behind the list is
// moved or gone. Copies share that list, which is why describe_call can return one for chaining.
class Fields {
public:
    explicit Fields(std::vector<HookField>& list) : list_(list) {}
    Fields& text(std::string key, std::string_view value) { return raw(std::move(key), json::quoted(value)); }
    // `json` must be valid JSON already: it isn't quoted or checked here. Plain text goes through
    // text().
    Fields& raw(std::string key, std::string json) {
        list_.push_back({std::move(key), std::move(json)});
        return *this;
    }

private:
    std::vector<HookField>& list_;
};

// Puts the three fields that the events of a single call share, and returns the writer so that the
// caller can add what is particular to its event.
Fields describe_call(const ToolCall& call, HookEventRecord& record) {
    Fields fields(record.fields);
    fields.text("tool_name", call.name);
    fields.raw("tool_input", input_json(call));
    fields.text("tool_use_id", call.id);
    return fields;
}

// A server's tool may be known by other names, too.
void add_names(const std::shared_ptr<tools::FolderServers>& servers, HookEventRecord& record) {
    // Leaves the record as it is for tools that aren't a server's, without servers, or while the
    // catalog is missing or doesn't know the tool.
    if (!record.match_target.starts_with("mcp_") || !servers) return;
    const auto catalog = servers->catalog();
    const auto tool = catalog ? catalog->find(record.match_target) : nullptr;
    if (!tool) return;
    record.permission_name = policy::mcp_tool_name(tool->server, tool->entry.name);
    // A tool "find" of the server "docs" gets "mcp__docs__find" here, from the server's and the
    // entry's own names and not from match_target.
    record.foreign_name = "mcp__" + tool->server + "__" + tool->entry.name;
    record.is_older_name = policy::is_shortened_mcp_name;
    // True for a name that belongs to a different tool of the catalog. The lambda holds its own
    // share of the catalog and a copy of the name, so it stays valid when the record is moved.
    record.is_anothers = [catalog, own = record.match_target](std::string_view name) {
        return name != own && catalog->find(name);
    };
}

// Expects a record that add_names has seen, since the last field comes from there. Each case reads
// just those parts of the moment that its event brings, so event_of must not map a moment that
// lacks them.
void add_fields(const Moment& moment, HookEventRecord& record) {
    Fields fields(record.fields);
    switch (record.event) {
        case session_start: fields.text("source", record.match_target); break;
        case user_prompt_submit: fields.text("prompt", moment.text); break;
        case pre_model_request:
            fields.text("model", moment.request->model)
                .raw("message_count", std::to_string(moment.request->messages.size()));
            break;
        case post_model_request: {
            // A request that ended without a reply gets an empty usage, so that its token counts
            // are written as null.
            const UsageRecord usage = moment.reply ? moment.reply->usage : UsageRecord();
            fields.text("model", moment.request->model)
                .text("outcome", moment.error ? moment.error->name : "completed")
                .raw("input_tokens", number(usage.input))
                .raw("output_tokens", number(usage.output));
            break;
        }
        case pre_tool_use: describe_call(moment.calls[0], record); break;
        case permission_request:
            describe_call(moment.calls[0], record).text("permission_label", moment.leave->title);
            break;
        case permission_denied:
            describe_call(moment.calls[0], record)
                .text("reason", policy::outcome_words(moment.verdict->outcome, moment.calls[0].name).reason);
            break;
        case post_tool_use:
            // Output that is itself JSON reaches the hook as a structure; a failure's output,
            // below, is always a string.
            describe_call(moment.calls[0], record).raw("tool_response", any_json(moment.results[0]->output));
            break;
        case post_tool_use_failure:
            describe_call(moment.calls[0], record)
                .text("error", moment.results[0]->output)
                .raw("is_interrupt", "false");
            break;
        case post_tool_batch: fields.raw("tool_calls", batch_json(moment.calls)); break;
        case stop:
        case subagent_stop:
            fields.raw("stop_hook_active", moment.again ? "true" : "false")
                .text("last_assistant_message", moment.text);
            break;
        case stop_failure: {
            const auto& failure = moment.end->model_failure;
            // `status` is 0 where the failure has no HTTP status, or where no model failure was
            // kept.
            fields.text("error", failure_notice(*moment.end))
                .raw("status", std::to_string(failure && failure->http_status ? *failure->http_status : 0));
            break;
        }
        case pre_compact:
            fields.text("trigger", trigger_of(moment)).raw("custom_instructions", "null");
            break;
        case post_compact:
            fields.text("trigger", trigger_of(moment))
                .raw("removed_turns", std::to_string(moment.removed_turns))
                .raw("summary_bytes", std::to_string(moment.summary_bytes));
            break;
        default: break;
    }
    if (!record.permission_name.empty()) fields.text("mcp_permission_name", record.permission_name);
}

// Why a call of a server's tool, made by one of the agent's commands, goes no further; empty: it may.
std::string hear_command_call(extensions::HookRuntime& hooks, const policy::Access& access,
                              const std::shared_ptr<tools::FolderServers>& servers,
                              const policy::Action& action, const Cancel& cancel) {
    // A cheap test by event comes first. The second one, on the record, has to follow add_names,
    // because a hook may be meant for one of the tool's other names.
    if (!hooks.listens(pre_tool_use)) return {};
    HookEventRecord record = hooks.record(pre_tool_use, action.tool);
    add_names(servers, record);
    if (!hooks.listens(record)) return {};
    record.permission_mode = access.now()->mode;
    const ToolCall call{.id = action.call_id, .name = action.tool, .arguments_json = action.arguments_json};
    Fields fields = describe_call(call, record);
    if (!record.permission_name.empty()) fields.text("mcp_permission_name", record.permission_name);
    const extensions::HookRunResult said = hooks.run(record, cancel);
    // There is no host to report to on this path, so notices go to the trace alone.
    for (const extensions::HookNotice& notice : said.notices) trace("hooks", "{}", notice.line());
    // A hook that wants to stop the turn blocks the call just as a denial does; if both are there,
    // the denial's reason is given.
    if (said.denied() || said.stop_reason)
        return "A hook blocked this call: " + printable(said.denied() ? said.why() : *said.stop_reason);
    // This path can answer only yes or no, so a changed input or a wish to ask is turned into a
    // refusal that sends the model to the tool itself.
    if (said.replacement_input || said.decision == extensions::HookRunResult::Decision::ask)
        return "A hook changes this call, or wants a person to see it. Call the tool itself, not from a "
               "command.";
    return {};
}

void show_hook_notices(TurnHost& host, const extensions::HookRunResult& said) {
    for (const extensions::HookNotice& notice : said.notices)
        host.report(
            SessionText{notice.is_warning() ? SessionText::Kind::attention : SessionText::Kind::notice,
                        notice.line(),
                        "hooks",
                        {}});
}

}  // namespace

std::shared_ptr<extensions::HookRuntime> hooks_of(const AgentSession& session,
                                                  const std::shared_ptr<extensions::HookFiles>& files) {
    // Without hook files no guard is set either, so commands' calls aren't heard by hooks.
    if (!files) return nullptr;
    const AgentSetup& setup = session.setup;
    HookEventRecord agent;
    if (!setup.session_id.empty()) agent.session_id = setup.session_id;
    if (!setup.agent_name.empty()) agent.agent_name = setup.agent_name;
    agent.parent_id = setup.parent_id;
    agent.cwd = agent.project_dir = setup.workspace_root;
    agent.surface = setup.surface;
    auto hooks = std::make_shared<extensions::HookRuntime>(files, session.settings, std::move(agent));
    // The guard holds copies of the pointers, not the session. It keeps the servers that the
    // workshop has now: if narrow_servers puts others in their place later, the guard doesn't see
    // them.
    if (const auto& calls = session.workshop.calls)
        calls->set_guard([hooks, access = session.access, servers = session.workshop.servers](
                             const policy::Action& action, const Cancel& cancel) {
            return hear_command_call(*hooks, *access, servers, action, cancel);
        });
    return hooks;
}

std::optional<HookEventRecord> hook_record(const AgentSession& session, const Moment& moment) {
    const auto& hooks = session.hooks;
    const auto event = hooks ? event_of(session, moment) : std::nullopt;
    if (!event || !hooks->listens(*event)) return std::nullopt;
    std::string_view target;
    // The target is what a hook's matcher is held against: the way a session began, a compaction's
    // trigger or a tool's name. For other events it stays empty.
    if (*event == session_start) target = moment.again ? "resume" : "startup";
    if (*event == pre_compact || *event == post_compact) target = trigger_of(moment);
    // Tool events need at least one call in the moment; its first one gives the name.
    if (extensions::rules_of(*event).subject == extensions::EventRules::Subject::tool)
        target = moment.calls[0].name;
    HookEventRecord record = hooks->record(*event, std::string(target));
    add_names(session.workshop.servers, record);
    // The first test asked whether the event has listeners at all, this one whether they want this
    // record. Only then are the fields built, which parses and copies inputs and outputs.
    if (!hooks->listens(record)) return std::nullopt;
    record.permission_mode = session.access->now()->mode;
    add_fields(moment, record);
    return record;
}

void notify_waiting(const AgentSession& session, std::string_view type) {
    // A subagent asks its parent.
    if (!session.hooks || session.setup.surface == Surface::subagent) return;
    // Types other than the first two get the last sentence, so a new type needs a branch of its
    // own here.
    const std::string_view message = type == "question"            ? "zelk has a question for you"
                                     : type == "permission_prompt" ? "zelk needs your permission to continue"
                                                                   : "zelk needs you to choose how to "
                                                                     "continue the request";
    HookEventRecord record = session.hooks->record(notification, std::string(type));
    record.permission_mode = session.access->now()->mode;
    Fields(record.fields).text("notification_type", type).text("message", message);
    // The record is handed over whole, as the hooks may still run when this function has returned.
    session.hooks->run_beside(std::move(record));
}

// Needs session.hooks, which is there whenever hook_record gave a record.
extensions::HookRunResult run_hooks(const AgentSession& session, TurnHost& host, HookEventRecord record,
                                    const Cancel& cancel) {
    const auto& seen = session.workshop.seen;
    const auto& changes = session.workshop.changes;
    // Both lists are drawn up before the hooks run and handed back after, so a file that becomes
    // known only during the run is not among those taken as left.
    const Texts known = seen ? seen->as_known() : Texts(), left = changes ? changes->as_left() : Texts();
    extensions::HookRunResult said = session.hooks->run(record, cancel);
    if (seen) seen->take_as_left(known);
    if (changes) changes->take_as_left(left);
    show_hook_notices(host, said);
    return said;
}

}  // namespace zelk::agent
