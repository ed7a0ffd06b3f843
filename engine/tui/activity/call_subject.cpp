/*
 * Sorts a tool call into a kind and picks the text that stands for it, going by the tool's name
 * and its JSON arguments. subject_of parses the arguments, steps into a nested "request" if there
 * is one, then takes a single branch by name. Toolbox and subagent calls have readers of their
 * own, since several arguments compete for the text there. What no branch fills keeps its default.
 */
#include "engine/tui/activity/call_subject.h"

#include <algorithm>

#include "base/contains.h"
#include "base/json/json.h"
#include "base/text/cut.h"

namespace zelk::tui {
namespace {

std::string text_of(json::Value arguments, std::string_view name) {
    return std::string(trim(arguments[name].text()));
}

// "run" wins over "open", and "kind" counts only for what is opened. With neither, the call is a
// look at the catalogue and its text stays empty.
void read_toolbox(json::Value arguments, CallSubject& subject) {
    const std::string opened = text_of(arguments, "open"), kind = text_of(arguments, "kind");
    subject.text = text_of(arguments, "run");
    if (subject.text.starts_with("mcp_")) {
        subject.kind = CallKind::mcp;
    } else if (!subject.text.empty()) {
        subject.kind = CallKind::other;
    } else if (opened.empty()) {
        subject.kind = CallKind::catalogue;
    } else {
        // Without a kind the name decides: "skill:x" and "/x" are skills, "x" is a tool. The
        // branch before took the empty name, so opened[0] exists.
        const bool skill = kind.empty() ? opened.starts_with("skill:") || opened[0] == '/' : kind == "skill";
        subject.kind = skill ? CallKind::skill_opened : CallKind::tool_opened;
        subject.text = opened;
    }
}

void read_subagent(json::Value arguments, CallSubject& subject) {
    subject.action = text_of(arguments, "action");
    subject.text = text_of(arguments, "agent");
    // "agent" goes before the "agents" list, whose names "a" and "b" become "a, b".
    if (!subject.text.empty()) return;
    for (json::Value agent : arguments["agents"].items()) {
        if (!subject.text.empty()) subject.text += ", ";
        subject.text += agent.text();
    }
}

}  // namespace

bool is_web_search(std::string_view tool) {
    constexpr std::string_view kTools[] = {"web_search", "web_search_preview", "google_search",
                                           "exa_search", "perplexity_search",  "parallel_search"};
    return contains(kTools, tool);
}

CallSubject subject_of(const ToolCall& call) {
    auto document = json::Document::parse(call.arguments_json, {.max_depth = 256});
    json::Value arguments = document ? document->root() : json::Value();
    // Stands outside the block because arguments may read from it until the return; root() is
    // taken after the move, from the document that stays.
    json::Document inner;
    if (json::Value request = arguments["request"]) {  // some models wrap them up, or write them as a text
        if (request.is(json::Kind::string))
            if (auto parsed = json::Document::parse(std::string(request.text()), {.max_depth = 64})) {
                inner = std::move(*parsed);
                request = inner.root();
            }
        arguments = request;
    }

    CallSubject subject;
    const std::string& tool = call.name;
    if (tool == "shell" || tool == "run_command") {
        subject.action = text_of(arguments, "action");
        subject.session = text_of(arguments, "session_id");
        // Read without text_of, which would trim: a lone newline is input too.
        subject.types = !arguments["chars"].text().empty();
        // These two go on with a session and get no command text; another action, or none, makes a
        // command.
        const bool goes_on = subject.action == "interact" || subject.action == "stop";
        subject.kind = goes_on ? CallKind::terminal : CallKind::command;
        if (!goes_on) subject.text = text_of(arguments, "command");
    } else if (tool == "read_file" || tool == "write_file" || tool == "edit_file") {
        subject.kind = tool == "read_file" ? CallKind::read : CallKind::change;
        subject.text = text_of(arguments, "path");
    } else if (tool == "grep_files" || tool == "glob_files") {
        subject.kind = CallKind::search;
        subject.text = text_of(arguments, "pattern");
    } else if (tool == "read_tool_result") {
        subject.kind = CallKind::more_output;
        subject.text = text_of(arguments, "handle");
    } else if (tool == "web_fetch") {
        subject.kind = CallKind::page;
        subject.text = text_of(arguments, "url");
    } else if (is_web_search(tool)) {
        subject.kind = CallKind::web_search;
        subject.text = text_of(arguments, "query");
    } else if (tool == "ask_user_question") {
        subject.kind = CallKind::question;
    } else if (tool == "subagent") {
        subject.kind = CallKind::subagent;
        read_subagent(arguments, subject);
    } else if (tool == "toolbox") {
        read_toolbox(arguments, subject);
    } else if (tool.starts_with("mcp_")) {
        // Called directly, the tool's own name is the text, as with a toolbox "run".
        subject.kind = CallKind::mcp;
        subject.text = tool;
    } else if (tool == "folder_tree") {
        subject.kind = CallKind::search;
    }
    return subject;
}

}  // namespace zelk::tui
