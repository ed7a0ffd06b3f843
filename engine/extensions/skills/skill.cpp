/*
 * Lists the folders in which skills are looked for, and decides whether a resolved path is within
 * the folders that a skill may come from. skill_roots turns the workspace and the home folder into
 * real paths, has the functions in kPlaces append their roots in turn, and keeps the first root
 * for each path. A root may carry a reach, the folder around it, which is what SkillReach::allows
 * takes beside the folders that its constructor collected.
 */
#include "engine/extensions/skills/skill.h"

#include <sys/stat.h>

#include <algorithm>

#include "base/contains.h"
#include "base/files/folder.h"
#include "base/files/home.h"
#include "base/files/owner.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/process/environment.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "engine/config/mods/contents.h"
#include "engine/config/mods/installed.h"

namespace zelk::extensions {
namespace {

using std::string_view;
using Source = SkillSource;

constexpr auto kWords = enum_table<Source, SkillSourceWords>({
    {Source::workspace_zelk,
     {"workspace_zelk", "workspace .zelk", "zelk · Workspace", "zelk", "workspace .zelk/skills", 1}},
    {Source::workspace_shared,
     {"workspace_shared", "workspace skills/", "zelk · Workspace", "Workspace", "workspace skills/", 1}},
    {Source::workspace_opencode,
     {"workspace_opencode", "workspace .opencode", "OpenCode · Workspace", "OpenCode",
      "workspace .opencode/skills", 3}},
    {Source::workspace_codex,
     {"workspace_codex", "workspace .codex", "Codex · Workspace", "Codex", "workspace .codex/skills", 3}},
    {Source::workspace_claude,
     {"workspace_claude", "workspace .claude", "Claude · Workspace", "Claude", "workspace .claude/skills",
      3}},
    {Source::workspace_agents,
     {"workspace_agents", "workspace .agents", "Agents · Workspace", "Agents", "workspace .agents/skills",
      3}},
    {Source::workspace_claw,
     {"workspace_claw", "workspace .claw", "Claw · Workspace", "Claw", "workspace .claw/skills", 3}},
    {Source::global_zelk,
     {"global_zelk", "global .zelk", "zelk · Global", "zelk", "global ~/.zelk/skills", 0}},
    {Source::global_opencode,
     {"global_opencode", "global opencode", "OpenCode · Global", "OpenCode",
      "global ~/.config/opencode/skills", 3}},
    {Source::global_codex,
     {"global_codex", "global .codex", "Codex · Global", "Codex", "global ~/.codex/skills", 3}},
    {Source::global_claude,
     {"global_claude", "global .claude", "Claude · Global", "Claude", "global ~/.claude/skills", 3}},
    {Source::global_agents,
     {"global_agents", "global .agents", "Agents · Global", "Agents", "global ~/.agents/skills", 3}},
    {Source::global_claw,
     {"global_claw", "global .claw", "Claw · Global", "Claw", "global ~/.claw/skills", 3}},
    {Source::mod, {"mod", "mod", "Mod", "", "mod", 2}},
});

struct Below {
    string_view folder;
    Source source;
};
// The order matters: roots are appended row by row for a folder, so ".zelk/skills" comes before
// "skills" and the rest.
constexpr Below kOfWorkspace[] = {
    {".zelk/skills", Source::workspace_zelk},         {"skills", Source::workspace_shared},
    {".opencode/skills", Source::workspace_opencode}, {".codex/skills", Source::workspace_codex},
    {".claude/skills", Source::workspace_claude},     {".agents/skills", Source::workspace_agents},
    {".claw/skills", Source::workspace_claw}};
constexpr Below kOfHome[] = {{".config/opencode/skills", Source::global_opencode},
                             {".codex/skills", Source::global_codex},
                             {".claude/skills", Source::global_claude},
                             {".agents/skills", Source::global_agents},
                             {".claw/skills", Source::global_claw}};

struct Around {
    std::string workspace, home;  // real paths; empty: there is none
    uid_t owner{};                // of the workspace
};
using Roots = std::vector<SkillRoot>;

// In the workspace itself whatever is called .git is enough. Above it, the .git must also pass
// counts_for with the workspace's owner, since a folder further up may belong to somebody else. A
// folder that can't be opened isn't taken for a repository.
bool is_repository(const std::string& folder, const Around& around) {
    const auto opened = Folder::open(folder);
    const auto git = opened ? opened->status(".git") : std::unexpected(opened.error());
    return git && (folder == around.workspace || counts_for(*git, around.owner));
}

// How far up a workspace's skills are looked for: to its repository's top, or to the home folder, whose own
// folders count anyway.
std::string last_folder_above(const Around& around) {
    // Empty means no last folder: the walk in add_workspace then ends at the home folder, whether
    // or not it passes a repository.
    if (!around.home.empty() && is_inside(around.workspace, around.home)) return {};
    // Goes up from the workspace and stops at the nearest repository: "/srv/repo/app" with a .git
    // in "/srv/repo" gives "/srv/repo". The root folder "/" isn't looked at.
    for (string_view folder = around.workspace; folder.size() > 1; folder = parent_path(folder))
        if (is_repository(std::string(folder), around)) return std::string(folder);
    // Without a repository nothing above the workspace counts, so the workspace is its own last
    // folder.
    return around.workspace;
}

void add_workspace(const Around& around, Roots& roots) {
    // A workspace that is the home folder gets no roots here, or the global folders in it would be
    // listed first as the workspace's.
    if (around.workspace.empty() || around.workspace == around.home) return;
    const std::string last = last_folder_above(around);
    // The nearest folder comes first. With the home "/home/u" and the workspace
    // "/home/u/code/app", this visits "app" and "code" and leaves the home folder out.
    for (string_view folder = around.workspace; folder != around.home; folder = parent_path(folder)) {
        // The reach is the folder that was visited, not the skills folder in it. Roots above the
        // workspace also carry the workspace's owner; those in it carry none.
        for (const Below& below : kOfWorkspace)
            roots.push_back(
                {.path = join_path(folder, below.folder),
                 .source = below.source,
                 .reach = std::string(folder),
                 .around = folder == around.workspace ? std::nullopt : std::optional(around.owner)});
        // Checked after the roots are added, so the last folder is included. The size check ends
        // the walk at "/", which has no parent to go on to.
        if (folder == last || folder.size() <= 1) break;
    }
}

void add_own(const Around&, Roots& roots) {
    if (std::string own = own_skill_folder(); !own.empty())
        roots.push_back({.path = std::move(own), .source = Source::global_zelk});
}

void add_mods(const Around&, Roots& roots) {
    namespace mods = config::mods;
    // Kept in a variable so that the set lives while the loop goes through its mods.
    const auto set = mods::enabled_mods();
    // The path leads into the mod's folder and known_as to the same place through its link. The
    // root gets its own ModRef in held, as the set is gone when this function returns.
    for (const mods::ModRef& mod : set->mods)
        roots.push_back({.path = join_path(mod->folder, mods::kSkills),
                         .source = Source::mod,
                         .label = mod->name,
                         .known_as = join_path(mod->link, mods::kSkills),
                         .held = mod});
}

void add_home(const Around& around, Roots& roots) {
    if (around.home.empty()) return;
    for (const Below& below : kOfHome)
        roots.push_back(
            {.path = join_path(around.home, below.folder), .source = below.source, .reach = around.home});
}

// Who brings skills from elsewhere adds a row, at its place in the order in which they are found.
constexpr void (*kPlaces[])(const Around&, Roots&) = {add_workspace, add_own, add_mods, add_home};

// A path that can't be resolved, such as one that doesn't exist, is kept without its trailing
// slashes, so it can still be compared as text. Empty stays empty, which means that there is none.
std::string real_or_same(std::string path) {
    return path.empty() ? path : real_path(path).value_or(std::string(without_trailing_slashes(path)));
}

}  // namespace

const SkillSourceWords& words_of(SkillSource source) { return kWords[source]; }

std::string own_skill_folder() {
    const std::string own = state_folder();
    if (own.empty()) return {};
    // Only the parent is resolved and the last name is kept, even if it is a link itself: with
    // "/h" leading to "/home/u", "/h/.zelk" gives "/home/u/.zelk/skills".
    return join_path(join_path(real_or_same(std::string(parent_path(own))), file_name(own)), "skills");
}

std::vector<SkillRoot> skill_roots(const std::string& workspace) {
    // Both are resolved before the places run, because those compare workspace and home as text,
    // and two spellings of one folder would look different.
    Around around{.workspace = real_or_same(workspace), .home = real_or_same(home_folder())};
    struct stat status;
    if (::stat(around.workspace.c_str(), &status) == 0) around.owner = status.st_uid;
    Roots roots;
    for (auto add : kPlaces) add(around, roots);
    Roots distinct;
    for (SkillRoot& root : roots)
        if (!contains(distinct, root.path, &SkillRoot::path)) distinct.push_back(std::move(root));
    return distinct;
}

SkillReach::SkillReach(std::vector<std::string> allowed) : allowed_(std::move(allowed)) {
    // Adds the folders from the variable, separated by colons, to those that the caller allows;
    // both go through the same check below.
    for (string_view one : split(environment_variable("ZELK_SKILL_SYMLINK_AUTHORITIES"), ':'))
        allowed_.emplace_back(trim(one, " \t"));
    // Drops what isn't absolute, empty entries among them, and what has ".." as a part, since a
    // resolved path has no such part to match. From "/opt/skills:lib:/a/../b" only "/opt/skills"
    // stays.
    std::erase_if(allowed_, [](const std::string& folder) {
        return !folder.starts_with('/') || contains(split(folder, '/'), string_view(".."));
    });
}

bool SkillReach::allows(string_view reach, string_view real_path) const {
    auto holds = [&](string_view folder) { return is_inside(real_path, folder); };
    // An empty reach allows nothing by itself, and then only the allowed folders can say yes. It
    // is tested first so that is_inside isn't asked about an empty folder.
    return (!reach.empty() && holds(reach)) || std::ranges::any_of(allowed_, holds);
}

}  // namespace zelk::extensions
