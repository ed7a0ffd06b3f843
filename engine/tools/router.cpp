/*
 * Takes a tool call and either has the named tool prepare it or answers with a text that says why
 * not. A call may also name its tool inside a toolbox request: resolve_toolbox_call turns such a
 * request into a direct call, and mcp_tool_of finds the mcp_ tool that it is about. Nothing is
 * kept between calls.
 */
#include "engine/tools/router.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/json/values.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/tools/argument_repair.h"

namespace zelk::tools {
namespace {

bool is_mcp_name(std::string_view name) { return name.starts_with("mcp_"); }

struct ToolboxRun {
    std::string tool, arguments_json = "{}";
};
// Reads only a request that does nothing but run: a key such as `open` or `search` beside `run`
// gives nothing. The name is tested for blanks but returned untrimmed.
std::optional<ToolboxRun> read_toolbox_run(const ToolCall& call) {
    if (call.name != "toolbox") return std::nullopt;
    auto request = json::Document::parse(call.arguments_json, {.max_depth = 256});
    if (!request || !request->root().is(json::Kind::object)) return std::nullopt;
    for (std::string_view other :
         {"open", "search", "resource", "server", "offset", "kind", "limit", "cursor"})
        if ((*request)[other]) return std::nullopt;
    ToolboxRun run{.tool = std::string((*request)["run"].text())};
    if (trim(run.tool).empty()) return std::nullopt;
    if (json::Value arguments = (*request)["arguments"]) {
        // A string is unquoted first, so `"{\"path\":1}"` becomes `{"path":1}`. Either way the
        // text must parse to an object, which `[]` does not.
        run.arguments_json = arguments.string() ? arguments.text() : arguments.raw();
        auto inner =
            json::Document::parse(run.arguments_json, {.max_depth = arguments.string() ? 64u : 256u});
        if (!inner || !inner->root().is(json::Kind::object)) return std::nullopt;
    }
    return run;
}

}  // namespace

// The pointer leads into `tools` and holds only until that vector changes. Of two tools with one
// name, the first is found.
const Tool* find_tool(const std::vector<Tool>& tools, std::string_view name) {
    auto found = std::ranges::find_if(tools, [&](const Tool& tool) { return tool.definition.name == name; });
    return found == tools.end() ? nullptr : &*found;
}

Result<Prepared> prepare_call(const std::vector<Tool>& tools, const ToolCall& call,
                              const ToolContext& context, std::string_view model) {
    const Tool* tool = find_tool(tools, call.name);
    std::string name = escape_markup(call.name);
    if (!tool && is_mcp_name(call.name))
        return name +
               " is not one of the tools in this request. Open it with toolbox to see its arguments, then "
               "call "
               "toolbox with run: \"" +
               name + "\" and those arguments.";
    if (!tool) return "unknown tool: " + name;
    auto repaired = repair_arguments(*tool, call.arguments_json, model);
    // Without a repair the call goes on as it came; otherwise a copy carries the new arguments.
    if (!repaired) return tool->prepare(call, context);
    ToolCall meant = call;
    meant.arguments_json = *std::move(repaired);
    return tool->prepare(meant, context);
}

// Gives nothing for toolbox itself, for mcp_ names, for unknown tools and for those of the host
// group. Apart from name and arguments, the result keeps what the call had.
std::optional<ToolCall> resolve_toolbox_call(const std::vector<Tool>& tools, const ToolCall& call) {
    auto run = read_toolbox_run(call);
    if (!run || run->tool == "toolbox" || is_mcp_name(run->tool)) return std::nullopt;
    const Tool* tool = find_tool(tools, run->tool);
    if (!tool || tool->group == Tool::Group::host) return std::nullopt;
    ToolCall resolved = call;
    resolved.name = run->tool;
    resolved.arguments_json = run->arguments_json;
    return resolved;
}

std::string mcp_tool_of(const ToolCall& call) {
    if (is_mcp_name(call.name)) return call.name;
    // A request that runs something is settled here, even when it names no mcp_ tool. One that
    // read_toolbox_run turned down goes on to `open`, so `{"run":"mcp_a","open":"mcp_b"}` gives
    // mcp_b.
    if (auto run = read_toolbox_run(call)) return is_mcp_name(run->tool) ? run->tool : "";
    if (call.name != "toolbox") return {};
    auto request = json::Document::parse(call.arguments_json);
    std::string_view opened = request ? (*request)["open"].text() : std::string_view();
    return is_mcp_name(opened) ? std::string(opened) : "";
}

}  // namespace zelk::tools
