/*
 * Reads git's index file into a sorted list of tracked paths and answers questions about it.
 * read() loads the bytes, parse() walks them entry by entry, and check_extensions() refuses what
 * follows when it can't be passed over. The paths are views: into bytes_ for versions 2 and 3,
 * into texts_ for version 4, which stores a path as its difference from the one before. So both
 * must live as long as entries_. The lookups are binary searches and need the byte order that
 * read() has seen to.
 */
#include "engine/workspace/git/index.h"

#include <fcntl.h>

#include <algorithm>
#include <cstdint>
#include <optional>

#include "engine/workspace/git/big_endian.h"
#include "engine/workspace/git/repository.h"

namespace zelk::workspace {
namespace {

constexpr size_t kMaxIndex = 128 << 20;
// Ten 32-bit fields of file status stand before the hash; the mode is the seventh, after 6 * 4 =
// 24 bytes.
constexpr size_t kStatSize = 40, kModeOffset = 24;
constexpr uint32_t kSubmodule = 0xE;  // the mode's kind

// How many bytes of the path before are dropped, in the index's own form of a number. Nothing: it is broken.
std::optional<uint64_t> read_prefix_length(std::string_view body, size_t& at) {
    uint64_t value = 0;
    for (bool first = true;; first = false) {
        if (at >= body.size()) return {};
        auto byte = static_cast<unsigned char>(body[at++]);
        // Each further byte adds one before the shift, so that no number has two forms: 0x80 0x00
        // gives (0 + 1) << 7 = 128. The limit keeps the shift from losing high bits.
        if (!first && (++value == 0 || value >= uint64_t{1} << 57)) return {};
        value = value << 7 | (byte & 0x7f);
        if (!(byte & 0x80)) return value;
    }
}

}  // namespace

Result<TrackedPaths> TrackedPaths::read(const std::string& index_file, bool sha256_objects) {
    TrackedPaths tracked;
    auto bytes = TRY(read_git_file(AT_FDCWD, index_file, kMaxIndex, false));
    if (!bytes) return tracked;
    // The string lives on the heap, so the views into it stay good when `tracked` is moved out to
    // the caller.
    tracked.bytes_ = std::make_unique<const std::string>(*std::move(bytes));
    TRY(tracked.parse(sha256_objects ? 32 : 20));
    // Git keeps them so; what another program wrote is put in order.
    if (!std::ranges::is_sorted(tracked.entries_, {}, &Entry::path))
        std::ranges::sort(tracked.entries_, {}, &Entry::path);
    return tracked;
}

Result<void> TrackedPaths::parse(size_t hash_size) {
    std::string_view file = *bytes_;
    if (file.size() < 12 + hash_size) return fail("index_truncated");
    if (!file.starts_with("DIRC")) return fail("index_signature");
    std::string_view body = file.substr(0, file.size() - hash_size);  // the rest is a checksum
    auto version = big_endian<uint32_t>(body, 4), count = big_endian<uint32_t>(body, 8);
    if (version < 2 || version > 4) return fail("index_version");
    // The smallest entry takes 40 + hash + 2 bytes and at least 2 more for its path. A count that
    // can't fit is refused here, before reserve() asks for memory by it.
    if (count > (body.size() - 12) / (hash_size + 44)) return fail("index_truncated");
    entries_.reserve(count);

    size_t at = 12;
    for (uint32_t i = 0; i < count; ++i) {
        const size_t start = at, flags_at = start + kStatSize + hash_size;
        if (flags_at + 2 > body.size()) return fail("index_truncated");
        auto mode = big_endian<uint32_t>(body, start + kModeOffset);
        auto flags = big_endian<uint16_t>(body, flags_at);
        at = flags_at + 2;
        if (flags & 0x4000) {
            if (version == 2) return fail("index_extended_flags");
            if ((at += 2) > body.size()) return fail("index_truncated");
        }
        std::string_view before = entries_.empty() ? std::string_view() : entries_.back().path, kept;
        if (version == 4) {
            auto dropped = read_prefix_length(body, at);
            if (!dropped || *dropped > last_path_.size()) return fail("index_prefix");
            kept = last_path_.substr(0, last_path_.size() - *dropped);
        }
        size_t end = body.find('\0', at);
        if (end == body.npos) return fail("index_truncated");
        std::string_view path = body.substr(at, end - at);
        if (version == 4) {
            // Version 4 has no padding, so the next entry begins right after the zero. The joined
            // path goes into texts_, as the file has it in pieces, and is the base of the next
            // one.
            at = end + 1;
            path = last_path_ = texts_.keep(kept, path);
        } else {
            // An entry of 71 bytes gets 1 zero and ends at 72; one of 72 bytes gets 8 and ends at
            // 80.
            at = start + (end - start) / 8 * 8 + 8;  // padded with one to eight zeros
            if (at > body.size()) return fail("index_truncated");
        }
        if (path.empty()) return fail("index_empty_path");
        // A conflict has up to three entries, side by side.
        if ((flags >> 12 & 3) != 0 && path == before) continue;
        entries_.push_back({path, (mode >> 12 & 0xF) == kSubmodule});
    }
    return check_extensions(body.substr(at));
}

Result<void> TrackedPaths::check_extensions(std::string_view rest) const {
    while (!rest.empty()) {
        if (rest.size() < 8) return fail("index_truncated");
        std::string_view name = rest.substr(0, 4);
        if (name[0] < 'A' || name[0] > 'Z')  // not to be passed over
            return fail(name == "link"   ? "index_split"
                        : name == "sdir" ? "index_sparse"
                                         : "index_required_extension");
        auto size = big_endian<uint32_t>(rest, 4);
        // Compared before 8 is added to it, as the sum of 32 bits could wrap around.
        if (size > rest.size() - 8) return fail("index_truncated");
        rest.remove_prefix(8 + size);
    }
    return {};
}

const TrackedPaths::Entry* TrackedPaths::find(std::string_view path) const {
    auto found = std::ranges::lower_bound(entries_, path, {}, &Entry::path);
    return found != entries_.end() && found->path == path ? &*found : nullptr;
}

bool TrackedPaths::has_file(std::string_view path) const {
    const Entry* entry = find(path);
    return entry && !entry->submodule;
}

bool TrackedPaths::has_submodule(std::string_view path) const {
    const Entry* entry = find(path);
    return entry && entry->submodule;
}

bool TrackedPaths::has_any_in(std::string_view folder) const {
    // With the slash, "src" doesn't find "src2/x". Paths that begin so stand side by side, so a
    // look at the first one not below it is enough.
    std::string start = std::string(folder) + "/";
    auto found = std::ranges::lower_bound(entries_, start, {}, &Entry::path);
    return found != entries_.end() && found->path.starts_with(start);
}

}  // namespace zelk::workspace
