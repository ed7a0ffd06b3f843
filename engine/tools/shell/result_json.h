#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/process/child.h"
#include "engine/policy/action.h"

namespace zelk::tools::shell {

// How a command stands when a call returns.
struct CommandOutcome {
    enum class State { running, completed, stopped, lost } state{};
    std::string session_id;  // when the model may call again for it
    std::string command, cwd;
    policy::CommandAction::Placement placement{};
    bool forced{};  // ended at once
    std::optional<ChildEnd> end;
    std::string output;  // what is new
    bool truncated{}, incomplete{};
    bool tty{}, persistent{};                // in a terminal; one that outlives the call
    std::optional<uint64_t> accepted_bytes;  // that were typed
    std::string full_output_handle;
    uint64_t stdout_bytes{}, stderr_bytes{};
    std::string error;  // TimeoutExpired
    uint64_t elapsed_ms{};
    struct Quiet {  // when it has printed nothing for long
        uint64_t ms{};
        bool uses_cpu{}, writes_files{};
    };
    std::optional<Quiet> quiet;
    std::string steering_notice, notice;
};

// Whether the model gets the new output as it is, so that nothing has to be kept for it.
bool shows_all(const CommandOutcome& outcome);

// What the model reads: JSON of at most 16 KiB, the output cut in its middle where it must be, and advice
// where a command failed in a way that we know.
std::string result_json(const CommandOutcome& outcome);

// The same for the session's record of a command that ended.
std::string command_record(const CommandOutcome& outcome);

// A call that failed in us: {"error":{"tool":"shell","code":"ExecutionNotFound","retryable":false}}
std::string error_json(std::string_view code);

}  // namespace zelk::tools::shell
