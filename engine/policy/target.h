#pragma once
#include <string>
#include <string_view>

#include "engine/policy/action.h"

// What a tool says of a call before it may run. An action's kind and targets are the words that permission
// rules are written in: `"bash": {"git *": "allow"}`, `"read": {"/etc/**": "ask"}`.
namespace zelk::policy {

// The rules' word for a tool: read, edit, glob, grep, bash, web_fetch or skill; any other tool is its own.
std::string_view kind_of_tool(std::string_view tool);

// A command in a shell, once or as a monitor.
Action describe_command(const ToolCall& call, CommandAction run);
// A prompt that comes back to the agent: a yes is for exactly this one, as often as that.
Action describe_reminder(const ToolCall& call, std::string_view every, std::string_view prompt);
// Keys for a terminal. No rule or grant for commands allows them, since the program there decides what they
// mean; what the rules deny a command isn't typed either.
Action describe_typing(const ToolCall& call, TypedInput input);
// Something at a path: absolute, links resolved.
Action describe_path(const ToolCall& call, std::string path, bool read_only);
// Showing what the file holds, whatever tool does it.
Action describe_read(const ToolCall& call, std::string path);
// A page of the web. InvalidToolArguments when the address has no host that rules could name.
Result<Action> describe_fetch(const ToolCall& call, std::string_view url);
// `call.name` is what the model called; `selected_by` the tool through which it chose another one, or empty.
Action describe_mcp(const ToolCall& call, McpIdentity tool);
// What has no object but itself, such as a plan.
Action describe_plain(const ToolCall& call, bool read_only);

// "domain:example.org" of a host with or without that prefix; InvalidToolArguments for what is none.
Result<std::string> domain_target(std::string_view host);

// The name under which a model sees a server's tool: mcp_SERVER_TOOL.
std::string mcp_tool_name(std::string_view server, std::string_view tool);

// The command with all that changes its meaning before it (terminal, shell, where it runs): what a decision
// about exactly this command is remembered by.
std::string marked_command(const CommandAction& run);
// The same for the text alone, with the folder: what a yes to the command holds for.
std::string command_setting(const CommandAction& run);

// The workspace's view of a path as rules may name it: "." for the folder itself, absolute outside.
std::string_view rule_path(std::string_view workspace, std::string_view path);

}  // namespace zelk::policy
