/*
 * Puts a call into a one-line title, in a form for now and one for done. call_title first tries
 * words_of, for tools whose wording depends on the arguments, then the cases without a tool or
 * without readable arguments, and last the tool's own verbs with the subject that call_subject
 * finds. The helpers return nothing when the arguments don't say enough, which lets call_title go
 * on to the next way. past_title picks the tense from the result and hands over to call_title.
 */
#include "engine/tools/wording/titles.h"

#include <algorithm>

#include "base/files/path.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/redaction/url.h"
#include "engine/tools/paths.h"
#include "engine/tools/results/read_result.h"
#include "engine/tools/subagent/request.h"
#include "engine/tools/toolbox/request.h"
#include "engine/tools/vision.h"
#include "engine/tools/wording/call_words.h"
#include "engine/tools/wording/mcp_phrase.h"

namespace zelk::tools {
namespace {

// The width that joined allows the subject; the verb is not counted.
constexpr int kMaxColumns = 4096;

// An empty subject leaves the verb alone, with no space after it. A line break in the subject
// becomes a space and an escape byte becomes \x1b, so the title stays on one line.
std::string joined(std::string_view verb, std::string_view subject) {
    std::string title(verb);
    return subject.empty() ? title : title + " " + one_line(subject, kMaxColumns);
}

// The verbs are views, so they must point to text that outlives this, such as literals. The
// subject is owned, since it is often put together on the spot.
struct Words {
    std::string_view now, done;
    std::string subject;
};

// Whatever shell_action gives other than stop and interact counts as a run. The subject is then
// the command, which may be empty; words_of drops the words in that case.
Words shell_words(const CallArguments& arguments, const std::string& target) {
    const std::string what = target.empty() ? "shell execution" : target;
    const std::string action = shell_action(arguments);
    if (action == "stop") return {"Stopping", "Stopped", what};
    if (action != "interact") return {"Running", "Ran", arguments.text("command")};
    // With empty chars nothing is typed into the shell, so the call is worded as waiting.
    if (arguments.object()["chars"].text().empty()) return {"Waiting for", "Observed", what};
    return {"Sending input to", "Sent input to", what};
}

// Names in the arguments come before `target`. Waiting and checking work without either and then
// say "subagents"; the other actions need a name, and without one call_title falls back on its
// later ways.
std::optional<Words> subagent_words(const ToolCall& call, const std::string& target) {
    const CallSubject subject = subject_of(call);
    const std::string& who = subject.text.empty() ? target : subject.text;
    const std::string some = who.empty() ? "subagents" : who;
    if (subject.action == "wait") return Words{"Waiting for", "Waited for", some};
    if (subject.action == "status") return Words{"Checking", "Checked", some};
    if (who.empty()) return std::nullopt;
    if (subject.action == "message") return Words{"Messaging", "Messaged", who};
    if (subject.action == "stop") return Words{"Stopping", "Stopped", who};
    if (subject.action == "close") return Words{"Closing", "Closed", who};
    return std::nullopt;
}

std::optional<Words> monitor_words(const CallArguments& arguments) {
    const std::string action = arguments.text("action");
    if (action == "list") return Words{"Listing", "Listed", "monitors"};
    if (action == "stop") return Words{"Stopping monitor", "Stopped monitor", arguments.text("id")};
    if (action != "start") return std::nullopt;
    const std::string command = arguments.text("command");
    // The command is shown when there is one, and the prompt otherwise.
    return Words{"Starting monitor", "Started monitor", command.empty() ? arguments.text("prompt") : command};
}

// The fields are tried in a fixed order, open, run, search, so a request that holds more than one
// is titled by the first.
std::optional<Words> toolbox_words(const CallArguments& arguments) {
    const json::Value fields = arguments.object(), resource = fields["resource"];
    if (fields["open"]) {
        // A skill counts as opened at the start of its SKILL.md. Another file, or an offset above
        // 0, is worded as reading a resource: opening review with resource a.md gives "Reading
        // skill resource a.md".
        const bool is_part = arguments.text("resource") != "SKILL.md" && !resource.text().empty();
        if (is_part || fields["offset"].integer().value_or(0) > 0)
            return Words{"Reading skill resource", "Read skill resource",
                         is_part ? std::string(resource.text()) : "SKILL.md"};
        return Words{"Opening", "Opened", arguments.text("open")};
    }
    if (fields["run"].string()) return Words{"Running", "Ran", arguments.text("run")};
    if (!fields["search"].string()) return std::nullopt;
    const std::string_view server = trim(fields["server"].text()), wanted = trim(fields["search"].text());
    std::string where = server.empty() ? "skills and tools" : std::string(server) + "'s tools";
    if (!wanted.empty()) where.append(" for ").append(wanted);
    // An empty search with a server is a listing: server docs gives "Listing docs's tools".
    // Without a server it stays a search of skills and tools.
    if (wanted.empty() && !server.empty()) return Words{"Listing", "Listed", std::move(where)};
    return Words{"Searching", "Searched", std::move(where)};
}

// Of tools whose calls do different things, and of those that only older conversations have.
std::optional<Words> words_of(const ToolCall& call, const CallArguments& arguments,
                              const std::string& target) {
    const std::string& name = call.name;
    if (name == "shell" || name == "run_command") {
        Words words = shell_words(arguments, target);
        // Without a command there is nothing to show, so call_title goes on to the tool's noun, or
        // to the call's name when there is no tool.
        return words.subject.empty() ? std::nullopt : std::optional(std::move(words));
    }
    if (name == "subagent") return subagent_words(call, target);
    if (name == "monitor") return monitor_words(arguments);
    if (name == kToolbox) return toolbox_words(arguments);
    if (name == kVision) {  // whoever is asked must see what would be shown to a provider
        Texts paths;
        for (json::Value path : arguments.object()["paths"].items()) paths.emplace_back(path.text());
        return paths.empty() ? std::nullopt
                             : std::optional(Words{"Inspecting", "Inspected", join(paths, ", ")});
    }
    // Goes by kind and needs no Tool, so perplexity_search is worded as a web search too.
    const ToolFacts* facts = facts_of(name);
    if (facts && facts->kind == CallKind::web_search)
        return Words{"Searching", "Searched", web_search_summary(arguments.object())};
    if (name == "read_tool_result")
        if (auto words = result_read_words(arguments.object()))
            return Words{words->verb_now, words->verb_done, std::string(words->subject)};
    return std::nullopt;
}

}  // namespace

std::optional<std::string> call_subject(const Tool& tool, json::Value arguments) {
    std::string_view subject = trim(arguments[tool.subject].text());
    // A skill's file stands for its folder.
    if (subject.starts_with('/') || subject.starts_with("skill:")) {
        constexpr std::string_view kSkillFile = "/SKILL.md";
        // Slashes go first, or /skills/x/SKILL.md/ would not end in the file's name. It becomes
        // /skills/x.
        subject = without_trailing_slashes(subject);
        if (subject.ends_with(kSkillFile)) subject.remove_suffix(kSkillFile.size());
    }
    // Checked last, since a bare /SKILL.md is empty once the suffix is gone.
    if (subject.empty()) return std::nullopt;
    return std::string(subject);
}

std::string call_title(const Tool* tool, const ToolCall& call, std::string_view workspace_root, When when,
                       const std::string& target) {
    const bool now = when == When::now;
    const CallArguments arguments(call.arguments_json);
    if (arguments.are_readable())
        if (auto words = words_of(call, arguments, target))
            return joined(now ? words->now : words->done, words->subject);
    // Must come before the next test, which would say that zelk doesn't have the tool.
    if (!tool && call.name.starts_with("mcp_"))
        return joined(now ? "Using" : "Used", mcp_phrase_of(call.name));
    if (!tool) return joined(now ? "Trying a tool zelk doesn't have:" : "Used", call.name);
    if (!arguments.are_readable())
        return now ? joined("Trying", call.name) + " with arguments zelk can't read" : "Completed tool call";

    auto subject = call_subject(*tool, arguments.object());
    // Under the root /project, /project/src/a.c is shown as src/a.c.
    if (subject && tool->subject == "path") subject = shown_path(workspace_root, *subject);
    if (subject && tool->subject == "url") subject = redact_url(*subject);
    // The noun stands in when the call has no usable subject: a path of 7 gives "Reading file".
    return joined(now ? tool->verb_now : tool->verb_done, subject.value_or(tool->noun));
}

std::string past_title(const std::vector<Tool>* tools, const ToolCall& call, std::string_view workspace_root,
                       const ToolResult* result) {
    // A failed call, or one without a result, keeps the form of now, so the title doesn't claim
    // that it was done.
    const When when = result && !result->failed ? When::done : When::now;
    // A status call may name nobody; the names are then taken from the subagents that its answer
    // lists.
    const std::string target =
        result && call.name == "subagent" ? join(answered_about(result->output), ", ") : std::string();
    for (size_t i = 0; tools && i < tools->size(); ++i)
        if ((*tools)[i].definition.name == call.name)
            return call_title(&(*tools)[i], call, workspace_root, when, target);
    // A tool that is gone gets the done form whatever the result, as the other form would say that
    // zelk doesn't have it.
    return call_title(nullptr, call, workspace_root, When::done, target);
}

std::string_view place_words(policy::CommandAction::Placement placement) {
    using Placement = policy::CommandAction::Placement;
    return placement == Placement::local      ? ""
           : placement == Placement::isolated ? "on isolated"
                                              : "on remote";
}

std::string placed_title(std::string title, policy::CommandAction::Placement placement) {
    const std::string_view where = place_words(placement);
    if (where.empty()) return title;
    // A title of one word has no space, and min turns npos into its end. In "Running make" the
    // place goes in at 7, before the space.
    return title.insert(std::min(title.find(' '), title.size()), " " + std::string(where));
}

}  // namespace zelk::tools
