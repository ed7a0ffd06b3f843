#include "app/files/folder_listing.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <memory>

#include "base/contains.h"
#include "base/text/letters.h"

namespace zelk::app {
namespace {

constexpr std::string_view kNeverListed[] = {".",       "..",        ".git",       ".next",       "target",
                                             "zig-out", ".DS_Store", ".zig-cache", "node_modules"};

bool is_folder(DIR* folder, const dirent& entry) {
    if (entry.d_type != DT_UNKNOWN) return entry.d_type == DT_DIR;
    struct stat status{};
    return ::fstatat(::dirfd(folder), entry.d_name, &status, AT_SYMLINK_NOFOLLOW) == 0 &&
           S_ISDIR(status.st_mode);
}

}  // namespace

std::vector<FolderEntry> list_folder(const std::string& path) {
    const std::unique_ptr<DIR, int (*)(DIR*)> folder(::opendir(path.c_str()), ::closedir);
    if (!folder) return {};
    struct Sorted {
        std::string key;
        FolderEntry entry;
    };
    std::vector<Sorted> found;
    while (const dirent* entry = ::readdir(folder.get()))
        if (!contains(kNeverListed, std::string_view(entry->d_name)))
            found.push_back({lower_letters(entry->d_name), {entry->d_name, is_folder(folder.get(), *entry)}});
    std::ranges::stable_sort(found, [](const Sorted& a, const Sorted& b) {
        return a.entry.is_folder != b.entry.is_folder ? a.entry.is_folder : a.key < b.key;
    });
    std::vector<FolderEntry> entries;
    entries.reserve(found.size());
    for (Sorted& each : found) entries.push_back(std::move(each.entry));
    return entries;
}

}  // namespace zelk::app
