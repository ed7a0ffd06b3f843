/*
 * Answers the model's calls to the tool "toolbox". toolbox_tool wraps a Toolbox in a Tool; its
 * prepare reads the arguments, hands back a refusal as text, and otherwise makes a run that goes
 * on to open, search or run. Open and search draw on the same three sources, the skills folder,
 * the toolbox's own tools and the catalog of MCP servers, with the permission rules applied.
 * Settings and catalog are fetched anew as a call needs them, so a later call can see other ones.
 * A cancelled server search goes back as an error, while other failures of it are told in the
 * answer.
 */
#include "engine/tools/toolbox/toolbox.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/contains.h"
#include "base/error_words.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/config/active_settings.h"
#include "engine/extensions/skills/skill_load.h"
#include "engine/policy/rules.h"
#include "engine/policy/target.h"
#include "engine/tools/answer.h"
#include "engine/tools/mcp/folder_servers.h"
#include "engine/tools/mcp/mcp_tool.h"
#include "engine/tools/toolbox/answers.h"
#include "engine/tools/toolbox/contents.h"
#include "engine/tools/toolbox/request.h"

namespace zelk::tools {
namespace {

using namespace extensions::mcp;
using extensions::SearchWords;
using Action = ToolboxRequest::Action;
using Kind = ToolboxRequest::Kind;

// In milliseconds, a minute. It bounds each catalog search or look-up by itself, so a call that
// needs two of them can take longer than this.
constexpr int64_t kServersMs = 60'000;
// Both must hold for open_server to give every tool with its arguments. Ten tools in 8192 bytes of
// text are still shown whole; an eleventh tool, or one byte more, gives the list with a line for
// each.
constexpr size_t kFewTools = 10, kFewToolsBytes = 8192;

// One tool as the model reads it: {"type":"function","name":…,"description":…,"inputSchema":{…}}.
// The parameters go in raw, so they must be valid JSON already, or the whole text isn't.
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

// An empty notice is dropped here, so callers can pass on whatever they got without looking at it.
ToolOutput with_notice(std::string text, std::string notice) {
    ToolOutput output = answer(std::move(text));
    if (!notice.empty()) output.notices.push_back(std::move(notice));
    return output;
}

// What another tool is called by, where the toolbox can't give it.
ToolOutput told(std::string_view before, const std::string& name, std::string_view after) {
    // The name comes from the model, so it goes in through quote() and not as plain text:
    // "/no<such>" reads "/no&lt;such&gt;" in the result. The answer counts as failed.
    DualText text;
    (text += before).quote(name) += after;
    return failure(std::move(text));
}
// For an open with a kind. Without one, open_skill gives the last word, as nothing says then what
// was meant.
ToolOutput not_there(std::string_view what, const std::string& name) {
    return told("No " + std::string(what) + " named ", name,
                " is in the toolbox menu. Use toolbox search to find it.");
}

// Has no state but the workshop, and its methods are const, so a run can carry its own copy.
struct Toolbox {
    Workshop workshop;

    // Without settings in the workshop the defaults hold. Keep the returned pointer for as long as
    // a reference into it is used, as open_skill does with `now`.
    std::shared_ptr<const config::LoadedSettings> settings() const {
        return workshop.settings ? workshop.settings->now()
                                 : std::make_shared<const config::LoadedSettings>();
    }
    // Null when the workshop has no servers. Callers check for it and go on as if there were no
    // MCP tools.
    std::shared_ptr<Catalog> catalog() const {
        return workshop.servers ? workshop.servers->catalog() : nullptr;
    }

    // With full access the rules are left out, so no rule hides a tool. In other modes they are
    // the ones in force at this moment.
    policy::Permissions permissions(const ToolContext& context) const {
        policy::Permissions now{.mode = context.mode};
        if (context.mode != PermissionMode::full_access) now.rules = settings()->settings.permission_rules;
        return now;
    }
    ToolboxContents contents(const ToolContext& context) const {
        return toolbox_contents(context.tools, workshop, permissions(context));
    }

    // MCP's tools, but for those that the rules deny: nobody hears of them.
    Result<ToolsFound> find(SearchWords words, const ToolContext& context) const {
        // Without a catalog this is an empty find and no error, so a search still answers with
        // skills and own tools.
        const auto servers = catalog();
        if (!servers) return ToolsFound();
        const auto now = permissions(context);
        // Given to the search itself, not applied to its result, so that denied tools needn't be
        // taken out of a page afterwards.
        auto visible = [&](const CatalogTool& tool) { return !is_denied(tool, now); };
        return search_tools(*servers,
                            {.words = words,
                             .interactive = workshop.slash_commands,
                             .visible = visible,
                             .until = Deadline::in_ms(kServersMs)},
                            *context.cancel);
    }
    // Asks about the tool as such, before there is a call: the id and the arguments are empty, and
    // the rules get both its full name and its name at the server.
    static bool is_denied(const CatalogTool& tool, const policy::Permissions& now) {
        const ToolCall call{.id = {}, .name = tool.name};
        return policy::is_tool_denied(now.rules,
                                      policy::describe_mcp(call, {tool.server, tool.entry.name, {}}));
    }

    // With a server named, only that server is searched. Otherwise own tools, skills and MCP's
    // tools are each looked through, and the limit holds for each kind by itself: a limit of 5 can
    // give 5 tools, 5 skills and 5 MCP tools.
    Result<ToolOutput> search(const ToolboxRequest& request, const ToolContext& context) const {
        ToolboxFindings findings{.one_server = !request.server.empty()};
        Texts notices;
        if (!findings.one_server) {
            const ToolboxContents all = contents(context);
            findings.tools = find_tools(all.tools, request.text);
            if (findings.tools.size() > request.limit) findings.tools.resize(request.limit);
            TRY(find_skills(all.skills, request, findings));
        }
        // The cursor goes only to this search. Own tools and skills have no next page.
        auto found = find({.text = request.text,
                           .server = request.server,
                           .strict = true,
                           .limit = request.limit,
                           .cursor = request.cursor},
                          context);
        // Cancelling ends the whole call. Another error is only noted by its name, so what was
        // found among skills and own tools still reaches the model.
        if (!found && found.error() == "Cancelled") return std::unexpected(std::move(found).error());
        if (found)
            findings.mcp = std::move(*found);
        else
            findings.mcp_error = found.error().name;
        const auto now = settings();
        ToolboxAnswer text =
            search_answer(findings, now->settings.context_limits, now->settings.max_tool_result_bytes);
        if (!text.notice.empty()) notices.push_back(std::move(text.notice));
        ToolOutput output = answer(std::move(text.text));
        output.notices = std::move(notices);
        return output;
    }

    // Skills are ranked by the search that extensions share, on name and description. It gets
    // candidates and not skills, so their order must stay that of `skills`.
    static Result<void> find_skills(const std::vector<const extensions::Skill*>& skills,
                                    const ToolboxRequest& request, ToolboxFindings& findings) {
        std::vector<extensions::SearchCandidate> candidates;
        for (const extensions::Skill* skill : skills)
            candidates.push_back({.name = skill->name,
                                  .other_name = {},
                                  .sort_key = skill->name,
                                  .names = {skill->name},
                                  .texts = {skill->description}});
        const auto page = TRY(extensions::search_catalog(
            candidates,
            {.text = request.text, .server = {}, .kind = 's', .limit = request.limit, .cursor = {}}));
        findings.all_skills = page.total;
        // A place counts in `candidates`, which has one entry for each skill in the same order, so
        // it finds the skill too.
        for (size_t place : page.found) findings.skills.push_back(skills[place]);
        return {};
    }

    // A kind settles where to look. Without one, a location goes straight to the skills, and a
    // skill's name wins unless a server or a tool bears it too; then the model is asked to choose.
    // After that come tools, then servers.
    Result<ToolOutput> open(const ToolboxRequest& request, const ToolContext& context) const {
        const std::string& name = request.text;
        if (request.kind == Kind::skill) return open_skill(request, context);
        if (!request.kind) {
            if (is_location(name)) return open_skill(request, context);
            const ToolboxContents all = contents(context);
            // This must come before open_tool, which would otherwise open the tool of that name
            // without a word about the skill.
            if (contains(all.skills, name, &extensions::Skill::name)) {
                if (contains(all.servers, name)) return ambiguous(name, "an MCP server", "mcp_server");
                if (std::ranges::any_of(all.tools, [&](auto& tool) { return tool->definition.name == name; }))
                    return ambiguous(name, "a tool", "tool");
                return open_skill(request, context);
            }
        }
        // An empty result means "not here, look further", whereas a failure with a text is an
        // answer and ends the search.
        if (request.kind != Kind::mcp_server)
            if (auto opened = TRY(open_tool(name, context))) return std::move(*opened);
        if (request.kind != Kind::tool)
            if (auto opened = TRY(open_server(name, context))) return std::move(*opened);
        // Nothing bears the name by now, so this is for the answer that nothing is named so, from
        // the same place as for a location.
        if (!request.kind) return open_skill(request, context);
        return not_there(request.kind == Kind::mcp_server ? "MCP server" : "tool", name);
    }

    // "skill:…" and absolute paths. Without a kind, such a name is never looked for among tools or
    // servers.
    static bool is_location(std::string_view name) {
        return name.starts_with("skill:") || name.starts_with('/');
    }
    static ToolOutput ambiguous(const std::string& name, std::string_view what, std::string_view kind) {
        return told({}, name,
                    fmt::format(" is in the toolbox menu as a skill and as {}. Open it again with kind "
                                "\"skill\" or kind \"{}\".",
                                what, kind));
    }

    Result<ToolOutput> open_skill(const ToolboxRequest& request, const ToolContext& context) const {
        using Trouble = extensions::FoundSkill::Trouble;
        // The text of the request is a location or a name, and just one of the two fields is
        // filled; the loader gets the other one empty.
        const std::string& name = request.text;
        extensions::SkillToLoad wanted{.skill = {}, .resource = request.resource, .offset = request.offset};
        (is_location(name) ? wanted.skill.location : wanted.skill.name) = name;
        const auto now = settings();
        const config::Settings& chosen = now->settings;
        // The contents are a temporary that lives until load_skill has returned, so its folder may
        // be used within the call but not after it.
        auto skill = extensions::load_skill(
            *contents(context).folder, wanted, extensions::SkillReach(chosen.skill_symlink_authorities),
            {.context = chosen.context_limits, .output = chosen.max_tool_result_bytes}, *context.cancel);
        if (!skill) {
            // As with servers, cancelling isn't an answer for the model. Other errors are told by
            // name, such as "skill failed: InvalidSkillResourcePath", with a wording of their own
            // for display.
            if (skill.error() == "Cancelled") return std::unexpected(std::move(skill).error());
            ToolOutput failed = failure("skill failed: " + std::string(skill.error().name));
            failed.result.display_output = error_notice(skill.error().name);
            return failed;
        }
        if (skill->trouble == Trouble::not_found)
            return told("Nothing named ", name, " is in the toolbox menu. Use toolbox search to find it.");
        // A skill that was found can still fail, and then brings its own text for that; a notice
        // is kept in both cases.
        ToolOutput output = skill->failed ? failure(std::move(skill->text)) : answer(std::move(skill->text));
        if (!skill->notice.empty()) output.notices.push_back(std::move(skill->notice));
        return output;
    }

    // Own tools come first and need no server. Nothing is returned when no tool has this name, so
    // that open can try the servers.
    Result<std::optional<ToolOutput>> open_tool(const std::string& name, const ToolContext& context) const {
        const auto how_to_run = [&] {
            return "\nRun it with toolbox run: \"" + name + "\" and arguments matching this schema.";
        };
        for (const ToolRef& tool : contents(context).tools)
            if (tool->definition.name == name) return answer(json_text(tool->definition) + how_to_run());
        const auto servers = catalog();
        // Names without "mcp_" end here, which spares the catalog a look-up that may wait for
        // servers.
        if (!servers || !name.starts_with("mcp_")) return std::nullopt;
        const CatalogToolRef tool = TRY(servers->look_up(name, Deadline::in_ms(kServersMs), *context.cancel));
        if (!tool) {
            // The catalog may know why a tool can't be had now. If it has no reason to give, the
            // tool counts as not there.
            const std::string why = servers->why_unavailable(name, workshop.slash_commands);
            return why.empty() ? std::nullopt : std::optional(failure(escape_markup(why)));
        }
        // The same result as for an unknown name, so the answer doesn't tell that a rule hides the
        // tool.
        if (is_denied(*tool, permissions(context))) return std::nullopt;
        // May be null, and the tool is then defined without its server's instructions.
        const auto known = servers->servers().known_tools(tool->server);
        McpDefinition made = define_mcp_tool(*tool, known ? known->instructions : std::string(),
                                             settings()->settings.context_limits);
        // A refused definition gives its reason in place of the schema, and without the line on
        // how to run it.
        if (!made.refused.empty()) return with_notice(std::move(made.refused), std::move(made.notice));
        return with_notice(json_text(made.definition) + how_to_run(), std::move(made.notice));
    }

    // Nothing is returned only when no server has this name. A server that is there but can't be
    // used gets a failure that says why.
    Result<std::optional<ToolOutput>> open_server(const std::string& name, const ToolContext& context) const {
        const auto servers = catalog();
        if (!servers || std::ranges::none_of(servers->servers().states(), [&](const ServerState& state) {
                return state.entry.name == name;
            }))
            return std::nullopt;
        // No words and no limit: all of the server's tools, but for those that the rules deny.
        auto looked = find({.text = {}, .server = name, .limit = SIZE_MAX}, context);
        if (!looked && looked.error() == "Cancelled") return std::unexpected(std::move(looked).error());
        if (!looked)
            return told("zelk couldn't look up ", name,
                        fmt::format(" ({}). Its MCP server may be starting, stopped, or signed out. Find it "
                                    "with toolbox search, or ask the user to check it with zelk mcp.",
                                    looked.error().name));
        ToolboxFindings findings{.mcp = std::move(*looked), .one_server = true};
        // A reference into `findings`, to which the result has moved. `looked` must not be read
        // from here on.
        const ToolsFound& found = findings.mcp;
        const std::string shown = escape_markup(name);
        if (found.trouble != ToolsFound::Trouble::none)
            return failure(escape_markup(
                found.trouble == ToolsFound::Trouble::needs_variable
                    ? fmt::format("MCP server '{}' needs {} set before zelk starts.", name, found.why)
                    : found.why));
        // The text has to be made before its size can be judged. It is made without a limit on its
        // bytes, as the check below decides whether it is used.
        if (found.tools.size() <= kFewTools) {
            ToolboxAnswer all = search_answer(findings, settings()->settings.context_limits, SIZE_MAX);
            if (all.text.size() <= kFewToolsBytes)
                return answer(
                    fmt::format("Tools of MCP server {}, each with its arguments:\n{}\nRun one with toolbox "
                                "run: its name and arguments matching its schema.",
                                shown, all.text));
        }
        std::string text = fmt::format("Tools of MCP server {}, one per line with what it does:\n", shown);
        for (const CatalogToolRef& tool : found.tools) {
            // Only the first line of a description, cut to fit 200: "Reads a file.\nTakes a path."
            // gives "Reads a file.". Without a line break, find gives npos and substr takes all of
            // it.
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

    // A tool that there is runs as itself, and nobody comes here.
    static ToolOutput run(const std::string& name, const ToolContext& context) {
        // Asked before the list of tools, so that the model hears the reason and not that there is
        // no such tool.
        if (name == kToolbox) return failure("toolbox can't run toolbox.");
        if (const ToolRef tool = find_tool(context.tools, name); tool && tool->group == Tool::Group::host)
            return told({}, name, " is one of this host's tools; call it directly.");
        DualText text;
        (text += "No tool named ").quote(name) += " is in the toolbox. Use toolbox search to find it.";
        // Replaces what was gathered for the user, so the person reads a plain sentence without
        // the hint to search, which is for the model.
        text.user = "zelk has no tool named " + printable(name) + ".";
        return failure(std::move(text));
    }

    // Arguments that can't be read are refused here with a text, and no run is made. Nothing is
    // looked up before the run.
    Result<Prepared> prepare(const ToolCall& call) const {
        auto read = read_toolbox_request(call.arguments_json);
        if (auto* refusal = std::get_if<std::string>(&read)) return std::move(*refusal);
        // The run may outlive this Toolbox, so it takes a copy of it and owns the request. It goes
        // by the context it is run with, not the one at prepare.
        return make_run(
            policy::describe_plain(call, true),
            [box = *this, request = std::get<ToolboxRequest>(std::move(read))](const ToolContext& now) {
                switch (request.action) {
                    case Action::open: return box.open(request, now);
                    case Action::search: return box.search(request, now);
                    case Action::run: break;
                }
                return Result<ToolOutput>(run(request.text, now));
            });
    }
};

// That just one of open, run and search may be passed, and that limit ends at 20, stands only in
// words; the schema doesn't enforce it. A new property that isn't meant for run must also be added
// to the names in read_toolbox_run, or a call that has it still counts as a plain run.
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
    R"("cursor":{"type":"string","description":"With search and server, an earlier result's next_cursor, for its next page."}},"additionalProperties":false})";

}  // namespace

// The Tool keeps its own copy of the workshop. Putting other settings or skills into the caller's
// workshop later doesn't reach a tool that is already made.
Tool toolbox_tool(const Workshop& workshop) {
    return {.definition = {.name = std::string(kToolbox),
                           .description =
                               "Open, run, or search the skills, MCP servers, and tools in the toolbox "
                               "list. Pass exactly one of open, run, or search.",
                           .parameters = std::string(kSchema)},
            .verb_now = "Using",
            .verb_done = "Used",
            .noun = "a skill or tool",
            .prepare = [box = Toolbox{workshop}](const ToolCall& call, const ToolContext&) {
                return box.prepare(call);
            }};
}

}  // namespace zelk::tools
