/*
 * Turns a tool call into the words and icons that the cards show, and answers what state it is in.
 * Nothing is kept between calls: each function reads the call afresh, parsing its JSON arguments
 * or output where needed. is_live, refusal_of and agent_works settle the state, and
 * tool_call_label and tool_call_icon build on them, testing the special cases before the general
 * tables. The last functions shorten texts, paths and times for display.
 */
#include "app/chat/tool_words.h"

#include <algorithm>

#include "app/state/desktop_actions.h"
#include "app/state/transcript.h"
#include "base/json/json.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/take_start.h"
#include "base/text/utf8.h"
#include "engine/conversation/refusal.h"

namespace zelk::app {
namespace {

struct Words {
    std::string_view kind;
    Phrase live, done;
    std::string_view icon;
};
constexpr Words kWords[] = {
    {"read", "Reading"_t, "Read"_t, "read"},        {"search", "Searching"_t, "Searched"_t, "search"},
    {"move", "Moving"_t, "Moved"_t, "file"},        {"fetch", "Fetching"_t, "Fetched"_t, "globe"},
    {"delete", "Deleting"_t, "Deleted"_t, "trash"}, {"edit", "Editing"_t, "Edited"_t, "file-edit"}};

// What the engine's titles of other calls begin with. They may stay as they were while it worked.
constexpr std::pair<Phrase, Phrase> kVerbs[] = {{"Running"_t, "Ran"_t},
                                                {"Asking"_t, "Asked"_t},
                                                {"Using"_t, "Used"_t},
                                                {"Inspecting"_t, "Inspected"_t},
                                                {"Updating plan"_t, "Updated plan"_t}};

// Points into the constant table, so the result stays valid; null means that the kind has no words
// of its own.
const Words* words_of(std::string_view kind) {
    for (const Words& words : kWords)
        if (words.kind == kind) return &words;
    return nullptr;
}

// What isn't a string reads as empty, so callers have just one case to test for.
std::string text_at(json::Value object, std::string_view key) {
    return std::string(object[key].string().value_or(""));
}

std::string in_words(std::string name) {
    std::ranges::replace(name, '_', ' ');
    return name;
}

// "Focus window" with the detail "Editor" gives "Focus window · Editor"; an empty detail leaves no
// dot behind.
std::string with_detail(Phrase label, const std::string& detail) {
    return detail.empty() ? translate(label) : translate(label) + " · " + detail;
}

// What was done on the desktop: by the action, with its application or keys.
std::string desktop_label(const ToolCallItem& call) {
    // Arguments that don't parse leave the action empty, which ends in the plain "Desktop action".
    const auto parsed = json::Document::parse(call.raw_input);
    const json::Value input = parsed ? parsed->root() : json::Value();
    const std::string action = text_at(input, "action");
    if (action.empty()) return translate("Desktop action");
    if (action == "batch")
        return translate("Desktop workflow · {n} steps", {{"n", std::to_string(input["actions"].size())}});
    if (action == "browser") {
        const std::string what = text_at(input, "browser_action");
        return what == "history" ? translate("Open Firefox history")
                                 : with_detail("Control browser"_t, in_words(what));
    }
    if (action == "focus_window") {
        const std::string app = text_at(input, "app");
        return with_detail("Focus window"_t, app.empty() ? text_at(input, "title") : app);
    }
    const DesktopAction* known = desktop_action(action);
    if (!known || known->title.empty()) return with_detail(Phrase("Desktop"), in_words(action));
    // The detail of a known action is the name of the argument to show, not the text itself.
    return with_detail(known->title, known->detail.empty() ? std::string() : text_at(input, known->detail));
}

}  // namespace

bool is_live(const ToolCallItem& call) { return call.status == "in_progress" || call.status == "pending"; }

// An empty result means that there is no refusal to show. A call marked as refused gives its whole
// output, while a failed one is searched for a refusal in its text; other calls aren't searched.
std::string refusal_of(const ToolCallItem& call) {
    if (call.refused) return call.output_text;
    return call.status == "failed" ? conversation::refusal_in(call.output_text) : std::string();
}

// The fields may stand at the root or under "request". The agent and the model are taken from the
// root first, the role from the request first. Arguments that don't parse give an empty
// Delegation.
Delegation read_delegation(const ToolCallItem& call) {
    Delegation out;
    auto input = json::Document::parse(call.raw_input);
    if (!input) return out;
    json::Value root = input->root(), request = root["request"];
    out.agent = text_at(root, "agent");
    if (out.agent.empty()) out.agent = text_at(request, "agent");
    out.role = text_at(request, "role");
    if (out.role.empty()) out.role = text_at(root, "role");
    out.model = text_at(root, "model");
    if (out.model.empty()) out.model = text_at(request, "model");
    for (json::Value message : {root["message"], request["message"], root["prompt"], root["task"]})
        if (auto text = message.string()) {
            // The first string wins even if it is empty, so has_message can be true with an empty
            // message.
            out.message = *text;
            out.has_message = true;
            break;
        }
    return out;
}

bool is_agent_tool_call(const ToolCallItem& call) {
    if (call.name == "crew_delegate" || call.name == "team_ask") return true;
    std::string title = lower_ascii(call.title);
    if (title.contains("subagent") || title.starts_with("agent") || title.starts_with("task")) return true;
    // The plain search comes first, as it spares most calls the parsing of their arguments; the
    // parse then makes sure that an agent is really named.
    return call.raw_input.contains("\"agent\"") && !read_delegation(call).agent.empty();
}

// A call that has returned still counts as working while its agent_works flag is set, but a
// failure overrules the flag.
bool agent_works(const ToolCallItem& call) {
    return call.status != "failed" && (is_live(call) || call.agent_works);
}

// Output that is JSON gives its "result", or else its "error", if that is a string. Anything else
// is shown as it came, trimmed.
std::string agent_result(const ToolCallItem& call) {
    std::string_view text = trim(call.output_text);
    if (auto answer = json::Document::parse(std::string(text)))
        for (std::string_view key : {"result", "error"})
            if (auto words = (*answer)[key].string()) return std::string(*words);
    return std::string(text);
}

std::string_view tool_call_icon(const ToolCallItem& call) {
    if (call.name == "computer_use") return "desktop-action";
    if (call.kind == "execute") return "terminal";
    if (is_agent_tool_call(call)) return "agent";
    if (call.kind == "think") return "thought";
    const Words* words = words_of(call.kind);
    if (!words) return "task-run";
    // Reads, edits and searches keep their icon throughout. The other kinds in the table, such as
    // "fetch", show "task-run" while live and their own icon afterwards.
    bool keeps = call.kind == "read" || call.kind == "edit" || call.kind == "search";
    return is_live(call) && !keeps ? "task-run" : words->icon;
}

// The order of the tests matters: a refusal also has to be caught before the failures below, or it
// would read as "Failed" instead of "Not run". Desktop calls come before all, so their label names
// the action whatever became of it.
std::string tool_call_label(const ToolCallItem& call) {
    if (call.name == "computer_use") return desktop_label(call);
    if (!refusal_of(call).empty()) return translate("Not run");
    if (call.stopped) return translate("Stopped");
    const bool live = is_live(call);
    if (is_agent_tool_call(call)) {
        const bool works = agent_works(call);
        if (call.name == "team_ask") return translate(works ? "Consulting team"_t : "Team responded"_t);
        if (call.status == "failed") return translate("Failed");
        return translate(works ? "Running agent"_t : "Agent finished"_t);
    }
    if (call.kind == "execute") {
        if (call.status == "failed") return translate("Command failed");
        if (!tool_call_subject(call).empty()) return translate(live ? "Running"_t : "Ran"_t);
        return translate(live ? "Running command"_t : "Command finished"_t);
    }
    if (const Words* words = words_of(call.kind))
        return translate(call.status == "failed" ? "Failed"_t : live ? words->live : words->done);
    // Without this, a bare "Running" would become "Ran" below, which says nothing on its own.
    if (!live && call.title == "Running") return translate("Tool finished");
    for (const auto& [now, done] : kVerbs) {
        std::string_view rest = call.title;
        // Either form may open the title, and the one that fits the state replaces it: "Running
        // tests" becomes "Ran tests" once the call is over. The verb must end at a space or at the
        // end of the title, so that a longer word with the same start is left alone.
        if ((take_start(rest, now.english) || take_start(rest, done.english)) &&
            (rest.empty() || rest[0] == ' '))
            return translate(live ? now : done).append(rest);
    }
    return call.title;
}

// Steps over whole UTF-8 characters, so none is cut in half: "naïve" with a limit of 3 gives
// "naï...". The dots come on top of the limit.
std::string truncate_with_dots(std::string_view text, size_t characters) {
    size_t end = 0;
    for (; characters > 0 && end < text.size(); --characters) end += utf8_step(text, end).size;
    return std::string(text.substr(0, end)) + (end < text.size() ? "..." : "");
}

std::string path_tail_for_display(std::string_view text) {
    while (text.ends_with('/')) text.remove_suffix(1);
    // "src/app/main.cpp" gives "main.cpp". A text with a space or a star is more likely a command
    // or a pattern and stays whole. Without a slash, rfind gives npos, and npos + 1 wraps to 0,
    // which keeps all of it.
    return std::string(text.find_first_of(" *") == text.npos ? text.substr(text.rfind('/') + 1) : text);
}

// 45 gives "45s", 120 gives "2m" and 125 gives "2m 5s". There are no hours: 3720 gives "62m".
std::string duration_text(uint64_t seconds) {
    if (seconds < 60) return std::to_string(seconds) + "s";
    std::string minutes = std::to_string(seconds / 60) + "m";
    return seconds % 60 == 0 ? minutes : minutes + " " + std::to_string(seconds % 60) + "s";
}

}  // namespace zelk::app
