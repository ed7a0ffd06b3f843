#pragma once
#include <sys/stat.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/files/fd.h"

namespace zelk {

// What a file is, whatever name it has. `kind` is the S_IFMT part of its mode.
struct FileIdentity {
    uint64_t device{}, inode{};
    uint32_t kind{};
    bool operator==(const FileIdentity&) const = default;
};
FileIdentity identity_of(const struct stat& status);

// An open folder. Names are one component long ("a/b", "..", "" are refused as BadPathName), and no link is
// followed: a link where a file should be is the error SymLinkLoop, another kind of file DurablePathUnsafe.
//
// Private state is asked for more: folders have the mode 0700, files 0600 and one link. Wrong modes are
// PrivateStatePermissionsUnsupported; bad names, links and wrong kinds are all DurablePathUnsafe there.
class Folder {
public:
    Folder() = default;
    explicit Folder(Fd fd) : fd_(std::move(fd)) {}

    enum class Mode { any, require_private, repair_private };
    // By path. Its last component may not be a link; `create` makes missing folders, 0700.
    static Result<Folder> open(const std::string& path, Mode mode = Mode::any, bool create = false);
    // The same for an absolute path that must hold no link at all.
    static Result<Folder> open_without_links(std::string_view path);

    Result<Folder> folder(std::string_view name, Mode mode = Mode::any, bool create = false) const;
    // Flags as in open(2). Regular files only; never waits for a pipe. A private file that is replaced at
    // this moment is opened anew, FileKeptChanging when that doesn't end.
    Result<Fd> file(std::string_view name, int flags, mode_t create_mode = 0600,
                    bool require_private = false) const;
    Result<struct stat> status(std::string_view name) const;
    Result<bool> exists(std::string_view name) const;
    Result<std::vector<std::string>> names() const;  // without "." and "..", unordered

    Result<void> rename(std::string_view from, std::string_view to) const { return rename(from, *this, to); }
    Result<void> rename(std::string_view from, const Folder& target, std::string_view to) const;
    Result<void> remove_file(std::string_view name) const;
    // With all that is in it; links are removed, not followed. What isn't there counts as removed.
    Result<void> remove_tree(std::string_view name) const;
    Result<void> sync() const;
    Result<std::string> path() const;  // where it is now, absolute and without links

    int fd() const { return fd_.get(); }
    explicit operator bool() const { return static_cast<bool>(fd_); }

private:
    Fd fd_;
};

// Removes a private copy, file or folder, that nobody needs any more. Failures are only traced.
void remove_path_tree(std::string_view absolute_path);

}  // namespace zelk
