/*
 * Measures what the session store costs: appending a step, beginning a session, and listing,
 * reopening, reading and recovering stored ones. The small benches make a fresh folder for each
 * run. The fixtures build their data once, in SetUp(), and keep it in static members for all
 * benches of the class, so these must leave the stored sessions as they found them. Failures are
 * reported with SkipWithError, so that a broken step doesn't pass for a fast one.
 */
#include <benchmark/benchmark.h>

#include "engine/sessions/list/pages.h"
#include "engine/sessions/load/history.h"
#include "engine/sessions/log/summary.h"
#include "engine/sessions/records/turn_recorder.h"
#include "engine/sessions/store/durable_session.h"
#include "engine/sessions/store/recover.h"
#include "engine/sessions/store/staged_session.h"
#include "tests/prepared_home.h"
#include "tests/process_memory.h"
#include "tests/program.h"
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
        // The step number in front makes each blob different, so that each has a digest of its own
        // and must really be stored.
        auto blob = session->put_blob(std::to_string(++step) + std::string(8000, 'o'));
        // The result's item carries the digest, as a record that refers to a saved output.
        auto written = session->append({Item{"tool_call", kResult}, Item{"tool_result", kResult, {*blob}}});
        if (!written) state.SkipWithError("not written");
    }
}
// The count is fixed, so each run appends to a log of the same final length.
BENCHMARK(StoreStep)->Iterations(1000);

void StoreFirstTurn(benchmark::State& state) {
    test::TempFolder temp;
    auto store = std::make_shared<SessionStore>(temp.path());
    (void)store->root(true);
    // The store's root is made before the loop, so that the first iteration doesn't pay for it.
    for (auto _ : state) {
        auto session = DurableSession::create(store, {.workspace = "/work"});
        if (!session->append({TurnStarted{}, Item{"user", "\"hello\""}})) state.SkipWithError("not written");
        // Closing the session isn't part of a first turn, so the clock stands still for it.
        state.PauseTiming();
        session.reset();
        state.ResumeTiming();
    }
}
BENCHMARK(StoreFirstTurn)->Iterations(200);

// 10,000 turns, 30 MB.
class LongSession : public benchmark::Fixture {
public:
    void SetUp(const benchmark::State&) override {
        // SetUp() runs again for every run of every bench of the class; the static store shows
        // that the data is there.
        if (store) return;
        store = std::make_shared<SessionStore>(temp());
        auto session = DurableSession::create(store, {.workspace = "/work", .id = "long"});
        // Ten turns for each append: 1,000 appends of 50 records make 10,000 turns, far quicker
        // than one append a turn.
        for (int turn = 0; turn < 10'000; turn += 10) {
            std::vector<Record> records;
            for (int i = 0; i < 10; ++i)
                records.insert(records.end(),
                               {TurnStarted{}, Item{"user", "\"do it\""}, Item{"tool_result", kResult},
                                Item{"assistant", "\"done\""}, TurnCommitted{}});
            (void)session->append(std::move(records));
        }
    }
    // One for all that measure it. Nothing is made before that: this program starts itself for some benches.
    static const std::string& temp() {
        // Static in the function, so the folder is made at the first call and not when the program
        // starts.
        static const test::TempFolder only;
        return only.path();
    }
    static inline std::shared_ptr<SessionStore> store;
};

BENCHMARK_F(LongSession, Reopen)(benchmark::State& state) {
    // The reopened session is a temporary that goes at the end of the condition, so its closing is
    // timed too and the next round finds it closed.
    for (auto _ : state)
        if (!DurableSession::reopen(store, {.id = "long", .workspace = "/work"}))
            state.SkipWithError("not opened");
}

BENCHMARK_F(LongSession, Read)(benchmark::State& state) {
    size_t bytes = 0;
    for (auto _ : state) {
        auto log = open_log(*store, "long");
        LogReader reader(log->file.get(), 0, log->end, 1);
        // Ends at the last line and also at the first error.
        for (auto line = reader.next(); line && *line; line = reader.next()) {
            auto record = read_record((*line)->kind, (*line)->members);
            // Keeps the compiler from dropping the parsing, whose result nobody uses.
            benchmark::DoNotOptimize(record);
        }
        // Each pass adds the log's whole length, which gives bytes per second below.
        bytes += log->end;
    }
    state.SetBytesProcessed(static_cast<int64_t>(bytes));
}

// 10,000 sessions that the index knows.
class ManySessions : public benchmark::Fixture {
public:
    void SetUp(const benchmark::State&) override {
        if (store) return;
        store = std::make_shared<SessionStore>(temp());
        // The sessions are written past the store, so the listing after this is what makes it take
        // them into its index.
        test::write_many_sessions(temp(), 10'000);
        (void)list_all_sessions(*store, {});
        store = std::make_shared<SessionStore>(temp());  // the old one writes its index and goes
    }
    static const std::string& temp() {
        static const test::TempFolder only;
        return only.path();
    }
    static inline std::shared_ptr<SessionStore> store;
};

BENCHMARK_F(ManySessions, List)(benchmark::State& state) {
    // The size check makes sure that a full page was read, not an empty or short list.
    for (auto _ : state)
        if (list_sessions_page(*store, {}, {}, 20)->entries.size() != 20) state.SkipWithError("not listed");
}
BENCHMARK_F(ManySessions, ListAll)(benchmark::State& state) {
    for (auto _ : state)
        if (list_all_sessions(*store, {})->size() != 10'000) state.SkipWithError("not listed");
}

// 256 MiB in turns of 60 KB, with all that is needed to read their end only.
class HugeSession : public benchmark::Fixture {
public:
    void SetUp(const benchmark::State&) override {
        if (store) return;
        store = std::make_shared<SessionStore>(temp());
        // Made by the real recorder, so the copied lines look like those of a true session.
        const std::vector<Record> turn = records_of_a_turn();
        auto made = StagedSession::begin(*store, {.id = "huge", .workspace = "/work"}, 1, Folder());
        uint64_t snapshot_due = 0;
        // `offset` moves when a piece goes to the disk, so the log ends somewhat beyond 256 MiB,
        // never short of it.
        for (uint64_t number = 1; made->lines().offset < 256 << 20; ++number) {
            // By value, since the number is written into the copy and the pattern stays as it is.
            for (Record record : turn) {
                std::visit(
                    [&](auto& kind) {
                        // Only kinds of records that have a `turn` to assign get the number; the
                        // others pass unchanged.
                        if constexpr (requires { kind.turn = number; }) kind.turn = number;
                    },
                    record);
                (void)made->add(record, 2);
            }
            // A snapshot follows when `offset` has grown by at least 64 KiB since the last.
            // `snapshot_due` starts at 0, so the first comes right after the first turn.
            if (made->lines().offset < snapshot_due) continue;
            snapshot_due = made->lines().offset + (64 << 10);
            (void)made->add(Snapshot{made->state().last_seq, state_json(made->state()), {}}, 2);
        }
        (void)made->add(Closed{}, 2);
        (void)made->publish();
    }
    std::vector<Record> records_of_a_turn() {
        auto session = DurableSession::create(store, {.workspace = "/work", .id = "small"});
        TurnRecorder recorder(*session);
        Turn turn{.user = {.text = "do it"}, .assistant = {.text = "done"}};
        // 20 results of 2,900 characters are 58,000 bytes, which with the rest makes the 60 KB of
        // a turn.
        for (int i = 0; i < 20; ++i) {
            ToolCall call{.id = "call" + std::to_string(i), .name = "read_file"};
            ToolResult result{.call_id = call.id, .tool_name = call.name, .output = std::string(2900, 'x')};
            turn.execution.tool_steps.push_back({{.tool_calls = {call}}, {std::move(result)}});
        }
        (void)recorder.begin(turn.user, nullptr);
        (void)recorder.end(turn);
        std::vector<Record> records;
        LogReader log = *session->read_log();
        // The line that made the small session is left out, because begin() writes the identity of
        // the huge one itself.
        for (auto line = log.next(); line && *line; line = log.next())
            if (auto record = read_record((*line)->kind, (*line)->members);
                (*line)->kind != "session_created")
                records.push_back(**record);
        return records;
    }
    static const std::string& temp() {
        static const test::TempFolder only;
        return only.path();
    }
    static inline std::shared_ptr<SessionStore> store;
};

BENCHMARK_F(HugeSession, ReadItsLastTurn)(benchmark::State& state) {
    for (auto _ : state) {
        auto log = open_log(*store, "huge");
        auto summary = summarize_log(log->file.get(), log->end);
        // Asks for one entry from the end, starting from the state that the summary has found.
        auto last = load_last_entries(*log, summary->state, 1);
        if (!last || last->entries.size() != 1) state.SkipWithError("not read");
    }
}
// `zelk session huge --tail 1`, with its start.
BENCHMARK_DEFINE_F(HugeSession, ShowItsLastTurn)(benchmark::State& state) {
    const test::Program zelk;
    const Command command = zelk.command({"session", "huge", "--tail", "1"}, {"ZELK_HOME=" + temp()});
    for (auto _ : state)
        if (auto shown = run(command, {}); !shown || !shown->end.ok()) state.SkipWithError("not shown");
    state.counters["MiB"] = test::most_mib_of(command);
}
// The work is done in a child process, whose time this one's CPU clock doesn't count, so real time
// is measured.
BENCHMARK_REGISTER_F(HugeSession, ShowItsLastTurn)->Unit(benchmark::kMillisecond)->UseRealTime();

BENCHMARK_F(HugeSession, Recover)(benchmark::State& state) {
    // Made before the loop, so that its figure covers the recoveries and not the building of the
    // session in SetUp().
    const test::MoreMemory taken;
    for (auto _ : state) {
        auto copy = recover_session(*store, "huge", "/");
        if (!copy) state.SkipWithError("not recovered");
        // Each copy is as large as a whole session and is deleted before the next, or they would
        // pile up on the disk; the clock doesn't count that.
        state.PauseTiming();
        (void)delete_session(*store, copy->id);
        state.ResumeTiming();
    }
    // 268,435,456 bytes for each copy, the size that SetUp() aims at; the two must change
    // together.
    state.SetBytesProcessed(state.iterations() * (256 << 20));
    state.counters["peak_MiB"] = taken.mib();
}

}  // namespace
}  // namespace zelk::sessions
