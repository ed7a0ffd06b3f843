#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/files/fd.h"
#include "base/sync/cancel.h"

namespace zelk::app {

// Fewer bytes at the file's end, or where it can't be read.
size_t read_at(int file, uint64_t offset, char* room, size_t size);

struct ZipEntry {
    std::string name;
    uint64_t compressed_size = 0, local_header_offset = 0;
    uint16_t method = 0;  // 0: stored as it is, 8: deflated
};

// A zip archive, of which only the directory and the wanted members are read. It may lie about everything:
// what its members unpack to is bounded for all of them together.
class ZipArchive {
public:
    explicit ZipArchive(Fd file, Cancel cancel = Cancel::never());

    const std::vector<ZipEntry>& entries() const { return entries_; }  // none when it is no archive

    // A member's content, piece by piece. The archive must stay where it is.
    class Member {
    public:
        virtual ~Member() = default;
        // How many bytes came; 0 at the end. ZipDamaged, FileTooBig, Cancelled.
        virtual Result<size_t> read(char* room, size_t size) = 0;
    };
    Result<std::unique_ptr<Member>> open(const ZipEntry& entry);  // ZipDamaged
    Result<std::unique_ptr<Member>> open(std::string_view name);  // the first one; FileNotFound

private:
    friend class ZipBytes;
    Result<void> count(size_t bytes);  // as read, and as unpacked

    Fd file_;
    Cancel cancel_;
    uint64_t size_ = 0, counted_ = 0;
    std::vector<ZipEntry> entries_;
};

}  // namespace zelk::app
