/*
 * Makes a Chat Completions stream decoder, seen only as a Decoder.
 */
#pragma once
#include <memory>

#include "engine/providers/wire/decoder.h"

namespace zelk::providers::wire {

std::unique_ptr<Decoder> make_chat_decoder(const StreamCall& call);

}  // namespace zelk::providers::wire
