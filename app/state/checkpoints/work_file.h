#pragma once
#include <string>
#include <vector>

#include "app/state/checkpoints/record.h"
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

// A file on its way to its place. It has no name yet where the file system allows that: then nothing is left
// of it should we be killed.
struct FreshFile {
    Fd file;  // none: a link, which stands already
    bool named{};
};
// With the rights of the one that has the name now. `fresh` is the name that it gets meanwhile.
Result<FreshFile> write_work_entry(const Folder& folder, const std::string& fresh, const std::string& name,
                                   std::string_view mode, std::string_view bytes);
Result<void> name_fresh_file(const Folder& folder, const FreshFile& file, const std::string& fresh);
// Else a power failure might leave empty files under the names. One result for each; those without a file
// are well.
std::vector<Result<void>> sync_files(const std::vector<int>& files);

}  // namespace zelk::app
