/*
 * Tells which project a folder belongs to and what to call it. Paths are compared by
 * `project_key`, which brings different spellings of one path to the same form; what is returned
 * keeps its own spelling. A folder inside a listed worktree counts as that worktree's project, and
 * the name is then looked up for the project.
 */
#include "background/store/project_folder.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/letters.h"

namespace zelk::background {
namespace {

struct Worktree {
    std::string root, project;  // root: as its project_key
};

// The list only grows, and a window asks in every frame: it is read anew when it has changed.
const std::vector<Worktree>& read_worktrees(std::string_view json) {
    static thread_local std::string read;
    static thread_local std::vector<Worktree> worktrees;
    // One copy per thread, so no lock is needed. The list returned holds until the same thread
    // asks with another text.
    if (read == json) return worktrees;
    read = json;
    worktrees.clear();
    const auto list = json::Document::parse(read);
    if (!list) return worktrees;
    for (const json::Value each : list->root().items()) {
        // Entries without a root or project are left out: an empty root would be the beginning of
        // every path.
        Worktree worktree{project_key(each["root"].text()), std::string(each["project"].text())};
        if (!worktree.root.empty() && !worktree.project.empty()) worktrees.push_back(std::move(worktree));
    }
    return worktrees;
}

}  // namespace

std::string_view folder_name(std::string_view path) {
    while (path.ends_with('/') || path.ends_with("/.")) path.remove_suffix(1);
    // Without a slash rfind gives npos, and adding 1 makes it 0: the whole path is the name.
    const std::string_view name = path.substr(path.rfind('/') + 1);
    return name == "." || name == ".." ? std::string_view() : name;
}

// `\\?\C:\Work\` becomes "c:/work" and `\\?\UNC\srv\a` becomes "//srv/a". Other paths keep their
// capitals.
std::string project_key(std::string_view path) {
    std::string text(trim(path));
    // Other systems' ways to write a path: it may come from a stored session.
    if (text.size() >= 8 && (text.starts_with("\\\\?\\") || text.starts_with("//?/")) &&
        equal_ignoring_case(std::string_view(text).substr(4, 3), "unc") && text[7] == text[3])
        text = "//" + text.substr(8);
    else if (text.starts_with("\\\\?\\") || text.starts_with("//?/"))
        text.erase(0, 4);
    std::ranges::replace(text, '\\', '/');
    const bool is_network = text.starts_with("//");
    // Network paths start with both slashes already in place, as the loop drops repeated ones.
    std::string key(is_network ? "//" : "");
    for (char c : text)
        if (c != '/' || !key.ends_with('/')) key += c;
    if (key.size() < 2) return key;

    const bool is_drive = is_letter(key[0]) && key[1] == ':';
    if (!is_drive && !is_network) {
        if (key.ends_with('/')) key.pop_back();
        return key;
    }
    const size_t least = is_network ? 2 : 1;
    // "C:/" keeps its slash: without it, it would no longer mean the drive's root.
    while (key.size() > least && (key.ends_with('/') || key.ends_with(' ')) &&
           !(is_drive && key.size() == 3 && key[2] == '/'))
        key.pop_back();
    return lower_letters(key);
}

std::string project_of_folder(std::string_view worktrees, std::string_view folder) {
    const std::string_view trimmed = trim_white_space(folder);
    const std::string key = project_key(trimmed);
    // The root must end at a slash or at the end: "/w/a" takes in "/w/a/src" but not "/w/ab". The
    // first match wins.
    for (const Worktree& worktree : read_worktrees(worktrees))
        if (key.starts_with(worktree.root) &&
            (key.size() == worktree.root.size() || key[worktree.root.size()] == '/'))
            return worktree.project;
    return std::string(trimmed);
}

std::string project_display_name(const AppStore& store, std::string_view folder) {
    const std::string path = project_of_folder(store.pref("worktrees"), folder);
    auto names = json::Document::parse(store.pref("project_names"));
    std::optional<std::string_view> given;
    if (names) {
        given = names->root()[path].string();
        // Only when the exact path has no name are the others compared by key, so a name given to
        // "C:\Work" is found for "c:/work".
        const std::string key = given ? std::string() : project_key(path);
        for (const json::Member& name : names->root().members()) {
            if (given) break;
            if (project_key(name.key) == key) given = name.value.string();
        }
    }
    if (given && !trim(*given).empty()) return std::string(*given);
    std::string_view name = folder_name(path);
    // A path such as "/" has no last part and is shown as it is.
    return name.empty() ? path : std::string(name);
}

}  // namespace zelk::background
