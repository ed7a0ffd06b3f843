/*
 * Rewrites old tool calls in a request's messages to suit the tools it offers. A first walk
 * unwraps arguments and notes, by call id, what becomes of terminal and subagent calls. A second
 * walk, in treat, applies that to calls and results alike, so a call and its result change
 * together. Calls without an entry stay as they are.
 */
#include "engine/agent/conversation/earlier_calls.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>

#include "base/contains.h"
#include "base/json/json.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"

namespace zelk::agent {
namespace {

// In bytes, for each result that is put into a summary; a result whose call becomes a shell call
// keeps its full output.
constexpr size_t kMostResult = 4096;

// What becomes of a call: another one, or a word for its summary.
struct Treatment {
    std::string action;
    // Unset means that the call is removed and its result becomes a text.
    std::optional<std::string> arguments;  // of the shell call that does the same
};
using Treatments = std::map<std::string, Treatment, std::less<>>;  // by call

// Anything but a valid object gives an empty document, so callers can look up members without
// checking first.
json::Document arguments_of(const ToolCall& call) {
    auto parsed = call.argument_integrity == ToolCall::Arguments::valid
                      ? json::Document::parse(call.arguments_json)
                      : fail("InvalidFormat");
    return parsed && parsed->root().is(json::Kind::object) ? std::move(*parsed) : json::Document();
}

std::string run_instead(json::Value exec, std::string_view command) {
    std::string arguments;
    json::Writer out(arguments);
    out.begin_object().member("action", "run").member("command", command);
    // Other members, such as yield_time_ms, are dropped. The values are copied as JSON, so a
    // number stays a number.
    for (std::string_view name : {"cwd", "profile", "timeout_ms"})
        if (const json::Value value = exec[name]) out.key(name).raw(json::compact(value));
    out.end_object();
    return arguments;
}

// Calls with invalid arguments are passed over and stay in the conversation. Valid ones all get an
// entry: an exec with a command can become a shell call, the rest are summed up, under "unknown"
// if the action isn't in the list.
void see_terminals(const AssistantMessage& message, Treatments& found) {
    constexpr std::string_view kActions[] = {"exec",    "start",   "read", "screen", "write",  "wait",
                                             "monitor", "inspect", "list", "resize", "signal", "close"};
    Treatments here;
    bool others = false;
    for (const ToolCall& call : message.tool_calls) {
        if (call.name != "terminal" || call.argument_integrity != ToolCall::Arguments::valid) continue;
        const json::Document arguments = arguments_of(call);
        const std::string_view action = arguments.root()["action"].text();
        Treatment treatment{.action = std::string(contains(kActions, action) ? action : "unknown")};
        if (const auto command = arguments.root()["command"].string(); action == "exec" && command)
            treatment.arguments = run_instead(arguments.root(), *command);
        others |= action != "exec";
        here.emplace(call.id, std::move(treatment));
    }
    for (auto& [id, treatment] : here) {
        // One call that the shell can't express turns all terminal calls of its message into
        // summaries, so the message doesn't end up half shell calls and half texts. That is why
        // they are gathered in here first.
        if (others) treatment.arguments.reset();
        found.emplace(id, std::move(treatment));
    }
}

void see_subagents(const AssistantMessage& message, Treatments& found) {
    constexpr std::string_view kCommands[] = {"create",       "inspect",   "message",
                                              "relationship", "configure", "lifecycle"};
    for (const ToolCall& call : message.tool_calls) {
        if (call.name != "subagent") continue;
        const json::Document arguments = arguments_of(call);
        const json::Value command = arguments.root()["command"];
        // The old form is an object with one member named after the command, like {"create":{…}}.
        // A command in any other form is left alone.
        if (!command.is(json::Kind::object) || command.size() != 1) continue;
        for (const auto& [name, value] : command.members())
            if (contains(kCommands, name))
                found.emplace(call.id, Treatment{.action = std::string(name), .arguments = {}});
    }
}

void treat(std::vector<ModelMessage>& messages, std::string_view kind, std::string_view note,
           const Treatments& found) {
    for (ModelMessage& message : messages) {
        if (auto* assistant = std::get_if<AssistantMessage>(&message)) {
            const size_t had = assistant->tool_calls.size();
            bool changed = false;
            // The predicate also edits: a call that has shell arguments is rewritten in place and
            // kept, one without them is erased.
            std::erase_if(assistant->tool_calls, [&](ToolCall& call) {
                const auto one = found.find(call.id);
                if (one == found.end()) return false;
                changed = true;
                if (!one->second.arguments) return true;
                call.name = "shell";
                call.arguments_json = *one->second.arguments;
                return false;
            });
            // The replay belongs to the message as it was and would no longer match its calls.
            if (changed) assistant->replay.reset();
            // Without calls and text the message would be empty. A message that had no calls to
            // begin with is left as it is.
            if (had > 0 && assistant->tool_calls.empty() && assistant->text.empty()) assistant->text = note;
        } else if (auto* result = std::get_if<ToolResult>(&message)) {
            const auto one = found.find(result->call_id);
            if (one == found.end()) continue;
            // The output stays; only the name has to follow the renamed call.
            if (one->second.arguments) {
                result->tool_name = "shell";
                continue;
            }
            std::string text = fmt::format("[Prior {} {} action completed.", kind, one->second.action);
            if (result->output.empty())
                text += "]";
            else
                text.append(" Stored result follows.]\n").append(utf8_prefix(result->output, kMostResult));
            // The call is gone, so its result can't remain a tool result. The text has to be
            // finished before this line, because result points into the message that is replaced
            // here.
            message = AssistantMessage{.text = std::move(text)};
        }
    }
}

// {"request":{…}} of a call that takes the object itself.
void unwrap(ToolCall& call) {
    // The search in the text spares parsing for calls that can't be wrapped.
    if (call.name != "read_tool_result" || !call.arguments_json.contains("\"request\"")) return;
    const json::Document arguments = arguments_of(call);
    const json::Value request = arguments.root()["request"];
    // Unwraps only if request is the sole member: {"request":{"handle":"T1"}} becomes
    // {"handle":"T1"}, while with a second member beside it nothing changes, as that one would be
    // lost.
    if (arguments.root().size() == 1 && request.is(json::Kind::object))
        call.arguments_json = json::compact(request);
}

}  // namespace

void express_with(const tools::ToolSet& tools, std::vector<ModelMessage>& messages) {
    if (!tools) return;
    // Where the terminal is still offered its old calls remain valid, and without a shell there is
    // nothing to turn them into.
    const bool terminals = tools::find_tool(tools, "shell") && !tools::find_tool(tools, "terminal");
    const bool subagents = tools::find_tool(tools, "subagent") != nullptr;
    Treatments of_terminals, of_subagents;
    for (ModelMessage& message : messages) {
        auto* assistant = std::get_if<AssistantMessage>(&message);
        if (!assistant || assistant->tool_calls.empty()) continue;
        for (ToolCall& call : assistant->tool_calls) unwrap(call);
        if (terminals) see_terminals(*assistant, of_terminals);
        if (subagents) see_subagents(*assistant, of_subagents);
    }
    // Applied after the walk over all messages, since results stand in messages of their own. Each
    // kind has its own map because the wording differs.
    if (!of_terminals.empty())
        treat(messages, "terminal",
              "Prior terminal actions are represented as completed history summaries below.", of_terminals);
    if (!of_subagents.empty())
        treat(messages, "subagent",
              "Prior removed subagent actions are represented as completed history summaries below.",
              of_subagents);
}

}  // namespace zelk::agent
