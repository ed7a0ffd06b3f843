#include <benchmark/benchmark.h>

#include "engine/policy/review/quote.h"
#include "engine/policy/review/reviewer.h"
#include "engine/policy/target.h"

using namespace zelk;
using namespace zelk::policy;

// Lines that look alike, but for their numbers.
static std::string output_of(size_t bytes, size_t first) {
    std::string text;
    for (size_t i = first; text.size() < bytes; ++i)
        text += "src/main.cpp:" + std::to_string(i) + ": note: candidate expects 2 arguments, 1 provided\n";
    return text;
}

// A quote that stands nowhere, in all that the reviewer may quote from.
static void look_for_quote(benchmark::State& state) {
    Texts sources;
    for (size_t i = 0; i < 16; ++i) sources.push_back(output_of(32 << 10, i * 10000));
    const std::string quote = output_of(1 << 10, 200000);
    for (auto _ : state) benchmark::DoNotOptimize(Quote(quote).find_in(sources));
}
BENCHMARK(look_for_quote);

// All of a review but the model's time.
static void review_command(benchmark::State& state) {
    std::vector<ModelMessage> conversation;
    for (size_t i = 0; i < 16; ++i) {
        AssistantMessage asked;
        asked.tool_calls.push_back({.id = std::to_string(i), .name = "shell", .arguments_json = "{}"});
        conversation.emplace_back(asked);
        conversation.emplace_back(ToolResult{
            .call_id = std::to_string(i), .tool_name = "shell", .output = output_of(16 << 10, i * 10000)});
    }
    const Action action = describe_command({.id = "1", .name = "shell"}, {.command = "make", .cwd = "/"});
    const Hearing hearing{
        .reviewer = [](const providers::ModelRequest&, const Cancel&) -> providers::ModelResult {
            providers::ModelReply reply{.stop_reason = providers::ModelReply::Stop::tool_calls};
            reply.message.tool_calls.push_back(
                {.id = "r",
                 .name = "review_decision",
                 .arguments_json =
                     R"({"call_id":"1","decision":"clear","risk":"low","rationale":"As asked."})"});
            return reply;
        },
        .persons_words = "current_request: build it\n",
        .conversation = conversation};
    for (auto _ : state) benchmark::DoNotOptimize(review(action, hearing, Cancel::never()));
}
BENCHMARK(review_command)->Unit(benchmark::kMicrosecond);
