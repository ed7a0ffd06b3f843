#pragma once
#include <string>

#include "app/checkpoints/record.h"
#include "base/files/folder.h"

// Single files of a work tree, reached through no link.
namespace zelk::app {

struct WorkEntry {
    enum class Kind {
        absent,  // a folder may stand there
        content,
        unusable,  // a pipe, a huge file…
    } kind{};
    EntryState state;
    std::string bytes;

    bool is(const std::optional<EntryState>& expected) const {
        return expected ? kind == Kind::content && state == *expected : kind == Kind::absent;
    }
};

// No such folder: FileNotFound. `create` makes those that are missing.
Result<Folder> open_work_folder(const Folder& work_tree, const std::string& path, bool create);
WorkEntry read_work_entry(const Folder& folder, const std::string& name, bool sha256_objects);

// Whether it was made before the checkpoint of that name. Not every file system knows.
std::optional<bool> is_older(int folder, const std::string& name, std::string_view checkpoint);

// The file that is to get the name, under another one.
Result<void> write_work_entry(const Folder& folder, const std::string& fresh, const std::string& name,
                              std::string_view mode, std::string_view bytes);

}  // namespace zelk::app
