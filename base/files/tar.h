#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "base/error.h"

namespace zelk {

using BytesSink = std::function<Result<void>(std::string_view bytes)>;

// One thing in an archive; its bytes follow.
struct TarEntry {
    enum class Kind { file, link, folder, other } kind{};  // other: hard links, devices and the like
    std::string path, target;                              // target: of a link
    uint64_t size = 0;
    int64_t modified_s = 0;
    uint32_t mode = 0644;
};

// Writes an archive as every tar reads it: ustar, with GNU's records for what is too long there.
class TarWriter {
public:
    explicit TarWriter(BytesSink sink) : sink_(std::move(sink)) {}
    Result<void> begin(const TarEntry& entry);  // after all bytes of the last one
    Result<void> add(std::string_view bytes);
    Result<void> add(const TarEntry& entry, std::string_view bytes);  // whole; the size is theirs
    Result<void> finish();

private:
    Result<void> pad();
    Result<void> write_long(char type, std::string_view text);
    BytesSink sink_;
    uint64_t written_ = 0;  // of the entry
};

// Reads one that comes in pieces, from whomever: ustar, GNU's and pax' records.
class TarReader {
public:
    struct Receiver {
        std::function<Result<void>(const TarEntry&)> begin;
        std::function<Result<void>(std::string_view)> data;
        std::function<Result<void>()> end;
    };
    explicit TarReader(Receiver receiver) : to_(std::move(receiver)) {}

    // TarHeaderInvalid, TarHeaderTooLong, and the receiver's errors.
    Result<void> add(std::string_view bytes);
    bool ended() const { return ended_; }  // by the mark at its end; what follows means nothing
    bool amid_entry() const { return left_ || !header_.empty(); }

private:
    enum class Body { data, text };
    Result<void> begin_entry();
    Result<void> take(std::string_view piece);
    Result<void> end_entry();
    Result<void> read_pax();

    Receiver to_;
    std::string header_, text_;  // text_: of a record that says more about the next entry
    char record_ = 0;
    Body body_{};
    uint64_t left_ = 0, padding_ = 0;
    bool has_path_ = false, has_target_ = false, ended_ = false;
    std::string path_, target_;
    int64_t size_ = -1;  // by pax
};

}  // namespace zelk
