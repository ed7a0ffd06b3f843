#pragma once
#include <string>

#include "engine/providers/wire/body.h"
#include "engine/providers/wire/conversation.h"

namespace zelk::providers::wire {

// The elements of `input`, without the brackets: providers that speak Responses differ only around them.
// Answers are replayed from the provider's record of them, so that its encrypted reasoning goes back.
Result<void> write_input_items(Body& body, const Conversation& conversation);

// "format":{…} of a declared schema. Some want its description even where it is empty.
void write_response_format(json::Writer& json, const ModelRequest& request, bool always_described = false);

// The whole body for a declared connection.
Result<std::string> write_responses_body(const ModelRequest& request, const BodyOptions& options);

}  // namespace zelk::providers::wire
