/*
 * Takes the entries of a tar archive one after the other and puts the wanted files into the target
 * folder. begin sorts out entries and opens a temporary file, the data callback writes and hashes
 * the bytes, and end has place decide by comparing the new content with the manifest, the run's
 * baseline and the file that is here now. place_new and replace write a journal line first, if
 * there is a journal, then name the file, and finish updates manifest and counts. The members for
 * the current entry are shared by these steps, so one placer handles one entry at a time, in the
 * archive's order.
 */
#include "engine/tools/remote/back/place_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/contains.h"
#include "base/crypto/random.h"
#include "base/files/file.h"
#include "base/files/file_stamp.h"
#include "base/files/path.h"
#include "base/files/put_in_place.h"
#include "base/files/resolve_path.h"
#include "base/files/user_file.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/conversation/instruction_files.h"

namespace zelk::tools::remote {
namespace {

std::string hidden_name() { return ".zelk-bring-back." + random_hex(8) + ".tmp"; }

// What is there keeps its rights; who may read it may run it, if anybody.
mode_t mode_like(mode_t old, bool executable) {
    // An old 0640 gives 0640, and for a program 0640 | 0440 >> 2 = 0750. An old 0755 gives 0644
    // for a file that isn't one. The mask also drops bits such as setuid.
    const mode_t plain = old & 0666;
    return executable ? plain | (plain & 0444) >> 2 : plain;
}

Result<void> name_it(const Fd& file, const Folder& folder, const std::string& name) {
    const std::string path = "/proc/self/fd/" + std::to_string(file.get());
    // Gives a nameless file a name by following its link in /proc. linkat doesn't replace
    // anything: if the name is taken it fails with EEXIST, on which place_new relies.
    if (::linkat(AT_FDCWD, path.c_str(), folder.fd(), name.c_str(), AT_SYMLINK_FOLLOW) == 0) return {};
    return fail_errno(errno);
}

}  // namespace

TarReader::Receiver FilePlacer::receiver() {
    // The callbacks hold `this`, so the placer must stay where it is for as long as the receiver
    // is used.
    return {.begin = [this](const TarEntry& entry) { return begin(entry); },
            .data = [this](std::string_view bytes) -> Result<void> {
                // The bytes of an entry that begin turned down still arrive; they are dropped
                // without an error so that the archive is read on.
                if (!wanted_) return {};
                sum_.add(bytes);
                return write_all(file_.get(), bytes);
            },
            .end = [this] { return end(); }};
}

Result<void> FilePlacer::begin(const TarEntry& entry) {
    wanted_ = false;
    std::string_view path = entry.path;
    if (path.size() > 1 && path.starts_with("./")) path.remove_prefix(2);
    // The "./" is cut first, so "./a" and "a" are one path. The first entry of a path decides;
    // later ones are passed over without being counted.
    if (!seen_.emplace(path).second) return {};
    if (entry.kind != TarEntry::Kind::file) {
        ++counts.not_regular;
        return {};
    }
    switch (check_repository_path(path)) {
        case PathFault::inside_git: ++counts.inside_git; return {};
        case PathFault::outside: ++counts.outside; return {};
        case PathFault::none: break;
    }
    if (!order_.off_limits.empty() && is_inside(path, order_.off_limits)) {
        ++counts.outside;
        return {};
    }
    if (entry.size > kMostBytesBack) {
        ++counts.over_size;
        return {};
    }
    path_ = path;
    name_ = file_name(path);
    size_ = entry.size;
    executable_ = entry.mode & 0111;
    // Deferred rather than dropped, so the path must be set before this. Nothing has been opened
    // for it yet.
    if (counts.back >= kMostBack) {
        ++counts.past_limit;
        deferred.push_back(path_);
        return {};
    }
    // Three answers: an error, which refuse looks at; false, which find_folder has already
    // counted; and true, with folder_ and missing_ set for the steps that follow.
    const auto may_enter = find_folder();
    if (!may_enter) return refuse(may_enter.error());
    if (!*may_enter) return {};
    if (auto opened = open_new(); !opened) return refuse(opened.error());
    sum_ = Sha256();
    // Set last, so that the data callback and end pass over an entry for which anything above gave
    // up.
    wanted_ = true;
    return {};
}

// One folder that zelk may not write to doesn't hold up all others.
Result<void> FilePlacer::refuse(const Error& error) {
    // Missing rights and a read-only file system are counted and the path deferred; any other
    // error goes up to the reader of the archive.
    if (error != "AccessDenied" && error != "ReadOnlyFileSystem") return std::unexpected(error);
    ++counts.refused;
    deferred.push_back(path_);
    return {};
}

// As far as it is there. False: something is in the way.
Result<bool> FilePlacer::find_folder() {
    // A descriptor of its own, because folder_ closes what it holds when it moves on, and the
    // target belongs to the caller. For "a/b/c.txt" with only "a" there, folder_ ends as "a" and
    // missing_ as "b".
    folder_ = Folder(Fd(::fcntl(order_.target.fd(), F_DUPFD_CLOEXEC, 0)));
    missing_.clear();
    std::string where;
    const std::string above(parent_path(path_));
    if (above.empty()) return true;
    for (const std::string_view part : split(above, '/')) {
        const std::string name(part);
        // Below a folder that is missing nothing can be there, so from then on names are just
        // collected.
        if (missing_.empty()) {
            const auto status = folder_.status(name);
            if (!status && status.error() != "FileNotFound") return std::unexpected(status.error());
            if (status && !S_ISDIR(status->st_mode)) {
                ++counts.folder_blocked;
                return false;
            }
            // Where case doesn't count, "src" is found although the folder is called "Src". Going
            // on would put the file into a folder that the archive doesn't name.
            if (status && !has_exact_name(folder_, where, name)) {
                ++counts.case_differs;
                return false;
            }
            if (status) {
                auto next = folder_.folder(name);
                if (!next && next.error() == "AccessDenied") return std::unexpected(next.error());
                if (!next) {
                    ++counts.folder_blocked;
                    return false;
                }
                folder_ = *std::move(next);
                where += name + "/";
                continue;
            }
        }
        missing_.push_back(name);
    }
    return true;
}

// Some file systems find a file by a name that differs in case.
bool FilePlacer::has_exact_name(const Folder& folder, std::string_view where, const std::string& name) {
    // Somebody may have made it since.
    if (listed_ != where || !names_.contains(name)) {
        // One listing serves several entries of the same folder and is read again when a name
        // isn't in it. If listing fails, the set stays empty and the name counts as not exact.
        listed_ = where;
        names_.clear();
        if (auto names = folder.names()) names_.insert(names->begin(), names->end());
    }
    return names_.contains(name);
}

Result<void> FilePlacer::open_new() {
    hidden_.clear();
    // A file without a name vanishes with its descriptor, so a kill leaves nothing to clean up. It
    // is made in folder_ so that it lies on the file system where it is to be linked.
    file_ = Fd(::openat(folder_.fd(), ".", O_TMPFILE | O_RDWR | O_CLOEXEC, executable_ ? 0755 : 0644));
    if (file_) return {};
    // These errors can mean that the kernel or the file system has no nameless files. Others are
    // returned, and begin hands them to refuse.
    if (errno != EOPNOTSUPP && errno != EISDIR && errno != ENOENT && errno != EINVAL)
        return fail_errno(errno);
    hidden_ = hidden_name();
    // Where it lies: in the last folder that is there.
    std::string beside = path_.substr(0, path_.size() - name_.size());
    // For "a/b/c.txt" with "b" missing, "a/b/" loses "b" and its slash and becomes "a/", where the
    // hidden file will lie.
    for (const std::string& folder : missing_) beside.resize(beside.size() - folder.size() - 1);
    // Told before the file is made, so that settle can find and remove it whenever we are ended.
    if (order_.journal)
        TRY(add_to_journal(*order_.journal,
                           {.path = beside + hidden_, .hidden = hidden_, .only_hidden = true}));
    // O_EXCL makes this fail rather than open something that already has the name.
    file_ = Fd(::openat(folder_.fd(), hidden_.c_str(), O_RDWR | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC,
                        executable_ ? 0755 : 0644));
    return file_ ? Result<void>() : fail_errno(errno);
}

Result<void> FilePlacer::end() {
    if (!std::exchange(wanted_, false)) return {};
    auto placed = place();
    // Cleans up for the ways out of place that leave the hidden file unused. After a rename the
    // name is gone and the failure doesn't matter; replace empties hidden_ itself.
    if (!hidden_.empty()) (void)folder_.remove_file(hidden_);
    file_.reset();
    return placed;
}

const Baseline::File* FilePlacer::baseline() const {
    const bool below =
        std::ranges::any_of(order_.roots, [&](const std::string& root) { return is_inside(path_, root); });
    // Only paths below the roots have a baseline, and only if the run that count_since named is
    // known. Null therefore means "not known", and place doesn't take the file here as unchanged
    // on that ground.
    const auto run = below ? order_.before.find(since_) : order_.before.end();
    if (run == order_.before.end()) return nullptr;
    const auto file = run->second.files.find(path_);
    return file == run->second.files.end() ? nullptr : &file->second;
}

const FileState* FilePlacer::brought() const {
    const auto& all = order_.manifest.brought;
    const auto found = std::ranges::find(all, path_, &Manifest::Brought::path);
    return found == all.end() ? nullptr : &found->state;
}

Result<void> FilePlacer::place() {
    // The time is 0 for now; place_new and replace take it from the finished file.
    FileState state{size_, 0, sum_.finish(), executable_};
    const FileState* sent = order_.manifest.files.find(path_);
    // The sandbox still has what was sent, so there is nothing to bring, whatever became of the
    // file here.
    if (sent && sent->sha == state.sha && sent->executable == executable_) return {};
    const Baseline::File* before = baseline();
    // With folders missing, folder_ is one further up, where a file of the same name would be a
    // different one. So it isn't asked.
    const auto status = missing_.empty() ? folder_.status(name_) : Result<struct stat>(fail("FileNotFound"));
    if (!status && status.error() != "FileNotFound") return std::unexpected(status.error());
    if (!status) {
        // Who removed it here wants it gone.
        if (sent || before) {
            ++counts.kept;
            return {};
        }
        return place_new(state);
    }
    const std::string where = path_.substr(0, path_.size() - name_.size());
    if (!has_exact_name(folder_, where, name_)) {
        ++counts.case_differs;
        return {};
    }
    // Anything but a regular file gets an error here and is kept, as is a file that can't be read.
    const auto here = S_ISREG(status->st_mode) ? sha_of(folder_, name_) : fail("DurablePathUnsafe");
    if (!here) {
        ++counts.kept;
        return {};
    }
    if (*here == state.sha) {
        const bool runs = status->st_mode & 0111;
        // The contents agree already, so at most the right to run is carried over, and only if it
        // is here as it was when sent. If it was changed here, it stays.
        return sent && runs == sent->executable && runs != executable_ ? make_executable(*status, executable_)
                                                                       : Result<void>();
    }
    const FileState* brought_before = brought();
    // A sent file must still have the digest that was sent. One that wasn't sent must have the
    // size and time from before the run, or the content that was brought last. Otherwise somebody
    // changed it here and it is kept.
    const bool unchanged = sent ? *here == sent->sha
                                : (before && static_cast<uint64_t>(status->st_size) == before->size &&
                                   ns_of(status->st_mtim) == before->mtime_ns) ||
                                      (brought_before && brought_before->sha == *here);
    if (!unchanged) {
        ++counts.kept;
        return {};
    }
    return replace(state, *status, *here);
}

Result<void> FilePlacer::make_executable(const struct stat& old, bool executable) {
    if (stays_there()) return {};
    const Fd file = TRY(folder_.file(name_, O_RDONLY));
    if (::fchmod(file.get(), mode_like(old.st_mode, executable)) != 0) return fail_errno(errno);
    // place calls this only for a file that the manifest has, so find gives an entry. fchmod
    // leaves the modification time alone, so the rest of the state still holds.
    FileState state = *order_.manifest.files.find(path_);
    state.executable = executable;
    order_.manifest.files.put(path_, state);
    changed = true;
    ++counts.back;
    return {};
}

bool FilePlacer::stays_there() {
    if (!order_.is_guarded || !order_.is_guarded(path_)) return false;
    // Asking also notes the path, so this is called once for a file: by make_executable or by
    // may_place.
    counts.guarded.push_back(path_);
    return true;
}

Result<bool> FilePlacer::may_place() {
    if (stays_there()) return false;
    // bytes_ counts what was placed. After 60 MiB a file of 4 MiB still fits, one of 5 MiB is
    // deferred, and smaller ones after it may still come.
    if (bytes_ + size_ > kMostBytesBack) {
        ++counts.past_limit;
        deferred.push_back(path_);
        return false;
    }
    // The exchange stands last, so the flag is set only when such a file really comes up, and
    // before_rules runs once. If it fails, the file isn't placed.
    if (order_.before_rules && equal_ignoring_case(name_, ".gitignore") && !std::exchange(rules_told_, true))
        TRY(order_.before_rules());
    return true;
}

Result<void> FilePlacer::place_new(const FileState& state) {
    const bool may = TRY(may_place());
    if (!may) return {};
    // Not tracked: place comes here only for a path that isn't in the manifest's files.
    JournalRecord record{.path = path_, .state = state};
    struct stat status{};
    if (::fstat(file_.get(), &status) != 0) return fail_errno(errno);
    // Linking or renaming keeps this time, so settle can recognize the file by it later.
    record.state.mtime_ns = ns_of(status.st_mtim);
    if (order_.journal) TRY(add_to_journal(*order_.journal, record));
    // A second handle walks down through the new folders, because folder_ is still needed: a
    // hidden file lies there and is renamed or removed from there.
    Folder folder = Folder(Fd(::fcntl(folder_.fd(), F_DUPFD_CLOEXEC, 0)));
    for (const std::string& name : missing_) {
        // EEXIST is fine, as somebody may have made the folder meanwhile; opening it next shows
        // whether it can be used.
        if (::mkdirat(folder.fd(), name.c_str(), 0777) != 0 && errno != EEXIST) return fail_errno(errno);
        folder = TRY(folder.folder(name));
    }
    names_.clear();
    Result<void> named;
    if (hidden_.empty()) {
        named = name_it(file_, folder, name_);
    } else if (missing_.empty()) {
        named = put_in_place(folder, hidden_, name_, {});
    } else {
        named = folder_.rename(hidden_, folder, name_);
    }
    // Somebody's file is there now and stays. The journal line is already written, but settle
    // takes it only if size and time fit.
    if (!named && (named.error() == error_from_errno(EEXIST).name || named.error() == "FileChanged")) {
        ++counts.kept;  // somebody was quicker
        return {};
    }
    if (!named) return named;
    return finish(record);
}

Result<void> FilePlacer::replace(const FileState& state, const struct stat& old, const Digest& old_sha) {
    const bool may = TRY(may_place());
    if (!may) return {};
    // Opens the old file just as a handle for its rights, without following a link. If it is gone,
    // this step is left out and put_in_place finds out.
    const Fd now(::openat(folder_.fd(), name_.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
    if (now) TRY(take_rights(file_.get(), now.get()));
    // After take_rights, so that the mode worked out here is the one that stays.
    if (::fchmod(file_.get(), mode_like(old.st_mode, executable_)) != 0) return fail_errno(errno);
    struct stat status{};
    if (::fstat(file_.get(), &status) != 0) return fail_errno(errno);
    const bool nameless = hidden_.empty();
    // linkat can't replace a file, so even a nameless one needs a name beside the old version
    // first. The name goes into the journal before it is used.
    if (nameless) hidden_ = hidden_name();
    JournalRecord record{.tracked = order_.manifest.files.find(path_) != nullptr,
                         .path = path_,
                         .state = state,
                         .hidden = hidden_,
                         .before = old_sha};
    record.state.mtime_ns = ns_of(status.st_mtim);
    if (order_.journal) TRY(add_to_journal(*order_.journal, record));
    if (nameless) TRY(name_it(file_, folder_, hidden_));
    file_.reset();  // or it would count as being written
    // Between the hash that place took and this moment somebody may have saved the file. So the
    // old version is looked at again, and it may go only if nobody is writing it and its digest is
    // still the same.
    const auto may_go = [&](const std::string& name) {
        if (is_being_written(folder_, name)) return false;
        const auto sha = sha_of(folder_, name);
        return sha && *sha == old_sha;
    };
    const auto placed = put_in_place(folder_, hidden_, name_, may_go);
    hidden_.clear();  // gone, or somebody's
    if (!placed && placed.error() == "FileChanged") {
        ++counts.kept;
        return {};
    }
    if (!placed) return placed;
    return finish(record);
}

Result<void> FilePlacer::finish(const JournalRecord& record) {
    // The same step that fold_journal takes for a record, so a run that was ended leads to the
    // same manifest entries. Saving is left to the caller, who learns of it by `changed`.
    apply(record, order_.manifest);
    changed = true;
    bytes_ += size_;
    ++counts.back;
    // Goes by the file name alone, so such a file is reported from whatever folder it came.
    if (name_ == "SKILL.md" || contains(conversation::kInstructionFiles, name_))
        counts.instructing.push_back(path_);
    return {};
}

}  // namespace zelk::tools::remote
