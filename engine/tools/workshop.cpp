/*
 * Builds the state that tools share, the list of built-in tools over it, and the choice of tools
 * for a step. make_workshop comes first, then built_in_tools, whose result can serve as the `own`
 * set of the later calls. tools_of_step filters that set by settings and permissions and adds the
 * tools that were loaded. look_up_tool and wake_tool start from the name in a call and turn to the
 * servers' catalog when it begins with mcp_.
 */
#include "engine/tools/workshop.h"

#include <algorithm>
#include <map>

#include "base/text/display.h"
#include "engine/config/active_settings.h"
#include "engine/extensions/hooks/hooks.h"
#include "engine/extensions/skills/skill_catalog.h"
#include "engine/sessions/list/pages.h"
#include "engine/tools/ask_user.h"
#include "engine/tools/files/edit_tools.h"
#include "engine/tools/files/file_readers.h"
#include "engine/tools/files/read_file.h"
#include "engine/tools/files/seen_files.h"
#include "engine/tools/files/undo.h"
#include "engine/tools/mcp/folder_servers.h"
#include "engine/tools/mcp/loaded_tools.h"
#include "engine/tools/mcp/mcp_tool.h"
#include "engine/tools/monitor/monitor_tool.h"
#include "engine/tools/monitor/monitors.h"
#include "engine/tools/offering.h"
#include "engine/tools/remote/places.h"
#include "engine/tools/results/read_result.h"
#include "engine/tools/search/search_tools.h"
#include "engine/tools/shell/jobs.h"
#include "engine/tools/shell/login_shell.h"
#include "engine/tools/shell/shell_tool.h"
#include "engine/tools/skills/install_skill.h"
#include "engine/tools/subagent/subagent_tool.h"
#include "engine/tools/toolbox/request.h"
#include "engine/tools/toolbox/toolbox.h"
#include "engine/tools/update_plan.h"
#include "engine/tools/vision.h"
#include "engine/tools/web/page_cache.h"
#include "engine/tools/web/web_fetch.h"
#include "engine/tools/web/web_search.h"
#include "engine/workspace/capture/captures.h"

namespace zelk::tools {
namespace {

// How long look_up_tool lets the catalog take: one minute.
constexpr int64_t kServersMs = 60'000;

// Who takes captures away asks whose they are.
std::shared_ptr<workspace::Captures> make_captures() {
    // The session names are read when this callback is called, not when the captures are made.
    // Both functions it returns hold the same map, which lives as long as either of them.
    return std::make_shared<workspace::Captures>([] {
        const auto store = sessions::SessionStore::of_home();
        auto ids = std::make_shared<std::map<std::string, std::string, std::less<>>>();
        // Keyed by session_key, as that is what the two functions are asked about; the id is kept
        // because the probe needs it. The key is worked out before emplace moves the id.
        if (const auto root = store->root())
            for (std::string& id : (*root)->names().value_or(Texts()))
                if (sessions::is_session_id(id)) ids->emplace(workspace::session_key(id), std::move(id));
        return workspace::CaptureOwners{.exists = [ids](std::string_view key) { return ids->contains(key); },
                                        .in_use =
                                            [ids, store](std::string_view key) {
                                                const auto found = ids->find(key);
                                                if (found == ids->end()) return false;
                                                const auto probe =
                                                    sessions::probe_live_session(*store, found->second);
                                                // A probe that fails counts as in use, so a session
                                                // in doubt is not taken for an idle one.
                                                return !probe || probe->live;
                                            }};
    });
}

}  // namespace

// The ToolRef shares ownership of the whole set while it points to one tool in it, so it stays
// valid after the caller lets go of the set. A null set and an unknown name both give null.
ToolRef find_tool(const ToolSet& set, std::string_view name) {
    if (!set) return nullptr;
    auto found = std::ranges::find(
        *set, name, [](const Tool& tool) -> const std::string& { return tool.definition.name; });
    return found == set->end() ? nullptr : ToolRef(set, &*found);
}

// The set must not be null. Tools without a get_ready are passed over.
void get_ready(const ToolSet& set) {
    for (const Tool& tool : *set)
        if (tool.get_ready) tool.get_ready();
}

// The login shell, pages, captures, jobs and places are taken over from `beside` where it has
// them, so they go on across workshops. Loaded tools, file changes and seen files are new each
// time.
Workshop make_workshop(std::shared_ptr<const config::ActiveSettings> settings, const Workshop& beside) {
    std::shared_ptr<FolderServers> servers;
    std::shared_ptr<extensions::SkillCatalog> skills;
    std::shared_ptr<extensions::HookFiles> hooks;
    // Servers, skills and hooks belong to the settings, so they are shared when both workshops
    // hold the very same settings object. An equal copy doesn't count and gets its own.
    if (settings && settings == beside.settings) {
        servers = beside.servers;
        skills = beside.skills;
        hooks = beside.hooks;
    }
    // None of the three is made without a workspace. They can therefore be null, which
    // look_up_tool and wake_tool check for the servers.
    if (settings && !settings->workspace().empty()) {
        if (!servers) servers = std::make_shared<FolderServers>(settings->workspace());
        if (!skills) skills = std::make_shared<extensions::SkillCatalog>(settings);
        if (!hooks) hooks = std::make_shared<extensions::HookFiles>(settings->workspace());
    }
    // Members are initialised in the order written, so the login shell reads the workspace before
    // `settings` is moved from. After that move `settings` must not be read here.
    return {.login = beside.login
                         ? beside.login
                         : std::make_shared<shell::LoginShell>(settings ? settings->workspace() : ""),
            .settings = std::move(settings),
            .servers = std::move(servers),
            .hooks = std::move(hooks),
            .loaded = std::make_shared<LoadedTools>(),
            .pages = beside.pages ? beside.pages : std::make_shared<WebPages>(),
            .skills = std::move(skills),
            .captures = beside.captures ? beside.captures : make_captures(),
            .jobs = beside.jobs ? beside.jobs : std::make_shared<shell::Jobs>(),
            .changes = std::make_shared<FileChanges>(),
            .seen = std::make_shared<SeenFiles>(),
            .places = beside.places ? beside.places : std::make_shared<remote::Places>()};
}

ToolSet built_in_tools(const Workshop& workshop) {
    auto tools = std::make_shared<std::vector<Tool>>();
    tools->push_back(read_file_tool(workshop.seen));  // in the order in which the model reads of them
    tools->push_back(glob_files_tool());
    tools->push_back(grep_files_tool());
    tools->push_back(regex_search_tool());
    tools->push_back(find_symbol_tool());
    tools->push_back(file_outline_tool());
    tools->push_back(json_query_tool());
    tools->push_back(diff_files_tool());
    tools->push_back(git_history_tool());
    tools->push_back(folder_tree_tool());
    tools->push_back(edit_file_tool(workshop.changes, workshop.seen));
    tools->push_back(write_file_tool(workshop.changes, workshop.seen));
    tools->push_back(shell_tool(workshop));
    // make_workshop leaves monitors unset. They have to be put into the workshop before this call,
    // or the set has no monitor tool.
    if (workshop.monitors) tools->push_back(monitor_tool(workshop));
    tools->push_back(subagent_tool());
    tools->push_back(toolbox_tool(workshop));
    tools->push_back(update_plan_tool());
    tools->push_back(ask_user_question_tool());
    if (workshop.pages) tools->push_back(web_fetch_tool(workshop.pages));
    tools->push_back(web_search_tool());
    tools->push_back(install_skill_tool(workshop.skills));
    tools->push_back(read_tool_result_tool());
    tools->push_back(vision_tool());
    return tools;
}

// Returns `own` itself when nothing is loaded and each of its tools is offered, `last` when the
// outcome has the same definitions in the same order, and a new set otherwise. Own tools come
// before loaded ones. A null `own` gives null, even when tools are loaded.
ToolSet tools_of_step(const ToolSet& own, const Workshop& workshop, const policy::Permissions& permissions,
                      const ToolSet& last) {
    if (!own) return own;
    // Read once, so that the tools of a step are judged by the same settings.
    const auto settings = workshop.settings ? workshop.settings->now() : nullptr;
    auto offered = [&](const Tool& tool) {
        return where_offered(tool, settings ? &settings->settings : nullptr, permissions.rules,
                             permissions.mode) == Offered::in_request;
    };
    const ToolSet loaded = workshop.loaded ? workshop.loaded->tools() : nullptr;
    if (!loaded && std::ranges::all_of(*own, offered)) return own;
    auto some = std::make_shared<std::vector<Tool>>();
    some->reserve(own->size());
    std::ranges::copy_if(*own, std::back_inserter(*some), offered);
    if (loaded)
        std::ranges::copy_if(*loaded, std::back_inserter(*some), [&](const Tool& tool) {
            // Loaded tools are kept unless they are denied; where_offered is not asked about them.
            return !is_denied(tool, permissions.rules, permissions.mode);
        });
    // Definitions alone are compared. Returning `last` keeps the same object from step to step
    // while they don't change.
    const bool same = last && std::ranges::equal(*some, *last, {}, &Tool::definition, &Tool::definition);
    return same ? last : some;
}

// A null ToolRef means that there is no such tool, while a failure says why it can't be had. The
// own set is asked first and needs no server, so `cancel` and the deadline matter just for mcp_
// names that it lacks.
Result<LookedUp> look_up_tool(const ToolSet& own, const Workshop& workshop, std::string_view name,
                              const Cancel& cancel, std::string_view through) {
    if (ToolRef tool = find_tool(own, name)) return tool;
    const auto catalog = workshop.servers ? workshop.servers->catalog() : nullptr;
    if (!catalog || !name.starts_with("mcp_")) return ToolRef();
    if (auto found = TRY(catalog->look_up(name, Deadline::in_ms(kServersMs), cancel))) {
        // The catalog has the tool, but with an empty `through` the caller gets not_offered
        // instead of a tool to run.
        if (through.empty()) return not_offered(name);
        return std::make_shared<const Tool>(mcp_tool(std::move(found), workshop, std::string(through)));
    }
    // Reached when the catalog found nothing without failing. An empty reason leaves the name as
    // unknown, and any other becomes the failure's text.
    const std::string why = catalog->why_unavailable(name, workshop.slash_commands);
    if (why.empty()) return ToolRef();
    return failure(escape_markup(why));
}

// A call through the toolbox goes by the name inside its request, so running an mcp_ tool that way
// wakes the same thing as calling it directly. Nothing is returned, so the caller can't tell
// whether anything was woken.
void wake_tool(const Workshop& workshop, const ToolCall& call) {
    std::string name = call.name;
    if (name == kToolbox) {
        auto read = read_toolbox_request(call.arguments_json);
        auto* request = std::get_if<ToolboxRequest>(&read);
        // A request that can't be read gives no name, and the text of a search is not the name of
        // a tool.
        if (!request || request->action == ToolboxRequest::Action::search) return;
        name = std::move(request->text);
    }
    // Names without the prefix leave the servers alone; their catalog isn't even asked for.
    const auto catalog = workshop.servers && name.starts_with("mcp_") ? workshop.servers->catalog() : nullptr;
    if (catalog) catalog->wake(name);
}

}  // namespace zelk::tools
