/*
 * Takes a snapshot of the hooks and MCP servers that a folder brings, and stores the trust given
 * to it. look_at_folder fills FolderBrings; rows_of and fingerprint are made from that alone.
 * trust_folder gets the same snapshot back and compares it with the disk before it stores
 * anything. A folder refused for its path is not read for hooks or servers at all.
 */
#include "engine/extensions/folder_trust.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/text/display.h"
#include "engine/config/write_settings.h"
#include "engine/extensions/mcp/config/approvals.h"
#include "engine/extensions/mcp/config/launch.h"

namespace zelk::extensions {
namespace {

ServersBrought look_at_servers(const std::string& workspace) {
    const mcp::ConfigTexts texts = mcp::ConfigTexts::read(workspace);
    if (!texts.choices || !texts.project || !*texts.project) return {};
    ServersBrought brought{.file = **texts.project, .servers = {}};
    const mcp::ServerSet set = mcp::read_project_servers(brought.file, *texts.choices);
    // The same text is read twice: `set` has the person's choices in it, this list is as the file
    // has it, which is what gets shown.
    for (const mcp::ServerEntry& server : mcp::servers_as_written(brought.file, workspace)) {
        const auto as_chosen = std::ranges::find(set.servers, server.name, &mcp::ServerConfig::name);
        if (server.held != mcp::Held::waiting_for_approval || as_chosen->approval == mcp::Approval::rejected)
            continue;
        // Approved servers stay in the list without making it wait, so the list can be full when
        // nothing waits.
        brought.wait |= as_chosen->approval == mcp::Approval::undecided;
        brought.servers.push_back({server.name, mcp::what_it_does(server)});
    }
    return brought;
}

Result<void> trust_servers(const FolderBrings& seen) {
    // A failure ends it here: take_unseen comes only after the approval is stored, and its own
    // result doesn't count.
    TRY(config::write_settings(config::McpChange{
        .workspace = seen.workspace, .action = config::McpChange::Action::approve_all, .server = {}}));
    std::vector<std::string> names;
    for (const ServersBrought::Server& server : seen.servers.servers) names.push_back(server.name);
    (void)mcp::take_unseen(seen.workspace, seen.servers.file, names);
    return {};
}

std::string real(const std::string& path) { return real_path(path).value_or(path); }

// In "worktrees/shop-0a1b2c3d/7q2k0m" a task works on a project of the person's.
bool is_in_worktree(std::string_view workspace, const std::string& profile) {
    const std::string all = join_path(profile, "worktrees");
    // One level below isn't enough: "shop" is still the profile's, "shop/1" is a task's folder.
    return is_inside(workspace, all) && relative_to(all, workspace).contains('/');
}

std::optional<FolderRefusal> check_folder_refusal(const std::string& workspace) {
    // The last folder may not be there yet: then what it will lie in tells.
    const std::string profile = state_folder();
    // A profile that isn't there can't be resolved, so its parent is: if /home/ann is a link to
    // /data/ann, /home/ann/.zelk becomes /data/ann/.zelk.
    const std::string place =
        profile.empty() ? ""
                        : join_path(real(std::string(parent_path(profile))), std::string(file_name(profile)));
    return classify_folder_refusal(workspace, home_folder().empty() ? "" : real(home_folder()),
                                   profile.empty() ? "" : real_path(profile).value_or(place));
}

}  // namespace

std::optional<FolderRefusal> classify_folder_refusal(std::string_view workspace, std::string_view home,
                                                     std::string_view profile) {
    workspace = without_trailing_slashes(workspace);
    home = without_trailing_slashes(home);
    profile = without_trailing_slashes(profile);
    if (workspace.empty()) return std::nullopt;
    if (workspace == "/") return FolderRefusal::filesystem_root;
    // is_inside holds for a folder and itself too, so home has to be let through by the
    // comparison; the profile itself is refused below.
    if (!home.empty() && home != workspace && is_inside(home, workspace)) return FolderRefusal::holds_home;
    if (!profile.empty() && is_inside(workspace, profile) && !is_in_worktree(workspace, std::string(profile)))
        return FolderRefusal::inside_profile;
    return std::nullopt;
}

FolderBrings look_at_folder(const std::string& workspace, bool with_hooks) {
    FolderBrings brings{
        .workspace = workspace, .refused = check_folder_refusal(workspace), .hooks = {}, .servers = {}};
    if (brings.refused) return brings;
    if (with_hooks) brings.hooks = look_at_hooks(workspace);
    brings.servers = look_at_servers(workspace);
    return brings;
}

std::string FolderBrings::fingerprint() const {
    // The zero bytes keep one part from running into the next, as a path has none.
    std::string all = workspace + '\0';
    for (const HookTrustRequest::File& file : hooks.files)
        all += file.group.file + '\0' + hex(file.group.digest);
    return sha256_hex(all + '\0' + servers.file);
}

std::string rows_of(const FolderBrings& brings) {
    std::string rows = waiting_rows(brings.hooks);
    if (brings.servers.servers.empty()) return rows;
    rows += "  .mcp.json\n";
    for (const auto& [name, does] : brings.servers.servers) rows += "    " + name + " " + does + "\n";
    return rows;
}

Result<void> trust_folder(const FolderBrings& seen) {
    if (seen.refused) return fail("FolderRefused");
    // Compared before the hooks are trusted, so a changed file leaves both untrusted. One that had
    // text and was deleted since reads as empty and differs as well.
    if (look_at_servers(seen.workspace).file != seen.servers.file) return fail("ServersChanged");
    if (seen.hooks.waits()) TRY(trust_hooks(seen.hooks));
    if (seen.servers.servers.empty()) return {};
    if (auto trusted = trust_servers(seen); !trusted)
        return fail("ServersNotTrusted", std::string(trusted.error().name));
    return {};
}

}  // namespace zelk::extensions
