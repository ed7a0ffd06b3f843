/*
 * Builds one gzip stream out of parts that are compressed independently of each other. Incoming
 * bytes gather in parts of kPart; when as many are full as there may be threads and more bytes
 * come, the parts are compressed at the same time, then go to the sink in their order while their
 * checksums are joined into one. State carries all this from call to call. finish() comes last and
 * once: it writes the rest, the closing block and the trailer.
 */
#include "base/files/gzip.h"

#include <zlib.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <string>
#include <vector>

#include "base/sync/workers.h"

namespace zelk {
namespace {

constexpr size_t kPart = 256 << 10;
constexpr unsigned kMostThreads = 16;
constexpr std::string_view kHead{"\x1f\x8b\x08\0\0\0\0\0\0\x03", 10};
constexpr std::string_view kLastBlock{"\x03\0", 2};  // of deflate: an empty one

std::string four_bytes(uint64_t value) {
    std::string bytes;
    // Lowest byte first, as gzip wants it: 0x01020304 becomes 04 03 02 01. Higher bits fall away,
    // so a size is written modulo 2^32.
    for (int shift = 0; shift < 32; shift += 8) bytes += static_cast<char>(value >> shift & 0xff);
    return bytes;
}

}  // namespace

// Each is compressed by itself and ends at a whole byte, so that they can stand behind each other.
struct GzipWriter::Part {
    Part() {
        // Minus 15 asks for raw deflate: head and trailer are written once around all parts, so no
        // part may bring its own.
        usable = deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, -15, 8, Z_DEFAULT_STRATEGY) == Z_OK;
        plain.reserve(kPart);
    }
    ~Part() { deflateEnd(&stream); }
    Part(const Part&) = delete;
    Part& operator=(const Part&) = delete;

    void compress() {
        deflateReset(&stream);
        packed.resize(deflateBound(&stream, plain.size()) + 16);
        stream.next_in = reinterpret_cast<Bytef*>(plain.data());
        stream.avail_in = static_cast<uInt>(plain.size());
        stream.next_out = reinterpret_cast<Bytef*>(packed.data());
        stream.avail_out = static_cast<uInt>(packed.size());
        // Z_SYNC_FLUSH marks no last block; a reader would otherwise stop after this part.
        usable = deflate(&stream, Z_SYNC_FLUSH) == Z_OK && stream.avail_in == 0;
        packed.resize(packed.size() - stream.avail_out);
        sum = crc32(0, reinterpret_cast<const Bytef*>(plain.data()), static_cast<uInt>(plain.size()));
    }

    z_stream stream{};
    bool usable = false;
    std::string plain, packed;
    uLong sum = 0;
};

struct GzipWriter::State {
    BytesSink sink;
    std::vector<std::unique_ptr<Part>> parts;
    size_t filled = 0;  // parts that hold something
    uLong sum = crc32(0, nullptr, 0);
    uint64_t size = 0;
    bool begun = false;
};

GzipWriter::GzipWriter(BytesSink sink) : state_(std::make_unique<State>()) { state_->sink = std::move(sink); }
GzipWriter::~GzipWriter() = default;

Result<void> GzipWriter::add(std::string_view bytes) {
    State& state = *state_;
    while (!bytes.empty()) {
        // A part is begun only when there is a byte for it, so none is empty: 600 KiB become 256,
        // 256 and 88.
        if (state.filled == 0 || state.parts[state.filled - 1]->plain.size() == kPart) {
            if (state.filled == std::min(processor_count(), kMostThreads)) TRY(write_out());
            if (state.filled == state.parts.size()) state.parts.push_back(std::make_unique<Part>());
            state.parts[state.filled++]->plain.clear();
        }
        std::string& plain = state.parts[state.filled - 1]->plain;
        const std::string_view piece = bytes.substr(0, kPart - plain.size());
        plain += piece;
        bytes.remove_prefix(piece.size());
    }
    return {};
}

Result<void> GzipWriter::write_out() {
    State& state = *state_;
    if (!std::exchange(state.begun, true)) TRY(state.sink(kHead));
    std::atomic<size_t> next = 0;
    run_workers(static_cast<unsigned>(state.filled), [&](unsigned) {
        // Each worker takes the next index until none is left. No two get the same part, so the
        // parts need no lock.
        for (size_t i; (i = next++) < state.filled;) state.parts[i]->compress();
    });
    for (size_t i = 0; i < state.filled; ++i) {
        const Part& part = *state.parts[i];
        if (!part.usable) return fail("OutOfMemory");
        TRY(state.sink(part.packed));
        state.sum = crc32_combine(state.sum, part.sum, static_cast<z_off_t>(part.plain.size()));
        state.size += part.plain.size();
    }
    state.filled = 0;
    return {};
}

Result<void> GzipWriter::finish() {
    TRY(write_out());
    // With nothing added the stream is still whole: 10 bytes of head, these 2 and 8 of trailer.
    TRY(state_->sink(kLastBlock));
    return state_->sink(four_bytes(state_->sum) + four_bytes(state_->size));
}

}  // namespace zelk
