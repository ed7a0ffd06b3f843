/*
 * Collects a blob of unknown length in a temporary file and hashes it on the way, so that it can
 * take its digest as its name at the end.
 */
#include "engine/sessions/store/blob_writer.h"

#include <fcntl.h>

#include "base/crypto/random.h"
#include "base/files/file.h"

namespace zelk::sessions {

BlobWriter::~BlobWriter() {
    if (file_) (void)blobs_.remove_file(name_);
}

Result<void> BlobWriter::add(std::string_view bytes) {
    if (!file_) {
        name_ = ".pending." + random_hex(8) + ".tmp";
        file_ = TRY(blobs_.file(name_, O_RDWR | O_CREAT | O_EXCL, 0400));
    }
    TRY(write_all(file_.get(), bytes));
    hash_.add(bytes);
    size_ += bytes.size();
    return {};
}

Result<FinishedBlob> FinishedBlob::of(BlobWriter writer) {
    // Without any piece there is no file yet; this makes an empty one.
    if (!writer.file_) TRY(writer.add(""));
    FinishedBlob blob{hex(writer.hash_.finish()), {}};
    TRY(writer.blobs_.rename(writer.name_, blob.digest));
    // Emptying file_ also keeps the destructor from removing the blob.
    blob.to_sync = std::move(writer.file_);
    return blob;
}

}  // namespace zelk::sessions
