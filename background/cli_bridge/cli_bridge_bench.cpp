/*
 * Measures how long one event takes from a fake agent program through a running bridge to an HTTP
 * client. The program prints an event for each line it reads from a named pipe; the benchmark
 * writes such a line, then waits until the client's sink has counted the event's line feeds. One
 * request stays open for the whole run, so the start of the program isn't timed.
 */
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <condition_variable>
#include <mutex>

#include "background/cli_bridge/cli_bridge.h"
#include "base/files/file.h"
#include "base/net/http_client.h"
#include "base/sync/thread.h"
#include "tests/temp_folder.h"

namespace zelk::background {
namespace {

// From the moment at which an agent program may print a line until its client has it, the program's own part
// included.
void line_passes_the_bridge(benchmark::State& state) {
    const test::TempFolder home;
    const test::TempEnvironment home_variable("HOME", home.path().c_str()), own("ZELK_HOME", nullptr),
        path("PATH", (home / "bin" + ":/usr/bin:/bin").c_str());
    const std::string program = home.write("bin/claude", R"SH(#!/bin/sh
exec 3< "$HOME/go"
while read -r word <&3; do
echo '{"type":"stream_event","event":{"type":"content_block_delta","delta":{"text":"x"}}}'; done
echo '{"type":"result","result":"x"}'
)SH");
    const std::string go = home / "go";
    if (::chmod(program.c_str(), 0700) != 0 || ::mkfifo(go.c_str(), 0600) != 0)
        return state.SkipWithError("no folder");
    CliBridge bridge({.ports = {0}});
    bridge.start();
    std::mutex mutex;
    std::condition_variable came;
    std::ptrdiff_t line_feeds = 0;  // two behind each event
    const http::BodySink sink{.head = {}, .data = [&](std::string_view piece) {
                                  std::lock_guard lock(mutex);
                                  line_feeds += std::ranges::count(piece, '\n');
                                  came.notify_all();
                                  return true;
                              }};
    auto client = Thread::start("client", [&] {
        http::Request request;
        request.method = "POST";
        request.url = *Url::parse(bridge.base_url(CliKind::claude_code) + "/chat/completions");
        request.body = R"({"model":"sonnet","stream":true,"messages":[{"content":"hi"}]})";
        (void)http::Client::shared().send(request, Cancel::never(), &sink);
    });
    // Opening a pipe to write blocks until a reader has opened it, so the loop starts only when
    // the program runs.
    Fd gate(::open(go.c_str(), O_WRONLY | O_CLOEXEC));
    int sent = 0;
    for (auto _ : state) {
        (void)write_all(gate.get(), "x\n");
        ++sent;
        std::unique_lock lock(mutex);
        // The count runs over the whole request: after the third line it must reach 6.
        came.wait(lock, [&] { return line_feeds >= 2 * sent; });
    }
    // Without a writer the program's read ends, it prints its result, and the request of the
    // client thread can finish.
    gate.reset();
}
BENCHMARK(line_passes_the_bridge)->Iterations(500)->UseRealTime()->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace zelk::background
