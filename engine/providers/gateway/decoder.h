#pragma once
#include <memory>

#include "engine/providers/wire/decoder.h"

namespace zelk::providers {

// Reads the event stream of the gateway's language models.
std::unique_ptr<wire::Decoder> make_gateway_decoder(const wire::StreamCall& call);

}  // namespace zelk::providers
