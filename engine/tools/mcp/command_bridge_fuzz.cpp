#include <sys/socket.h>

#include "base/json/json.h"
#include "base/net/unix_socket.h"
#include "engine/tools/mcp/command_bridge.h"
#include "engine/tools/mcp/schema_summary.h"
#include "tests/require.h"

using namespace zelk;
using namespace zelk::tools;

// A thread that is just ending looks to the leak checker as if it had lost what it is about to free.
extern "C" const char* __asan_default_options() { return "detect_leaks=0"; }

// An agent that has a server, which no client of ours can reach.
struct Agent {
    Agent() {
        const auto settings = std::make_shared<config::ActiveSettings>(config::LoadedSettings{}, "/");
        servers->choose({.own = {{.name = "files",
                                  .transport = extensions::mcp::Transport::http,
                                  .url = "acp:files",
                                  .acp_type = true}}});
        servers->refresh();
        bridge = std::make_unique<CommandBridge>(
            std::make_shared<CommandCalls>(std::make_shared<policy::Access>(settings, PermissionMode::ask)),
            servers, true);
        pass = bridge->admit("c");
        require(pass != nullptr);
    }
    std::shared_ptr<FolderServers> servers = std::make_shared<FolderServers>("/");
    std::unique_ptr<CommandBridge> bridge;
    std::shared_ptr<const CommandBridge::Pass> pass;
};

// A request of a command that the agent runs: whatever it is, one whole answer comes, and no call without the
// right to it. "TOKEN" stands for that.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static Agent agent;
    std::string request(reinterpret_cast<const char*>(data), size);
    if (const auto schema = json::Document::parse(request))
        require(schema_summary(schema->root()).size() < 10'000);
    const size_t at = request.find("TOKEN");
    if (at != request.npos) request.replace(at, 5, agent.pass->token);
    request += '\n';

    auto connection = connect_unix(agent.pass->socket, Deadline::in_ms(5000), Cancel::never());
    require(connection.has_value());
    require(connection->write(request, {}, {}, Deadline::in_ms(5000), Cancel::never()).has_value());
    ::shutdown(connection->fd(), SHUT_WR);
    std::string answer;
    char buffer[4096];
    for (;;) {
        const auto got = connection->read(buffer, sizeof buffer, Deadline::in_ms(9000), Cancel::never());
        if (!got && got.error() != "Timeout") return 0;  // it closed before all was read
        require(got.has_value());
        if (*got == 0) break;
        answer.append(buffer, *got);
    }
    const size_t end = answer.find('\n');
    require(end != answer.npos);
    const auto head = json::Document::parse(answer.substr(0, end));
    require(head && (*head)["bytes"].unsigned_() == answer.size() - end - 1);
    require(at != request.npos || (*head)["status"].text() == "refused");
    return 0;
}
