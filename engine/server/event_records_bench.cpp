#include <benchmark/benchmark.h>
#include <fcntl.h>

#include "base/files/fd.h"
#include "engine/providers/provider.h"
#include "engine/server/event_records.h"

namespace zelk::server {
namespace {

// What a request's record costs in a conversation of so many messages of 3 KB.
void BM_RecordRequest(benchmark::State& state) {
    providers::ModelRequest request;
    for (int64_t i = 0; i < state.range(0); ++i)
        request.messages.emplace_back(UserMessage{.content = {.text = std::string(3000, 'x')}});
    const Fd out(::open("/dev/null", O_WRONLY | O_CLOEXEC));
    Client client(out.get());
    EventRecords records(client, {"s", "s", {}}, true);
    for (auto _ : state)
        records.hear({.kind = agent::Moment::Kind::request_sent, .number = 1, .request = &request});
}
BENCHMARK(BM_RecordRequest)->Arg(1)->Arg(10'000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace zelk::server
