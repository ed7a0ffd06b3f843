#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "engine/extensions/hooks/hook_file.h"
#include "engine/extensions/hooks/hooks.h"

namespace zelk::extensions {

struct HookAnswer {  // of one hook; absent isn't empty
    HookRunResult::Decision decision{};
    std::optional<std::string> reason, replacement_input, added_context, continue_text, stop_reason,
        system_message, replacement_output;
    bool retry{};
};

// At most so many characters; a byte that belongs to none counts as one.
std::string_view first_characters(std::string_view text, size_t most);

// How one command ended: with an answer, or why there is none.
struct HookOutcome {
    enum class Kind {
        answered,
        spawn_failed,
        timed_out,
        cancelled,
        exit_code,
        signaled,
        invalid_output,
        output_too_large
    } kind{};
    int value{};          // exit code or signal
    std::string message;  // why it couldn't start, or be read
    HookAnswer answer;

    std::string_view word() const;    // "timed_out"
    std::string description() const;  // "exited with code 3"
};

// What a command says that exited so. `blocks`: its failure is to block, so only success counts.
HookOutcome read_hook_output(HookEvent event, int exit_code, std::string_view out, std::string_view err,
                             bool blocks);

}  // namespace zelk::extensions
