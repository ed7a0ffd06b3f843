#pragma once
#include <span>
#include <string_view>

#include "base/net/http_client.h"
#include "engine/providers/wire/decoder.h"

namespace zelk::providers {

// Posts a request to a model and streams its answer through the decoder. A refusal becomes a failure with its
// status, its class and its text, in which the secrets are masked. `who` names the provider in the trace.
ModelResult exchange(std::string_view who, http::Request& request, std::span<const Secret> secrets,
                     wire::Decoder& decoder, const Cancel& cancel);

}  // namespace zelk::providers
