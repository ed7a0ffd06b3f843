/*
 * Turns a policy request into the words and styled rows a card shows: title, kind, question,
 * reasons and the row that names a changed file. family_of sorts an action first, and the label,
 * the question and the fallback reason are then chosen by its family. Strings that come with the
 * request go through printable before they become part of a text. Nothing is kept between calls.
 */
#include "engine/tui/cards/approval_texts.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/json/json.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/take_start.h"
#include "base/text/width.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {
namespace {

constexpr std::string_view kEllipsis = "…";

using policy::Action;
using policy::CommandAction;

// approval_kind uses the value as an index into kLabels, so a new family needs its label at the
// same place there.
enum class Family { command, monitor, scheduled, reminder, write, edit, mcp, subagent, skill, typing, other };

// The type held in detail decides first; kind and tool are only asked where it is none of the four
// tested here. A reminder is known by the start of its kind, before its tool is looked at.
Family family_of(const Action& action) {
    if (auto* command = std::get_if<CommandAction>(&action.detail))
        return command->run == CommandAction::Run::monitor_stream      ? Family::monitor
               : command->run == CommandAction::Run::monitor_scheduled ? Family::scheduled
                                                                       : Family::command;
    if (auto* change = std::get_if<policy::FileMutation>(&action.detail))
        return change->edit ? Family::edit : Family::write;
    if (std::holds_alternative<policy::McpIdentity>(action.detail)) return Family::mcp;
    if (std::holds_alternative<policy::TypedInput>(action.detail)) return Family::typing;
    if (action.kind.starts_with("monitor:reminder:")) return Family::reminder;
    if (action.tool == "subagent") return Family::subagent;
    return action.tool == "skill" ? Family::skill : Family::other;
}

// The host of the first address in a command.
std::string_view host_in(std::string_view command) {
    for (std::string_view scheme : {"https://", "http://"}) {
        size_t at = command.find(scheme);
        if (at == command.npos) continue;
        at = command.find_first_not_of('/', at + scheme.size());
        if (at == command.npos) continue;
        const std::string_view rest = command.substr(at);
        // The host ends before a port, path, query or quote: "host:8080/x" gives "host". An empty
        // one, as in ":80", isn't taken, and the search goes on with the next scheme, if there is
        // one.
        if (std::string_view host = rest.substr(0, rest.find_first_of("\t\n\r \"#'/:?`")); !host.empty())
            return host;
    }
    return {};
}

// Empty for a command without a host, and approval_reasons then adds no row. std::get can't throw
// here, since family_of gives these three families only to a CommandAction.
std::string own_reason(const Action& action) {
    switch (family_of(action)) {
        case Family::command:
        case Family::monitor:
        case Family::scheduled: {
            const std::string_view host = host_in(std::get<CommandAction>(action.detail).command);
            if (host.empty()) return {};
            return "This command may make a network request to " + printable(host) + ".";
        }
        case Family::write:
        case Family::edit: return "This action changes files in your workspace.";
        case Family::mcp: return "This MCP tool needs approval before zelk can send the request.";
        default: return "This action needs approval before zelk can continue.";
    }
}

}  // namespace

std::string approval_title(const policy::ApprovalRequest& request) {
    if (!request.subagent.empty()) return "Subagent " + printable(request.subagent) + " needs permission";
    if (auto* change = std::get_if<policy::FileMutation>(&request.action.detail))
        return change->unchanged ? "Permission needed · Review file" : "Permission needed · Review change";
    return "Permission needed · Choose one";
}

std::string_view approval_kind(const Action& action) {
    constexpr std::string_view kLabels[] = {
        "Command",  "Monitor", "Scheduled monitor", "Reminder", "Write file", "Edit file", "MCP tool",
        "Subagent", "Skill",   "Terminal",          "Tool"};
    // The array is local to the call, but the views point to string literals, which outlive it.
    return kLabels[static_cast<int>(family_of(action))];
}

std::string approval_question(const Action& action) {
    switch (family_of(action)) {
        case Family::scheduled: {
            const std::string every = printable(std::get<CommandAction>(action.detail).every);
            // The limit counts bytes after printable, so a long interval gives way to the general
            // wording instead of swelling the question.
            if (every.empty() || every.size() > 120)
                return "Would you like to run the following command on a schedule?";
            return "Would you like to run the following command every " + every + "?";
        }
        case Family::command:
        case Family::monitor: return "Would you like to run the following command?";
        case Family::reminder: {
            // Arguments that don't parse leave the interval empty, which leads to the question
            // without one.
            const auto arguments = json::Document::parse(action.arguments_json);
            const std::string every = arguments ? printable(trim((*arguments)["every"].text())) : "";
            if (every.empty() || every.size() > 120) return "Would you like to set a recurring reminder?";
            return "Would you like to set a reminder every " + every + "?";
        }
        case Family::write:
        case Family::edit:
            return std::get<policy::FileMutation>(action.detail).unchanged
                       ? "Reveal that this file already matches?"
                       : "Apply this change?";
        case Family::mcp: return "Allow this MCP tool call?";
        case Family::subagent: return "Would you like to start this subagent task?";
        case Family::skill: return "Would you like to run this skill?";
        case Family::typing: return "Would you like to type this into the terminal?";
        case Family::other: break;
    }
    return "Would you like to allow this action?";
}

std::vector<Line> approval_reasons(const policy::ApprovalRequest& request, const Theme& theme) {
    std::vector<Line> lines;
    auto labelled = [&](std::string text, const Style& style) {
        lines.push_back({{"Reason: ", theme.dim, {}}, {std::move(text), style, {}}});
    };
    if (!request.reason.empty()) lines.push_back({{printable(request.reason), theme.dim, {}}});
    // The loop has its own view of the note, so cutting "risk: " off its start leaves the request
    // untouched: "risk: deletes files" shows as "Reason: deletes files".
    for (std::string_view note : request.notes) {
        take_start(note, "risk: ");
        labelled(printable(note), theme.warning);
    }
    // The program's own reason is a fallback, used only if the request brought neither a reason
    // nor notes.
    if (lines.empty())
        if (std::string reason = own_reason(request.action); !reason.empty())
            labelled(std::move(reason), theme.text);
    return lines;
}

Line change_title(const policy::FileMutation& change, int columns, const Theme& theme) {
    const std::string_view verb = change.unchanged ? "Check" : change.edit ? "Edit" : "Write";
    const auto& preview = change.preview;
    const std::string path = printable(preview ? preview->path : change.path);
    // Without a slash rfind gives npos, and adding 1 wraps it to 0: the whole path is the name.
    const size_t name = path.rfind('/') + 1;
    Line title{{"  " + std::string(verb), theme.text, {}}}, counts;
    if (preview && (preview->additions || preview->deletions))
        counts = {{fmt::format(" +{}", preview->additions), theme.added_marker, {}},
                  {fmt::format(" -{}", preview->deletions), theme.removed_marker, {}}};
    // Where the room is short the counts go first, then the folders; never a part of the name.
    for (const Line& more : {counts, Line()}) {
        const int room = columns - 4 - static_cast<int>(verb.size()) - 1 - line_width(more);
        const std::string shown = end_of(path, room);
        // The path's size less the bytes kept after "…" is where the kept end starts; beyond the
        // name's start it would cut into the name. In "src/a.c" the name starts at 4: a room of 5
        // gives "…/a.c", which starts at 3 and is taken, a room of 3 gives "….c", which starts at
        // 5 and is not. If both rounds fail, the title is the verb alone.
        if (shown != path && path.size() - (shown.size() - std::min(shown.size(), kEllipsis.size())) > name)
            continue;
        if (room <= 0) continue;
        append(title, " " + shown, theme.text);
        title.insert(title.end(), more.begin(), more.end());
        break;
    }
    return fit_line(std::move(title), columns);
}

std::string end_of(std::string_view text, int columns) {
    if (display_width(text) <= columns) return std::string(text);
    size_t from = 0;
    // One column is kept for "…", and whole characters go from the front until the rest fits
    // beside it. A text that is too wide leaves only "…" in 1 column, and nothing in 0.
    while (from < text.size() && display_width(text.substr(from)) > columns - 1)
        from += width_step(text, from).size;
    return columns > 0 ? std::string(kEllipsis).append(text.substr(from)) : std::string();
}

}  // namespace zelk::tui
