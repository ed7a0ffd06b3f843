/*
 * Records a quick hash and a stamp of a file, and later compares the stamps first, so that the
 * file is read and hashed again only where they cannot settle it.
 */
#include "engine/tools/files/file_mark.h"

#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/sync/deadline.h"
#include "engine/tools/files/apply_edit.h"

namespace zelk::tools {

uint64_t quick_hash(std::string_view content) { return uint64_t{content.size()} << 32 | crc32c(content); }

FileMark FileMark::of(const std::string& path, std::string_view content) {
    return {.content = quick_hash(content), .stamp = stamp_of(path), .made_at_ms = wall_ms()};
}

bool FileMark::untouched(const std::string& path) const {
    const auto now = stamp_of(path);
    if (!content || !stamp || !now || now->size != stamp->size) return false;
    // An equal stamp is proof only once it has settled: a change within the same clock tick would
    // leave it the same.
    if (now == stamp && stamp->is_settled(made_at_ms)) return true;
    const auto text = read_file(path, kMaxFileSize);
    return text && quick_hash(*text) == content;
}

}  // namespace zelk::tools
