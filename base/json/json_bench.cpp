/*
 * Measures the throughput of reading and writing JSON on made-up log lines. log_line builds one
 * record with Writer; one benchmark joins such records into a large array and parses it whole,
 * another reads a single record again and again, and the last counts the bytes that log_line
 * itself writes.
 */
#include <benchmark/benchmark.h>

#include "base/json/json.h"
#include "base/json/writer.h"

namespace zelk::json {
namespace {

// A line as the session log holds them: ids and numbers, some prose, some code with escapes.
std::string log_line(int64_t number) {
    std::string line;
    Writer w(line);
    w.begin_object().member("seq", number).member("time", 1700000000000 + number).member("type", "item");
    w.key("item").begin_object().member("role", "assistant").key("content").begin_array().begin_object();
    w.member("type", "text")
        .member("text",
                "The parser keeps the text and an array of nodes over it. Strings "
                "are only copied when they hold escapes, which is rare — mostly.");
    // Line breaks, a tab and quotes make the writer escape here, and the reader decode.
    w.end_object().begin_object().member("type", "code").member("text", "if (a) {\n\treturn \"b\";\n}\n");
    w.end_object().end_array().end_object();
    w.key("usage").begin_object().member("input", number * 7).member("output", 311).member("cost", 0.0125);
    w.member("cached", true).end_object().end_object();
    return line;
}

void read_large_document(benchmark::State& state) {
    std::string text = "[";
    // Grows to at least 64 MiB, well below the 256 MiB that parse accepts; the first line goes
    // without a comma.
    for (int64_t i = 0; text.size() < (64u << 20); ++i) text.append(i ? "," : "").append(log_line(i));
    text += ']';
    for (auto _ : state) {
        state.PauseTiming();
        // parse takes over its string, so each round needs a fresh copy, made while the clock
        // stands.
        std::string copy = text;
        state.ResumeTiming();
        auto document = Document::parse(std::move(copy));
        benchmark::DoNotOptimize(document->root().size());
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * text.size()));
}
BENCHMARK(read_large_document)->Unit(benchmark::kMillisecond);

void read_log_lines(benchmark::State& state) {
    std::string line = log_line(12345);
    // Outside the loop, so that read can use the memory of the round before.
    Document document;
    for (auto _ : state) {
        (void)document.read(line);
        benchmark::DoNotOptimize(document["usage"]["output"].integer());
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * line.size()));
}
BENCHMARK(read_log_lines);

void write_log_lines(benchmark::State& state) {
    size_t size = 0;
    for (auto _ : state) size += log_line(12345).size();
    state.SetBytesProcessed(static_cast<int64_t>(size));
}
BENCHMARK(write_log_lines);

}  // namespace
}  // namespace zelk::json
