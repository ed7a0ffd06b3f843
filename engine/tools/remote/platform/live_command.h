#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/tools/remote/platform/sandbox.h"

namespace zelk::tools::remote {

// The command that all this is for.
struct RemoteCommand {
    std::string run_id, text, cwd;
    std::vector<std::pair<std::string, std::string>> environment;
    std::optional<uint64_t> timeout_ms;
    uint64_t grace_ms = 0;  // for it to end after it was asked to
};

struct Outcome {
    enum class Kind {
        exited,
        not_sent,        // `text` says why
        stopped_before,  // it was sent
        stopped,         // `confirmed`: it has ended
        lost,            // it may still run: `text` is its id, where it has one
        time_limit,      // the sandbox reached it
        refused,
        told,  // it didn't run, and has said so itself
    } kind{};
    int exit_code = 0;
    std::string text;
    bool confirmed = false;
    Refusal refusal;
    std::string not_extended;  // why its session got no more time
};

using CommandOutput = std::function<void(bool to_stderr, std::string_view bytes)>;

// Sends it once, and hears it to its end; a connection that breaks is taken up again. `stop` asks it to end,
// and ends it after a while.
Outcome run_command(Sandbox& sandbox, const RemoteCommand& command, const Cancel& stop,
                    const CommandOutput& output);

}  // namespace zelk::tools::remote
