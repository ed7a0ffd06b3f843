/*
 * Carries out an approved change of a file, provided that the file and the way to it are still
 * what was approved. Commit::run() walks to the folder, makes missing ones, checks the old file,
 * writes the new content to a staged file beside it, checks everything again and renames it into
 * place. A removal moves the file aside first instead. The steps share folder_, an open
 * descriptor, so that they act on the folder that was checked and not on whatever the path leads
 * to later. When a step fails, commit_change() has undo() clear away what was made and reports
 * what is left.
 */
#include "engine/tools/files/commit_change.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <stdio.h>
#include <sys/stat.h>

#include <cerrno>

#include "base/crypto/random.h"
#include "base/files/file.h"
#include "base/files/path.h"
#include "base/files/user_file.h"
#include "base/text/display.h"
#include "base/trace/trace.h"

namespace zelk::tools {
namespace {

using Kind = CommitFailure::Kind;
using Step = std::expected<void, Kind>;

// Content is written in pieces of this size, with a look at the cancel before each.
constexpr size_t kPiece = 64 << 10;

// Holds references to the change and the cancel, which must outlive it. It is meant for a single
// run(), with undo() after a failure.
class Commit {
public:
    Commit(const PreparedChange& change, const Cancel& cancel)
        : change_(change), cancel_(cancel), places_(change.places), name_(file_name(change.path)) {}

    Step run() {
        TRY(not_cancelled());
        TRY(walk());
        // Nothing is written for an unchanged file, but it must still be the one that was looked
        // at.
        if (change_.unchanged) return check_target();
        before_durable_change();
        if (change_.removes) return remove();
        TRY(make_folders());
        // Comes before stage(), which takes the old file's mode from what is stored here.
        TRY(check_target());
        TRY(stage());
        TRY(not_cancelled());
        TRY(replace());
        // Syncing the folder makes the rename itself last through a crash. It is opened anew for
        // reading, since fsync() refuses descriptors that were opened with O_PATH.
        Fd synced(::openat(folder_.get(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        // The new file is in place by now, so this is traced and not reported as a failure, which
        // would set off undo().
        if (!synced || ::fsync(synced.get()) != 0)
            trace("tool", "file change: the folder could not be synced");
        return {};
    }

    std::vector<CommitFailure::Residue> undo() {
        // The name is checked first, so that a file someone else put there is not deleted.
        if (staged_ && staged_name_is_ours()) ::unlinkat(folder_.get(), staged_name_.c_str(), 0);
        std::vector<CommitFailure::Residue> residue;
        // From the innermost outwards, because a folder can be removed only once it is empty.
        for (auto made = made_.rbegin(); made != made_.rend(); ++made) {
            struct stat status;
            std::string_view reason;
            // A folder that was swapped for another is left alone. AT_REMOVEDIR refuses one with
            // something in it, so files that others put there survive and the folder is reported.
            if (::fstatat(made->parent.get(), made->name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0 ||
                identity_of(status) != made->identity)
                reason = "identity_changed";
            else if (::unlinkat(made->parent.get(), made->name.c_str(), AT_REMOVEDIR) != 0)
                reason = errno == ENOTEMPTY || errno == EEXIST ? "not_empty" : "remove_failed";
            if (!reason.empty()) residue.push_back({change_.path.substr(0, made->prefix_length), reason});
        }
        return residue;
    }

    std::string_view error() const { return error_; }

private:
    std::unexpected<Kind> failure(const char* what, std::string_view error) {
        trace("tool", "file change: {} failed: {}", what, error);
        error_ = error;
        return std::unexpected(Kind::io_failure);
    }
    // Has to follow the failed call directly, before anything else can change errno.
    std::unexpected<Kind> system_failure(const char* what) {
        return failure(what, error_from_errno(errno).name);
    }

    // A walk that fails found something else than was approved, or could not look.
    std::unexpected<Kind> walk_failure(const Error& error) {
        // These errors mean that something of another kind, or nothing, stands where the path used
        // to lead. Others say that looking failed, and count as io_failure.
        for (std::string_view changed :
             {"PathAlreadyExists", "SymLinkLoop", "FileNotFound", "NotDir", "IsDir"})
            if (error == changed) {
                trace("tool", "file change: the way to the file: {}", error.name);
                return std::unexpected(Kind::traversal_changed);
            }
        return failure("going to the file", error.name);
    }

    Step not_cancelled() const {
        return cancel_.requested() ? Step(std::unexpected(Kind::cancelled)) : Step();
    }

    Step walk() {
        auto now = walk_to(change_.path);
        if (!now) return walk_failure(now.error());
        // The file itself is compared first, so a replaced file is reported as stale and not as a
        // changed path. For a new file the last place has no identity, and one that turns up makes
        // them differ.
        if (now->target() != places_.back().identity) return std::unexpected(Kind::stale_preimage);
        if (now->places != places_) return std::unexpected(Kind::traversal_changed);
        folder_ = std::move(now->folder);
        return {};
    }

    Step make_folders() {
        // Leaves out the first place, where the path starts, and the last, which is the file.
        for (size_t i = 1; i + 1 < places_.size(); ++i) {
            if (places_[i].identity) continue;
            if (!folder_) {
                // The walk ended at the last folder that exists.
                auto above = walk_to(change_.path.substr(0, places_[i].prefix_length));
                if (!above) return walk_failure(above.error());
                folder_ = std::move(above->folder);
            }
            // The prefix of the first place already includes its slash; after the others one has
            // to be skipped. With prefix lengths 1, 2 and 4 for "/w/a", the names start at 1 and
            // 3.
            size_t start = places_[i - 1].prefix_length + (i > 1);
            std::string name = change_.path.substr(start, places_[i].prefix_length - start);
            // Fails if the name has been taken since the walk, so a folder that someone else made
            // is not used as if it were ours.
            if (::mkdirat(folder_.get(), name.c_str(), 0777) != 0)
                return walk_failure(error_from_errno(errno));
            // Later steps go through this descriptor, and O_NOFOLLOW keeps a link put there in the
            // meantime from leading elsewhere.
            Fd made(::openat(folder_.get(), name.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
            struct stat status;
            if (!made || ::fstat(made.get(), &status) != 0) {
                // Made before the unlinkat() below, which may overwrite errno.
                auto failure = walk_failure(error_from_errno(errno));
                ::unlinkat(folder_.get(), name.c_str(), AT_REMOVEDIR);
                return failure;
            }
            // replace() walks the path again and must then find the folders made here, so their
            // identities become part of what is expected.
            places_[i].identity = identity_of(status);
            // The parent's descriptor moves into the record for undo(), and the new folder takes
            // its place as the parent of the next.
            made_.push_back({std::move(folder_), name, places_[i].prefix_length, identity_of(status)});
            folder_ = std::move(made);
        }
        return {};
    }

    // Whether the file is, to the byte, the one that the change was worked out for.
    Step check_target() {
        struct stat status;
        if (!change_.before) {
            // AT_SYMLINK_NOFOLLOW makes a dangling link count as well: the name has to be free.
            if (::fstatat(folder_.get(), name_.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0)
                return std::unexpected(Kind::stale_preimage);
            return errno == ENOENT ? Step() : system_failure("looking for the file");
        }
        // O_NONBLOCK keeps the open from waiting if a pipe now lies there, and a link fails with
        // ELOOP, which counts as a changed file.
        Fd file(::openat(folder_.get(), name_.c_str(),
                         O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
        if (!file && (errno == ENOENT || errno == ELOOP)) return std::unexpected(Kind::stale_preimage);
        if (!file || ::fstat(file.get(), &status) != 0) return system_failure("opening the file");
        // A file with further hard links is refused, since a rename would replace this name alone
        // and leave the others with the old content.
        if (identity_of(status) != places_.back().identity || status.st_nlink != 1)
            return std::unexpected(Kind::stale_preimage);
        auto text = read_all(file.get(), kMaxFileSize);
        // A file that has outgrown the limit is no read failure: it can't be the approved one and
        // is reported as stale below.
        if (!text && text.error() != "StreamTooLong") return system_failure("reading the file");
        if (!text || sha256(*text) != change_.before) return std::unexpected(Kind::stale_preimage);
        old_ = status;
        return {};
    }

    // Who may write to the folder could replace any file in it, also those that are not for him to change.
    bool may_write() const {
        // Set beforehand, because the test of the mode bits makes no system call, and the caller
        // reports errno.
        errno = EACCES;
        // The mode bits are looked at on their own since root passes faccessat() even where nobody
        // has the right to write.
        return (old_.st_mode & 0222) != 0 && ::faccessat(folder_.get(), name_.c_str(), W_OK, AT_EACCESS) == 0;
    }

    Step stage() {
        if (change_.before && !may_write()) return system_failure("writing over the file");
        // In the same folder, so that the rename stays within one file system and swaps the file
        // in one step. O_EXCL makes sure that the file is new.
        staged_name_ = ".zelk-stage-" + random_hex(16);
        // An existing file's permission bits are kept. For a new one the umask cuts the mode given
        // to openat(), so rights that were asked for are set once more with fchmod().
        const mode_t mode = change_.before ? old_.st_mode & 0777 : change_.rights.value_or(0666);
        staged_ =
            Fd(::openat(folder_.get(), staged_name_.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, mode));
        struct stat status;
        if (!staged_ || ::fstat(staged_.get(), &status) != 0) return system_failure("making the new file");
        // Remembered from the open descriptor, so that later checks can tell whether the name
        // still leads to this file.
        staged_identity_ = identity_of(status);
        if (change_.before) {
            const Fd old(::openat(folder_.get(), name_.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
            if (auto taken = take_rights(staged_.get(), old.get()); !taken)
                return failure("setting the new file's rights", taken.error().name);
        } else if (change_.rights && ::fchmod(staged_.get(), mode) != 0) {
            return system_failure("setting the new file's rights");
        }
        for (std::string_view rest = change_.content; !rest.empty();
             rest.remove_prefix(std::min(kPiece, rest.size()))) {
            TRY(not_cancelled());
            auto written = write_all(staged_.get(), rest.substr(0, kPiece));
            if (!written) return failure("writing", written.error().name);
        }
        // Before the rename, or a crash could leave the file's name on content that never reached
        // the disk.
        if (::fsync(staged_.get()) != 0) return system_failure("syncing the new file");
        return {};
    }

    Step check_staged_content() {
        // Writing left the position at the end, and the same descriptor is read back; that is why
        // it was opened with O_RDWR.
        if (::lseek(staged_.get(), 0, SEEK_SET) != 0) return system_failure("reading the new file");
        auto text = read_all(staged_.get(), kMaxFileSize);
        return text && *text == change_.content ? Step() : Step(std::unexpected(Kind::staged_source_changed));
    }

    // check_staged_content() reads through the descriptor and can't see a swapped name. This looks
    // at the name, which is what the rename will use.
    bool staged_name_is_ours() const {
        struct stat status;
        return ::fstatat(folder_.get(), staged_name_.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0 &&
               identity_of(status) == staged_identity_ && status.st_nlink == 1;
    }

    // Writing and syncing took their time: everything is looked at again, the way to the file last.
    Step replace() {
        // Lives until put_in_place() has returned, so the checks and the rename fall within one
        // turn. A cancel during the wait is caught by not_cancelled() below.
        const auto turn = turn_to_replace(cancel_);
        TRY(check_target());
        TRY(check_staged_content());
        // Also replaces folder_ with the one just reached, in which the staged name is then looked
        // up and renamed.
        TRY(walk());
        if (!staged_name_is_ours()) return std::unexpected(Kind::staged_source_changed);
        TRY(not_cancelled());
        return put_in_place();
    }

    Step put_in_place() {
        int folder = folder_.get();
        // A file that appears at the last moment is not overwritten. Not every file system can promise that.
        unsigned flags = change_.before ? 0 : RENAME_NOREPLACE;
        int done = ::renameat2(folder, staged_name_.c_str(), folder, name_.c_str(), flags);
        if (done != 0 && flags && (errno == EINVAL || errno == ENOSYS))
            done = ::renameat(folder, staged_name_.c_str(), folder, name_.c_str());
        // Something took the name after the last check, which is the same case as a file that
        // changed after the preview.
        if (done != 0 && errno == EEXIST) return std::unexpected(Kind::stale_preimage);
        if (done != 0) return system_failure("putting the new file in place");
        return {};
    }

    // Aside first: what lies there by then is looked at once more, and put back if it is something else.
    Step remove() {
        TRY(check_target());
        const std::string aside = ".zelk-stage-" + random_hex(16), name = name_;
        const int folder = folder_.get();
        if (::renameat(folder, name.c_str(), folder, aside.c_str()) != 0)
            return system_failure("moving the file");
        // Lets check_target() look at the file under its new name. The old name is restored right
        // after, before any return.
        name_ = aside;
        const Step same = check_target();
        name_ = name;
        if (same)
            return ::unlinkat(folder, aside.c_str(), 0) == 0 ? Step() : system_failure("removing the file");
        // Without overwriting: if the name was taken again in the meantime, the file stays aside
        // and the trace says where.
        if (::renameat2(folder, aside.c_str(), folder, name.c_str(), RENAME_NOREPLACE) != 0)
            trace("tool", "file change: {} lies beside it now, as {}", change_.path, aside);
        // The file was not the approved one, so the failed check is the result even when it was
        // put back.
        return same;
    }

    // What undo() needs to remove a folder without walking the path again. prefix_length cuts the
    // folder's own path out of the full one for the report.
    struct MadeFolder {
        Fd parent;
        std::string name;
        size_t prefix_length;
        FileIdentity identity;
    };

    const PreparedChange& change_;
    const Cancel& cancel_;
    std::vector<Place> places_;  // as the walk must find them: with the folders that were made
    std::string name_, staged_name_;
    Fd folder_, staged_;
    FileIdentity staged_identity_;
    // Filled by check_target() for a file that exists; without change_.before it stays zeroed and
    // is not used.
    struct stat old_{};
    std::vector<MadeFolder> made_;
    // The name of the error behind an io_failure; it stays empty for the other kinds.
    std::string_view error_;
};

}  // namespace

std::expected<void, CommitFailure> commit_change(const PreparedChange& change, const Cancel& cancel) {
    Commit commit(change, cancel);
    Step done = commit.run();
    if (done) return {};
    // The parts in braces are evaluated from left to right, so the clean-up runs here, while
    // commit still holds its descriptors.
    return std::unexpected(CommitFailure{done.error(), commit.undo(), commit.error()});
}

std::string describe(const CommitFailure& failure) {
    std::string text;
    switch (failure.kind) {
        // Commit does not return this kind itself; the text is here for callers that make such a
        // failure.
        case Kind::binding_mismatch:
            text = "file mutation rejected because the approved call no longer matches";
            break;
        case Kind::stale_preimage:
            text =
                "file mutation rejected because the file changed after preview; make a new tool call "
                "for a fresh preview";
            break;
        case Kind::cancelled: text = "file mutation cancelled before commit"; break;
        case Kind::traversal_changed:
            text = "file mutation rejected because the approved path traversal changed";
            break;
        case Kind::staged_source_changed:
            text = "file mutation rejected because the staged file changed before commit";
            break;
        case Kind::io_failure: text = "file mutation failed before commit"; break;
    }
    // Folders that undo() could not remove are named with the reason, as in "/w/a (not_empty)", so
    // that nothing is left behind unmentioned.
    if (!failure.residue.empty()) text += "; approved parent cleanup residue:";
    for (const auto& [folder, reason] : failure.residue)
        text += fmt::format(" {} ({})", cut_printable(folder, 4096), reason);
    return text;
}

}  // namespace zelk::tools
