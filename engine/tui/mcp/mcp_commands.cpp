/*
 * Carries out /mcp: the typed line is split into words, which either go to a `zelk mcp` command
 * or, if there are none, open the server panel. McpDesk follows the command's output to learn
 * which server is being signed in to and at which page, and forgets both when the command ends.
 * Then it reads the folder's configuration again, since the command may have changed it.
 * mcp_words() offers the verbs and the fitting server names for completion.
 */
#include "engine/tui/mcp/mcp_commands.h"

#include "base/crypto/hash.h"
#include "base/text/cut.h"
#include "base/text/plain_name.h"
#include "engine/extensions/mcp/runtime/status_words.h"
#include "engine/policy/shell_tokens.h"
#include "engine/tools/mcp/folder_servers.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/open_agent.h"
#include "engine/tui/app/own_command.h"
#include "engine/tui/mcp/server_panel.h"
#include "engine/tui/menus/slash_palette.h"
#include "engine/tui/view/layer.h"

namespace zelk::tui {
namespace {

using namespace extensions::mcp;
using Tone = Notice::Tone;

}  // namespace

// jobs_ is the last member and so is destroyed first, before the strings and the counter that its
// callbacks use through `this`.
McpDesk::McpDesk(Face& face) : face_(face), jobs_(face.loop) {}

// Asked anew each time, because another tab may be shown by then. The shared pointer keeps the
// servers alive for a job that outlasts the tab.
std::shared_ptr<tools::FolderServers> McpDesk::servers() const {
    const AgentTab& tab = face_.agents.shown();
    return tab.is_open() ? tab.workshop().servers : nullptr;
}

void McpDesk::look_again() {
    auto servers = this->servers();
    if (!servers) return;
    auto started = jobs_.start("mcp-config", [this, servers](const Cancel&) -> Jobs::Done {
        // refresh() runs in the capture, so it is the job that does the reading; the returned
        // function only lowers the count and reports.
        return [this, notice = servers->refresh()] {
            --looking_;
            if (!notice.empty()) say(face_.agents.shown(), Tone::warning, "mcp", notice);
        };
    });
    // A count and not a flag, as several looks may overlap. A job that didn't start adds nothing,
    // since nothing would take it off again.
    looking_ += started.has_value();
}

void McpDesk::run(const std::vector<std::string>& words, std::string_view seen) {
    OwnCommand command{.about = "mcp", .words = {"mcp"}, .in_session = "ZELK_MCP_IN_SESSION"};
    command.words.insert(command.words.end(), words.begin(), words.end());
    if (!seen.empty()) command.environment.push_back("ZELK_MCP_SEEN=" + sha256_hex(seen));
    if (words.size() > 1 && words[0] == "login") signing_in_ = words.back();
    command.said = [this](std::string_view text) {
        // A server that was just added is signed in to at once.
        if (const size_t end = text.find(" needs a login.\n"); end != text.npos) {
            const std::string_view until = text.substr(0, end);
            // The name is the last line before the phrase: "Added.\nfiles needs a login.\n" gives
            // "files". Without a line break rfind() gives npos, and adding 1 makes it 0, the start
            // of the text.
            signing_in_ = until.substr(until.rfind('\n') + 1);
        }
        const size_t at = text.find("http");
        if (signing_in_.empty() || at == text.npos || !page_.empty()) return;
        // The first address wins until the command ends. If no blank or line break follows, the
        // length is huge and substr() cuts it to the end of the text.
        page_ = text.substr(at, text.find_first_of(" \n", at) - at);
    };
    // Done whether or not the command succeeded, as a failed one may have changed something too.
    command.ended = [this](bool) {
        signing_in_.clear();
        page_.clear();
        look_again();
    };
    run_own_command(face_, jobs_, std::move(command));
}

void run_mcp(Face& face, std::string_view typed) {
    auto& desk = face.kept<McpDesk>();
    // Null means that the line couldn't be split; an empty list is a plain /mcp.
    const auto words = policy::shell_tokens(typed);
    if (!words)
        return say(face.agents.shown(), Tone::warning, "mcp",
                   "/mcp: that command line has an unmatched quote or a character zelk doesn't take here.");
    if (!words->empty()) return desk.run(*words);
    // Only the panel needs an agent that is ready; commands with words were already run above.
    if (!ready_agent(face)) return;
    desk.look_again();
    open_server_panel(face);
}

std::vector<PaletteWord> mcp_words(Face& face) {
    std::vector<PaletteWord> words{
        {.name = "list", .detail = "configured servers"},
        {.name = "show", .detail = "connect to a server and list its tools", .goes_on = true},
        {.name = "add", .detail = "add a server", .goes_on = true},
        {.name = "remove", .detail = "remove a server and its login", .goes_on = true},
        {.name = "login", .detail = "sign in to an HTTP server", .goes_on = true},
        {.name = "logout", .detail = "sign out of an HTTP server", .goes_on = true},
        {.name = "approve", .detail = "approve a project server", .goes_on = true},
        {.name = "reject", .detail = "reject a project server", .goes_on = true}};
    const auto servers = face.kept<McpDesk>().servers();
    if (!servers) return words;
    for (const ServerState& server : servers->states()) {
        if (!is_plain_name(server.entry.name, std::string::npos)) continue;  // it would need quotes
        const PaletteWord word{.name = server.entry.name, .detail = status_phrase(server)};
        for (PaletteWord& verb : words) {
            // Matches login and logout, and would match any verb added later that begins with
            // "log".
            const bool remote = verb.name.starts_with("log"),
                       project = is_one_of(verb.name, {"approve", "reject"});
            // A project's stdio server is offered for show, remove, approve and reject; a server
            // over HTTP from elsewhere for show, remove, login and logout.
            if (is_one_of(verb.name, {"list", "add"}) ||
                (remote && server.entry.transport == Transport::stdio) ||
                (project && server.entry.source != Source::project))
                continue;
            verb.next.push_back(word);
        }
    }
    return words;
}

}  // namespace zelk::tui
