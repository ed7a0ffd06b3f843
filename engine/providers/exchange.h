#pragma once
#include <span>
#include <string_view>

#include "base/net/http_client.h"
#include "engine/providers/wire/decoder.h"

namespace zelk::providers {

// What a provider makes of its own answers.
struct AnswerRules {
    std::function<void()> accepted;                // before the stream is read
    std::function<void(ModelFailure&)> explained;  // adds to a failure what only the provider knows
    // Makes the failure of a refusal that has a meaning of its own. One that is too long is empty.
    std::function<ModelFailure(int status, std::string_view body, std::optional<uint32_t> retry_after_s)>
        refused;
    size_t most_refusal_bytes = 65536;
    std::string_view refusal_too_long = "Provider error response exceeded the local limit";
};

// Posts a request to a model and streams its answer through the decoder. A refusal becomes a failure with its
// status, its class and its text, in which the secrets are masked. `who` names the provider in the trace.
ModelResult exchange(std::string_view who, http::Request& request, std::span<const Secret> secrets,
                     wire::Decoder& decoder, const Cancel& cancel, const AnswerRules& rules = {});

}  // namespace zelk::providers
