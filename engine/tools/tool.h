#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "engine/extensions/mcp/server_question.h"
#include "engine/policy/action.h"
#include "engine/policy/readable_files.h"
#include "engine/sessions/open_session.h"

namespace zelk::providers {
struct WebSearchQuery;
struct WebSearchReport;
}  // namespace zelk::providers

namespace zelk::tools {

struct UserQuestion {
    struct Option {
        std::string label, description;
    };
    std::string question;
    std::vector<Option> options;
    // An MCP server's: shown as it is written, without Markdown. Whoever closes it goes on with the turn.
    bool of_server = false;
};
struct ToolOutput {
    ToolResult result;      // output whole: the turn cuts it
    Texts notices;          // for the user
    std::string follow_up;  // for the model, after the result
    bool ends_turn{};
    bool side_effects{};  // what failed before may work now
};
struct SubagentRequest;
struct Tool;
struct VisionRequest;
struct ToolContext {  // one per call
    std::string workspace_root, cwd, call_id;
    uint64_t turn{};  // its number in the session
    PermissionMode mode{};
    sessions::OpenSession* session{};                // null: unsaved, so no terminals
    const Cancel *cancel{}, *steer{};                // steer: answer soon, more input waits
    std::optional<uint64_t> command_limit_ms;        // the front end's, for a shell command
    policy::ReadableFiles readable;                  // for tools that look into many files
    std::shared_ptr<const std::vector<Tool>> tools;  // the agent's own, offered or not
    // From higher floors, or empty:
    std::function<void(std::string_view)> progress;
    std::function<void(bool to_stderr, std::string_view)> output;
    std::function<Result<Texts>(const std::vector<UserQuestion>&)> ask;
    std::function<Result<extensions::ServerAnswer>(const extensions::ServerQuestion&,
                                                   const Cancel& withdrawn)>
        ask_for_server;
    std::function<void(const extensions::ServerNews&)> server_news;
    std::function<Result<providers::WebSearchReport>(const providers::WebSearchQuery&)> search_web;
    std::function<Result<ToolOutput>(SubagentRequest)> subagent;
    bool asks_parent{};                 // a subagent's: its questions go to who started it
    std::string parent_id, agent_name;  // a subagent's: the session of who started it, and its name there
    // A command has printed nothing for long.
    std::function<void(const std::string& command, uint64_t ms, bool uses_cpu, bool writes_files)> quiet;
    std::function<Result<ToolOutput>(const VisionRequest&)> vision;  // images that the model can't see itself
    std::function<Result<ToolOutput>(const ToolCall&)> host_tool;
};
class ToolRun {  // what is judged is what runs
public:
    virtual ~ToolRun() = default;
    virtual policy::Action action() const = 0;
    virtual Result<ToolOutput> run(const ToolContext&) = 0;  // once, after an allow
};
using Prepared = std::variant<std::unique_ptr<ToolRun>, std::string>;  // or a refusal for the model
struct Tool {                                                          // built in, MCP's or the host's
    ToolDefinition definition;
    std::string verb_now, verb_done, subject;                      // "Reading", "Read", the argument shown
    std::string noun;                                              // shown where that is missing: "file"
    enum class Group { none, read_only, subagent, host } group{};  // runs beside its like
    std::function<Result<Prepared>(const ToolCall&, const ToolContext&)> prepare;
    std::function<void()> get_ready;  // returns at once: what calls will need, while the model still thinks
};
using ToolSet = std::shared_ptr<const std::vector<Tool>>;  // of a step; what comes or goes makes a new one
using ToolRef = std::shared_ptr<const Tool>;               // what a call holds: keeps the set alive
ToolRef find_tool(const ToolSet& set, std::string_view name);  // null: it has none
void get_ready(const ToolSet& set);

}  // namespace zelk::tools
