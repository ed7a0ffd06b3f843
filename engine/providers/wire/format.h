#pragma once
#include <memory>
#include <string>

#include "engine/config/connections.h"
#include "engine/providers/provider.h"
#include "engine/providers/wire/decoder.h"
#include "engine/providers/wire/replay_state.h"

// The wire format of a declared connection: request to body, streamed answer to reply. No network here.
namespace zelk::providers::wire {

// The body for the connection, with what its settings say of the model. `provider` is the connection as it is
// bound now: answers recorded under another binding go out without their provider's record.
Result<std::string> write_body(const config::Connection& connection, const ProviderRef& provider,
                               const ModelRequest& request);

std::unique_ptr<Decoder> make_decoder(config::Protocol protocol, const StreamCall& call);

Replay keep_replay(config::Protocol protocol, const ProviderReplay& stored, const Kept& kept);

}  // namespace zelk::providers::wire
