#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "base/crypto/hash.h"
#include "base/files/folder.h"

namespace zelk::sessions {

// Content that comes in pieces and may be huge: it grows in a file beside the session's blobs, whoever owns
// the session meanwhile, and is one of them once OpenSession::put_blob got it. Else nothing stays of it.
class BlobWriter {
public:
    explicit BlobWriter(Folder blobs) : blobs_(std::move(blobs)) {}
    BlobWriter(BlobWriter&&) = default;
    BlobWriter& operator=(BlobWriter&&) = default;
    ~BlobWriter();

    Result<void> add(std::string_view bytes);
    uint64_t size() const { return size_; }

private:
    friend struct FinishedBlob;
    Folder blobs_;
    std::string name_;
    Fd file_;
    Sha256 hash_;
    uint64_t size_ = 0;
};

// Gives the file its name as a blob.
struct FinishedBlob {
    std::string digest;
    Fd to_sync;
    static Result<FinishedBlob> of(BlobWriter writer);
};

}  // namespace zelk::sessions
