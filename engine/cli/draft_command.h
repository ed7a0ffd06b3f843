#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "engine/cli/command_table.h"

namespace zelk::cli {

// `zelk pr` and `zelk issue`: the agent writes from a prepared look at the repository; gh publishes.
Result<int> run_pr(const Invocation& invocation);
Result<int> run_issue(const Invocation& invocation);

struct Draft {
    std::string title, body;
};
std::optional<Draft> read_draft(std::string_view reply);  // its first line, without marks, and the rest

}  // namespace zelk::cli
