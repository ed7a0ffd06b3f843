/*
 * Reads single members out of a zip file without loading the rest of it. The constructor works
 * backwards from the file's end to the directory and fills entries_ from it; open() then reads a
 * member's local header to find where its bytes begin and hands out a reader for them. Stored
 * members are read straight from the file, deflated ones pull their packed pieces through the same
 * kind of reader. These readers refer back to the archive and add what they read to its one
 * counter, which never goes down, so the limit holds for all members together.
 */
#include "app/office/zip_archive.h"

#include <sys/stat.h>
#include <unistd.h>
#include <zlib.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/text/utf8.h"

namespace zelk::app {
namespace {

// 256 MiB for the whole life of one archive. A deflated member is charged twice, for its packed
// bytes and for what they unpack to.
constexpr uint64_t kMostUnpacked = 256 << 20;
constexpr size_t kMostDirectory = 32 << 20, kPackedPiece = 64 << 10;
constexpr size_t kEndSize = 22, kLongestComment = 65'535, kEntrySize = 46, kLocalSize = 30;

// Goes from the last byte to the first: 34 12 gives 0x12, then 0x1234. The caller must know that
// the record reaches to at + bytes, and more than four bytes don't fit the result.
uint32_t number_at(std::string_view record, size_t at, size_t bytes) {  // little-endian
    uint32_t number = 0;
    for (size_t i = bytes; i-- > 0;) number = number << 8 | static_cast<unsigned char>(record[at + i]);
    return number;
}

}  // namespace

// Asks again after a short read. An error after some bytes still gives their count, so callers
// compare it with what they asked for.
size_t read_at(int file, uint64_t offset, char* room, size_t size) {
    size_t done = 0;
    while (done < size) {
        const ssize_t got = ::pread(file, room + done, size - done, static_cast<off_t>(offset + done));
        if (got < 0 && errno == EINTR) continue;
        if (got <= 0) break;
        done += static_cast<size_t>(got);
    }
    return done;
}

// A member's bytes as they lie in the archive.
class ZipBytes final : public ZipArchive::Member {
public:
    ZipBytes(ZipArchive& archive, uint64_t at, uint64_t size) : archive_(archive), at_(at), left_(size) {}

    Result<size_t> read(char* room, size_t size) override {
        const size_t wanted = static_cast<size_t>(std::min<uint64_t>(size, left_));
        const size_t got = read_at(archive_.file_.get(), at_, room, wanted);
        // Nothing wanted and nothing got is the ordinary end; only missing bytes that the
        // directory promised are damage.
        if (wanted && !got) return fail("ZipDamaged");  // the file ends before it
        at_ += got;
        left_ -= got;
        TRY(archive_.count(got));
        return got;
    }
    Result<void> count(size_t bytes) { return archive_.count(bytes); }

private:
    ZipArchive& archive_;
    uint64_t at_, left_;
};

namespace {

class Inflated final : public ZipArchive::Member {
public:
    explicit Inflated(ZipBytes packed) : packed_(packed) {
        // Negative window bits tell zlib to expect bare deflate data, here with the largest
        // window, 2^15 bytes.
        open_ = inflateInit2(&stream_, -15) == Z_OK;  // without a header of its own
    }
    ~Inflated() override {
        if (open_) inflateEnd(&stream_);
    }

    Result<size_t> read(char* room, size_t size) override {
        if (!open_) return fail("OutOfMemory");
        stream_.next_out = reinterpret_cast<Bytef*>(room);
        stream_.avail_out = static_cast<uInt>(size);
        // Once the stream has ended the loop is skipped and the count is 0, which tells the caller
        // that it is over.
        while (stream_.avail_out && !ended_) {
            if (!stream_.avail_in) {
                // Only when all earlier input is used up, since zlib still points into piece_
                // between calls.
                const size_t packed = TRY(packed_.read(piece_.get(), kPackedPiece));
                stream_.avail_in = static_cast<uInt>(packed);
                stream_.next_in = reinterpret_cast<Bytef*>(piece_.get());
                if (!stream_.avail_in) return fail("ZipDamaged");  // it breaks off
            }
            const int result = inflate(&stream_, Z_NO_FLUSH);
            if (result != Z_OK && result != Z_STREAM_END) return fail("ZipDamaged");
            ended_ = result == Z_STREAM_END;
        }
        const size_t got = size - stream_.avail_out;
        // The packed bytes were counted as they were read; these are the unpacked ones.
        TRY(packed_.count(got));
        return got;
    }

private:
    ZipBytes packed_;
    z_stream stream_{};
    std::unique_ptr<char[]> piece_{new char[kPackedPiece]};
    bool open_ = false, ended_ = false;
};

}  // namespace

ZipArchive::ZipArchive(Fd file, Cancel cancel) : file_(std::move(file)), cancel_(std::move(cancel)) {
    struct stat status{};
    if (::fstat(file_.get(), &status) != 0 || status.st_size < static_cast<off_t>(kEndSize)) return;
    size_ = static_cast<uint64_t>(status.st_size);

    std::string tail(static_cast<size_t>(std::min<uint64_t>(size_, kEndSize + kLongestComment)), '\0');
    if (read_at(file_.get(), size_ - tail.size(), tail.data(), tail.size()) != tail.size()) return;
    // The search starts at the last place where a whole end record fits and goes backwards over a
    // possible comment.
    const size_t end = tail.rfind("PK\5\6", tail.size() - kEndSize);
    if (end == std::string::npos) return;
    size_t left = number_at(tail, end + 10, 2);
    const uint64_t begin = number_at(tail, end + 16, 4), beyond = size_ - tail.size() + end;
    // The directory must begin before the end record, or the subtraction below would wrap round.
    if (begin >= beyond) return;

    std::string directory(static_cast<size_t>(std::min<uint64_t>(beyond - begin, kMostDirectory)), '\0');
    directory.resize(read_at(file_.get(), begin, directory.data(), directory.size()));
    std::string_view rest = directory;
    // The number of entries from the file is only an upper limit: the first record that is cut off
    // or has another signature ends the list.
    while (left-- > 0 && rest.size() >= kEntrySize && rest.starts_with("PK\1\2")) {
        const size_t name = number_at(rest, 28, 2);
        if (kEntrySize + name > rest.size()) break;
        entries_.push_back({.name = to_valid_utf8(rest.substr(kEntrySize, name)),
                            .compressed_size = number_at(rest, 20, 4),
                            .local_header_offset = number_at(rest, 42, 4),
                            .method = static_cast<uint16_t>(number_at(rest, 10, 2))});
        const size_t whole = kEntrySize + name + number_at(rest, 30, 2) + number_at(rest, 32, 2);
        // The three lengths may add up to more than is left, and a view can't be shortened by more
        // than its size.
        rest.remove_prefix(std::min(whole, rest.size()));
    }
}

Result<void> ZipArchive::count(size_t bytes) {
    // Each read of a member comes through here, so a cancelled one stops at the next piece.
    if (cancel_.requested()) return fail("Cancelled");
    counted_ += bytes;
    if (counted_ > kMostUnpacked) return fail("FileTooBig");
    return {};
}

Result<std::unique_ptr<ZipArchive::Member>> ZipArchive::open(std::string_view name) {
    const auto entry = std::ranges::find(entries_, name, &ZipEntry::name);
    return entry == entries_.end() ? fail("FileNotFound") : open(*entry);
}

Result<std::unique_ptr<ZipArchive::Member>> ZipArchive::open(const ZipEntry& entry) {
    char bytes[kLocalSize];
    const std::string_view local(bytes, kLocalSize);
    if (read_at(file_.get(), entry.local_header_offset, bytes, kLocalSize) != kLocalSize ||
        !local.starts_with("PK\3\4"))
        return fail("ZipDamaged");
    // Its name and extra field have lengths of their own there.
    const uint64_t begin =
        entry.local_header_offset + kLocalSize + number_at(local, 26, 2) + number_at(local, 28, 2);
    // The size comes from the directory; of the local header only the two lengths are used.
    const ZipBytes packed(*this, begin, entry.compressed_size);
    if (entry.method == 0) return std::make_unique<ZipBytes>(packed);
    if (entry.method == 8) return std::make_unique<Inflated>(packed);
    return fail("ZipDamaged");
}

}  // namespace zelk::app
