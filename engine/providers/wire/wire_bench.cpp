#include <benchmark/benchmark.h>

#include "base/json/writer.h"
#include "engine/providers/wire/format.h"

namespace zelk::providers::wire {
namespace {

using config::Protocol;

const ProviderRef kProvider{ProviderKind::connection, "bench", Digest{1}};

// A long piece of work: steps that read and edit files, with a replayed record of each answer's reasoning.
ModelRequest conversation(Protocol protocol, size_t bytes) {
    std::string code;
    while (code.size() < 2000) code += "    if (size > 0) return \"a line of code\";\n";
    ModelRequest request{.model = "m", .system = {{.text = std::string(8000, 's')}}};
    for (int i = 0; i < 24; ++i)
        request.tools.push_back(
            {"tool_" + std::to_string(i), std::string(600, 'd'),
             R"({"type":"object","properties":{"path":{"type":"string","description":"Where"},)"
             R"("limit":{"type":"integer"}},"required":["path"]})"});
    request.messages.push_back(UserMessage{.content = {.text = "Please mend the parser."}});
    for (size_t i = 0, sum = 0; sum < bytes; ++i, sum += 3300) {
        std::string id = "call_" + std::to_string(i);
        AssistantMessage answer{
            .text = "Next I look at the file.",
            .tool_calls = {{.id = id,
                            .name = "tool_1",
                            .arguments_json = "{\"text\":" + json::quoted(code.substr(0, 1000)) + "}"}}};
        std::string sealed(200, 'e');
        answer.replay =
            ProviderReplay{kProvider, "m",
                           protocol == Protocol::messages
                               ? R"([{"type":"thinking","thinking":"","signature":")" + sealed + "\"}]"
                           : protocol == Protocol::responses
                               ? R"([{"type":"reasoning","encrypted_content":")" + sealed + "\"}]"
                               : R"({"reasoning":")" + sealed + R"(","_tool_call_ids":[")" + id + "\"]}"};
        request.messages.push_back(std::move(answer));
        ToolResult result{.call_id = id, .tool_name = "tool_1"};
        result.output = code;
        request.messages.push_back(std::move(result));
    }
    return request;
}

void BM_WriteBody(benchmark::State& state) {
    auto protocol = static_cast<Protocol>(state.range(0));
    ModelRequest request = conversation(protocol, static_cast<size_t>(state.range(1)) << 10);
    config::Connection connection{.id = "bench", .protocol = protocol};
    size_t size = 0;
    for (auto _ : state) {
        auto body = write_body(connection, kProvider, request);
        if (!body) return state.SkipWithError(std::string(body.error().name).c_str());
        size = body->size();
    }
    state.SetBytesProcessed(static_cast<int64_t>(size) * state.iterations());
    state.counters["body"] = static_cast<double>(size);
}
BENCHMARK(BM_WriteBody)->ArgsProduct({{0, 1, 2}, {100, 1000}})->Unit(benchmark::kMicrosecond);

// 6 MiB in 50 000 events, in the pieces that a socket gives.
std::string flood(Protocol protocol) {
    std::string piece = json::quoted("        return a + b;  // and so on, " + std::string(83, 'x') + "\n"),
                body;
    auto event = [&](const std::string& data) { body += "event: e\ndata: " + data + "\n\n"; };
    if (protocol == Protocol::messages) {
        event(R"({"type":"message_start","message":{"id":"r"}})");
        event(R"({"type":"content_block_start","index":0,"content_block":{"type":"text","text":""}})");
    }
    for (int i = 0; i < 50'000; ++i) {
        if (protocol == Protocol::messages)
            event(R"({"type":"content_block_delta","index":0,"delta":{"type":"text_delta","text":)" + piece +
                  "}}");
        if (protocol == Protocol::responses)
            event(
                R"({"type":"response.output_text.delta","item_id":"msg_1","output_index":0,"content_index":0,"delta":)" +
                piece + "}");
        if (protocol == Protocol::chat_completions)
            event(
                R"({"id":"r","object":"chat.completion.chunk","created":1,"model":"m","choices":[{"index":0,"delta":{"content":)" +
                piece + R"(},"finish_reason":null}]})");
    }
    if (protocol == Protocol::messages) {
        event(R"({"type":"message_delta","delta":{"stop_reason":"end_turn"}})");
        event(R"({"type":"message_stop"})");
    }
    if (protocol == Protocol::responses) event(R"({"type":"response.completed","response":{}})");
    if (protocol == Protocol::chat_completions)
        event(R"({"choices":[{"index":0,"delta":{},"finish_reason":"stop"}]})");
    return body;
}

void BM_Decode(benchmark::State& state) {
    auto protocol = static_cast<Protocol>(state.range(0));
    std::string body = flood(protocol);
    ModelRequest request{.model = "m"};
    size_t seen = 0;
    std::function<void(const StreamEvent&)> sink = [&](const StreamEvent& event) {
        seen += event.text.size();
    };
    for (auto _ : state) {
        auto decoder = make_decoder(protocol, {request, kProvider, sink, Cancel::never(), {}});
        for (size_t at = 0; at < body.size(); at += 16384)
            decoder->add(std::string_view(body).substr(at, 16384));
        auto reply = decoder->finish();
        if (!reply) return state.SkipWithError(std::string(reply.error().error.name).c_str());
    }
    state.SetBytesProcessed(static_cast<int64_t>(body.size()) * state.iterations());
}
BENCHMARK(BM_Decode)->DenseRange(0, 2)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zelk::providers::wire
