#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/error.h"
#include "engine/cli/ask/output.h"
#include "engine/cli/command_table.h"
#include "engine/cli/launch_flags.h"
#include "engine/config/run_overrides.h"

namespace zelk::cli {

struct AskOptions {
    std::string prompt;
    std::string title;                  // of a new session; empty: a model finds one for the prompt
    std::optional<std::string> resume;  // "last" or a session's id
    config::RunOverrides overrides;
    std::vector<std::string> images;  // paths as given
    std::optional<std::string> system;
    std::optional<uint64_t> command_limit_ms;
    struct Setting {
        std::string key, json;
    };
    std::vector<Setting> settings;  // for this run, in order
    OlderWords older_words;         // in them
    AskMode mode{};
    bool prompt_permissions{}, no_save{}, no_color{};
};

// The flags and the prompt's words. InvalidAskArgs, with what is wrong as its text.
Result<AskOptions> read_ask_arguments(const CommandSpec& command, std::span<const std::string> words);

// How the words want to be answered, even when they can't be read.
AskMode wanted_mode(const CommandSpec& command, std::span<const std::string> words);

}  // namespace zelk::cli
