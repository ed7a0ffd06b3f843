#pragma once
#include <memory>

#include "engine/providers/wire/decoder.h"

namespace zelk::providers::wire {

// The events of an interaction with a Gemini model.
std::unique_ptr<Decoder> make_gemini_decoder(const StreamCall& call);

}  // namespace zelk::providers::wire
