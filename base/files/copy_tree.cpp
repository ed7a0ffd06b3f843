/*
 * Copies a tree by walking open folders, with one object that carries the rules, the running
 * totals and the flag that ends everything. Each name is sorted by its type: a regular file is
 * copied in pieces, a folder is walked in turn, and the rest become errors that the caller may
 * pass over. The totals count over the whole tree. The walk has to come before the last sync,
 * which goes by the number of files that the walk has counted.
 */
#include "base/files/copy_tree.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "base/files/file.h"

namespace zelk {
namespace {

class TreeCopy {
public:
    TreeCopy(const CopyRules& rules, FileIdentity target, const Cancel& cancel)
        : rules_(rules), target_(target), cancel_(cancel) {}

    Result<void> folder(const Folder& from, const Folder& to, int depth) {
        // The list is complete before the first entry is copied, so names that the copy itself
        // adds to this folder aren't visited.
        const std::vector<std::string> names = TRY(from.names());
        for (const std::string& name : names) {
            if (cancel_.requested()) return fail("Cancelled");
            if (rules_.leaves_out && TRY(rules_.leaves_out(name, depth))) continue;
            auto copied = entry(from, to, name, depth);
            if (copied) continue;
            // A refusal sets the flag, and the folders above pass the error up without asking
            // again. When c fails in a/b, goes_on hears of c, but not of b and a.
            if (ended_ || !rules_.goes_on || !rules_.goes_on(name, copied.error())) {
                ended_ = true;
                return copied;
            }
        }
        return to.sync();
    }

    // Many files are faster written to the disk together.
    Result<void> settle(const Folder& to) const {
        // Flushes the whole file system that holds the target. With 65 files the first 64 were
        // synced one by one, and this covers the last.
        return files_ <= kSyncedAlone || ::syncfs(to.fd()) == 0 ? Result<void>() : fail_errno(errno);
    }

private:
    static constexpr size_t kSyncedAlone = 64;

    Result<void> entry(const Folder& from, const Folder& to, const std::string& name, int depth) {
        const struct stat status = TRY(from.status(name));
        if (S_ISLNK(status.st_mode)) return fail("SymLinkLoop");
        if (S_ISREG(status.st_mode)) return file(from, to, name);
        if (!S_ISDIR(status.st_mode)) return fail("NotAFile");
        if (identity_of(status) == target_) return {};  // else it would copy the copy, without end
        // With a depth of 2, a folder found at depth 0 passes (1 < 2), and one found at depth 1 is
        // refused.
        if (depth + 1 >= rules_.depth) return fail("TooDeep");
        const Folder inner = TRY(from.folder(name));
        const Folder copy = TRY(to.folder(name, Folder::Mode::any, true));
        return folder(inner, copy, depth + 1);
    }

    // Sets the flag first, so that goes_on isn't asked about a limit.
    std::unexpected<Error> too_large() {
        ended_ = true;
        return fail("TooLarge");
    }

    Result<void> file(const Folder& from, const Folder& to, const std::string& name) {
        // Counted before it is opened, so a file that fails to open uses up a place too.
        if (files_ == rules_.files) return too_large();
        ++files_;
        const Fd source = TRY(from.file(name, O_RDONLY));
        struct stat status;
        if (::fstat(source.get(), &status) != 0) return fail_errno(errno);
        const mode_t mode = rules_.keeps_modes ? status.st_mode & 0777 : 0600;
        // O_EXCL: a name that is already in the target is an error and isn't overwritten.
        const Fd copy = TRY(to.file(name, O_WRONLY | O_CREAT | O_EXCL, mode));
        char piece[32 << 10];
        for (;;) {
            if (cancel_.requested()) return fail("Cancelled");
            const ssize_t got = ::read(source.get(), piece, sizeof piece);
            if (got < 0 && errno == EINTR) continue;
            if (got < 0) return fail_errno(errno);
            if (got == 0) break;
            // Compared by subtraction, since a sum could overflow; bytes_ never exceeds the limit,
            // so the difference can't wrap. With a limit of 7 and 4 bytes copied, a piece of 4
            // fails (4 > 3) before it is written.
            if (static_cast<uint64_t>(got) > rules_.bytes - bytes_) return too_large();
            bytes_ += static_cast<uint64_t>(got);
            TRY(write_all(copy.get(), {piece, static_cast<size_t>(got)}));
        }
        if (files_ > kSyncedAlone) return {};
        return ::fsync(copy.get()) == 0 ? Result<void>() : fail_errno(errno);
    }

    const CopyRules& rules_;
    const FileIdentity target_;
    const Cancel& cancel_;
    size_t files_ = 0;
    uint64_t bytes_ = 0;
    bool ended_ = false;  // by what nobody may go on from
};

}  // namespace

Result<void> copy_tree(const Folder& from, const Folder& to, const CopyRules& rules, const Cancel& cancel) {
    struct stat status;
    // The target's identity is needed before the walk, which may come upon the target inside the
    // source.
    if (::fstat(to.fd(), &status) != 0) return fail_errno(errno);
    TreeCopy copy(rules, identity_of(status), cancel);
    TRY(copy.folder(from, to, 0));
    return copy.settle(to);
}

bool copy_tree(const Folder& from, const Folder& to, int depth,
               const std::function<void(std::string_view name, const Error& why)>& left_out) {
    bool whole = true;
    const auto copied =
        copy_tree(from, to, {.depth = depth, .goes_on = [&](std::string_view name, const Error& why) {
                                 left_out(name, why);
                                 whole = false;
                                 return true;
                             }});
    // goes_on says yes to every entry, so what still arrives here is mostly about the top folder
    // itself, such as names that can't be listed.
    if (!copied) left_out("tree", copied.error());
    return copied && whole;
}

}  // namespace zelk
