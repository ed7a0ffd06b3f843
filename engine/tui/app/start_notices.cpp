/*
 * Words what a person reads as a session starts: the notices above the first prompt, the summary
 * of what the model is given, and the window's title. The functions read the settings, the
 * workspace path and the session handed to them and return finished texts; showing those is left
 * to the caller. Long lists are cut, and parts that aren't there yet get words of their own
 * instead of a gap.
 */
#include "engine/tui/app/start_notices.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/text/cut.h"
#include "base/version.h"
#include "engine/agent/context/base_prompt.h"
#include "engine/agent/events.h"
#include "engine/agent/session.h"
#include "engine/config/profiles/profile.h"
#include "engine/config/words.h"
#include "engine/extensions/mcp/runtime/status_words.h"
#include "engine/extensions/skills/skill_catalog.h"
#include "engine/extensions/skills/skill_words.h"
#include "engine/tools/mcp/folder_servers.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/screen/tape.h"

namespace zelk::tui {
namespace {

using Tone = Notice::Tone;

// "/home/me/src" gives "src", and a path without a slash is taken whole, because npos + 1 is 0.
// "/" and "src/" leave nothing after the last slash and give "workspace".
std::string folder_name(const std::string& path) {
    const std::string name = path.substr(path.rfind('/') + 1);
    return name.empty() ? "workspace" : name;
}

}  // namespace

std::vector<Notice> start_notices(const config::LoadedSettings& settings, const std::string& workspace,
                                  bool resumes) {
    std::vector<Notice> notices;
    if (!resumes)
        notices.push_back(
            {.title = {},
             .text = fmt::format("zelk v{} {} · / commands · @ files · $ skills · ctrl+o transcript",
                                 ZELK_VERSION, folder_name(workspace)),
             .extra = {}});
    if (std::string warning = tape::take_warning(); !warning.empty())
        notices.push_back(
            {.tone = Tone::warning, .title = "recording", .text = std::move(warning), .extra = {}});
    // Collects the problems that don't get a notice of their own, so that many of them take up one
    // notice at the end.
    Texts problems;
    for (const config::SettingsProblem& problem : settings.problems) {
        using Code = config::SettingsProblem::Code;
        std::string text = config::problem_text(problem);
        // A problem without words is left out here, before the count, so the number told matches
        // the lines listed.
        if (text.empty()) continue;
        switch (problem.code) {  // of the settings as they hold, nothing of them was left out
            case Code::access_narrowed:
            case Code::connection_warning:
            case Code::mod_connection_problem:
                notices.push_back(
                    {.tone = Tone::note, .title = "note", .text = std::move(text), .extra = {}});
                break;
            case Code::proxy_ignored:
            case Code::gateway_base_url_ignored:
                notices.push_back(
                    {.tone = Tone::warning, .title = "note", .text = std::move(text), .extra = {}});
                break;
            default: problems.push_back(std::move(text));
        }
    }
    // A single problem is told in full. With three, the notice says "3 configuration issues" and
    // carries the texts as its extra, one on each line.
    const size_t count = problems.size();
    if (count == 1)
        notices.push_back({.tone = Tone::warning, .title = "config", .text = problems[0], .extra = {}});
    else if (count > 1)
        notices.push_back({.tone = Tone::warning,
                           .title = "config",
                           .text = fmt::format("{} configuration issues", count),
                           .extra = join(problems, "\n")});
    return notices;
}

agent::SessionText model_gets(const agent::AgentSession& session, const ModelChoice& model) {
    constexpr size_t kMostTools = 8, kMostServers = 10;
    // With 10 names and a limit of 8, more is 10 - 8 = 2: the first 8 stay and ", +2 more"
    // follows. With 3 names, min() makes more 0 and nothing is cut.
    auto list = [](Texts names, size_t most) {
        const size_t more = names.size() - std::min(names.size(), most);
        names.resize(names.size() - more);
        return join(names, ", ") + (more ? fmt::format(", +{} more", more) : "");
    };
    const agent::AgentSetup& setup = session.setup;
    // A profile's prompt goes before the session's base prompt, and the built-in one is used when
    // both are empty. An empty prompt in a profile thus counts as none.
    const std::string_view prompt = setup.profile && !setup.profile->prompt.empty() ? setup.profile->prompt
                                    : !setup.base_prompt.empty()                    ? setup.base_prompt
                                                                 : agent::terminal_base_prompt();
    Texts tools, servers;
    // A session may have no tools, skills or servers set, so each pointer is tested before use; no
    // tools then reads as 0.
    if (setup.tools)
        for (const tools::Tool& tool : *setup.tools) tools.push_back(tool.definition.name);
    // Null both without a skills object and while it has no catalog to give; either way the text
    // says "still loading".
    const auto skills = session.workshop.skills ? session.workshop.skills->now() : nullptr;
    if (session.workshop.servers)
        for (const auto& server : session.workshop.servers->states())
            servers.push_back(
                fmt::format("{} ({})", server.entry.name, extensions::mcp::status_phrase(server, true)));
    // The size is in bytes, which is more than the number of characters once the prompt goes
    // beyond ASCII.
    std::string rest =
        fmt::format("system prompt: {} bytes\ntools the model can use: {}", prompt.size(), tools.size());
    if (!tools.empty()) rest += " (" + list(tools, kMostTools) + ")";
    rest += skills ? fmt::format("\nskills the model can open: {}", skills->told.size())
                   : "\nskills: still loading";
    if (skills && !skills->problems.empty()) rest += "\n" + extensions::words_for_problems(skills->problems);
    rest += "\nMCP servers: ";
    // Each server counts as one name together with its status, so the limit of 10 is for servers,
    // not words.
    rest += servers.empty() ? "none" : list(servers, kMostServers);
    return {
        .kind = agent::SessionText::Kind::aside,
        .text = fmt::format("provider: {} · model: {} · effort: {}", config::provider_word(model.provider),
                            model.model, model.effort.empty() ? "auto" : model.effort),
        .label = "session",
        .detail = std::move(rest)};
}

std::string window_title(const std::string& workspace) {
    return fmt::format("zelk v{} | {}", ZELK_VERSION, folder_name(workspace));
}

}  // namespace zelk::tui
