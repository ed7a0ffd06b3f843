#pragma once
#include <string>

#include "engine/cli/command_table.h"

namespace zelk::cli {

// Its flags beside launch_flags(): "-c, --continue" and what they do.
struct HelpRow {
    std::string_view text;
    std::string_view description;  // of a command: empty where its summary says it
    std::string_view command;      // whose row it is; left out where that one is switched off
};
std::span<const HelpRow> standalone_flags();

std::string command_help(const CommandSpec& command);
std::string usage_line(const CommandSpec& command);  // "usage: zelk teams\n"

// `zelk help`, and `zelk help COMMAND`.
Result<int> run_help(const Invocation& invocation);
Result<int> run_version(const Invocation& invocation);

// Whether text on this descriptor may be coloured: a terminal that can, and nobody said NO_COLOR.
bool wants_colour(int fd);

}  // namespace zelk::cli
