/*
 * Reads git's index into entries that pair a path with its raw record, compares such a record with
 * a file's status, and writes entries out as an index of version 2. read_stamped_index loads the
 * whole file and hands it to parse, which gives up at the first thing it can't follow. The index's
 * own time, `written`, ties the parts together: is_too_young measures files against it, and the
 * functions that change an index set its time to the one they are given, not to now.
 */
#include "base/git/stamped_index.h"

#include <fcntl.h>
#include <openssl/evp.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <tuple>

#include "base/files/file.h"
#include "base/files/path.h"
#include "base/git/big_endian.h"

namespace zelk::git {
namespace {

constexpr size_t kMostIndexBytes = size_t{1} << 30, kStampBytes = 40;
constexpr uint16_t kExtended = 0x4000, kFlagsOfConflict = 0x3000, kAssumeUnchanged = 0x8000,
                   kNameLength = 0xFFF;

std::unexpected<Error> unusable(std::string_view why) { return fail("IndexUnusable", std::string(why)); }

// The number of bytes that a path of version 4 drops from the one before.
std::optional<size_t> read_dropped_bytes(std::string_view bytes, size_t& at) {
    size_t value = 0;
    // Seven bits a byte, with the high bit set while more follow. One is added at each step, so no
    // number has two spellings: 0x80 0x00 is (0 + 1) << 7 = 128. Five bytes without an end count
    // as damage.
    for (int digits = 0; digits < 5 && at < bytes.size(); ++digits) {
        const auto byte = static_cast<unsigned char>(bytes[at++]);
        value = (digits ? (value + 1) << 7 : 0) | (byte & 0x7F);
        if (!(byte & 0x80)) return value;
    }
    return {};
}

void append_number(std::string& bytes, uint32_t value) {
    for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(value >> shift & 0xFF);
}

Result<void> parse(StampedIndex& index, size_t hash_size) {
    const std::string_view bytes = std::string_view(index.bytes).substr(0, index.bytes.size() - hash_size);
    if (!bytes.starts_with("DIRC")) return unusable("it isn't one of git's");
    const auto version = big_endian<uint32_t>(bytes, 4), count = big_endian<uint32_t>(bytes, 8);
    if (version < 2 || version > 4) return unusable("its version is unknown");
    size_t at = 12, paths = 0;
    std::string path;
    index.entries.reserve(std::min<size_t>(count, bytes.size() / (kStampBytes + hash_size)));
    for (uint32_t i = 0; i < count; ++i) {
        const size_t start = at;
        at += kStampBytes + hash_size + 2;
        if (at + 2 > bytes.size()) return unusable("it is cut short");
        const auto flags = big_endian<uint16_t>(bytes, at - 2);
        uint16_t more = 0;
        if (flags & kExtended) {
            more = big_endian<uint16_t>(bytes, at);
            at += 2;
        }
        size_t kept = 0;
        if (version == 4) {
            const auto dropped = read_dropped_bytes(bytes, at);
            if (!dropped || *dropped > path.size()) return unusable("a path is damaged");
            // Version 4 builds on the path before: `src/a.c` with 3 bytes dropped and `b.c` added
            // gives `src/b.c`.
            kept = path.size() - *dropped;
        }
        const size_t end = bytes.find('\0', at);
        if (end == bytes.npos) return unusable("it is cut short");
        path.resize(kept);
        path += bytes.substr(at, end - at);
        // Padded with one to eight zeros, but for version 4.
        at = version == 4 ? end + 1 : start + (end - start) / 8 * 8 + 8;
        // The padding may reach past the end though the zero was found, and the subtraction in the
        // loop below would then wrap round. With SHA-1, a path of 2 bytes ends at 64, and the next
        // entry starts at 72.
        if (at > bytes.size()) return unusable("it is cut short");
        // In version 4 a few bytes repeat most of a path: a small file could fill all memory.
        paths += path.size();
        if (path.empty() || path.size() > PATH_MAX || paths > 8 * bytes.size())
            return unusable("a path is damaged");
        // The last value is true for a plain entry: flags 0x0004 give true, but 0x8004 (assume
        // unchanged) and 0x1004 (a stage of a conflict) give false, as does an extended flag.
        index.entries.push_back({path, bytes.substr(start, kStampBytes + hash_size),
                                 !(flags & (kAssumeUnchanged | kFlagsOfConflict)) && !more});
    }
    // Extensions have four letters, a size and that many bytes. A capital first letter marks one
    // that a reader may skip; others, such as `link` of a split index, change what the entries
    // mean.
    while (bytes.size() - at >= 8) {
        const auto size = big_endian<uint32_t>(bytes, at + 4);
        if (bytes[at] < 'A' || bytes[at] > 'Z') return unusable("a part of it lies elsewhere");
        if (size > bytes.size() - at - 8) return unusable("it is cut short");
        at += 8 + size;
    }
    return {};
}

}  // namespace

uint32_t StampedEntry::mode() const { return big_endian<uint32_t>(record, 24); }
uint32_t StampedEntry::size() const { return big_endian<uint32_t>(record, 36); }

bool StampedEntry::fits(const struct stat& status) const {
    const std::array<uint32_t, 6> now{
        static_cast<uint32_t>(status.st_ctim.tv_sec), static_cast<uint32_t>(status.st_ctim.tv_nsec),
        static_cast<uint32_t>(status.st_mtim.tv_sec), static_cast<uint32_t>(status.st_mtim.tv_nsec),
        static_cast<uint32_t>(status.st_ino),         static_cast<uint32_t>(status.st_size)};
    // Offsets in the record; device, owner and group are left out. The index keeps 32 bits of each
    // value, so the status is cut the same way: a size of 2^32 + 5 compares as 5.
    constexpr std::array<size_t, 6> kAt{0, 4, 8, 12, 20, 36};
    for (size_t i = 0; i < now.size(); ++i)
        if (big_endian<uint32_t>(record, kAt[i]) != now[i]) return false;
    return (mode() & S_IFMT) == (status.st_mode & S_IFMT);
}

// A file changed in the same tick as the index was written could change again without getting
// another time, so equal times count as too young.
bool StampedIndex::is_too_young(const struct stat& status) const {
    return std::tie(status.st_mtim.tv_sec, status.st_mtim.tv_nsec) >=
           std::tie(written.tv_sec, written.tv_nsec);
}

Result<StampedIndex> read_stamped_index(const std::string& file, bool sha256_objects) {
    StampedIndex index;
    // O_NONBLOCK keeps a pipe of that name from holding up the open, and the check for a regular
    // file then turns it down. A missing index gives an empty one, not an error.
    const Fd opened(::open(file.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY | O_NOFOLLOW));
    if (!opened && errno == ENOENT) return index;
    struct stat status;
    if (!opened || ::fstat(opened.get(), &status) != 0) return fail_errno(errno);
    if (!S_ISREG(status.st_mode)) return unusable("it is no file");
    index.written = status.st_mtim;
    index.bytes = TRY(read_all(opened.get(), kMostIndexBytes));
    const size_t hash_size = sha256_objects ? 32 : 20;
    if (index.bytes.size() < 12 + hash_size) return unusable("it is cut short");
    TRY(parse(index, hash_size));
    return index;
}

// `records` holds the offsets in the file at which records begin. Zeros replace ctime and mtime
// there, so that fits() fails for a file with ordinary times. Writing moves the index's own time,
// hence `written` is set afterwards. An error midway leaves the earlier records zeroed.
Result<void> forget_stamps(const std::string& file, const std::vector<size_t>& records,
                           struct timespec written) {
    if (records.empty()) return {};
    const Fd opened(::open(file.c_str(), O_WRONLY | O_CLOEXEC | O_NOFOLLOW));
    if (!opened) return fail_errno(errno);
    constexpr std::array<char, 16> kNever{};  // when the file and its status changed
    for (size_t at : records)
        if (::pwrite(opened.get(), kNever.data(), kNever.size(), static_cast<off_t>(at)) !=
            static_cast<ssize_t>(kNever.size()))
            return fail_errno(errno);
    const timespec times[2]{written, written};
    if (::futimens(opened.get(), times) != 0) return fail_errno(errno);
    return {};
}

Result<void> write_stamped_index(const std::string& file, const std::vector<StampedEntry>& entries,
                                 struct timespec written, bool sha256_objects) {
    std::string bytes = "DIRC";
    append_number(bytes, 2);
    append_number(bytes, static_cast<uint32_t>(entries.size()));
    for (const StampedEntry& entry : entries) {
        const size_t start = bytes.size();
        bytes += entry.record;
        // Longer paths store 0xFFF, and their end is found by the zero. No other flag is written,
        // so the stage of a conflict isn't kept.
        const auto length = static_cast<uint16_t>(std::min<size_t>(entry.path.size(), kNameLength));
        bytes += static_cast<char>(length >> 8);
        bytes += static_cast<char>(length & 0xFF);
        bytes += entry.path;
        bytes.append(8 - (bytes.size() - start) % 8, '\0');
    }
    std::array<unsigned char, EVP_MAX_MD_SIZE> sum;
    unsigned size = 0;
    if (!EVP_Digest(bytes.data(), bytes.size(), sum.data(), &size, sha256_objects ? EVP_sha256() : EVP_sha1(),
                    nullptr))
        return fail("OutOfMemory");
    bytes.append(reinterpret_cast<const char*>(sum.data()), size);

    // Under its name only once it has its time.
    const Folder folder = TRY(Folder::open(std::string(parent_path(file))));
    const std::string name(file_name(file)), fresh = name + ".new";
    {
        const Fd opened = TRY(folder.file(fresh, O_WRONLY | O_CREAT | O_TRUNC));
        TRY(write_all(opened.get(), bytes));
        // Set after the content, since writing moves the time, and synced before the rename, so
        // that after a crash the name doesn't lead to half a file.
        const timespec times[2]{written, written};
        if (::futimens(opened.get(), times) != 0 || ::fsync(opened.get()) != 0) return fail_errno(errno);
    }
    return folder.rename(fresh, name);
}

}  // namespace zelk::git
