/*
 * Works out, from the arguments alone, which tool a call to "toolbox" stands for; nothing is run
 * here. Both public functions rest on read_toolbox_run, which accepts only a plain run: one goes
 * on to look the tool up in a list, the other just looks for an MCP name.
 */
#include "engine/tools/toolbox_calls.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/text/cut.h"

namespace zelk::tools {
namespace {

bool is_mcp_name(std::string_view name) { return name.starts_with("mcp_"); }

struct ToolboxRun {
    std::string tool, arguments_json = "{}";
};
std::optional<ToolboxRun> read_toolbox_run(const ToolCall& call) {
    if (call.name != "toolbox") return std::nullopt;
    auto request = json::Document::parse(call.arguments_json, {.max_depth = 256});
    if (!request || !request->root().is(json::Kind::object)) return std::nullopt;
    // A call that also has one of these isn't a plain run, even if "run" is there too.
    for (std::string_view other :
         {"open", "search", "resource", "server", "offset", "kind", "limit", "cursor"})
        if ((*request)[other]) return std::nullopt;
    ToolboxRun run{.tool = std::string((*request)["run"].text())};
    if (trim(run.tool).empty()) return std::nullopt;
    if (json::Value arguments = (*request)["arguments"]) {
        // Models may send the arguments as an object or as a string with JSON in it. Both end up
        // as the text of an object; a string such as "[]" is turned down.
        run.arguments_json = arguments.string() ? arguments.text() : arguments.raw();
        auto inner =
            json::Document::parse(run.arguments_json, {.max_depth = arguments.string() ? 64u : 256u});
        if (!inner || !inner->root().is(json::Kind::object)) return std::nullopt;
    }
    return run;
}

}  // namespace

std::optional<ToolCall> resolve_toolbox_call(const std::vector<Tool>& tools, const ToolCall& call) {
    auto run = read_toolbox_run(call);
    if (!run || run->tool == "toolbox" || is_mcp_name(run->tool)) return std::nullopt;
    auto tool =
        std::ranges::find_if(tools, [&](const Tool& each) { return each.definition.name == run->tool; });
    // The host's own tools are to be called directly, so they aren't resolved.
    if (tool == tools.end() || tool->group == Tool::Group::host) return std::nullopt;
    ToolCall resolved = call;
    resolved.name = run->tool;
    resolved.arguments_json = run->arguments_json;
    return resolved;
}

std::string mcp_tool_of(const ToolCall& call) {
    if (is_mcp_name(call.name)) return call.name;
    // A plain run is settled here. Only without one is "open" read, so {"open":"mcp_a_b"} gives
    // "mcp_a_b".
    if (auto run = read_toolbox_run(call)) return is_mcp_name(run->tool) ? run->tool : "";
    if (call.name != "toolbox") return {};
    auto request = json::Document::parse(call.arguments_json);
    std::string_view opened = request ? (*request)["open"].text() : std::string_view();
    return is_mcp_name(opened) ? std::string(opened) : "";
}

}  // namespace zelk::tools
