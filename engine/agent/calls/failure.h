#pragma once
#include <string>
#include <string_view>

#include "base/error.h"
#include "engine/policy/action.h"
#include "engine/tools/answer.h"
#include "engine/tools/tool.h"

namespace zelk::agent {

// What the model reads in place of a call's output, when there is none. All but unknown_tool are one line of
// JSON that says what was wrong and what to do next.

// The tool ended with an error instead of an answer.
std::string error_text(std::string_view tool, const Error& error);

// What went wrong, for errors whose names say too little; empty for the others.
std::string_view error_detail(std::string_view error_name);

// The arguments are no JSON, or no object.
std::string unreadable_arguments_text(const ToolCall& call);

// A person, a rule or the safety review said no.
std::string refusal_text(std::string_view tool, const policy::Verdict& verdict);

// `offered` are the tools that there are: a model that wants "Bash" or "Read" is told what that is called
// here.
tools::DualText unknown_tool_text(std::string_view name, const tools::ToolSet& offered);

// The same for a server's tool that this session used before its server went. `noun`: "search of github".
tools::DualText gone_tool_text(std::string_view name, std::string_view noun);

// Whether an output that came without a mark of its own, as from a provider's tools, tells of a failure.
bool reads_as_failure(std::string_view output);

}  // namespace zelk::agent
