#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

// What a page writes to its console: "[error] message (file.js:3)". Levels are log, warn and error.
namespace zelk::app {

std::string console_line(std::string_view level, std::string_view message, std::string_view source = {},
                         int64_t line = 0);
// Of an event of the browser's protocol; none where that tells nothing of the console.
std::optional<std::string> read_console_line(std::string_view method, json::Value event);
bool is_error_line(std::string_view line);

// Of the last 200: those that repeat in a row as one, with their number.
std::vector<std::string> collapse_console_lines(const std::vector<std::string>& lines);
// The newest different ones, few enough for an agent.
std::vector<std::string> console_lines_for_inspect(const std::vector<std::string>& lines);
std::string last_errors(
    const std::vector<std::string>& lines);  // a line for each of the last 8 different ones

}  // namespace zelk::app
