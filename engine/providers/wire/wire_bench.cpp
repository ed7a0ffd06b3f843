/*
 * Measures how fast request bodies are written and streamed answers are decoded, for five wire
 * formats. A benchmark argument is cast to Format, and small dispatchers pick the provider, the
 * writer or the decoder from it. The write benchmark builds a synthetic tool conversation and the
 * decode benchmark a synthetic event stream, both before the timed loop, so just the writer or
 * decoder is timed. A failure in either ends that run with the error's name.
 */
#include <benchmark/benchmark.h>

#include "base/json/writer.h"
#include "engine/providers/wire/format.h"
#include "engine/providers/wire/gemini_decoder.h"
#include "engine/providers/wire/gemini_writer.h"
#include "engine/providers/wire/responses_decoder.h"
#include "engine/providers/wire/subscription_writer.h"

namespace zelk::providers::wire {
namespace {

using config::Protocol;

// The order carries meaning twice: the first three are cast straight to Protocol and so must line
// up with it, and the benchmark arguments 0 to 4 select formats by position.
enum class Format { chat, responses, messages, gemini, codex };  // the first three of connections

// The same provider goes into the request's replay records and into the write call, so the records
// count as the provider's own.
ProviderRef provider_of(Format format) {
    if (format == Format::gemini) return {.kind = ProviderKind::google};
    if (format == Format::codex) return {.kind = ProviderKind::codex};
    return {ProviderKind::connection, "bench", Digest{1}};
}

// Gemini and codex have writers of their own; the other three go through write_body with a minimal
// connection. The cast is valid for those three alone, so the two checks must come first.
Result<std::string> write(Format format, const ModelRequest& request) {
    const ProviderRef provider = provider_of(format);
    if (format == Format::gemini) return write_gemini_body(request, provider, {});
    if (format == Format::codex) return write_subscription_body(request, provider);
    return write_body({.id = "bench", .protocol = static_cast<Protocol>(format)}, provider, request);
}

// Mirrors the dispatch in write, with the same need to take gemini and codex out before the cast.
std::unique_ptr<Decoder> decoder_of(Format format, const StreamCall& call) {
    if (format == Format::gemini) return make_gemini_decoder(call);
    if (format == Format::codex) return make_responses_decoder(call, kCodexLimits);
    return make_decoder(static_cast<Protocol>(format), call);
}

// A long piece of work: steps that read and edit files, with a replayed record of each answer's reasoning.
ModelRequest conversation(Format format, size_t bytes) {
    // The line is 43 characters long, so the loop stops after 47 of them, at 2021.
    std::string code;
    while (code.size() < 2000) code += "    if (size > 0) return \"a line of code\";\n";
    ModelRequest request{.model = "m", .system = {{.text = std::string(8000, 's')}}};
    for (int i = 0; i < 24; ++i)
        request.tools.push_back(
            {"tool_" + std::to_string(i), std::string(600, 'd'),
             R"({"type":"object","properties":{"path":{"type":"string","description":"Where"},)"
             R"("limit":{"type":"integer"}},"required":["path"]})"});
    request.messages.push_back(UserMessage{.content = {.text = "Please mend the parser."}});
    // The loop counts an estimated 3300 bytes for a step: about 1000 of arguments, 2021 of tool
    // output, 200 of sealed reasoning and the wrapping. For 100 KiB that is 32 steps, as 31 * 3300
    // = 102300 is still below 102400. Tools and system text come on top.
    for (size_t i = 0, sum = 0; sum < bytes; ++i, sum += 3300) {
        std::string id = "call_" + std::to_string(i);
        AssistantMessage answer{
            .text = "Next I look at the file.",
            .tool_calls = {{.id = id,
                            .name = "tool_1",
                            .arguments_json = "{\"text\":" + json::quoted(code.substr(0, 1000)) + "}"}}};
        std::string sealed(200, 'e');
        // The record has a shape per format: a list of typed parts for four of them, and for chat
        // an object that also names the answer's tool calls. The id listed there has to be the id
        // of the call above.
        answer.replay = ProviderReplay{
            provider_of(format), "m",
            format == Format::messages
                ? R"([{"type":"thinking","thinking":"","signature":")" + sealed + "\"}]"
            : format == Format::gemini ? R"([{"type":"thought","signature":")" + sealed + "\"}]"
            : format == Format::responses || format == Format::codex
                ? R"([{"type":"reasoning","encrypted_content":")" + sealed + "\"}]"
                : R"({"reasoning":")" + sealed + R"(","_tool_call_ids":[")" + id + "\"]}"};
        request.messages.push_back(std::move(answer));
        ToolResult result{.call_id = id, .tool_name = "tool_1"};
        result.output = code;
        request.messages.push_back(std::move(result));
    }
    return request;
}

// The second argument is in KiB, so the shift by 10 turns 100 into 102400 bytes.
void BM_WriteBody(benchmark::State& state) {
    const auto format = static_cast<Format>(state.range(0));
    const ModelRequest request = conversation(format, static_cast<size_t>(state.range(1)) << 10);
    size_t size = 0;
    for (auto _ : state) {
        auto body = write(format, request);
        if (!body) return state.SkipWithError(std::string(body.error().name).c_str());
        // The request is constant, so the last size stands for the others in the throughput sum
        // below.
        size = body->size();
    }
    state.SetBytesProcessed(static_cast<int64_t>(size) * state.iterations());
    state.counters["body"] = static_cast<double>(size);
}
// Five formats by two sizes make ten runs.
BENCHMARK(BM_WriteBody)->ArgsProduct({{0, 1, 2, 3, 4}, {100, 1000}})->Unit(benchmark::kMicrosecond);

// 6 MiB in 50 000 events, in the pieces that a socket gives.
std::string flood(Format format) {
    // One piece is 121 characters of text, so the 50 000 events carry 6 050 000. It is quoted once
    // here and pasted into the raw JSON below as a finished string.
    std::string piece = json::quoted("        return a + b;  // and so on, " + std::string(83, 'x') + "\n"),
                body;
    const bool is_responses = format == Format::responses || format == Format::codex;
    // The event name is the same dummy throughout; what an event means stands in its data. The
    // blank line ends the event.
    auto event = [&](const std::string& data) { body += "event: e\ndata: " + data + "\n\n"; };
    if (format == Format::messages) {
        event(R"({"type":"message_start","message":{"id":"r"}})");
        event(R"({"type":"content_block_start","index":0,"content_block":{"type":"text","text":""}})");
    }
    if (format == Format::gemini) {
        event(R"({"event_type":"interaction.created","interaction":{"id":"r"}})");
        event(R"({"event_type":"step.start","index":0,"step":{"type":"model_output"}})");
    }
    for (int i = 0; i < 50'000; ++i) {
        if (format == Format::gemini)
            event(R"({"event_type":"step.delta","index":0,"delta":{"type":"text","text":)" + piece + "}}");
        if (format == Format::messages)
            event(R"({"type":"content_block_delta","index":0,"delta":{"type":"text_delta","text":)" + piece +
                  "}}");
        if (is_responses)
            event(
                R"({"type":"response.output_text.delta","item_id":"msg_1","output_index":0,"content_index":0,"delta":)" +
                piece + "}");
        if (format == Format::chat)
            event(
                R"({"id":"r","object":"chat.completion.chunk","created":1,"model":"m","choices":[{"index":0,"delta":{"content":)" +
                piece + R"(},"finish_reason":null}]})");
    }
    // The closing events let the decoder's finish see a complete answer rather than a cut stream.
    if (format == Format::messages) {
        event(R"({"type":"message_delta","delta":{"stop_reason":"end_turn"}})");
        event(R"({"type":"message_stop"})");
    }
    if (is_responses) event(R"({"type":"response.completed","response":{}})");
    if (format == Format::chat) event(R"({"choices":[{"index":0,"delta":{},"finish_reason":"stop"}]})");
    if (format == Format::gemini)
        event(R"({"event_type":"interaction.completed","interaction":{"status":"completed"}})");
    return body;
}

void BM_Decode(benchmark::State& state) {
    const auto format = static_cast<Format>(state.range(0));
    const std::string body = flood(format);
    const ProviderRef provider = provider_of(format);
    ModelRequest request{.model = "m"};
    size_t seen = 0;
    // The sink adds up the text it is handed, which gives the decoder a real receiver at little
    // cost.
    std::function<void(const StreamEvent&)> sink = [&](const StreamEvent& event) {
        seen += event.text.size();
    };
    for (auto _ : state) {
        // A decoder takes in one stream and is then finished, so each iteration needs a new one.
        auto decoder = decoder_of(format, {request, provider, sink, Cancel::never(), {}});
        // The cuts fall every 16384 bytes wherever that lands, often inside an event, so joining
        // the pieces is part of what is timed. The last substr is shortened to what is left.
        for (size_t at = 0; at < body.size(); at += 16384)
            decoder->add(std::string_view(body).substr(at, 16384));
        auto reply = decoder->finish();
        if (!reply) return state.SkipWithError(std::string(reply.error().error.name).c_str());
    }
    state.SetBytesProcessed(static_cast<int64_t>(body.size()) * state.iterations());
}
BENCHMARK(BM_Decode)->DenseRange(0, 4)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zelk::providers::wire
