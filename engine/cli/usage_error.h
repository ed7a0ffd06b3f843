#pragma once
#include <string>

#include "engine/cli/command_table.h"

namespace zelk::cli {

// What is wrong with the flags among a command's words, by its row of the command table: an unknown one, a
// missing value, a number out of its range. Empty when nothing is.
std::string flag_complaint(const CommandSpec& command, std::span<const std::string> words);

// The answer to words that a command can't use: the complaint and the usage on standard error or, with
// `--json` among the words, one line of JSON on standard output. `code` names the error for programs. The
// exit status, 2.
Result<int> report_usage_error(const Invocation& invocation, std::string_view code);

// {"kind":"status","error":"invalid arguments","code":"InvalidStatusArgs"} and a line feed.
std::string json_error_line(std::string_view kind, std::string_view message, std::string_view code);

}  // namespace zelk::cli
