/*
 * Stores, reads and shares blobs whose file name is the SHA-256 of their content, so equal content
 * is kept once and a reader can check what it gets.
 */
#include "engine/sessions/store/blobs.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/files/file.h"
#include "base/text/hex.h"
#include "base/trace/trace.h"
#include "engine/sessions/store/store.h"

namespace zelk::sessions {

bool is_digest(std::string_view text) { return is_hex(text, 64); }

Result<WrittenBlob> write_blob(const Folder& blobs, std::string_view bytes) {
    if (bytes.size() > kMaxBlobBytes) return fail("TooLarge");
    WrittenBlob blob{sha256_hex(bytes), {}};
    // A power failure can leave a blob that is too short: then it is written anew.
    auto there = blobs.status(blob.digest);
    // The size alone decides: 10 bytes found where 4096 are due are replaced, while a file of 4096
    // counts as whole and isn't read again.
    if (there && static_cast<size_t>(there->st_size) == bytes.size()) return blob;

    // Written under another name and renamed when complete, so nobody finds half a blob under its
    // digest. Mode 0400 doesn't hinder the descriptor that creates the file.
    std::string name = ".pending." + random_hex(8) + ".tmp";
    blob.to_sync = TRY(blobs.file(name, O_RDWR | O_CREAT | O_EXCL, 0400));
    auto written = write_all(blob.to_sync.get(), bytes);
    if (written) written = blobs.rename(name, blob.digest);
    if (written) return blob;
    (void)blobs.remove_file(name);
    return std::unexpected(written.error());
}

Result<std::string> read_blob(const Folder& blobs, std::string_view digest) {
    if (!is_digest(digest)) return fail("NotFound");
    auto bytes = read_file(blobs, digest, kMaxBlobBytes);
    // Hashed on each read, since the file may have been cut or changed after it was written.
    if (bytes) return sha256_hex(*bytes) == digest ? std::move(bytes) : fail("Corrupt");
    if (bytes.error() == "FileNotFound") return fail("NotFound");
    return bytes.error() == "StreamTooLong" ? fail("Corrupt") : std::unexpected(store_error(bytes.error()));
}

Result<void> share_blobs(const Folder& from, const Folder& to) {
    auto names = TRY(from.names());
    for (const std::string& name : names) {
        if (!is_digest(name) || ::linkat(from.fd(), name.c_str(), to.fd(), name.c_str(), 0) == 0 ||
            errno == EEXIST)
            continue;
        // A copy would need even more room than the link, so there is no use in trying one.
        if (errno == ENOSPC || errno == EDQUOT) return fail("NoSpaceLeft");
        auto bytes = read_file(from, name, kMaxBlobBytes);
        if (!bytes && bytes.error() == "OutOfMemory") return std::unexpected(bytes.error());
        if (!bytes) {
            trace("session", "blob {} stays behind: {}", name, bytes.error().name);
            continue;
        }
        Fd copy = TRY(to.file(name, O_WRONLY | O_CREAT | O_EXCL, 0400));
        TRY(write_all(copy.get(), *bytes));
        // A copy has new bytes that need their own sync; the folder's sync below covers the names.
        if (::fsync(copy.get()) != 0) return fail_errno(errno);
    }
    return to.sync();
}

}  // namespace zelk::sessions
