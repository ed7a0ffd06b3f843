#include "engine/tools/toolbox/toolbox.h"

#include <fmt/format.h>

#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/config/active_settings.h"
#include "engine/policy/rules.h"
#include "engine/policy/target.h"
#include "engine/tools/answer.h"
#include "engine/tools/argument_repair.h"
#include "engine/tools/mcp/folder_servers.h"
#include "engine/tools/mcp/mcp_tool.h"
#include "engine/tools/toolbox/answers.h"
#include "engine/tools/toolbox/request.h"

namespace zelk::tools {
namespace {

using namespace extensions::mcp;
using extensions::SearchWords;
using Action = ToolboxRequest::Action;
using Kind = ToolboxRequest::Kind;

constexpr std::string_view kName = "toolbox";
constexpr int64_t kServersMs = 60'000;
constexpr size_t kFewTools = 10, kFewToolsBytes = 8192;

std::string json_text(const ToolDefinition& definition) {
    std::string text;
    json::Writer(text)
        .begin_object()
        .member("type", "function")
        .member("name", definition.name)
        .member("description", definition.description)
        .key("inputSchema")
        .raw(definition.parameters)
        .end_object();
    return text;
}

ToolOutput with_notice(std::string text, std::string notice) {
    ToolOutput output = answer(std::move(text));
    if (!notice.empty()) output.notices.push_back(std::move(notice));
    return output;
}

struct Toolbox {
    Workshop workshop;
    std::shared_ptr<Catalog> catalog;

    config::ContextLimits limits() const { return workshop.settings->now()->settings.context_limits; }

    Result<ToolsFound> find(SearchWords words, const ToolContext& context) const {
        const std::vector<policy::PermissionRule> rules =
            context.mode == PermissionMode::full_access ? std::vector<policy::PermissionRule>()
                                                        : workshop.settings->now()->settings.permission_rules;
        auto visible = [&](const CatalogTool& tool) {
            const ToolCall call{.id = {}, .name = tool.name};
            return !policy::is_tool_denied(rules,
                                           policy::describe_mcp(call, {tool.server, tool.entry.name, {}}));
        };
        return search_tools(*catalog,
                            {.words = words, .visible = visible, .until = Deadline::in_ms(kServersMs)},
                            *context.cancel);
    }

    Result<ToolOutput> search(const ToolboxRequest& request, const ToolContext& context) const {
        const bool one = !request.server.empty();
        auto found = find({.text = request.text,
                           .server = request.server,
                           .strict = true,
                           .limit = request.limit,
                           .cursor = request.cursor},
                          context);
        if (!found && found.error() == "Cancelled") return std::unexpected(std::move(found).error());
        if (!found) {
            std::string text;
            json::Writer(text)
                .begin_object()
                .key("skills")
                .begin_array()
                .end_array()
                .key("mcp_tools")
                .begin_array()
                .end_array()
                .member("mcp_error", found.error().name)
                .end_object();
            return answer(std::move(text));
        }
        ToolboxAnswer text = search_answer(*found, one, limits());
        return with_notice(std::move(text.text), std::move(text.notice));
    }

    Result<ToolOutput> open(const ToolboxRequest& request, const ToolContext& context) const {
        const std::string& name = request.text;
        if (request.kind == Kind::skill) return not_there("skill", name);
        if (request.kind != Kind::mcp_server && name.starts_with("mcp_")) {
            const CatalogToolRef tool =
                TRY(catalog->look_up(name, Deadline::in_ms(kServersMs), *context.cancel));
            if (tool) return open_tool(*tool);
            if (const std::string why = catalog->why_unavailable(name, false); !why.empty())
                return failure(escape_markup(why));
        }
        if (request.kind != Kind::tool)
            for (const ServerState& state : *catalog->servers().states())
                if (state.entry.name == name) return open_server(name, context);
        return not_there(request.kind == Kind::mcp_server ? "MCP server" : "tool", name);
    }

    static ToolOutput not_there(std::string_view what, const std::string& name) {
        DualText text;
        (((text += "No ") += what) += " named ").quote(name) +=
            " is in the toolbox menu. Use toolbox search to find it.";
        return failure(std::move(text));
    }

    ToolOutput open_tool(const CatalogTool& tool) const {
        const auto known = catalog->servers().known_tools(tool.server);
        McpDefinition made = define_mcp_tool(tool, known ? known->instructions : std::string(), limits());
        if (!made.refused.empty()) return with_notice(std::move(made.refused), std::move(made.notice));
        return answer(json_text(made.definition) + "\nRun it with toolbox run: \"" + tool.name +
                      "\" and arguments matching this schema.");
    }

    Result<ToolOutput> open_server(const std::string& name, const ToolContext& context) const {
        ToolsFound found = TRY(find({.text = {}, .server = name, .limit = SIZE_MAX}, context));
        const std::string shown = escape_markup(name);
        if (found.trouble != ToolsFound::Trouble::none)
            return failure(escape_markup(
                found.trouble == ToolsFound::Trouble::needs_variable
                    ? fmt::format("MCP server '{}' needs {} set before zelk starts.", name, found.why)
                    : found.why));
        if (found.tools.size() <= kFewTools) {
            ToolboxAnswer all = search_answer(found, true, limits());
            if (all.text.size() <= kFewToolsBytes)
                return answer(
                    fmt::format("Tools of MCP server {}, each with its arguments:\n{}\nRun one with toolbox "
                                "run: its name and arguments matching its schema.",
                                shown, all.text));
        }
        std::string text = fmt::format("Tools of MCP server {}, one per line with what it does:\n", shown);
        for (const CatalogToolRef& tool : found.tools) {
            const std::string_view about = trim(tool->entry.description);
            text += fmt::format("{}: {}\n", tool->name,
                                escape_markup(one_line(about.substr(0, about.find('\n')), 200)));
        }
        return answer(
            text + fmt::format("Search this server for the tools you need, with toolbox search and server "
                               "\"{}\", which gives their arguments. Then run one with toolbox run. Or open "
                               "one tool by its name.",
                               shown));
    }

    // What is chosen here is prepared, judged and run as the call that it stands for.
    Result<Prepared> run(const ToolCall& call, const ToolboxRequest& request,
                         const ToolContext& context) const {
        if (request.text == kName) return "toolbox can't run toolbox.";
        const CatalogToolRef found =
            TRY(catalog->look_up(request.text, Deadline::in_ms(kServersMs), *context.cancel));
        if (!found) {
            const std::string why = catalog->why_unavailable(request.text, false);
            return why.empty() ? not_there("tool", request.text).result.output : escape_markup(why);
        }
        const Tool tool = mcp_tool(found, workshop, std::string(kName));
        ToolCall inner = call;
        inner.name = found->name;
        inner.arguments_json = request.arguments;
        if (auto repaired = repair_arguments(tool, inner.arguments_json))
            inner.arguments_json = *std::move(repaired);
        return tool.prepare(inner, context);
    }

    Result<Prepared> prepare(const ToolCall& call, const ToolContext& context) const {
        auto read = read_toolbox_request(call.arguments_json);
        if (auto* refusal = std::get_if<std::string>(&read)) return std::move(*refusal);
        auto& request = std::get<ToolboxRequest>(read);
        if (request.action == Action::run) return run(call, request, context);
        return make_run(policy::describe_plain(call, true),
                        [box = *this, request = std::move(request)](const ToolContext& now) {
                            return request.action == Action::open ? box.open(request, now)
                                                                  : box.search(request, now);
                        });
    }
};

constexpr std::string_view kSchema =
    R"({"type":"object","properties":{)"
    R"("open":{"type":"string","description":"A skill, MCP server, or tool from the toolbox list, to read its instructions, tools, or arguments."},)"
    R"("kind":{"type":"string","enum":["skill","mcp_server","tool"],"description":"With open, for a name listed under more than one heading: which one to open."},)"
    R"("resource":{"type":"string","description":"A file inside the skill you open, such as template.md."},)"
    R"("offset":{"type":"integer","description":"Where to continue a skill file whose last result gave next_offset."},)"
    R"("run":{"type":"string","description":"A tool's exact name, to run it."},)"
    R"("arguments":{"type":"object","description":"The tool's arguments, for run."},)"
    R"("search":{"type":"string","description":"What you need, to find skills and tools, with each tool's arguments. With server, leave it empty to list that server's tools."},)"
    R"("server":{"type":"string","description":"With search, an MCP server from the list to search alone."},)"
    R"("limit":{"type":"integer","description":"With search, how many matches to return, 1 to 20. The default is 5."},)"
    R"("cursor":{"type":"string","description":"With search and server, an earlier result's next_cursor, for its next page."}}})";

// The list stands here, so that a request changes only when the servers do.
std::string description_of(Catalog& catalog) {
    std::string text =
        "Open, run, or search the skills, MCP servers, and tools in the toolbox list. Pass exactly one of "
        "open, run, "
        "or search.\nTo use an MCP server, search it with its name as server, then run what you find. A "
        "listed server "
        "is not a reason to use MCP.\n<toolbox>\nMCP servers\n";
    for (const ServerState& state : *catalog.servers().states())
        if (state.entry.held == Held::no || state.entry.held == Held::missing_variable)
            text += "- " + escape_markup(state.entry.name) + "\n";
    return text +
           "</toolbox>\nWhen an MCP tool's result would be large or needs filtering, run it from a shell "
           "command "
           "instead: zelk mcp call TOOL_NAME '<JSON arguments>' > FILE. Only what the command prints returns "
           "to "
           "you. It works until that command ends, also after the shell call returns.";
}

}  // namespace

std::optional<Tool> toolbox_tool(const Workshop& workshop) {
    auto catalog = workshop.servers ? workshop.servers->catalog() : nullptr;
    if (!catalog || catalog->servers().states()->empty()) return std::nullopt;
    const Toolbox box{workshop, catalog};
    return Tool{.definition = {.name = std::string(kName),
                               .description = description_of(*catalog),
                               .parameters = std::string(kSchema)},
                .verb_now = "Using",
                .verb_done = "Used",
                .subject = "run",
                .noun = "a skill or tool",
                .prepare = [box](const ToolCall& call, const ToolContext& context) {
                    return box.prepare(call, context);
                }};
}

}  // namespace zelk::tools
