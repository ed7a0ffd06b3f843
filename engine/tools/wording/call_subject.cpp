/*
 * Reduces a tool call, given as a name and JSON arguments, to a kind and the text it is about.
 * subject_of takes a call out of the toolbox wrapper, has CallArguments parse and unwrap the
 * arguments, and picks the kind from the tool's facts; shell, subagent and toolbox calls are then
 * refined from further fields. recorded_call starts from a written record instead, cuts the name
 * and arguments out of it and hands them to subject_of, so that both follow the same rules.
 */
#include "engine/tools/wording/call_subject.h"

#include "base/text/cut.h"
#include "engine/tools/toolbox/request.h"

namespace zelk::tools {
namespace {

// run wins over open, and with neither the call stays a look into the catalogue. The last branch
// relies on this order, since opened cannot be empty there.
void read_toolbox(const CallArguments& arguments, CallSubject& subject) {
    const std::string opened = arguments.text("open"), kind = arguments.text("kind");
    subject.text = arguments.text("run");
    if (subject.text.starts_with("mcp_")) {
        subject.kind = CallKind::mcp;
    } else if (!subject.text.empty()) {
        subject.kind = CallKind::other;
    } else if (opened.empty()) {
        subject.kind = CallKind::catalogue;
    } else {
        // An explicit kind decides alone; without one the form of the name does. So open "/deploy"
        // with no kind is a skill, while the same name with kind "tool" is a tool.
        const bool skill = kind.empty() ? opened.starts_with("skill:") || opened[0] == '/' : kind == "skill";
        subject.kind = skill ? CallKind::skill_opened : CallKind::tool_opened;
        subject.text = opened;
    }
}

void read_subagent(const CallArguments& arguments, CallSubject& subject) {
    subject.action = arguments.text("action");
    subject.text = arguments.text("agent");
    if (subject.action == "message") subject.message = arguments.text("message");
    if (!subject.text.empty()) return;
    for (json::Value agent : arguments.object()["agents"].items()) {
        if (!subject.text.empty()) subject.text += ", ";
        subject.text += agent.text();
    }
}

}  // namespace

CallArguments::CallArguments(const std::string& arguments_json) {
    if (auto parsed = json::Document::parse(arguments_json, {.max_depth = 256}))
        document_ = std::move(*parsed);
    root_ = document_.root();
    // The real arguments may sit under request, as an object or as a string of JSON. root_ moves
    // inward just for an object, so a request that is a plain word leaves the outer fields in
    // force. inner_ is a member because root_ may come from it.
    json::Value request = root_["request"];
    if (request.is(json::Kind::string)) {
        auto parsed = json::Document::parse(std::string(request.text()), {.max_depth = 64});
        if (parsed) inner_ = std::move(*parsed);
        request = inner_.root();
    }
    if (request.is(json::Kind::object)) root_ = request;
}

std::string CallArguments::text(std::string_view name) const { return std::string(trim(root_[name].text())); }

std::string shell_action(const CallArguments& arguments) {
    const json::Value fields = arguments.object();
    if (fields["action"] || !arguments.text("command").empty() || arguments.text("session_id").empty())
        return arguments.text("action");
    // Reached without an action or a command but with a session_id. Input means interact and force
    // means stop; both or neither gives "", as no single action follows. chars is tested
    // untrimmed, so a lone line break counts as input.
    const bool types = !fields["chars"].text().empty(), ends = fields["force"].boolean().value_or(false);
    return types == ends ? "" : types ? "interact" : "stop";
}

CallSubject subject_of(const ToolCall& written) {
    const auto inner = call_in_toolbox(written);
    const ToolCall& call = inner ? *inner : written;
    const CallArguments arguments(call.arguments_json);
    CallSubject subject;
    if (const ToolFacts* tool = facts_of(call.name)) {
        subject.kind = tool->kind;
        if (!tool->subject.empty()) subject.text = arguments.text(tool->subject);
    } else if (call.name.starts_with("mcp_")) {
        subject.kind = CallKind::mcp;
        subject.text = call.name;
    }
    switch (subject.kind) {
        case CallKind::command:
            subject.action = shell_action(arguments);
            subject.session = arguments.text("session_id");
            subject.types = !arguments.object()["chars"].text().empty();
            // Interact and stop concern a session that exists already, so the call becomes a
            // terminal call and gives up its command text; other actions stay commands.
            if (subject.action != "interact" && subject.action != "stop") break;
            subject.kind = CallKind::terminal;
            subject.text.clear();
            break;
        case CallKind::more_output: subject.query = arguments.text("query"); break;
        case CallKind::subagent: read_subagent(arguments, subject); break;
        case CallKind::catalogue: read_toolbox(arguments, subject); break;
        default: break;
    }
    return subject;
}

// "T12 read_file: …\n…\n\nArguments:\n{…}\nResult:\n…", or its start.
std::optional<RecordedCall> recorded_call(std::string_view record) {
    constexpr std::string_view kArguments = "\n\nArguments:\n", kResult = "\nResult:\n";
    constexpr size_t kMostTarget = 1024;
    const size_t name = record.find(' '), name_end = record.find_first_of(":\n", name);
    const size_t arguments = record.find(kArguments), end = record.find(kResult, arguments);
    // npos carries through the searches: without a space name_end is npos too, and without the
    // arguments heading end is. In "T12 read_file: x" name is 3 and name_end is 13, which gives
    // nine characters, "read_file".
    if (!record.starts_with('T') || name_end == record.npos || end == record.npos) return std::nullopt;
    const size_t from = arguments + kArguments.size();
    const CallSubject subject = subject_of({.name = std::string(record.substr(name + 1, name_end - name - 1)),
                                            .arguments_json = std::string(record.substr(from, end - from))});
    if (subject.text.empty() || subject.text.size() > kMostTarget) return std::nullopt;
    switch (subject.kind) {
        case CallKind::read: return RecordedCall{"read", subject.text};
        case CallKind::search:
        case CallKind::web_search: return RecordedCall{"search", subject.text};
        case CallKind::command: return RecordedCall{"run", subject.text};
        case CallKind::page: return RecordedCall{"fetch", subject.text};
        case CallKind::change:
            return RecordedCall{record.substr(name + 1).starts_with("write") ? "write" : "edit",
                                subject.text};
        case CallKind::mcp: return RecordedCall{"mcp", subject.text};
        default: return std::nullopt;
    }
}

}  // namespace zelk::tools
