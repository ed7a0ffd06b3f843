/*
 * Decides how carefully a path is to be treated when it is read, written or brought back: freely,
 * with a look at it, or by asking a person. Zelk's own places are collected on construction and
 * sorted by the first name below them. Other paths are judged by known names of key and startup
 * files, by hidden folders in the home, and by whether a hook, git or PATH would run what lies
 * there. The innermost session folder that holds a path sets what counts, since the names above it
 * are not held against the files in it.
 */
#include "engine/policy/places.h"

#include <fnmatch.h>

#include <algorithm>
#include <cstdlib>
#include <span>

#include "base/files/folder.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/git/config.h"
#include "base/git/repository.h"
#include "base/text/cut.h"
#include "engine/extensions/hooks/hook_set.h"
#include "engine/extensions/hooks/hooks.h"
#include "engine/policy/action.h"
#include "engine/policy/routine_commands.h"

namespace zelk::policy {
namespace {

// Components that stand one after the other, anywhere in a path.
using Names = std::string_view;
// An entry with a slash needs both components in a row: ".docker/config.json" is a key file, while
// other files in ".docker" are not caught by it.
constexpr Names kKeys[]{".ssh",
                        ".gnupg",
                        ".aws",
                        ".azure",
                        ".kube",
                        ".netrc",
                        ".pgpass",
                        ".pypirc",
                        ".password-store",
                        ".git-credentials",
                        ".vault-token",
                        ".docker/config.json",
                        ".config/gcloud",
                        ".config/gh",
                        ".config/rclone"};
// Writing to one of these can make a shell, an editor, git or an agent run something later, or
// change what it obeys. Such files are looked at before a write, but this list plays no part in
// reading.
constexpr Names kStarters[]{".git",
                            ".gitconfig",
                            ".husky",
                            ".githooks",
                            ".pre-commit-config.yaml",
                            "lefthook.yml",
                            ".lefthook.yml",
                            "HEAD",              // makes any folder one of git's, with settings of its own
                            ".zelk/hooks.json",  // which may watch over the agent itself
                            ".claude/settings.json",
                            ".claude/settings.local.json",
                            ".mcp.json",
                            ".cursor/mcp.json",
                            ".cursor/hooks.json",
                            ".codex/config.toml",
                            ".gemini/settings.json",
                            ".vscode/mcp.json",
                            ".envrc",
                            "mise.toml",
                            ".mise.toml",
                            ".vscode/tasks.json",
                            ".vscode/launch.json",
                            ".vscode/settings.json",
                            ".idea",
                            ".zed/tasks.json",
                            ".zed/settings.json",
                            ".devcontainer",
                            ".devcontainer.json",
                            "Library/LaunchAgents",
                            "Library/LaunchDaemons",
                            ".config/autostart",
                            ".config/fish/config.fish",
                            ".zshrc",
                            ".zshenv",
                            ".zprofile",
                            ".zlogin",
                            ".bashrc",
                            ".bash_profile",
                            ".bash_login",
                            ".bash_aliases",
                            ".profile"};

// Whether the components of one of them stand in the path, one after the other.
bool has_one(std::string_view path, std::span<const Names> places) {
    // Each turn starts at the next component. Without a further slash, start becomes path.size() +
    // 1 and the loop ends.
    for (size_t start = 0; start < path.size(); start = std::min(path.find('/', start), path.size()) + 1) {
        const std::string_view rest = path.substr(start);
        // Nearly all names are out by their first letter.
        if (rest.empty() || !std::string_view(".HLlm").contains(rest[0])) continue;
        if (std::ranges::any_of(places, [&](Names place) { return is_inside(rest, place); })) return true;
    }
    return false;
}

// Where a file system ignores case, so must we.
bool is_inside_any_case(std::string_view path, std::string_view folder) {
    // The first test makes sure that the path is at least as long as the folder, so the index
    // after it stays in range.
    return starts_ignoring_case(path, folder) && (path.size() == folder.size() || path[folder.size()] == '/');
}

// Folders of ours: what they hold is run or believed; models read it; it is data, for anyone to write.
constexpr std::string_view kTrustedFolders[]{"agents", "mcp-credentials", "mods", "sessions", "skills"};
constexpr std::string_view kReadableFolders[]{
    "agents", "attachments", "cache",    "documents", "exports", "folios",    "logs",
    "mods",   "sandbox",     "sessions", "skills",    "themes",  "worktrees", "session-files"};
// Tasks work in worktrees, on files of a project, and those from a phone in the sandbox.
constexpr std::string_view kDataFolders[]{"attachments", "cache",   "documents",     "exports",
                                          "folios",      "sandbox", "session-files", "worktrees"};
// What decides where commands run lies in the sandbox, too.
constexpr std::string_view kSandboxSettings[]{"sandbox/config.json", "sandbox/state"};

bool is_among(std::string_view name, std::span<const std::string_view> names) {
    return std::ranges::any_of(names, [&](std::string_view one) { return equal_ignoring_case(name, one); });
}

std::string real_or_same(const std::string& path) { return real_path(path).value_or(path); }

}  // namespace

// Home is resolved because paths are compared with it as text; a home reached through a link would
// otherwise match no resolved path.
Places::Places(Texts folders, std::shared_ptr<const extensions::HookFiles> hooks)
    : folders_(std::move(folders)), hooks_(std::move(hooks)), home_(real_or_same(home_folder())) {
    find_own_places();
}

Places::Places(const Permissions& permissions) : Places(permissions.folders, permissions.hooks) {}

Guard Places::to_read(std::string_view path) const {
    const std::string_view folder = folder_of(path);
    const OwnPlace* own = find_own(path);
    if (own) {
        const std::string_view name = first_name(*own, path);
        // The folder itself has an empty name and passes, as do notes ending in ".md" directly in
        // it. A name that is in no list goes to a person.
        if (!name.empty() && !name.ends_with(".md") && !is_among(name, kReadableFolders))
            return Guard::person;
    }
    // Just the part below the session's folder is searched. A session opened in "/h/.aws/tool" is
    // not stopped at each file for the ".aws" above it; without a session folder the whole path
    // counts.
    if (has_one(path.substr(folder.size()), kKeys)) return Guard::looked_at;
    // Our own places are left out here: ~/.zelk is a hidden folder in the home too, and its
    // readable folders would be held up again.
    return !own && is_private(path, folder) ? Guard::looked_at : Guard::none;
}

Guard Places::to_write(std::string_view path) const {
    const Guard guard = to_bring_back(path);
    // PATH is asked last and only if nothing else objected, as each of its entries has to be
    // resolved on disk. A stricter answer is passed on unchanged.
    return guard == Guard::none && is_on_path(path, folder_of(path)) ? Guard::looked_at : guard;
}

Guard Places::to_bring_back(std::string_view path) const {
    const OwnPlace* own = find_own(path);
    // The first name of the folder itself is empty and thus in no list, so changing it also needs
    // a person.
    if (own && !is_among(first_name(*own, path), kDataFolders)) return Guard::person;
    const std::string_view folder = folder_of(path), inside = path.substr(folder.size());
    // The tests on names come first; those that consult hooks and read git's settings run only if
    // the earlier ones found nothing.
    const bool is_kept = has_one(inside, kKeys) || has_one(inside, kStarters) ||
                         (!own && is_private(path, folder)) || is_run_by_hook(path) ||
                         is_run_by_git(path, folder);
    return is_kept ? Guard::looked_at : Guard::none;
}

// The innermost of the session that holds the path; empty: none.
std::string_view Places::folder_of(std::string_view path) const {
    std::string_view innermost;
    // Folders that hold the same path lie in one another, so the longest is the innermost: of "/p"
    // and "/p/sub", "/p/sub/a" gets the second.
    for (const std::string& folder : folders_)
        if (folder.size() > innermost.size() && is_inside(path, folder)) innermost = folder;
    return innermost;
}

// Below ~/.*, where programs keep what they know of the person. Skills are there to be read.
bool Places::is_private(std::string_view path, std::string_view folder) const {
    if (home_.empty() || !is_inside(path, home_)) return false;
    const std::string_view name = relative_to(home_, path);
    if (!name.starts_with('.')) return false;
    // The hidden entry directly in the home: for home "/h" and path "/h/.tool/x/y" the name is
    // ".tool/x/y", and this becomes "/h/.tool". The minimum serves a file such as "/h/.toolrc",
    // which has no further slash.
    const std::string_view hidden =
        path.substr(0, path.size() - name.size() + std::min(name.find('/'), name.size()));
    // Whoever opened a session inside the hidden folder means to work there, so its files are not
    // private to that session.
    return !is_inside(folder, hidden) && !name.contains("/skills/");
}

bool Places::is_on_path(std::string_view path, std::string_view folder) const {
    const char* const variable = std::getenv("PATH");
    const std::string_view value = variable ? variable : "";
    return std::ranges::any_of(split(value, ':'), [&](std::string_view entry) {
        // Empty and relative entries depend on the folder a command starts in, and are passed
        // over.
        if (!entry.starts_with('/')) return false;
        const std::string place = real_or_same(std::string(without_trailing_slashes(entry)));
        // An entry that holds the session's folder does not count, or each file of the project
        // would need a look.
        return is_inside(path, place) && !is_inside(folder, place);
    });
}

// "./format.sh", "python3 hooks/a.py" or "$CLAUDE_PROJECT_DIR/a.sh" of a hook that somebody trusts.
bool Places::is_run_by_hook(std::string_view path) const {
    const auto set = hooks_ ? hooks_->now() : nullptr;
    if (!set) return false;
    const std::string& folder = hooks_->workspace();
    return std::ranges::any_of(set->hooks, [&](const extensions::HookSet::Hook& hook) {
        // A hook still waiting for trust does not make its files special; with any other state of
        // trust they count.
        if (set->group_of(hook).trust == extensions::HookTrust::waiting) return false;
        const extensions::HookCommand& command = hook.definition->command;
        // For a shell hook the first argument is a whole command line and must be searched for
        // file names. Otherwise each argument is a word of its own, so a script after "python3" is
        // found as well.
        if (command.shell) return line_names_file(command.argv[0], folder, path);
        return std::ranges::any_of(command.argv,
                                   [&](const std::string& word) { return names_file(word, folder, path); });
    });
}

// Its hooks lie wherever the repository, or the person's settings, say.
bool Places::is_run_by_git(std::string_view path, std::string_view folder) {
    const auto repository = folder.empty() ? std::nullopt : git::find_repository(std::string(folder));
    if (!repository) return false;
    const git::GitConfig config = git::read_git_config(repository);
    // Git ignores case in the names of settings, and core.hooksPath is looked up here in small
    // letters. Without it there is nothing to add: the usual hooks lie in ".git", which kStarters
    // names.
    const git::GitConfigEntry* hooks = config.find("core", "hookspath");
    if (!hooks || !hooks->value || hooks->value->empty()) return false;
    const std::string place = expand_home(*hooks->value).value_or(*hooks->value);
    // A relative value is taken from the root of the work tree: "tools/hooks" in "/p" gives
    // "/p/tools/hooks". It is then resolved, so that a link to the hooks does not hide them.
    return is_inside(path, real_or_same(normal_path(repository->work_tree, place)));
}

void Places::find_own_places() {
    const std::string home = home_folder();
    for (const std::string& folder : {state_folder(), home.empty() ? home : join_path(home, ".zelk")}) {
        if (folder.empty()) continue;
        // A folder that does not exist yet is noted too, by the name it would have, so creating it
        // is guarded as well.
        auto real = resolve_path("", folder, {.reach = Reach::by_name, .may_be_missing = true});
        const std::string path = real.value_or(folder);
        // This relies on own_ being filled in order: the state folder is already there when
        // ~/.zelk is tried, and a folder inside a known place is not added twice.
        if (find_own(path)) continue;
        own_.push_back({path, ""});
        add_links(path);
    }
}

void Places::add_links(const std::string& folder) {
    auto opened = Folder::open(folder);
    if (!opened) return;
    for (const std::string& name : opened->names().value_or(std::vector<std::string>())) {
        struct stat target{};
        auto status = opened->status(name);
        if (!status || !S_ISLNK(status->st_mode) || ::fstatat(opened->fd(), name.c_str(), &target, 0) != 0)
            continue;
        // Somebody's projects are no more ours for being linked here.
        if (S_ISDIR(target.st_mode) && !is_among(name, kTrustedFolders)) continue;
        // The target is stored with the link's name, since its own name says nothing of its role:
        // a file linked as "hooks.json" is judged as that wherever it lies.
        if (auto path = real_path(join_path(folder, name))) own_.push_back({*path, name});
    }
}

const Places::OwnPlace* Places::find_own(std::string_view path) const {
    auto found = std::ranges::find_if(
        own_, [&](const OwnPlace& place) { return is_inside_any_case(path, place.path); });
    // The pointer leads into own_ and would dangle if a place were added while it is held.
    return found == own_.end() ? nullptr : &*found;
}

std::string_view Places::own_place(std::string_view path) const {
    const OwnPlace* place = find_own(path);
    return place ? std::string_view(place->path) : std::string_view();
}

bool Places::is_own_folder(std::string_view path) const {
    const OwnPlace* place = find_own(path);
    return place && first_name(*place, path).empty();
}

bool Places::may_be_own(std::string_view pattern) const {
    return std::ranges::any_of(own_, [&](const OwnPlace& place) {
        std::string_view rest = pattern;
        for (const std::string_view name : split(std::string_view(place.path).substr(1), '/')) {
            rest.remove_prefix(std::min<size_t>(1, rest.size()));
            const std::string wanted(rest.substr(0, rest.find('/')));
            if (::fnmatch(wanted.c_str(), std::string(name).c_str(), FNM_PERIOD) != 0) return false;
            rest.remove_prefix(wanted.size());
        }
        const std::string found = place.path + std::string(rest);
        return is_own_folder(found) || to_read(found) == Guard::person;
    });
}

// The first name of the path below Zelk's folder, or the place of settings further down; empty for the folder
// itself.
std::string_view Places::first_name(const OwnPlace& place, std::string_view path) {
    if (!place.name.empty()) return place.name;
    path.remove_prefix(std::min(place.path.size() + 1, path.size()));
    // These come before the plain first name, which would be "sandbox" and so open to all.
    // "sandbox/state/a" gives "sandbox/state", which is in neither list and goes to a person;
    // "sandbox/work/a" gives "sandbox".
    for (std::string_view settings : kSandboxSettings)
        if (is_inside_any_case(path, settings)) return settings;
    return path.substr(0, path.find('/'));
}

}  // namespace zelk::policy
