#include "engine/tui/commands/command_table.h"

#include <algorithm>

namespace zelk::tui {
namespace {

using std::string_view;

constexpr CommandEntry kCommands[] = {
    {Command::help, "/help", "", "/help", "show available slash commands", "General"},
    {Command::new_, "/new", "/clear", "/new", "start a fresh session", "Session"},
    {Command::fork, "/fork", "", "/fork", "fork the session before a prompt", "Session"},
    {Command::resume, "/resume", "", "/resume", "resume a saved session", "Session"},
    {Command::status, "/status", "", "/status", "show runtime configuration and the session ID", "General"},
    {Command::image, "/image", "/img", "/image <path> (/img)", "attach an image by path", "Media", true, "",
     true},
    {Command::images, "/images", "", "/images [clear]", "manage pending image attachments", "Media", true,
     "clear"},
    {Command::model, "/model", "", "/model <id-or-query>", "choose what model and reasoning effort to use",
     "Model", true},
    {Command::effort, "/effort", "", "/effort [level]", "choose the reasoning effort for the current model",
     "Model", true},
    {Command::fast, "/fast", "", "/fast [on|off]", "toggle Fast mode", "Model", true, "on off"},
    {Command::ultrafast, "/ultrafast", "", "/ultrafast [on|off|status]", "toggle Ultrafast mode", "Model",
     true, "on off status"},
    {Command::permissions, "/permissions", "", "/permissions [ask|auto|full-access|reset]",
     "choose what zelk is allowed to do", "Security", true, "ask auto remember revoke full-access reset"},
    {Command::allowlist, "/allowlist", "", "/allowlist [view|add|remove|reset]",
     "view or edit persistent allow rules", "Security", true},
    {Command::copy, "/copy", "", "/copy [all|target]",
     "copy the latest reply or a named target from recent replies", "Session", true},
    {Command::compact, "/compact", "", "/compact", "summarize context into a fresh window", "Session"},
    {Command::paste, "/paste", "", "/paste", "attach an image from the clipboard when supported", "Media"},
    {Command::statusline, "/statusline", "", "/statusline [context|session|workspace]",
     "toggle status line segments", "Appearance", true, "context session workspace"},
    {Command::theme, "/theme", "", "/theme [name]", "choose the color theme", "Appearance", true},
    {Command::version, "/version", "", "/version", "show the zelk version", "General"},
    {Command::quit, "/quit", "/exit", "/quit", "exit the interactive shell", "General"},
};

string_view trimmed(string_view text, string_view blanks) {
    size_t first = text.find_first_not_of(blanks);
    if (first == string_view::npos) return {};
    return text.substr(first, text.find_last_not_of(blanks) - first + 1);
}

}  // namespace

std::span<const CommandEntry> commands() { return kCommands; }

const CommandEntry* find_command(string_view name) {
    if (name.empty()) return nullptr;
    const CommandEntry* found = std::ranges::find_if(
        kCommands, [&](const CommandEntry& entry) { return entry.name == name || entry.alias == name; });
    return found == std::end(kCommands) ? nullptr : found;
}

string_view rest_of_command(string_view word) {
    if (word.size() < 2) return {};
    for (const CommandEntry& entry : kCommands)
        for (string_view name : {entry.name, entry.alias})
            if (name.size() > word.size() && name.starts_with(word)) return name.substr(word.size());
    return {};
}

std::optional<CommandLine> parse_command(string_view line) {
    line = trimmed(line, " \t\r\n");
    size_t end = std::min(line.find_first_of(" \t"), line.size());
    const CommandEntry* command = find_command(line.substr(0, end));
    if (!command || (end < line.size() && !command->takes_argument)) return std::nullopt;
    return CommandLine{command, trimmed(line.substr(end), " \t")};
}

bool is_failed_command(string_view line) {
    line = trimmed(line, " \t\r\n");
    const size_t end = line.find_first_of(" \t\r\n");
    if (end != string_view::npos) return find_command(line.substr(0, end)) != nullptr;
    return line.starts_with('/') && line.find('/', 1) == string_view::npos;
}

}  // namespace zelk::tui
