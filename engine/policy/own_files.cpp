/*
 * Knows which paths belong to Zelk's own folder and how far they are to be kept from writing and
 * reading. find() collects the real places once: the state folder, ~/.zelk, and the targets of
 * links found directly in them. The questions then look up the place that holds a path, take the
 * first name below it and compare that with the lists of folders. Paths are compared as text, so
 * callers should pass them resolved, as the places are.
 */
#include "engine/policy/own_files.h"

#include <algorithm>
#include <span>

#include "base/files/folder.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/text/cut.h"

namespace zelk::policy {
namespace {

// Where a file system ignores case, so must we.
bool is_inside_any_case(std::string_view path, std::string_view folder) {
    // The slash after the folder's length keeps neighbours out: "/h/.zelk2/a" begins with
    // "/h/.zelk" but has a "2" where the slash must be.
    return path.size() >= folder.size() && (path.size() == folder.size() || path[folder.size()] == '/') &&
           equal_ignoring_case(path.substr(0, folder.size()), folder);
}

// Folders of ours: what they hold is run or believed; models read it; it is data, for anyone to write.
constexpr std::string_view kTrustedFolders[]{"agents", "mcp-credentials", "mods", "sessions", "skills"};
constexpr std::string_view kReadableFolders[]{"agents", "attachments", "cache",        "documents", "exports",
                                              "folios", "logs",        "mods",         "sessions",  "skills",
                                              "themes", "worktrees",   "session-files"};
// Tasks work in worktrees, on files of a project.
constexpr std::string_view kDataFolders[]{"attachments", "cache",         "documents", "exports",
                                          "folios",      "session-files", "worktrees"};

bool is_among(std::string_view name, std::span<const std::string_view> names) {
    return std::ranges::any_of(names, [&](std::string_view one) { return equal_ignoring_case(name, one); });
}

}  // namespace

OwnFiles OwnFiles::find() {
    OwnFiles own;
    const std::string home = home_folder();
    for (const std::string& folder : {state_folder(), home.empty() ? home : join_path(home, ".zelk")}) {
        if (folder.empty()) continue;
        // The folder may not exist yet. Its place is noted all the same, so that it is protected
        // before somebody creates it.
        auto real = resolve_path("", folder, {.reach = Reach::by_name, .may_be_missing = true});
        const std::string path = real.value_or(folder);
        // Both candidates can be the same folder, or one can lie in the other; the second then
        // adds nothing.
        if (own.find_place(path)) continue;
        own.places_.push_back({path, ""});
        own.add_links(path);
    }
    return own;
}

void OwnFiles::add_links(const std::string& folder) {
    auto opened = Folder::open(folder);
    if (!opened) return;
    for (const std::string& name : opened->names().value_or(std::vector<std::string>())) {
        struct stat target{};
        auto status = opened->status(name);
        // The status must show the link itself, while fstatat with flags 0 follows it. A link
        // whose target is gone fails there and is left out.
        if (!status || !S_ISLNK(status->st_mode) || ::fstatat(opened->fd(), name.c_str(), &target, 0) != 0)
            continue;
        // Somebody's projects are no more ours for being linked here.
        if (S_ISDIR(target.st_mode) && !is_among(name, kTrustedFolders)) continue;
        if (auto path = real_path(join_path(folder, name))) places_.push_back({*path, name});
    }
}

const OwnFiles::Place* OwnFiles::find_place(std::string_view path) const {
    auto found = std::ranges::find_if(
        places_, [&](const Place& place) { return is_inside_any_case(path, place.path); });
    return found == places_.end() ? nullptr : &*found;
}

std::string_view OwnFiles::place_of(std::string_view path) const {
    const Place* place = find_place(path);
    return place ? std::string_view(place->path) : std::string_view();
}

bool OwnFiles::is_itself(std::string_view path) const {
    const Place* place = find_place(path);
    // The target of a link has a name, so it never counts as the folder itself.
    return place && first_name(*place, path).empty();
}

bool OwnFiles::is_protected(std::string_view path) const {
    const Place* place = find_place(path);
    // For the folder itself the first name is empty and in no list, so it is protected.
    return place && !is_among(first_name(*place, path), kDataFolders);
}

bool OwnFiles::is_secret(std::string_view path) const {
    const Place* place = find_place(path);
    if (!place) return false;
    std::string_view name = first_name(*place, path);
    // Unknown names count as secret: "settings.json" is, "logs" is not. The ending ".md" is looked
    // for in the first name, not in that of a file further down.
    return !name.empty() && !name.ends_with(".md") && !is_among(name, kReadableFolders);
}

// The first name of the path below Zelk's folder; empty for the folder itself.
std::string_view OwnFiles::first_name(const Place& place, std::string_view path) {
    // All that lies below a link's target goes by the name of the link, however deep it is.
    if (!place.name.empty()) return place.name;
    // One more than the place's length takes the slash along: "/h/.zelk/logs/a" loses 9 characters
    // and gives "logs". The minimum covers the folder itself, which has no slash to lose.
    path.remove_prefix(std::min(place.path.size() + 1, path.size()));
    return path.substr(0, path.find('/'));
}

bool OwnFiles::meets(std::string_view folder) const {
    // Either the folder lies in one of our places, or one of them lies somewhere below the folder.
    return find_place(folder) || std::ranges::any_of(places_, [&](const Place& place) {
               return is_inside_any_case(place.path, folder);
           });
}

}  // namespace zelk::policy
