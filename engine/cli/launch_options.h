#pragma once
#include <span>
#include <string>
#include <vector>

#include "base/error.h"
#include "engine/cli/command_table.h"
#include "engine/config/launch_options.h"

namespace zelk::cli {

// A command line, read: an interactive session to start, or a command.
struct CommandLine {
    config::LaunchOptions launch;          // of a command: only the flags before it
    const CommandSpec* command = nullptr;  // none: an interactive session
    std::vector<std::string> words;        // the command word as it was typed, and what follows
    std::string warning;                   // a line for the user, or empty
};

// The arguments without the program's name. The text of an error is what the user is to read, whole lines for
// standard error; the exit status is 2.
Result<CommandLine> parse_command_line(std::span<const std::string> words);

}  // namespace zelk::cli
