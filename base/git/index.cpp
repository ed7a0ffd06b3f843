/*
 * Reads a git index and keeps a hash for each tracked file or submodule and for the folders above
 * it, to answer whether a path is tracked. IndexFile shows the file's body through a sliding
 * buffer; parse() takes the entry at its front apart and then skips it, so a view from next()
 * holds until the following next(). listed() fills the same table from a text list. Both size
 * slots_ before the first add(), which insert() relies on: it grows the table by doubling, and
 * twice nothing is nothing.
 */
#include "base/git/index.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <functional>
#include <memory>
#include <optional>

#include "base/files/fd.h"
#include "base/git/big_endian.h"

namespace zelk::git {

// Goes through the file's body in pieces: memory that is touched for the first time costs more than reading.
class IndexFile {
public:
    // body_size leaves out the checksum. left_ counts down from it and bounds what next() shows,
    // even if the buffer holds bytes behind the body.
    IndexFile(Fd file, size_t body_size) : file_(std::move(file)), left_(body_size) {}

    // What comes next: as much as the largest entry takes, unless the body ends before.
    std::string_view next() {
        if (end_ - begin_ < kLargestEntry && end_ - begin_ < left_) fill();
        return {buffer_.get() + begin_, std::min(end_ - begin_, left_)};
    }
    // size must not be above left(). What the buffer doesn't hold yet is passed over by moving
    // offset_, without reading it.
    void skip(size_t size) {
        left_ -= size;
        size_t here = std::min(size, end_ - begin_);
        begin_ += here;
        offset_ += static_cast<off_t>(size - here);
    }
    size_t left() const { return left_; }

private:
    static constexpr size_t kBuffer = 64 << 10, kLargestEntry = 8 << 10;

    void fill() {
        std::copy(buffer_.get() + begin_, buffer_.get() + end_, buffer_.get());
        end_ -= std::exchange(begin_, 0);
        while (end_ < kBuffer) {
            ssize_t got = ::pread(file_.get(), buffer_.get() + end_, kBuffer - end_, offset_);
            if (got < 0 && errno == EINTR) continue;
            // End of file or an error: next() then shows less than was asked for, and the callers
            // report a truncated index.
            if (got <= 0) return;
            end_ += static_cast<size_t>(got);
            offset_ += got;
        }
    }

    Fd file_;
    size_t left_;
    off_t offset_ = 0;
    std::unique_ptr<char[]> buffer_ = std::make_unique_for_overwrite<char[]>(kBuffer);
    size_t begin_ = 0, end_ = 0;
};

namespace {

constexpr off_t kMaxIndex = 128 << 20;
constexpr size_t kStatSize = 40, kModeOffset = 24;
// The top four of the mode's 16 bits: octal 0160000 shifted right by 12 is 0xE.
constexpr uint32_t kSubmodule = 0xE;  // the mode's kind

// How many bytes of the path before are dropped, in the index's own form of a number. Nothing: it is broken.
std::optional<uint64_t> read_prefix_length(std::string_view text, size_t& at) {
    uint64_t value = 0;
    for (bool first = true;; first = false) {
        if (at >= text.size()) return {};
        auto byte = static_cast<unsigned char>(text[at++]);
        // Each further byte adds one before the shift, so 0x80 0x00 means 128 and not 0 again. The
        // limit keeps the shift by 7 within 64 bits.
        if (!first && ++value >= uint64_t{1} << 57) return {};
        value = value << 7 | (byte & 0x7f);
        if (!(byte & 0x80)) return value;
    }
}

Result<void> check_extensions(IndexFile& file) {
    while (file.left() > 0) {
        std::string_view head = file.next();
        if (head.size() < 8) return fail("index_truncated");
        std::string_view name = head.substr(0, 4);
        if (name[0] < 'A' || name[0] > 'Z')  // not to be passed over
            return fail(name == "link"   ? "index_split"
                        : name == "sdir" ? "index_sparse"
                                         : "index_required_extension");
        auto size = big_endian<uint32_t>(head, 4);
        if (size > file.left() - 8) return fail("index_truncated");
        file.skip(8 + size);
    }
    return {};
}

}  // namespace

Result<TrackedPaths> TrackedPaths::read(const std::string& index_file, bool sha256_objects) {
    TrackedPaths tracked;
    // O_NONBLOCK keeps the open from waiting on a pipe, and O_NOFOLLOW refuses a link in the last
    // part of the path.
    Fd file(::open(index_file.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY | O_NOFOLLOW));
    if (!file && errno == ENOENT) return tracked;
    struct stat status;
    if (!file || ::fstat(file.get(), &status) != 0) return fail_errno(errno);
    if (status.st_size > kMaxIndex) return fail("too_large");
    const size_t hash_size = sha256_objects ? 32 : 20;  // the checksum at the end has it too
    auto size = static_cast<size_t>(status.st_size);
    if (size < 12 + hash_size) return fail("index_truncated");
    IndexFile body(std::move(file), size - hash_size);
    TRY(tracked.parse(body, hash_size));
    return tracked;
}

TrackedPaths TrackedPaths::listed(std::string_view list) {
    TrackedPaths tracked;
    const auto count = static_cast<size_t>(std::ranges::count(list, '\0'));
    tracked.slots_.resize(std::bit_ceil(count * 4 / 3 + 8));
    while (!list.empty()) {  // "100644 ID 0\tPATH"
        const std::string_view line = list.substr(0, list.find('\0'));
        list.remove_prefix(std::min(line.size() + 1, list.size()));
        if (const size_t tab = line.find('\t'); tab != line.npos)
            tracked.add(line.starts_with("16") ? Kind::submodule : Kind::file, line.substr(tab + 1));
    }
    return tracked;
}

Result<void> TrackedPaths::parse(IndexFile& file, size_t hash_size) {
    std::string_view head = file.next();
    if (head.size() < 12) return fail("index_truncated");
    if (!head.starts_with("DIRC")) return fail("index_signature");
    auto version = big_endian<uint32_t>(head, 4), count = big_endian<uint32_t>(head, 8);
    if (version < 2 || version > 4) return fail("index_version");
    file.skip(12);
    // The smallest entry takes 40 bytes, the hash, 2 for the flags and at least 2 after them. A
    // count that can't fit is turned down before slots_ is sized by it.
    if (count > file.left() / (hash_size + 44)) return fail("index_truncated");
    slots_.resize(std::bit_ceil(count * size_t{4} / 3 + 8));

    std::string path;  // the last one: in version 4 the next begins with a part of it
    for (; count > 0; --count) {
        std::string_view entry = file.next();
        size_t at = kStatSize + hash_size + 2;
        if (at > entry.size()) return fail("index_truncated");
        auto mode = big_endian<uint32_t>(entry, kModeOffset);
        auto flags = big_endian<uint16_t>(entry, at - 2);
        if (flags & 0x4000) {
            if (version == 2) return fail("index_extended_flags");
            at += 2;
        }
        size_t kept = 0;
        if (version == 4) {
            auto dropped = read_prefix_length(entry, at);
            if (!dropped || *dropped > path.size()) return fail("index_prefix");
            // With "src/a.c" before and 3 dropped, "src/" stays and the entry adds the rest, such
            // as "b.c".
            kept = path.size() - *dropped;
        }
        size_t end = entry.find('\0', at);
        if (end == entry.npos) return fail("index_truncated");
        path.resize(kept);
        path += entry.substr(at, end - at);
        if (path.empty()) return fail("index_empty_path");
        // An end at 70 gives 72 and one at 72 gives 80, so there is a zero behind the path in both
        // cases. Version 4 has no padding.
        size_t size = version == 4 ? end + 1 : end / 8 * 8 + 8;  // padded with one to eight zeros
        if (size > file.left()) return fail("index_truncated");
        file.skip(size);
        add((mode >> 12 & 0xF) == kSubmodule ? Kind::submodule : Kind::file, path);
    }
    return check_extensions(file);
}

void TrackedPaths::add(Kind kind, std::string_view path) {
    insert(kind, path);
    // Where one folder is known, those above it are.
    for (size_t slash = path.rfind('/'); slash != path.npos; slash = path.rfind('/')) {
        path = path.substr(0, slash);
        if (!insert(Kind::folder, path)) return;
    }
}

bool TrackedPaths::insert(Kind kind, std::string_view path) {
    // Keeps a slot free, without which slot_of() would not end for an unknown hash: 16 slots are
    // doubled once 13 are used.
    if (used_ + used_ / 4 >= slots_.size()) {
        std::vector<uint64_t> old(slots_.size() * 2);
        old.swap(slots_);
        for (uint64_t hash : old)
            if (hash) slots_[slot_of(hash)] = hash;
    }
    uint64_t hash = hash_of(kind, path);
    // Looked up after the growth, as the reference points into slots_.
    uint64_t& slot = slots_[slot_of(hash)];
    if (slot == hash) return false;
    slot = hash;
    ++used_;
    return true;
}

bool TrackedPaths::has(Kind kind, std::string_view path) const {
    uint64_t hash = hash_of(kind, path);
    return !slots_.empty() && slots_[slot_of(hash)] == hash;
}

// Where the hash is, or would be.
size_t TrackedPaths::slot_of(uint64_t hash) const {
    // The mask works as a remainder because the number of slots is a power of two. On a clash the
    // next slot is tried, from the last one round to the first.
    size_t slot = hash & (slots_.size() - 1);
    while (slots_[slot] && slots_[slot] != hash) slot = (slot + 1) & (slots_.size() - 1);
    return slot;
}

uint64_t TrackedPaths::hash_of(Kind kind, std::string_view path) {
    constexpr uint64_t kSpread = 0x9e3779b97f4a7c15;
    // The kind shifts the hash, so that a path known as a folder isn't taken for a file. 0 marks a
    // free slot, hence 1 in its place.
    uint64_t hash = std::hash<std::string_view>()(path) + static_cast<uint64_t>(kind) * kSpread;
    return hash ? hash : 1;
}

}  // namespace zelk::git
