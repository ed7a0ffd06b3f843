#include <benchmark/benchmark.h>

#include "engine/sessions/store/durable_session.h"
#include "tests/temp_folder.h"

namespace zelk::sessions {
namespace {

const std::string kResult =
    R"({"call_id":"call_1","output":")" + std::string(2500, 'x') + R"(","rows":[1,2,{"a":"b"}]})";

// What a finished step costs its turn: a call, its result and the saved output.
void StoreStep(benchmark::State& state) {
    test::TempFolder temp;
    auto session =
        DurableSession::create(std::make_shared<SessionStore>(temp.path()), {.workspace = "/work"});
    (void)session->append({TurnStarted{}});
    size_t step = 0;
    for (auto _ : state) {
        auto blob = session->put_blob(std::to_string(++step) + std::string(8000, 'o'));
        auto written = session->append({Item{"tool_call", kResult}, Item{"tool_result", kResult, {*blob}}});
        if (!written) state.SkipWithError("not written");
    }
}
BENCHMARK(StoreStep);

void StoreFirstTurn(benchmark::State& state) {
    test::TempFolder temp;
    auto store = std::make_shared<SessionStore>(temp.path());
    (void)store->root(true);
    for (auto _ : state) {
        auto session = DurableSession::create(store, {.workspace = "/work"});
        if (!session->append({TurnStarted{}, Item{"user", "\"hello\""}})) state.SkipWithError("not written");
        state.PauseTiming();
        session.reset();
        state.ResumeTiming();
    }
}
BENCHMARK(StoreFirstTurn);

// 10,000 turns, 30 MB.
class LongSession : public benchmark::Fixture {
public:
    void SetUp(const benchmark::State&) override {
        if (store) return;
        store = std::make_shared<SessionStore>(temp.path());
        auto session = DurableSession::create(store, {.workspace = "/work", .id = "long"});
        for (int turn = 0; turn < 10'000; turn += 10) {
            std::vector<Record> records;
            for (int i = 0; i < 10; ++i)
                records.insert(records.end(),
                               {TurnStarted{}, Item{"user", "\"do it\""}, Item{"tool_result", kResult},
                                Item{"assistant", "\"done\""}, TurnCommitted{}});
            (void)session->append(std::move(records));
        }
    }
    test::TempFolder temp;
    std::shared_ptr<SessionStore> store;
};

BENCHMARK_F(LongSession, Reopen)(benchmark::State& state) {
    for (auto _ : state)
        if (!DurableSession::reopen(store, {.id = "long", .workspace = "/work"}))
            state.SkipWithError("not opened");
}

BENCHMARK_F(LongSession, Read)(benchmark::State& state) {
    size_t bytes = 0;
    for (auto _ : state) {
        auto log = open_log(*store, "long");
        LogReader reader(log->file.get(), 0, log->end, 1);
        for (auto line = reader.next(); line && *line; line = reader.next()) {
            auto record = read_record((*line)->kind, (*line)->members);
            benchmark::DoNotOptimize(record);
        }
        bytes += log->end;
    }
    state.SetBytesProcessed(static_cast<int64_t>(bytes));
}

}  // namespace
}  // namespace zelk::sessions
