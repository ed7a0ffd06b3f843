#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/error.h"
#include "engine/cli/command_table.h"
#include "engine/config/run_overrides.h"

namespace zelk::cli {

// Where what a run says goes: nowhere, as one JSON object at the end, as lines of JSON while it happens, or
// as text.
enum class AskOutput { text, quiet, json, events };

struct AskOptions {
    std::string prompt;
    std::optional<std::string> resume;  // "last" or a session's id
    config::RunOverrides overrides;
    std::vector<std::string> images;  // paths as given
    std::optional<std::string> system;
    std::optional<uint64_t> command_limit_ms;
    AskOutput output{};
    bool prompt_permissions{}, no_save{}, no_color{};
};

// The flags and the prompt's words. InvalidAskArgs, with what is wrong as its text.
Result<AskOptions> read_ask_arguments(const CommandSpec& command, std::span<const std::string> words);

}  // namespace zelk::cli
