#pragma once
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/folder.h"
#include "engine/tools/remote/platform/api.h"

namespace zelk::tools::remote {

struct LocalFile {
    std::string_view path;  // below the repository
    uint64_t size = 0;      // of a link: of where it leads
    int64_t mtime_ns = 0;
    uint32_t mode = 0;  // permissions
    bool is_link = false;
};

// The files that the sandbox is to hold: those that belong to the project, and those that the person adds.
struct Selection {
    std::vector<LocalFile> files;  // in the order of their paths' bytes
    Texts missing;                 // of the added ones
    std::string excludes;          // the ignore rules that lie in none of these files
    bool excludes_complete = true;
    bool complete = true;   // else what isn't there may only not have been found
    size_t only_first = 0;  // as many files of the project, where it has more
    std::shared_ptr<void> texts;
};
// What lies in zelk's own folder is never among them, should the project hold that: it has keys and rules.
Step<Selection> select_files(const std::string& root, const Texts& added, const Cancel& stop,
                             size_t most_files = 100'000);

// Goes through a file, or all files of a folder, whatever git says of them; links aren't followed. False:
// there is nothing of that name.
struct WalkBudget {
    size_t entries = 10'000;
    Deadline until = Deadline::in_ms(5'000);
    bool exhausted = false;
};
bool walk_added(const Folder& root, std::string_view path, WalkBudget& budget,
                const std::function<void(const LocalFile&)>& take);

// The folder that holds the file, reached without a link: SymLinkLoop, NotDir and other errors of files. And
// the file's own name.
struct Place {
    Folder folder;
    std::string name;
};
Result<Place> find_place(const Folder& root, std::string_view path);
Result<Fd> open_file(const Place& place);  // to read; only a regular one

// That folder's path below this one; empty: it is elsewhere.
std::string own_folder_below(const std::string& root);

}  // namespace zelk::tools::remote
