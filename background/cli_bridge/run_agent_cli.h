#pragma once
#include "background/cli_bridge/chat_reply.h"
#include "background/cli_bridge/chat_request.h"

namespace zelk::background {

// How long a program may say nothing before it is stopped.
struct CliPatience {
    std::chrono::milliseconds first_line{120'000}, next_line{900'000};
    std::chrono::milliseconds end{20'000};  // of its output, once it has given its result
};

// Runs the program in its folder and answers with what it says. It ends with its whole group when the answer
// is complete, the client has gone, or the bridge stops.
void run_agent_cli(const CliBridgeRequest& request, ChatReply& reply, const CliPatience& patience);

}  // namespace zelk::background
