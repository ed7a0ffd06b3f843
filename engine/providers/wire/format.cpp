/*
 * Chooses by protocol among three wire formats: chat completions, responses and messages.
 * write_body() first gathers options from the connection and the metadata of the requested model,
 * then hands them to the writer of that protocol. make_decoder() and keep_replay() make the same
 * choice for the stream and for the stored replay, so one conversation needs the same protocol in
 * all three.
 */
#include "engine/providers/wire/format.h"

#include "engine/providers/wire/chat_decoder.h"
#include "engine/providers/wire/chat_writer.h"
#include "engine/providers/wire/messages_decoder.h"
#include "engine/providers/wire/messages_writer.h"
#include "engine/providers/wire/responses_decoder.h"
#include "engine/providers/wire/responses_writer.h"

namespace zelk::providers::wire {

using config::Protocol;

Result<std::string> write_body(const config::Connection& connection, const ProviderRef& provider,
                               const ModelRequest& request) {
    BodyOptions options{.route = provider, .send_tool_choice = connection.send_tool_choice};
    // Without metadata for the model the options keep their defaults, apart from the route and
    // send_tool_choice set above.
    if (auto model = config::model_metadata(connection, request.model)) {
        using Field = config::ModelMetadata::OutputLimitField;
        options.max_completion_tokens = model->output_limit_field == Field::max_completion_tokens;
        options.has_efforts = !model->efforts.empty();
        // An effort that matches no level by name leaves effort_fields untouched, while
        // has_efforts still tells the writer that the model has levels.
        for (config::EffortLevel& level : model->efforts)
            if (request.effort == level.name) options.effort_fields = std::move(level.request);
        if (model->request) options.fields = std::move(*model->request);
    }
    switch (connection.protocol) {
        case Protocol::chat_completions: return write_chat_body(request, options);
        case Protocol::responses: return write_responses_body(request, options);
        case Protocol::messages: return write_messages_body(request, options);
    }
    // Reached only when the protocol holds none of the three values above, since each case
    // returns.
    return fail("InvalidProtocol");
}

std::unique_ptr<Decoder> make_decoder(Protocol protocol, const StreamCall& call) {
    switch (protocol) {
        case Protocol::chat_completions: return make_chat_decoder(call);
        case Protocol::responses: return make_responses_decoder(call);
        case Protocol::messages: break;
    }
    return make_messages_decoder(call);
}

Replay keep_replay(Protocol protocol, const ProviderReplay& stored, const Kept& kept) {
    switch (protocol) {
        case Protocol::chat_completions: return keep_reasoning_fields(stored, kept);
        case Protocol::responses: return keep_output_items(stored, kept);
        case Protocol::messages: break;
    }
    return keep_thinking(stored, kept);
}

}  // namespace zelk::providers::wire
