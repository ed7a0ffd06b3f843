/*
 * Takes the place of the C library's file calls in the test program, notes the changes made below
 * one folder, and can lay that folder out again as a crash at a chosen moment might have left it.
 * The wrappers at the end make the system call and note its success under one lock, so the list
 * has the order in which things happened. Files and folders are nodes, named by their index, which
 * outlasts names and inode numbers. RecordedDisk::leave replays the list. One disk records at a
 * time, and recording should have stopped before syncs or leave read the list, as they take no
 * lock.
 */
#include "tests/recorded_disk/recorded_disk.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstdarg>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <mutex>
#include <optional>
#include <random>
#include <vector>

namespace zelk::test {

// Both counters go up before the call is made, whether or not it succeeds or a disk is recording.
std::atomic<int> all_syncs = 0;
thread_local int own_syncs = 0;

namespace {

namespace fs = std::filesystem;

constexpr uint64_t kPage = 4096;

using Inode = std::pair<dev_t, ino_t>;

// Refers to nodes by index, so a file keeps its history when it is renamed or loses its name.
struct Change {
    enum class Kind { write, cut, name, unname, rename, sync } kind{};
    size_t node{};  // the file, or the folder of the name
    uint64_t at{};  // of the bytes; the new size
    std::string bytes, name;
    size_t what{};  // that got the name, or the folder of the new one
    std::string new_name;
};

struct Node {
    bool folder{};
    mode_t mode{};
    std::string link{};  // where it leads, if it is one
};

using Names = std::map<size_t, std::map<std::string, size_t>>;  // of each folder

void apply(Names& names, const Change& change) {
    // A std::map leaves this reference valid when the lookup for the other folder below adds an
    // entry.
    auto& folder = names[change.node];
    if (change.kind == Change::Kind::name) folder[change.name] = change.what;
    if (change.kind == Change::Kind::unname) folder.erase(change.name);
    if (change.kind != Change::Kind::rename) return;
    auto moved = folder.extract(change.name);
    // An entry that already has the new name is replaced, as rename does. If the old name isn't
    // there, nothing happens.
    if (moved) names[change.what][change.new_name] = moved.mapped();
}

void apply(std::string& bytes, const Change& change) {
    if (change.kind == Change::Kind::cut) bytes.resize(change.at);
    if (change.kind != Change::Kind::write) return;
    // A gap before the write is filled with zeros: two bytes at 5 in a file of 3 give a size of 7,
    // with bytes 3 and 4 zero.
    if (bytes.size() < change.at + change.bytes.size()) bytes.resize(change.at + change.bytes.size());
    bytes.replace(change.at, change.bytes.size(), change.bytes);
}

}  // namespace

struct RecordedDisk::Impl {
    std::recursive_mutex mutex;
    std::vector<Node> nodes;
    // Leads to the newest node of an inode, since numbers of removed files are used again.
    std::map<Inode, size_t> by_inode;
    std::vector<Change> changes;

    // Nothing for pipes, terminals and files outside the recorded folder; their changes are
    // thereby left out.
    std::optional<size_t> node_of(int file) {
        struct stat status{};
        if (::fstat(file, &status) != 0) return {};
        auto found = by_inode.find({status.st_dev, status.st_ino});
        return found == by_inode.end() ? std::nullopt : std::optional(found->second);
    }
    size_t add_node(const struct stat& status, std::string link = {}) {
        nodes.push_back({S_ISDIR(status.st_mode), status.st_mode & 0777, std::move(link)});
        return by_inode[{status.st_dev, status.st_ino}] = nodes.size() - 1;
    }
    // To be called after the name was made. is_new forces a fresh node even for a known inode
    // number, as that may be a removed file's; a hard link passes false and gets the node that its
    // file already has.
    void named(int folder, const char* name, bool is_new) {
        struct stat status{};
        auto parent = node_of(folder);
        if (!parent || ::fstatat(folder, name, &status, AT_SYMLINK_NOFOLLOW) != 0) return;
        auto known = by_inode.find({status.st_dev, status.st_ino});
        char link[PATH_MAX];
        // readlinkat writes no closing zero, so its result is the length of the text. A failure,
        // -1, becomes 0 below.
        const ssize_t size = S_ISLNK(status.st_mode) ? ::readlinkat(folder, name, link, sizeof link) : 0;
        const size_t node = is_new || known == by_inode.end()
                                ? add_node(status, {link, static_cast<size_t>(std::max<ssize_t>(size, 0))})
                                : known->second;
        changes.push_back({.kind = Change::Kind::name, .node = *parent, .name = name, .what = node});
    }
    // What stood before counts as synced.
    void take(const std::string& path) {
        struct stat status{};
        if (::lstat(path.c_str(), &status) != 0) return;
        const size_t node =
            add_node(status, S_ISLNK(status.st_mode) ? fs::read_symlink(path).string() : std::string());
        // A link's text is kept in its node, so there is no content to note.
        if (S_ISLNK(status.st_mode)) return;
        if (S_ISDIR(status.st_mode)) {
            for (const auto& entry : fs::directory_iterator(path)) {
                // The index that the child is about to get, because take adds an entry's own node
                // before it goes deeper.
                const size_t child = nodes.size();
                take(entry.path());
                changes.push_back({.kind = Change::Kind::name,
                                   .node = node,
                                   .name = entry.path().filename(),
                                   .what = child});
            }
        } else {
            std::ifstream file(path, std::ios::binary);
            changes.push_back({.kind = Change::Kind::write,
                               .node = node,
                               .bytes = {std::istreambuf_iterator<char>(file), {}}});
        }
        // Comes after the content or the names, and so makes them the state that no crash can take
        // away.
        changes.push_back({.kind = Change::Kind::sync, .node = node});
    }

    // The file's content: what was synced, then one more for each later change.
    std::vector<std::string> contents(size_t node, size_t moment) const {
        // Begins with one empty version. A write or cut adds a version, a sync drops all but the
        // last: "ab" synced, then "c" written at 2, then a cut to 1 give "ab", "abc" and "a".
        std::vector<std::string> all(1);
        for (size_t i = 0; i < moment; ++i) {
            const Change& change = changes[i];
            if (change.node != node) continue;
            if (change.kind == Change::Kind::sync) {
                all = {std::move(all.back())};
            } else {
                all.push_back(all.back());
                apply(all.back(), change);
            }
        }
        return all;
    }
};

namespace {

// The C functions below have no object to go by, so they find the disk here; null means that
// nothing is recorded.
std::atomic<RecordedDisk::Impl*> recording = nullptr;
std::atomic<size_t> changes_left = SIZE_MAX;

// Runs a call, and what notes its success, as one.
template <typename Call, typename Note>
auto recorded(Call call, Note note) {
    RecordedDisk::Impl* disk = recording;
    // With 2 left, two changes go through and the third ends the process before its call. SIGKILL
    // can't be caught, so no destructor runs and no buffer is flushed. This works without a
    // recording too.
    if (changes_left != SIZE_MAX && changes_left-- == 0) ::kill(::getpid(), SIGKILL);
    if (!disk) return call();
    // Held over both the call and its note; otherwise two threads could be listed in another order
    // than the one in which their calls took effect.
    std::lock_guard lock(disk->mutex);
    auto result = call();
    // The note makes system calls of its own, which could change the errno that the caller is to
    // see.
    const int error = errno;
    if (result >= 0) note(*disk, result);
    errno = error;
    return result;
}

// Goes to the kernel by number, as a call of fsync by name would come back here.
int sync(int file, long call) {
    ++all_syncs, ++own_syncs;
    // What was written before counts, and what is written meanwhile doesn't.
    return recorded([&] { return static_cast<int>(::syscall(call, file)); },
                    [&](RecordedDisk::Impl& disk, int) {
                        if (auto node = disk.node_of(file))
                            disk.changes.push_back({.kind = Change::Kind::sync, .node = *node});
                    });
}

ssize_t write_at(int file, const void* bytes, size_t size, off_t at, bool given) {
    return recorded(
        [&] {
            // The result may be less than size; the note below keeps just the bytes that were
            // written.
            return given ? ::syscall(SYS_pwrite64, file, bytes, size, at)
                         : ::syscall(SYS_write, file, bytes, size);
        },
        [&](RecordedDisk::Impl& disk, ssize_t written) {
            auto node = disk.node_of(file);
            if (!node) return;
            // Asked after the write, so that it also holds for files opened to append: a position
            // of 12 after 5 bytes means that they begin at 7.
            if (!given) at = ::lseek(file, 0, SEEK_CUR) - written;
            disk.changes.push_back(
                {.kind = Change::Kind::write,
                 .node = *node,
                 .at = static_cast<uint64_t>(at),
                 .bytes = {static_cast<const char*>(bytes), static_cast<size_t>(written)}});
        });
}

}  // namespace

void die_before_change(size_t number) { changes_left = number; }

RecordedDisk::RecordedDisk(const std::string& folder) : impl_(std::make_unique<Impl>()) {
    // The folder is read before recording begins, so nothing else should change it meanwhile.
    impl_->take(folder);
    recording = impl_.get();
}
// The global pointer must not outlive what it points to.
RecordedDisk::~RecordedDisk() { stop(); }

void RecordedDisk::stop() {
    // Waits until a change that is being noted is in the list.
    std::lock_guard lock(impl_->mutex);
    recording = nullptr;
}

size_t RecordedDisk::now() const {
    std::lock_guard lock(impl_->mutex);
    return impl_->changes.size();
}

// The moments just before and just after each sync, where what may be lost changes. Syncs at 4 and
// 5 give 4, 5 and 6, without repeating 5.
std::vector<size_t> RecordedDisk::syncs() const {
    std::vector<size_t> moments;
    for (size_t i = 0; i < impl_->changes.size(); ++i)
        if (impl_->changes[i].kind == Change::Kind::sync)
            for (size_t moment : {i, i + 1})
                if (moments.empty() || moments.back() != moment) moments.push_back(moment);
    return moments;
}

void RecordedDisk::leave(size_t moment, unsigned chance, const std::string& folder) const {
    std::minstd_rand random(chance);
    // Chance 0 takes the least, thus only what was synced; 1 takes the most, thus all that was
    // done. Any other number is a seed, and the same seed gives the same choices again.
    auto pick = [&](size_t least, size_t most) {
        if (chance < 2 || least == most) return chance == 0 ? least : most;
        return std::uniform_int_distribution(least, most)(random);
    };
    const auto& changes = impl_->changes;
    auto is_name = [](const Change& change) {
        using enum Change::Kind;
        return change.kind == name || change.kind == unname || change.kind == rename;
    };
    // Up to the last name whose folder was synced later, all are there.
    size_t sure = 0;
    // For each folder, one past its last change of a name. If a name in F is change 0, one in G
    // change 1 and a sync of G change 2, then 2 changes are sure, the one in F with them: names
    // reach the disk in their order.
    std::map<size_t, size_t> last_named;
    for (size_t i = 0; i < moment; ++i) {
        const Change& change = changes[i];
        if (is_name(change)) last_named[change.node] = i + 1;
        // A rename concerns two folders, and a sync of either makes it sure.
        if (change.kind == Change::Kind::rename) last_named[change.what] = i + 1;
        if (change.kind == Change::Kind::sync) sure = std::max(sure, last_named[change.node]);
    }
    Names names;
    // Names are kept up to one point, so a later one is not there without those before it.
    const size_t known = pick(sure, moment);
    for (size_t i = 0; i < known; ++i)
        if (is_name(changes[i])) apply(names, changes[i]);

    // A lambda can't call itself by its name, so it is handed to itself as `self`.
    auto write = [&](auto& self, size_t node, const std::string& path) -> void {
        // Returns before the chmod at the end, which would follow the link and change its target.
        if (!impl_->nodes[node].link.empty()) return fs::create_symlink(impl_->nodes[node].link, path);
        if (impl_->nodes[node].folder) {
            fs::create_directories(path);
            for (const auto& [name, child] : names[node]) self(self, child, path + "/" + name);
        } else {
            const std::vector<std::string> versions = impl_->contents(node, moment);
            // The size comes from one version and each page from another pick, since pages may
            // reach the disk in any order. What the picked version doesn't have stays zero: at a
            // size of 9000, the page at 8192 taken from a version of 5000 bytes is all zeros.
            std::string bytes(versions[pick(0, versions.size() - 1)].size(), '\0');
            for (uint64_t at = 0; at < bytes.size(); at += kPage) {
                const std::string& page = versions[pick(0, versions.size() - 1)];
                if (at < page.size())
                    std::memcpy(bytes.data() + at, page.data() + at,
                                std::min({kPage, page.size() - at, bytes.size() - at}));
            }
            std::ofstream(path, std::ios::binary) << bytes;
        }
        ::chmod(path.c_str(), impl_->nodes[node].mode);
    };
    // Node 0 is the recorded folder itself, as take adds it first. It is laid out under the new
    // path.
    write(write, 0, folder);
}

}  // namespace zelk::test

// In place of the C library's, for the whole test program.
extern "C" {

int fsync(int file) { return zelk::test::sync(file, SYS_fsync); }
int fdatasync(int file) { return zelk::test::sync(file, SYS_fdatasync); }

int syncfs(int file) noexcept {
    using namespace zelk::test;
    ++all_syncs, ++own_syncs;
    return recorded([&] { return static_cast<int>(::syscall(SYS_syncfs, file)); },
                    [&](RecordedDisk::Impl& disk, int) {
                        // Each known node counts as synced, files and folders alike; which file
                        // system the descriptor belongs to isn't asked.
                        for (size_t node = 0; node < disk.nodes.size(); ++node)
                            disk.changes.push_back({.kind = Change::Kind::sync, .node = node});
                    });
}

ssize_t write(int file, const void* bytes, size_t size) {
    return zelk::test::write_at(file, bytes, size, 0, false);
}
ssize_t pwrite(int file, const void* bytes, size_t size, off_t at) {
    return zelk::test::write_at(file, bytes, size, at, true);
}

int ftruncate(int file, off_t size) noexcept {
    using namespace zelk::test;
    return recorded(
        [&] { return static_cast<int>(::syscall(SYS_ftruncate, file, size)); },
        [&](RecordedDisk::Impl& disk, int) {
            // The size may also be larger than before; the replay then adds zeros, as the system
            // does.
            if (auto node = disk.node_of(file))
                disk.changes.push_back(
                    {.kind = Change::Kind::cut, .node = *node, .at = static_cast<uint64_t>(size)});
        });
}

int openat(int folder, const char* name, int flags, ...) {
    using namespace zelk::test;
    mode_t mode = 0;
    // The mode is passed only with these flags, and reading it without them would be undefined.
    // O_TMPFILE has several bits, one of them shared with O_DIRECTORY, so all must be there.
    if ((flags & O_CREAT) || (flags & O_TMPFILE) == O_TMPFILE) {
        va_list rest;
        va_start(rest, flags);
        mode = va_arg(rest, mode_t);
        va_end(rest);
    }
    // Can make no new name, so it goes straight to the system and isn't counted by
    // die_before_change.
    if (!(flags & O_CREAT)) return static_cast<int>(::syscall(SYS_openat, folder, name, flags, mode));
    struct stat status{};
    bool is_new = false;
    return recorded(
        [&] {
            // Must be asked before the open; afterwards the name is there in either case.
            is_new = ::fstatat(folder, name, &status, AT_SYMLINK_NOFOLLOW) != 0;
            return static_cast<int>(::syscall(SYS_openat, folder, name, flags, mode));
        },
        [&](RecordedDisk::Impl& disk, int) {
            if (is_new) disk.named(folder, name, true);
        });
}

int mkdirat(int folder, const char* name, mode_t mode) noexcept {
    return zelk::test::recorded(
        [&] { return static_cast<int>(::syscall(SYS_mkdirat, folder, name, mode)); },
        [&](zelk::test::RecordedDisk::Impl& disk, int) { disk.named(folder, name, true); });
}

int symlinkat(const char* text, int folder, const char* name) noexcept {
    return zelk::test::recorded(
        [&] { return static_cast<int>(::syscall(SYS_symlinkat, text, folder, name)); },
        [&](zelk::test::RecordedDisk::Impl& disk, int) { disk.named(folder, name, true); });
}

int linkat(int folder, const char* name, int new_folder, const char* new_name, int flags) noexcept {
    // The new name leads to the node of the linked file, so both names share one history.
    return zelk::test::recorded(
        [&] { return static_cast<int>(::syscall(SYS_linkat, folder, name, new_folder, new_name, flags)); },
        [&](zelk::test::RecordedDisk::Impl& disk, int) { disk.named(new_folder, new_name, false); });
}

int unlinkat(int folder, const char* name, int flags) noexcept {
    using namespace zelk::test;
    return recorded(
        [&] { return static_cast<int>(::syscall(SYS_unlinkat, folder, name, flags)); },
        [&](RecordedDisk::Impl& disk, int) {
            // Only the name goes. The node stays, since the file may have other names or still be
            // open.
            if (auto node = disk.node_of(folder))
                disk.changes.push_back({.kind = Change::Kind::unname, .node = *node, .name = name});
        });
}

int renameat(int folder, const char* name, int new_folder, const char* new_name) noexcept {
    using namespace zelk::test;
    return recorded(
        [&] { return static_cast<int>(::syscall(SYS_renameat, folder, name, new_folder, new_name)); },
        [&](RecordedDisk::Impl& disk, int) {
            auto from = disk.node_of(folder), to = disk.node_of(new_folder);
            // Noted only if both folders are recorded ones.
            if (from && to)
                disk.changes.push_back({.kind = Change::Kind::rename,
                                        .node = *from,
                                        .name = name,
                                        .what = *to,
                                        .new_name = new_name});
        });
}

}  // extern "C"
