#include <cstdint>
#include <cstdlib>

#include "engine/providers/gateway/decoder.h"
#include "engine/providers/wire/format.h"
#include "engine/providers/wire/gemini_decoder.h"
#include "engine/providers/wire/responses_decoder.h"

// The first byte chooses format, piece size and kind of request; the rest is the body of the answer. Whatever
// comes, the answer ends in a reply or a named failure, and what the reply carries can be sent back.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace zelk;
    using namespace zelk::providers;
    if (size == 0) return 0;
    std::string_view body(reinterpret_cast<const char*>(data) + 1, size - 1);
    uint8_t choice = *data;
    auto protocol = static_cast<config::Protocol>(choice % 3);
    size_t piece = choice & 4 ? 7 : 4096;

    ModelRequest request{.model = "m", .messages = {UserMessage{.content = {.text = "x"}}}};
    if (choice & 8) {
        request.format_name = "answer";
        request.format_schema = "{}";
    }
    ProviderRef provider{ProviderKind::connection, "c", Digest{1}};
    size_t streamed = 0;
    std::function<void(const StreamEvent&)> sink = [&](const StreamEvent& event) {
        streamed += event.text.size();
    };
    const wire::StreamCall call{request, provider, sink, Cancel::never(), {}};
    const int service = choice / 16 % 4;  // that has a format of its own; 0: a declared connection
    auto decoder = service == 0   ? wire::make_decoder(protocol, call)
                   : service == 1 ? make_gateway_decoder(call)
                   : service == 2 ? wire::make_gemini_decoder(call)
                                  : wire::make_responses_decoder(call, wire::kCodexLimits);
    for (size_t at = 0; at < body.size() && decoder->add(body.substr(at, piece)); at += piece) {}
    auto reply = decoder->finish();
    if (!reply) {
        if (reply.error().error.name.empty()) std::abort();
        return 0;
    }
    if (service != 0) return 0;
    // Calls that can't be repeated are the agent's to mend; all else must be fit for the next request.
    for (const ToolCall& call : reply->message.tool_calls)
        if (call.argument_integrity != ToolCall::Arguments::valid) return 0;
    request.format_schema.clear();
    request.messages.push_back(reply->message);
    for (const ToolCall& call : reply->message.tool_calls) {
        ToolResult result{.call_id = call.id, .tool_name = call.name};
        request.messages.push_back(std::move(result));
    }
    config::Connection connection{.id = "c", .protocol = protocol};
    auto next = wire::write_body(connection, provider, request);
    if (!next || !json::Document::parse(*next)) std::abort();
    return 0;
}
