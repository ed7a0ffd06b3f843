#include "engine/extensions/folder_trust.h"

#include <algorithm>

#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/config/write_settings.h"
#include "engine/extensions/mcp/config/launch.h"

namespace zelk::extensions {
namespace {

constexpr size_t kShownBytes = 240;

// --- the servers of .mcp.json ---

struct Found {
    std::optional<Brought> waiting;
    bool anything{};
};

Found look_at_servers(const std::string& workspace) {
    const mcp::ConfigTexts texts = mcp::ConfigTexts::read(workspace);
    if (!texts.choices || !texts.project || !*texts.project) return {};
    Found found;
    Brought brought{.kind = "mcp", .rows = {}, .fingerprint = texts.fingerprint()};
    auto shown = [](std::string_view text) { return cut_printable(collapse_white_space(text), kShownBytes); };
    const mcp::ServerSet set = mcp::read_project_servers(**texts.project, *texts.choices);
    for (const mcp::ServerEntry& server : mcp::resolve_servers(set.servers, workspace)) {
        found.anything = true;
        if (server.held != mcp::Held::waiting_for_approval) continue;
        const std::string_view does =
            server.transport == mcp::Transport::stdio ? " runs: " : " connects to: ";
        brought.rows.push_back(shown(server.name) + std::string(does) + shown(server.target));
    }
    if (!brought.rows.empty()) found.waiting = std::move(brought);
    return found;
}

Result<void> trust_servers(const std::string& workspace) {
    TRY(config::write_settings(config::McpChange{
        .workspace = workspace, .action = config::McpChange::Action::approve_all, .server = {}}));
    return {};
}

struct Kind {
    Found (*look)(const std::string& workspace);
    Result<void> (*trust)(const std::string& workspace);
    std::string_view trusted;
};
constexpr Kind kKinds[] = {
    {look_at_servers, trust_servers,
     "Trusted this folder. zelk starts the servers in its .mcp.json now, and servers added later when zelk "
     "next starts."},
};

// --- folders ---

std::string real(const std::string& path) { return real_path(path).value_or(path); }

// In "worktrees/shop-0a1b2c3d/7q2k0m" a task works on a project of the person's.
bool is_in_worktree(std::string_view workspace, const std::string& profile) {
    const std::string all = join_path(profile, "worktrees");
    return is_inside(workspace, all) && relative_to(all, workspace).contains('/');
}

}  // namespace

std::optional<FolderRefusal> classify_folder_refusal(std::string_view workspace, std::string_view home,
                                                     std::string_view profile) {
    workspace = without_trailing_slashes(workspace);
    home = without_trailing_slashes(home);
    profile = without_trailing_slashes(profile);
    if (workspace.empty()) return std::nullopt;
    if (workspace == "/") return FolderRefusal::filesystem_root;
    if (!home.empty() && home != workspace && is_inside(home, workspace)) return FolderRefusal::holds_home;
    if (!profile.empty() && is_inside(workspace, profile) && !is_in_worktree(workspace, std::string(profile)))
        return FolderRefusal::inside_profile;
    return std::nullopt;
}

std::optional<FolderRefusal> check_folder_refusal(const std::string& workspace) {
    // The last folder may not be there yet: then what it will lie in tells.
    const std::string profile = state_folder();
    const std::string place =
        profile.empty() ? ""
                        : join_path(real(std::string(parent_path(profile))), std::string(file_name(profile)));
    return classify_folder_refusal(workspace, home_folder().empty() ? "" : real(home_folder()),
                                   profile.empty() ? "" : real_path(profile).value_or(place));
}

FolderBrings look_at_folder(const std::string& workspace) {
    FolderBrings brings{.workspace = workspace, .refused = check_folder_refusal(workspace), .waiting = {}};
    for (const Kind& kind : kKinds) {
        Found found = kind.look(workspace);
        brings.anything |= found.anything;
        if (found.waiting) brings.waiting.push_back(*std::move(found.waiting));
    }
    return brings;
}

Result<std::vector<std::string>> trust_folder(const FolderBrings& seen) {
    if (seen.refused) return fail("FolderRefused");
    std::vector<std::string> said;
    for (const Kind& kind : kKinds) {
        const Found now = kind.look(seen.workspace);
        if (!now.waiting) continue;
        if (std::ranges::find(seen.waiting, now.waiting->fingerprint, &Brought::fingerprint) ==
            seen.waiting.end())
            return fail("FolderChanged");
        TRY(kind.trust(seen.workspace));
        said.emplace_back(kind.trusted);
    }
    return said;
}

}  // namespace zelk::extensions
