/*
 * Turns a walk of a root into one flat string, keeps such strings in a file, and tells later by
 * stat calls whether they still describe the disk. IndexedRoot::scan writes the string with
 * stored_form and reads it back with take, so a fresh root and one from load_index pass the same
 * checks. An IndexedRoot holds views into the string and shares its ownership. The layout is
 * spelled out in stored_form, take, is_current and Reader::next, so a change to one has to be made
 * in the others too.
 */
#include "engine/workspace/index/stored_index.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <set>

#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/files/file_stamp.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/git/walk.h"
#include "base/sync/workers.h"
#include "base/trace/trace.h"

namespace zelk::workspace {
namespace {

using std::string, std::string_view;

constexpr string_view kHeader = "zelk-file-index-v4\n";
constexpr size_t kMostBytes = 64 << 20, kDigest = sizeof(Digest), kLongestName = 255, kLongestPath = 4096;
// In nanoseconds, so two seconds. A folder modified 1.5 s before the scan began is too fresh, gets
// no kFolderStamped and makes is_current return false.
constexpr int64_t kSettled = 2'000'000'000;
// Stored with each root and compared by take in this order, so adding, dropping or moving a name
// makes stored roots count as out of date.
constexpr string_view kLeftOut[]{".git",  ".zig-cache", "zig-out", "node_modules",
                                 ".next", "dist",       "build",   "coverage"};
enum FolderFlag : uint8_t { kFolderStamped = 1 };
enum FileFlag : uint8_t { kExisted = 1, kMayBeFolder = 2, kFileStamped = 4, kFollowsLinks = 8 };

static_assert(std::endian::native == std::endian::little);

// The type of the argument decides how many bytes are written, hence the casts at the calls: a
// bare size_t would take eight where the reader expects four.
template <typename T>
void put(string& out, T number) {
    out.append(reinterpret_cast<const char*>(&number), sizeof number);
}
// Callers turn a std::string into a view first. As it is, it would match the template above
// better, and the bytes of the object would be written instead of its text.
void put(string& out, string_view text) {
    put(out, static_cast<uint32_t>(text.size()));
    out += text;
}

// Takes one piece after the other; once something is missing, everything is.
class Cursor {
public:
    explicit Cursor(string_view bytes) : rest_(bytes) {}

    template <typename T>
    T number() {
        T value{};
        if (const string_view bytes = take(sizeof value); !bytes.empty())
            std::memcpy(&value, bytes.data(), sizeof value);
        return value;
    }
    string_view text(size_t longest, bool may_be_empty = false) {
        const auto size = number<uint32_t>();
        // A length of zero is damage unless the caller allows it, as it does for the paths in the
        // folder list.
        if (size > longest || (size == 0 && !may_be_empty)) bad_ = true;
        const string_view text = take(size);
        // These paths go to stat by way of c_str(), where a zero byte would cut them short and
        // another file would be looked at.
        if (text.contains('\0')) bad_ = true;
        return text;
    }
    uint8_t flags(uint8_t most) {
        const auto value = number<uint8_t>();
        if (value > most) bad_ = true;
        return value;
    }
    // The bytes of a counted list, each of whose items the function takes.
    template <typename Take>
    string_view list(Take take_one) {
        // The count is not part of the returned view; who reads the view goes on until it is
        // empty. A huge count does no harm, as the loop ends when the bytes run out.
        const auto count = number<uint32_t>();
        const string_view from = rest_;
        for (uint32_t i = 0; i < count && !bad_; ++i) take_one();
        return from.substr(0, from.size() - rest_.size());
    }
    string_view rest() const { return rest_; }
    bool bad() const { return bad_; }

private:
    string_view take(size_t size) {
        if (bad_ || size > rest_.size()) {
            bad_ = true;
            return {};
        }
        const string_view taken = rest_.substr(0, size);
        rest_.remove_prefix(size);
        return taken;
    }
    string_view rest_;
    bool bad_ = false;
};

int64_t now_ns() {
    timespec now;
    ::clock_gettime(CLOCK_REALTIME, &now);
    return ns_of(now);
}

struct InputStamp {
    uint8_t flags{};
    uint64_t inode{}, size{};
    int64_t modified{}, changed{};

    // `settled`: changed before that; what changes just now may change again and look the same.
    static InputStamp of(const string& path, int64_t settled = INT64_MAX) {
        InputStamp stamp{.flags = kMayBeFolder | kFileStamped | kFollowsLinks};
        struct stat status;
        // A missing file is a result too: no kExisted and zeros elsewhere. It compares equal as
        // long as the file stays away and differs once it appears.
        if (::stat(path.c_str(), &status) != 0) return stamp;
        stamp.flags |= kExisted;
        stamp.inode = status.st_ino;
        if (S_ISDIR(status.st_mode)) return stamp;  // what comes and goes in it is no matter
        stamp.size = static_cast<uint64_t>(status.st_size);
        stamp.modified = ns_of(status.st_mtim);
        stamp.changed = ns_of(status.st_ctim);
        // is_current takes its stamp without a bound and so has this flag set. A stored stamp that
        // lost it can't match, even if nothing has changed since.
        if (std::max(stamp.modified, stamp.changed) >= settled) stamp.flags &= ~kFileStamped;
        return stamp;
    }
    bool operator==(const InputStamp&) const = default;
};

// Which files count depends on where git's own settings are.
string index_file(const std::vector<string>& roots) {
    string names;
    // The zero byte keeps the roots "a", "bc" apart from "ab", "c". Their order counts as well.
    for (const string& root : roots) (names += root) += '\0';
    string key(bytes_of(sha256(names)));
    for (const char* name :
         {"HOME", "XDG_CONFIG_HOME", "GIT_CONFIG_GLOBAL", "GIT_CONFIG_SYSTEM", "GIT_CONFIG_NOSYSTEM"}) {
        // The extra byte tells a variable that is set but empty from one that is not set.
        if (const char* value = std::getenv(name)) (key += '\x01') += value;
        key += '\0';
    }
    return sha256_hex(key) + ".idx";
}

string stored_form(const string& root, const git::WalkResult& walked, uint64_t inode, int64_t began) {
    std::set<string_view> folders;
    // From "src/a/" this goes on to "src/" and then to the empty string, which ends it. It also
    // ends at a folder already in the set, since those above it were added along with that one.
    for (const git::FileRun& run : walked.runs)
        for (string_view folder = run.folder; !folder.empty() && folders.insert(folder).second;)
            folder = folder.substr(0, folder.rfind('/', folder.size() - 2) + 1);  // one may hold only folders

    string out;
    out.reserve(walked.count * 64);
    put(out, string_view(root));
    put(out, inode);
    // take reads this number, the one after the flags and the empty list after the names without
    // using them. They must stay in place, or all that follows is read at the wrong offset.
    put(out, uint64_t{});
    // What couldn't be read may be readable the next time.
    put(out, static_cast<uint8_t>(walked.incomplete ? 2 : 0));
    put(out, uint64_t{});
    put(out, static_cast<uint32_t>(std::size(kLeftOut)));
    for (string_view name : kLeftOut) put(out, name);
    put(out, uint32_t{});
    // Folders and files share one list, told apart by the byte before each path, so the count is
    // the sum of both.
    put(out, static_cast<uint32_t>(folders.size() + walked.count));
    for (string_view folder : folders) {
        put(out, uint8_t{1});
        put(out, folder.substr(0, folder.size() - 1));
    }
    for (git::WalkedFile file(walked.runs); file.next();) {
        put(out, uint8_t{0});
        put(out, string_view(file.path()));
    }
    put(out, static_cast<uint32_t>(walked.folders.size()));
    for (const git::FolderStamp& folder : walked.folders) {
        put(out, without_trailing_slashes(folder.path));
        put(out, folder.inode);
        put(out, folder.modified);
        put(out, folder.changed);
        // What changed after the scan began gives a negative difference and is unsettled as well.
        const bool settled = began - std::max(folder.modified, folder.changed) > kSettled;
        put(out, static_cast<uint8_t>(settled ? kFolderStamped : 0));
    }
    put(out, static_cast<uint32_t>(walked.inputs.size()));
    for (const string& input : walked.inputs) {
        const InputStamp stamp = InputStamp::of(input, began - kSettled);
        put(out, string_view(input));
        put(out, stamp.flags);
        put(out, stamp.inode);
        put(out, stamp.size);
        put(out, stamp.modified);
        put(out, stamp.changed);
    }
    return out;
}

}  // namespace

// take has already gone over these bytes, so the cursor isn't asked whether it went bad. The path
// is a view, good only while some IndexedRoot still owns the string.
bool IndexedRoot::Reader::next() {
    if (rest_.empty()) return false;
    Cursor cursor(rest_);
    entry_.folder = cursor.number<uint8_t>();
    entry_.path = cursor.text(kLongestPath);
    rest_ = cursor.rest();
    return true;
}

Result<IndexedRoot> IndexedRoot::scan(const string& root, const Cancel& cancel) {
    struct stat status;
    if (::stat(root.c_str(), &status) != 0) return fail("RootUnavailable");
    // Must be read before the walk. With a later time, a folder changed while the walk ran could
    // pass for settled, and the change would be missed.
    const int64_t began = now_ns();
    const auto walked = TRY(git::walk_workspace(root, {.stamps = true}, cancel));
    auto bytes = std::make_shared<const string>(stored_form(root, walked, status.st_ino, began));
    string_view body = *bytes;
    auto taken = take(body, bytes);
    if (!taken) return fail("RootUnavailable");  // its own name can't be stored
    return *std::move(taken);
}

// Moves body past the root only on success; a damaged one leaves it where it was.
std::optional<IndexedRoot> IndexedRoot::take(string_view& body, std::shared_ptr<const string> owner) {
    Cursor cursor(body);
    IndexedRoot root;
    root.owner_ = std::move(owner);
    root.path_ = cursor.text(kLongestPath);
    root.inode_ = cursor.number<uint64_t>();
    cursor.number<uint64_t>();
    root.never_current_ = cursor.flags(7) & 2;
    cursor.number<uint64_t>();
    // known counts the names that match at their own place, names counts all. One missing gives 7
    // and 7 against the 8 expected, one extra at the end gives 8 and 9; both make the root never
    // current.
    size_t known = 0, names = 0;
    cursor.list([&] {
        const string_view name = cursor.text(kLongestName);
        known += names < std::size(kLeftOut) && kLeftOut[names] == name;
        ++names;
    });
    if (known != std::size(kLeftOut) || names != known) root.never_current_ = true;
    cursor.list([&] { cursor.text(kLongestPath); });
    root.entries_ = cursor.list([&] {
        cursor.flags(1);
        cursor.text(kLongestPath);
    });
    root.folders_ = cursor.list([&] {
        cursor.text(kLongestPath, true);
        for (int i = 0; i < 3; ++i) cursor.number<uint64_t>();
        cursor.flags(7);
    });
    root.watched_ = cursor.list([&] {
        cursor.text(kLongestPath);
        cursor.flags(15);
        for (int i = 0; i < 4; ++i) cursor.number<uint64_t>();
    });
    if (cursor.bad()) return {};
    // Exactly the bytes that were taken, so store_index can write a root again without building it
    // anew.
    root.stored_ = body.substr(0, body.size() - cursor.rest().size());
    body = cursor.rest();
    return root;
}

bool IndexedRoot::is_current() const {
    struct stat status;
    const string root(path_);
    if (never_current_ || ::stat(root.c_str(), &status) != 0 || status.st_ino != inode_) return false;
    const int64_t now = now_ns();
    for (Cursor cursor(watched_); !cursor.rest().empty();) {
        const string path(cursor.text(kLongestPath));
        InputStamp stamp{.flags = cursor.number<uint8_t>()};
        stamp.inode = cursor.number<uint64_t>();
        stamp.size = cursor.number<uint64_t>();
        stamp.modified = cursor.number<int64_t>();
        stamp.changed = cursor.number<int64_t>();
        // A time later than the clock's present makes the root out of date even when it matches.
        if (InputStamp::of(path) != stamp || std::max(stamp.modified, stamp.changed) > now) return false;
    }

    struct Folder {
        string_view path;
        uint64_t inode;
        int64_t modified, changed;
    };
    std::vector<Folder> folders;
    for (Cursor cursor(folders_); !cursor.rest().empty();) {
        Folder folder{.path = cursor.text(kLongestPath, true)};
        folder.inode = cursor.number<uint64_t>();
        folder.modified = cursor.number<int64_t>();
        folder.changed = cursor.number<int64_t>();
        if (!(cursor.number<uint8_t>() & kFolderStamped) || std::max(folder.modified, folder.changed) > now)
            return false;
        folders.push_back(folder);
    }
    constexpr size_t kShare = 256;
    std::atomic<size_t> next = 0;
    std::atomic<bool> same = true;
    // Rounded up: 600 folders make 3 shares, the last with 88. Without folders there are no
    // shares, and the one worker finds nothing to do.
    const size_t shares = (folders.size() + kShare - 1) / kShare;
    run_workers(static_cast<unsigned>(std::clamp<size_t>(shares, 1, processor_count())), [&](unsigned) {
        for (size_t share = next++; share < shares && same; share = next++)
            for (size_t i = share * kShare; i < std::min(folders.size(), (share + 1) * kShare); ++i) {
                struct stat here;
                const Folder& folder = folders[i];
                // lstat, so that a folder replaced by a link to a folder counts as changed.
                if (::lstat(join_path(root, folder.path).c_str(), &here) != 0 || !S_ISDIR(here.st_mode) ||
                    here.st_ino != folder.inode || ns_of(here.st_mtim) != folder.modified ||
                    ns_of(here.st_ctim) != folder.changed)
                    same = false;
            }
    });
    return same;
}

// All or nothing: one damaged or unexpected root discards the others too.
std::vector<IndexedRoot> load_index(const std::vector<string>& roots) {
    const auto folder = zelk::Folder::open(state_path("file-index"));
    auto read = folder ? read_file(*folder, index_file(roots), kMostBytes, true) : fail("FileNotFound");
    if (!read) {
        if (read.error() != "FileNotFound") trace("indexer", "stored index: {}", read.error().name);
        return {};
    }
    const auto bytes = std::make_shared<const string>(*std::move(read));
    string_view body = *bytes;
    std::vector<IndexedRoot> found;
    auto unusable = [] {
        trace("indexer", "the stored index is damaged");
        return std::vector<IndexedRoot>();
    };
    // The size is checked first, so the digest below is sure to be there in full.
    if (body.size() < kHeader.size() + kDigest || !body.starts_with(kHeader)) return unusable();
    body.remove_prefix(kHeader.size());
    const string_view digest = body.substr(0, kDigest);
    body.remove_prefix(kDigest);
    if (digest != bytes_of(sha256(body))) return unusable();
    Cursor head(body);
    if (head.number<uint32_t>() != roots.size()) return unusable();
    body = head.rest();
    for (const string& root : roots) {
        auto taken = IndexedRoot::take(body, bytes);
        if (!taken || taken->path() != root) return unusable();
        found.push_back(*std::move(taken));
    }
    // Bytes left after the last root mean damage as well.
    return body.empty() ? found : unusable();
}

Result<void> store_index(const std::vector<IndexedRoot>& roots) {
    std::vector<string> paths;
    string body;
    put(body, static_cast<uint32_t>(roots.size()));
    bool holds_any = false;
    for (const IndexedRoot& root : roots) {
        paths.emplace_back(root.path());
        body += root.stored();
        holds_any |= IndexedRoot::Reader(root).next();
    }
    const auto folder =
        TRY(zelk::Folder::open(state_path("file-index"), zelk::Folder::Mode::repair_private, true));
    const string name = index_file(paths);
    // An index without a single entry is removed rather than written, and a file that was not
    // there to begin with is no failure.
    if (!holds_any) {
        const auto removed = folder.remove_file(name);
        return removed || removed.error() == "FileNotFound" ? Result<void>() : removed;
    }
    // The same limit that load_index reads with, so nothing is written that it would refuse for
    // its size.
    if (body.size() + kHeader.size() + kDigest > kMostBytes) return fail("SnapshotTooLarge");
    return replace_file(folder, name, string(kHeader).append(bytes_of(sha256(body))) + body);
}

}  // namespace zelk::workspace
