/*
 * Measures what a call to an MCP server costs, layer by layer, and what the process that owns the
 * servers uses while idle. McpServersOwnCall speaks to the server over bare pipes and is the
 * baseline; McpCall adds the client, with and without an owner in between. Real time is used
 * because much of the work happens in other processes, whose CPU time this thread's clock would
 * miss.
 */
#include <benchmark/benchmark.h>
#include <sys/socket.h>

#include "base/process/json_lines_child.h"
#include "engine/extensions/mcp/catalog/tool_search.h"
#include "engine/extensions/mcp/owner/find_owner.h"
#include "engine/extensions/mcp/owner/messages.h"
#include "tests/built_program.h"
#include "tests/process_memory.h"
#include "tests/temp_folder.h"

namespace zelk::extensions::mcp {
namespace {

std::shared_ptr<Servers> start_servers(const std::string& state_folder, int count = 1, int tools = 0) {
    std::vector<ServerConfig> servers;
    for (int i = 0; i < count; ++i)
        servers.push_back({.name = "s" + std::to_string(i),
                           .command = {test::built_program("mcp_server"), "--tools", std::to_string(tools)}});
    auto all = Servers::start(resolve_servers(servers, "/"), {.state_folder = state_folder}).value();
    // Asking for the tools brings each server up before the timing begins, so its start isn't
    // measured with the first calls.
    for (int i = 0; i < count; ++i)
        (void)all->tools("s" + std::to_string(i), Deadline::in_ms(20'000), Cancel::never());
    return all;
}

// What the server and its pipes take for themselves.
void McpServersOwnCall(benchmark::State& state) {
    auto child = JsonLinesChild::start(
                     {.argv = {test::built_program("mcp_server")}, .environment = {}, .extra_fds = {}},
                     {.message = [](json::Document) {},
                      .error_line = [](std::string_view) {},
                      .ended = [](ChildEnd, const std::string&) {}},
                     {})
                     .value();
    for (auto _ : state) {
        // The id in the message must be the one that ask is given, as the answer is matched by it.
        const uint64_t id = child->next_id();
        (void)child->ask(id,
                         R"({"jsonrpc":"2.0","id":)" + std::to_string(id) +
                             R"(,"method":"tools/call","params":{"name":"echo","arguments":{"text":"x"}}})");
    }
}
BENCHMARK(McpServersOwnCall)->Unit(benchmark::kMicrosecond)->UseRealTime();

// 1: through the owner.
void McpCall(benchmark::State& state) {
    const test::TempFolder home;
    // An empty state folder means no owner.
    auto servers = start_servers(state.range(0) ? home.path() : "");
    for (auto _ : state) servers->call("s0", "echo", R"({"text":"x"})", {}, Cancel::never());
}
BENCHMARK(McpCall)->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond)->UseRealTime();

void McpSearchIn2000Tools(benchmark::State& state) {
    // The catalog is made once, outside the loop, so the servers' start isn't part of the time.
    Catalog catalog(start_servers("", 1, 1980), {});
    for (auto _ : state) {
        auto found =
            search_tools(catalog, {.words = {.text = "say a text again"}, .until = Deadline::in_ms(20'000)},
                         Cancel::never());
        if (!found || found->tools.empty()) state.SkipWithError("nothing was found");
    }
}
BENCHMARK(McpSearchIn2000Tools)->Unit(benchmark::kMillisecond)->UseRealTime();

// With ten servers and nothing to do for them: how often it wakes up, and its memory.
void McpOwnerAtRest(benchmark::State& state) {
    const test::TempFolder home;
    auto servers = start_servers(home.path(), 10);
    auto owner = find_owner(home.path(), false, Deadline::in_ms(1000), Cancel::never());
    if (!owner) return state.SkipWithError("there is none");
    // The process at the other end of the socket is the owner, and the kernel tells its pid;
    // wakeups and memory are read for that process and not for this one.
    ucred peer{};
    socklen_t size = sizeof peer;
    ::getsockopt(owner->fd(), SOL_SOCKET, SO_PEERCRED, &peer, &size);
    for (auto _ : state) {
        const int64_t before = test::wakeups(peer.pid);
        Cancel::never().wait(Deadline::in_ms(2000));
        // A difference over the two seconds of rest: 1000 before and 1040 after give 40, or 20 a
        // second.
        state.counters["wakeups"] = static_cast<double>(test::wakeups(peer.pid) - before);
        state.counters["MiB"] = test::memory_mib("Private_Dirty", peer.pid);
    }
}
// One iteration is enough, since it lasts two seconds by design and a further one would overwrite
// the counters.
BENCHMARK(McpOwnerAtRest)->Iterations(1)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace zelk::extensions::mcp
