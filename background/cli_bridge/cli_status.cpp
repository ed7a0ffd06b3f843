#include "background/cli_bridge/cli_status.h"

#include <vector>

#include "base/json/json.h"
#include "base/process/child.h"
#include "base/sync/thread.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"

namespace zelk::background {
namespace {

constexpr AgentCli kAgentClis[] = {
    {"Claude Code", "claude", "claude auth login", "https://docs.claude.com/en/docs/claude-code/setup",
     "Connect with the official Claude Code CLI"_t, "auth status"},
    {"Antigravity", "agy", "agy login", "https://antigravity.google/download",
     "Install and connect with the official Antigravity CLI"_t, "models"},
    {"OpenCode", "opencode", "opencode auth login", "https://opencode.ai/docs/",
     "Connect with the official OpenCode CLI"_t, "auth list"},
    {"Muse Code", "muse", "muse auth set", "", "Connect with the official Muse Code CLI"_t, "auth status"}};

AgentCliStatus ask(const AgentCli& cli, const std::string& path, const Cancel& stop) {
    Command command{.argv = {path}};
    for (std::string_view word : split(cli.status_words, ' ')) command.argv.emplace_back(word);
    command.environment = agent_cli_environment(path);
    const auto answer = run(std::move(command), {.deadline = Deadline::in_ms(10'000)}, stop);
    AgentCliStatus status;
    if (!answer || !answer->end.ok()) return status;
    const std::string said = lower_ascii(answer->out + answer->err);
    const auto told = json::Document::parse(answer->out);
    const bool denies = told && told->root()["loggedIn"].boolean() == false;
    status.signed_in = !denies && !trim(answer->out).empty() && !said.contains("not logged in") &&
                       !said.contains("not signed in") && !said.contains("0 credentials");
    for (std::string_view name : {"email", "subscriptionType"})
        if (told && !(*told)[name].text().empty()) status.account = one_line((*told)[name].text(), 60);
    return status;
}

}  // namespace

std::span<const AgentCli> agent_clis() { return kAgentClis; }

void ask_agent_clis(AgentPrograms programs, const TellAgentCli& tell, const Cancel& stop) {
    std::vector<Thread> threads;
    for (const AgentCli& cli : kAgentClis) {
        const std::string path = programs.resolve_cli_path(cli.program);
        if (path.empty()) continue;
        tell(cli.program, {});
        auto thread = Thread::start("zelk-cli-status", [&, path, programs]() mutable {
            AgentCliStatus status = ask(cli, path, stop);
            tell(cli.program, status);
            const bool lists = status.signed_in && cli.program == names_of(CliKind::antigravity).program;
            if (!lists || stop.requested()) return;
            status.models = programs.models(CliKind::antigravity).size();  // may take long
            tell(cli.program, std::move(status));
        });
        if (thread) threads.push_back(std::move(*thread));
    }
}

}  // namespace zelk::background
