#pragma once
#include <functional>
#include <string>

#include "engine/extensions/mcp/server_question.h"
#include "engine/tools/tool.h"

namespace zelk::tools {

struct Person {
    // One answer for each question, an option's label or their own words; none when they closed them.
    std::function<Result<Texts>(const std::vector<UserQuestion>&)> ask;
    std::function<bool(const std::string& address)> open;  // in their browser; false: it can't be
};
// Puts a server's question to the person in plain questions, and makes the server's answer of what they say:
// whatever doesn't fit the form is asked again. RetryLimitExceeded, and the errors of `ask`.
Result<extensions::ServerAnswer> interview(const extensions::ServerQuestion& question, const Person& person);

}  // namespace zelk::tools
