/*
 * Starts the choice of where remote commands run by handing the agent a written task. The code
 * gathers the facts (current settings, last destination, how to call this program) into one prompt
 * and submits it as if the person had typed it. It saves nothing itself: the prompt tells the
 * agent to ask and then to run the config commands.
 */
#include "engine/tui/commands/sandbox.h"

#include <fmt/format.h>

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/process/environment.h"
#include "base/text/display.h"
#include "base/text/shell_quote.h"
#include "engine/config/active_settings.h"
#include "engine/tools/remote/setup/config.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/open_agent.h"

namespace zelk::tui {
namespace {

using Tone = Notice::Tone;

// 256 << 10 is 262144 bytes, the limit passed when the file is read.
constexpr size_t kMostConfig = 256 << 10;

// "team / project", as the person has agreed to them lately.
std::string last_destination() {
    // An unreadable file, one that does not parse and one without a remote part all end as "none
    // yet". This is only a fact for the prompt, so no error is raised.
    const auto text = read_file(state_path("sandbox/config.json"), kMostConfig);
    const auto config =
        text ? tools::remote::parse_sandbox_config(*text, home_folder()) : std::unexpected(text.error());
    if (!config || !config->remote) return "none yet";
    return printable(config->remote->team_slug) + " / " + printable(config->remote->project_name);
}

std::string prompt_for(const config::Settings& settings) {
    // The words "not set" matter: the prompt below explains what happens "when sandbox_team is not
    // set", and the agent matches the two.
    const auto value = [](const std::string& text) { return text.empty() ? "not set" : printable(text); };
    // The agent will paste this into a shell, so a path with a space in it must come quoted to
    // stay one word. Without a path the plain name is used.
    const std::string program = own_program_to_keep();
    const std::string zelk = program.empty() ? "zelk" : printable(shell_quote(program));
    // Seven places to fill, in order: team, project, last destination, then the program four
    // times, once for each config command. A change to the text must keep the arguments in step.
    return fmt::format(
        "Help me choose where zelk runs remote shell commands: the Brantel team and project of zelk's remote "
        "runner.\n"
        "Current settings:\n"
        "- sandbox_team: {}\n"
        "- sandbox_project: {}\n"
        "- Last destination used: {}\n"
        "When sandbox_team is not set, zelk finds the team itself (from the Brantel CLI's current team or "
        "the account's default team) and uses project zelk-sandbox when sandbox_project is not set; do not "
        "guess the CLI's current team or inspect Brantel CLI files yourself.\n"
        "1. Show my current choice from the facts above.\n"
        "2. If the Brantel CLI is installed, list my teams with `brantel teams ls`, and ask me with the ask "
        "tool which team to use, with keeping the current choice as one option.\n"
        "3. Then list the projects of that one team with `brantel project ls --scope <team>`, and ask me "
        "which project to use, with zelk-sandbox as one option. If a Brantel command waits for a login, stop "
        "it and ask me instead.\n"
        "4. Save my answer with `{} config set sandbox_team <slug>` and `{} config set sandbox_project "
        "<name>`, or go back to the defaults with `{} config unset sandbox_team` and `{} config unset "
        "sandbox_project`.\n"
        "zelk asks me again before it first copies a repository to a team or project I have not used.",
        value(settings.sandbox_team), value(settings.sandbox_project), last_destination(), zelk, zelk, zelk,
        zelk);
}

}  // namespace

void run_sandbox(Face& face, std::string_view argument) {
    AgentTab* tab = ready_agent(face);
    if (!tab) return;
    // The match is exact, so "Setup" or a trailing space gets the usage line.
    if (argument != "setup") return say(*tab, Tone::error, {}, "usage: /sandbox setup");
    // One snapshot serves both the check and the prompt, so they cannot disagree.
    const auto now = face.settings->now();
    if (!now->settings.sandbox_execution)
        return say(
            *tab, Tone::info, "sandbox",
            "Remote commands are off. Turn them on with `zelk config set experimental.sandbox_execution "
            "true`.");
    // A parent other than 0 marks a subagent, which is sent back to main instead of getting the
    // task.
    if (face.agents.parent_of(face.agents.shown_id()) != 0)
        return say(*tab, Tone::info, "subagent",
                   "This command works on main's screen. Go back to main to run it.");
    tab->submit({.text = prompt_for(now->settings)});
}

}  // namespace zelk::tui
