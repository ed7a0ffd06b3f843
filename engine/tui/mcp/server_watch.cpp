/*
 * Starts the folder's servers in the background and reports on them in two ways: notices in the
 * shown tab, and one line of news for the last row. follow() connects as soon as the desk has
 * servers, then keeps the newest snapshot in seen_ and notes what the person has already been
 * shown. news() only reads that state and picks what is still worth saying. A login that was
 * refused is treated apart from other needs, as it stays in the news after a prompt was sent.
 */
#include "engine/tui/mcp/server_watch.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "base/sync/deadline.h"
#include "base/text/counted.h"
#include "base/text/display.h"
#include "engine/extensions/folder_trust.h"
#include "engine/extensions/mcp/runtime/servers.h"
#include "engine/extensions/mcp/runtime/status_words.h"
#include "engine/tools/mcp/folder_servers.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/loop.h"
#include "engine/tui/mcp/mcp_commands.h"

namespace zelk::tui {
namespace {

using namespace extensions::mcp;
using Tone = Notice::Tone;

constexpr int64_t kSettleMs = 10'000;  // in which servers may still be on their way
// Both are limits in bytes, not in columns: one for the news line, one for a server's name in a
// notice.
constexpr size_t kNewsBytes = 120, kNameBytes = 160;

// Needing a sign-in isn't enough: the login or its renewal must have been turned down. A server
// that was never logged in to doesn't count.
bool was_refused(const ServerState& server) {
    const ServerStatus& status = server.status;
    return status.needs_sign_in && (status.login_problem == LoginProblem::login_refused ||
                                    status.login_problem == LoginProblem::renewal_refused);
}

// Tells whether waiting a little may still settle things. A server that already needs attention
// doesn't count, so it can't hold back the news by trying on.
bool settles(const ServerState& server) {
    const ServerStatus& status = server.status;
    return server.entry.held == Held::no && !status.needs_sign_in && !needs_attention(server) &&
           (status.phase == ServerPhase::connecting || status.phase == ServerPhase::retrying);
}

// What the last row says of them: one that needs somebody, or how many do; mostly nothing.
struct ServerNewsLine {
    std::vector<ServerState> servers;  // that may be named
    std::string signing_in;
    size_t config_problems{}, connecting{};
};
// The first case that applies wins: a sign-in under way, one server by name, several as a number,
// config problems, then how many are connecting. With none of them the line is empty.
std::string server_news_line(const ServerNewsLine& line) {
    std::string text;
    std::vector<const ServerState*> wanting;
    for (const ServerState& server : line.servers)
        if (needs_attention(server)) wanting.push_back(&server);
    if (!line.signing_in.empty()) {
        text = "Signing in to " + line.signing_in + " · /mcp";
    } else if (wanting.size() == 1) {
        const ServerState& server = *wanting.front();
        // Such a server needs attention although it is still trying, so its passing phase would
        // mislead; "keeps failing" is said instead.
        const bool tries = !server.status.needs_sign_in && (server.status.phase == ServerPhase::connecting ||
                                                            server.status.phase == ServerPhase::retrying);
        const bool runs = server.entry.held == Held::no;
        text =
            server.entry.name + " " + (runs && tries ? "keeps failing" : status_phrase(server)) + " · /mcp";
    } else if (!wanting.empty()) {
        text = fmt::format("{} MCP need attention · /mcp", wanting.size());
    } else if (line.config_problems) {
        text = fmt::format("MCP config has {} · /mcp list", counted(line.config_problems, "problem"));
    } else if (line.connecting) {
        text = fmt::format("MCP: connecting {}", line.connecting);
    }
    return cut_printable(text, kNewsBytes);
}

// The background job works on its own copies of the servers pointer and the folder, and leaves the
// members to the function it returns. Keep it that way when adding to it.
class ServerWatch : public Feature {
public:
    explicit ServerWatch(Face& face)
        : face_(face), desk_(face.kept<McpDesk>()), settled_(face.loop, [] {}), jobs_(face.loop) {}

    void follow() override {
        // The desk may have no servers yet, so this asks on each call until it does. servers_
        // stays set from then on, which makes connect() run once.
        if (!servers_ && (servers_ = desk_.servers())) connect();
        if (!servers_) return;
        const ServerStates now = servers_->states();
        // seen_ is empty at first and so differs from any snapshot: the first one is looked
        // through for logins as well.
        if (std::exchange(seen_, now) != now) tell_of_logins(*now);
        // Whoever sends a prompt has seen what was said until then.
        const bool runs = face_.agents.shown().running();
        // True just when a run begins, not while it lasts. Names are added to known_ and not taken
        // out again, so a server seen once stays out of the news, unless its login is refused.
        if (!std::exchange(ran_, runs) && runs)
            for (const ServerState& server : *now)
                if (needs_attention(server) && !was_refused(server)) known_.insert(server.entry.name);
        said_ |= runs;
    }

    std::string news() const override {
        if (!seen_) return {};
        ServerNewsLine line{.servers = {}, .signing_in = desk_.signing_in()};
        // Connected at 5,000 ms, a server that is still retrying at 12,000 holds the names back,
        // as 7,000 is below the limit; from 15,000 on they are shown regardless.
        const bool fresh = monotonic_ms() - connected_ms_ < kSettleMs;
        const bool wait = fresh && std::ranges::any_of(*seen_, settles);
        for (const ServerState& server : *seen_) {
            const ServerStatus& status = server.status;
            // Adds one or zero. A server that was ready before isn't counted, so a reconnect
            // passes without a word here.
            line.connecting +=
                status.phase == ServerPhase::connecting && !status.has_been_ready && !needs_attention(server);
            // A refused login gets past known_, but not past the wait.
            if (!wait && (was_refused(server) || !known_.contains(server.entry.name)))
                line.servers.push_back(server);
        }
        // Config problems are news until the first run, as said_ is never set back.
        if (!wait && !said_) line.config_problems = servers_->problems();
        return server_news_line(line);
    }

private:
    // Command servers start on demand: only the others are looked at.
    void connect() {
        connected_ms_ = monotonic_ms();
        // Watching begins before the job is started, so that changes made by its refresh wake the
        // loop too.
        watch_ = servers_->watch([&loop = face_.loop] { loop.post([] {}); });
        (void)jobs_.start(
            "mcp-servers", [this, servers = servers_, folder = face_.workspace](const Cancel&) -> Jobs::Done {
                // Refreshing comes first: the catalog and the states read below are meant to be
                // those it leaves behind.
                std::string notice = servers->refresh();
                if (const auto catalog = servers->catalog())
                    for (const ServerState& server : servers->states())
                        if (server.entry.held == Held::no && server.entry.transport != Transport::stdio)
                            catalog->servers().wake(server.entry.name);
                const bool waits = extensions::look_at_folder(folder, false).waits();
                return [this, notice = std::move(notice), waits] {
                    // Nothing else may happen when the settling time ends, so this wakes the loop
                    // for another look at the news. It counts from the end of the job, later than
                    // connected_ms_, so the wait is over by then.
                    if (!servers_->states()->empty()) settled_.at(Deadline::in_ms(kSettleMs));
                    AgentTab& tab = face_.agents.shown();
                    if (!notice.empty()) say(tab, Tone::warning, "mcp", notice);
                    if (waits)
                        say(tab, Tone::info, {},
                            "This repo contains .mcp.json – it's ignored until you trust this folder. Run "
                            "/trust.");
                };
            });
    }

    void tell_of_logins(const std::vector<ServerState>& now) {
        std::set<std::string> refused;
        for (const ServerState& server : now) {
            const std::string name = short_line(server.entry.name, kNameBytes);
            // insert() reports whether the name is new, which limits this warning to one for each
            // server name.
            if (!server.status.unsaved.empty() && unsaved_.insert(server.entry.name).second)
                say(face_.agents.shown(), Tone::warning, "mcp",
                    fmt::format("Couldn't save {0}'s new login: {1}. It keeps working here, but after a "
                                "restart {0} needs a login again.",
                                name, server.status.unsaved));
            if (!was_refused(server)) continue;
            // The name is inserted before told_ is asked. Otherwise a server told of earlier would
            // be missing from the new set, and the notice would come back on a later snapshot.
            if (refused.insert(server.entry.name); told_.contains(server.entry.name)) continue;
            const std::string& why = server.status.sign_in;
            say(face_.agents.shown(), Tone::warning, "mcp",
                fmt::format("{} needs login: {}{}To log in again, run /mcp login {}.", name, why,
                            why.empty() ? "" : ". ", name));
        }
        // Holds just those refused now: a server that recovers drops out, and is told of again if
        // it is refused once more.
        told_ = std::move(refused);
    }

    Face& face_;
    McpDesk& desk_;
    std::shared_ptr<tools::FolderServers> servers_;
    std::optional<ServerStates> seen_;
    std::set<std::string> known_;           // what the person has seen in the last row
    std::set<std::string> told_, unsaved_;  // logins that were refused, or couldn't be saved
    // Whether the shown agent was running at the last call, and whether it has ever been seen
    // running.
    bool ran_ = false, said_ = false;
    int64_t connected_ms_ = 0;
    Waker settled_;
    std::shared_ptr<void> watch_;
    // Declared last and so destroyed first, while the members that its work reaches are still
    // there.
    Jobs jobs_;
};

}  // namespace

std::unique_ptr<Feature> watch_servers(Face& face) { return std::make_unique<ServerWatch>(face); }

}  // namespace zelk::tui
