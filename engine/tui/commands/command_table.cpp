/*
 * Keeps the table of slash commands and turns a typed line into a call. commands() gives the
 * entries this process has, and find_command, rest_of_command and parse_command search those, so a
 * command left out there can be neither found nor completed. parse_command yields a CommandLine,
 * which run_command runs at once, holds in the queue of a tab whose session is still on its way,
 * or answers with a notice on a subagent's screen. For a line that parses to nothing,
 * is_failed_command tells a mistyped command from a prompt, and failed_command_text has the words
 * for it.
 */
#include "engine/tui/commands/command_table.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <vector>

#include "base/contains.h"
#include "base/text/cut.h"
#include "engine/config/early_settings.h"
#include "engine/tui/accounts/account_commands.h"
#include "engine/tui/accounts/usage_panel.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/commands/agent_commands.h"
#include "engine/tui/commands/allowlist.h"
#include "engine/tui/commands/appearance.h"
#include "engine/tui/commands/copy.h"
#include "engine/tui/commands/help.h"
#include "engine/tui/commands/image_commands.h"
#include "engine/tui/commands/launch_words.h"
#include "engine/tui/commands/model_commands.h"
#include "engine/tui/commands/monitor_commands.h"
#include "engine/tui/commands/permission_commands.h"
#include "engine/tui/commands/rename.h"
#include "engine/tui/commands/sandbox.h"
#include "engine/tui/commands/session_commands.h"
#include "engine/tui/commands/status_panel.h"
#include "engine/tui/commands/workspace.h"
#include "engine/tui/diagnostics/report_commands.h"
#include "engine/tui/hooks/hook_desk.h"
#include "engine/tui/hooks/trust_command.h"
#include "engine/tui/mcp/mcp_commands.h"
#include "engine/tui/mods/mods_command.h"
#include "engine/tui/settings/settings_panel.h"
#include "engine/tui/settings/sounds.h"
#include "engine/tui/skills/skill_commands.h"

namespace zelk::tui {
namespace {

using std::string_view;

using Takes = CommandEntry::Argument;

// The order counts: menus list the entries this way, and rest_of_command completes to the first
// match. A usage must begin with the name, followed by a blank or nothing, because the help menu
// finds the entry again by the first word of its usage. The section must be one of
// command_sections, or help leaves the entry out. Fixed words that can follow go into arguments,
// and those that depend on the moment come from a function in words. A true at the end sets
// written_out.
constexpr CommandEntry kCommands[] = {
    {"/help", "", "/help", "show available slash commands", "General", run_help},
    {"/clear", "", "/clear", "start a fresh conversation while keeping managed processes", "General",
     run_clear},
    {"/new", "", "/new", "start a fresh session", "Session", run_new},
    {"/reset", "", "/reset", "reset the current session context", "Session", run_new},
    {"/resume", "", "/resume", "resume a saved session", "Session", run_resume},
    {"/launch", "", "/launch [profile]", "start another zelk instance on this host", "Session", run_launch,
     Takes::may, "", launch_words},
    {"/close", "", "/close", "close the zelk instance on screen", "Session", run_close},
    {"/agents", "", "/agents", "list the open agents and switch to one", "Session", run_agents},
    {"/rename", "", "/rename [title]", "rename the session, or name it again from recent messages", "Session",
     run_rename, Takes::may},
    {"/fork", "", "/fork", "fork the session before a prompt", "Session", run_fork},
    {"/login", "", "/login", "choose the model provider and how it signs in", "Account", run_login,
     Takes::may, "", login_words},
    {"/logout", "", "/logout [brantel|google|codex|grok] [--disconnect]", "sign out of a provider session",
     "Account", run_logout, Takes::may, "", logout_words},
    {"/provider", "", "/provider", "choose the model provider and how it signs in", "Account", run_provider,
     Takes::may, "", provider_words},
    {"/stats", "", "/stats", "show terminal rendering counters", "Account", run_stats},
    {"/usage", "", "/usage", "show your provider's usage and spend", "Account", run_usage},
    {"/status", "", "/status", "show runtime configuration and the session ID", "General", run_status},
    {"/image", "/img", "/image <path> (/img)", "attach an image by path", "Media", run_image, Takes::must},
    {"/images", "", "/images [clear]", "manage pending image attachments", "Media", run_images, Takes::may,
     "clear"},
    {"/model", "", "/model <id-or-query>", "choose what model and reasoning effort to use", "Model",
     run_model, Takes::may, "", model_words},
    {"/effort", "", "/effort [level]", "choose the reasoning effort for the current model", "Model",
     run_effort, Takes::may, "", effort_words},
    {"/permissions", "", "/permissions [ask|auto|full-access|reset]", "choose what zelk is allowed to do",
     "Security", run_permissions, Takes::may, "ask auto remember revoke full-access reset"},
    {"/allowlist", "",
     "/allowlist [view [effective|workspace|global]|[workspace|global] add|remove|reset ...]",
     "manage trusted commands, tools, and URLs", "Security", run_allowlist, Takes::may, "",
     [](Face&) { return allowlist_words(); }, true},
    {"/undo", "", "/undo", "undo the latest tracked file operation", "Session", run_undo},
    {"/mcp", "", "/mcp [list|show|add|remove|login|logout|approve|reject]",
     "manage MCP servers and their logins", "Extensions", run_mcp, Takes::may, "", mcp_words, true},
    {"/hook", "/hooks", "/hook [list|show|trust|untrust|enable|disable|test|log]",
     "list, trust, and test hooks", "Extensions", run_hook, Takes::may, "", hook_words, true},
    {"/mods", "", "/mods [list|show|add|update|enable|disable|remove]", "install and manage mods",
     "Extensions", run_mods, Takes::may, "", mods_words, true},
    {"/skills", "",
     "/skills [list|add|install|show|create|remove|path] [name|url|path] ($ opens skill search)",
     "browse and manage skills", "Extensions", run_skills, Takes::may,
     "list add install show create remove path"},
    {"/copy", "", "/copy [all|target]", "copy the latest reply or a named target from recent replies",
     "Session", run_copy, Takes::may, "", copy_words},
    {"/feedback", "", "/feedback", "open the zelk feedback form", "Product", run_feedback},
    {"/trace", "", "/trace", "save a private diagnostic trace as JSONL", "Product", run_trace},
    {"/compact", "", "/compact", "summarize context into a fresh window", "Session", run_compact},
    {"/settings", "", "/settings", "browse and update settings", "Appearance", run_settings, Takes::may},
    {"/credits", "/balance", "/credits (/balance)", "show gateway credits balance", "Account", run_credits},
    {"/paste", "", "/paste", "attach an image from the clipboard when supported", "Media", run_paste},
    {"/fast", "", "/fast [on|off]", "toggle Fast mode when supported", "Model", run_fast, Takes::may,
     "on off"},
    {"/ultrafast", "", "/ultrafast [on|off|status]", "request Ultrafast mode when supported", "Model",
     run_ultrafast, Takes::may, "on off status"},
    {"/statusline", "", "/statusline [context|session|workspace]", "toggle status line segments",
     "Appearance", run_statusline, Takes::may, "context session workspace"},
    {"/sound", "", "/sound [on|off|max]", "toggle sounds and terminal bells", "Appearance", run_sound,
     Takes::may, "on off max"},
    {"/theme", "", "/theme [name]", "choose the color theme", "Appearance", run_theme, Takes::may, "",
     theme_words},
    {"/workspace", "", "/workspace [list|add PATH|remove PATH|clear]",
     "manage additional workspace directories", "Workspace", run_workspace, Takes::may,
     "list add remove clear"},
    {"/shell", "", "/shell reload", "reload shell startup files for commands", "Workspace", run_shell,
     Takes::must, "reload"},
    {"/sandbox", "", "/sandbox setup", "choose the Brantel team and project for remote commands", "Workspace",
     run_sandbox, Takes::may, "setup"},
    {"/monitor", "", "/monitor [list|stop <id>]", "list or stop running monitors", "Extensions", run_monitor,
     Takes::may, "", monitor_words},
    {"/trust", "", "/trust [yes]", "trust this folder's hooks and .mcp.json servers, after a list of each",
     "Extensions", run_trust, Takes::may, "yes"},
    {"/version", "", "/version", "show the zelk version", "General", run_version},
    {"/quit", "/exit", "/quit", "exit the interactive shell", "General", run_quit},
};

// What somebody may still type, though it isn't there.
struct Gone {
    string_view name, why;
};
// Searched by the first word of a line. /mods is in kCommands as well: commands() drops it while
// mods are off, and then a typed /mods finds its reason here.
constexpr Gone kGone[] = {{"/setup", "/setup was removed; use /provider"}, {"/mods", config::kModsAreOff}};

// The result is a view into the same characters, so it lives no longer than they do.
string_view trimmed(string_view text, string_view blanks) {
    size_t first = text.find_first_not_of(blanks);
    // The text is empty or all blanks. Without this, substr would get npos as its start and throw.
    if (first == string_view::npos) return {};
    // Both ends are indexes, hence the plus one: in " ab " the first is 1 and the last 2, so the
    // length is 2.
    return text.substr(first, text.find_last_not_of(blanks) - first + 1);
}

}  // namespace

// The list is built on the first call and then stays, so a later change of mods_enabled() has no
// effect on it. As the vector never changes after that, the pointers that find_command gives and a
// CommandLine holds stay good.
std::span<const CommandEntry> commands() {
    static const std::vector<CommandEntry> there = [] {
        std::vector<CommandEntry> entries;
        std::ranges::copy_if(kCommands, std::back_inserter(entries), [](const CommandEntry& entry) {
            // The entry is known by its function, not by its name.
            return entry.run != run_mods || config::mods_enabled();
        });
        return entries;
    }();
    return there;
}

// The match is exact, with the slash and in the same case: "/img" finds /image, but "img" and
// "/IMG" find nothing.
const CommandEntry* find_command(string_view name) {
    // Many entries have an empty alias, which an empty name would match.
    if (name.empty()) return nullptr;
    const auto found = std::ranges::find_if(
        commands(), [&](const CommandEntry& entry) { return entry.name == name || entry.alias == name; });
    return found == commands().end() ? nullptr : &*found;
}

// The result is a view into the table's own text. The table's order decides between several
// matches: "/mo" gives "del", since /model stands before /mods and /monitor, and "/ex" gives "it"
// from the alias /exit.
string_view rest_of_command(string_view word) {
    // A slash alone would fit the very first entry, so completion waits for one more character.
    if (word.size() < 2) return {};
    for (const CommandEntry& entry : commands())
        for (string_view name : {entry.name, entry.alias})
            if (name.size() > word.size() && name.starts_with(word)) return name.substr(word.size());
    return {};
}

// For "/rename  my title " end is 7, which leaves /rename and the argument "my title". That
// argument is a view into the line, so the line's text must outlive the CommandLine. Takes::must
// isn't enforced here: "/image" alone parses, with an empty argument that its function has to deal
// with.
std::optional<CommandLine> parse_command(string_view line) {
    line = trimmed(line, " \t\r\n");
    // A single word makes find_first_of give npos. min turns that into the size, which keeps
    // line.substr(end) in range and empty.
    size_t end = std::min(line.find_first_of(" \t"), line.size());
    const CommandEntry* command = find_command(line.substr(0, end));
    // In "/help me" end is 5 and the size 8, and /help takes no argument, so the line is no
    // command.
    if (!command || (end < line.size() && command->argument == Takes::none)) return std::nullopt;
    return CommandLine{command, trimmed(line.substr(end), " \t")};
}

// An alias has become the entry's main name by now, so the lists of names below need only main
// names: /exit is checked as /quit.
void run_command(Face& face, const CommandLine& line) {
    const Agents& agents = face.agents;
    // While a session is on its way here, what is typed is meant for that one, but for what is about the
    // screen, the draft, or which session it is to be.
    AgentTab& next = agents.for_prompts();
    // Either prompts go to another tab than the one shown, or the shown one has no open session
    // yet and is opening it.
    const bool waits = &next != &agents.shown() || (!next.is_open() && next.opening().running());
    // The command is put together as a line again, such as "/effort high", and is_command marks it
    // as more than a plain prompt. With no room in the queue it goes on and runs now. A new
    // command about the screen, the draft or the choice of session belongs in this list, or it
    // will be held back too.
    if (waits && next.queue().has_room() &&
        !is_one_of(line.command->name, {"/agents", "/clear", "/close", "/copy", "/help", "/image", "/images",
                                        "/launch", "/new", "/paste", "/quit", "/reset", "/resume"}))
        return next.queue().hold(
            {.prompt = {.text = fmt::format("{}{}{}", line.command->name, line.argument.empty() ? "" : " ",
                                            line.argument)},
             .is_command = true});
    // When the top agent isn't the one shown, a subagent is on the screen.
    const AgentId top = agents.top_id();
    const string_view name = line.command->name;
    // They change which conversation an agent of the person's has, and a subagent's is its parent's affair.
    if (top == agents.shown_id() || !is_one_of(name, {"/clear", "/new", "/reset", "/resume", "/compact"}))
        return line.command->run(face, line.argument);
    // From here on nothing runs: the person only learns whose screen the command works on.
    const std::string owner = agents.name_of(top);
    say(agents.shown(), Notice::Tone::info, "subagent",
        fmt::format("{} works on {}'s screen. Press ↓ and pick {} to go back.", name, owner, owner));
}

// With several words, the first must be a known or a gone name: "/setup now" counts, "/hlep me"
// doesn't. A single word need only start with a slash and have no second one, so "/etc/hosts" is a
// prompt. An empty line is no failed command either.
bool is_failed_command(string_view line) {
    line = trimmed(line, " \t\r\n");
    const size_t end = line.find_first_of(" \t\r\n");
    const string_view word = line.substr(0, end);
    // A known name can fail as well: "/undo it all" is refused by parse_command, because /undo
    // takes no argument.
    if (end != string_view::npos) return contains(kGone, word, &Gone::name) || find_command(word) != nullptr;
    return line.starts_with('/') && line.find('/', 1) == string_view::npos;
}

// Doesn't check that the line has failed, so ask is_failed_command first. Whatever isn't in kGone
// gets the general answer, while "/setup now" gets the reason kept for /setup.
string_view failed_command_text(string_view line) {
    line = trimmed(line, " \t\r\n");
    const auto gone = std::ranges::find(kGone, line.substr(0, line.find_first_of(" \t\r\n")), &Gone::name);
    return gone == std::end(kGone) ? "Unknown command. Try /help." : gone->why;
}

}  // namespace zelk::tui
