#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "base/files/folder.h"

namespace zelk::sessions {

// Big content of a session, each in a file named by its SHA-256 that never changes.
inline constexpr size_t kMaxBlobBytes = 512 << 20;

bool is_digest(std::string_view text);

struct WrittenBlob {
    std::string digest;
    Fd to_sync;  // empty when it was there already
};
// Whole for every process when this returns. It survives a power failure once the file and
// the folder are synced.
Result<WrittenBlob> write_blob(const Folder& blobs, std::string_view bytes);

Result<std::string> read_blob(const Folder& blobs, std::string_view digest);  // NotFound, Corrupt

// Gives the other folder the same blobs: as links where that works. They are safe when this returns. One that
// can't be read stays behind.
Result<void> share_blobs(const Folder& from, const Folder& to);

}  // namespace zelk::sessions
