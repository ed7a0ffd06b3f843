/*
 * Expands a compressed body piece by piece and passes the output on to a sink. The decoder is
 * chosen from the encoding's name; add then takes the pieces in order, and finish after the last
 * one tells a whole body from one cut off. Decoder state lasts from piece to piece, so a piece may
 * end anywhere. The sink gets a view of a buffer that the next round overwrites, and an error from
 * it ends add.
 */
#include "base/net/content_decoder.h"

#include <zlib.h>
#include <zstd.h>

#include <string>

#include "base/text/cut.h"

namespace zelk::http {
namespace {

// Output leaves in steps of this size, so memory stays bounded however far a body expands.
constexpr size_t kRoom = 64 << 10;

std::unexpected<Error> invalid(const char* why) {
    return fail("HttpContentInvalid",
                std::string("The compressed answer is damaged: ") + (why ? why : "") + ".");
}
std::unexpected<Error> cut_off() { return fail("HttpBodyCutOff", "The compressed answer ends too early."); }

class ZlibDecoder final : public ContentDecoder {
public:
    explicit ZlibDecoder(bool gzip) : gzip_(gzip) {}
    ~ZlibDecoder() override {
        // There is nothing to release before the first piece has set the stream up.
        if (open_) inflateEnd(&stream_);
    }

    Result<void> add(std::string_view piece, const Sink& sink) override {
        // Has to come first, as the set-up below looks at the first byte.
        if (piece.empty()) return {};
        if (!open_) {
            // "deflate" means a zlib stream, but some servers send the raw data: its first byte tells.
            bool raw = !gzip_ && (piece[0] & 0x0f) != Z_DEFLATED;
            // The window bits choose the format: 31 is gzip, 15 zlib, -15 raw data. A zlib stream
            // often starts with 0x78, whose low four bits are 8, the value of Z_DEFLATED, so it
            // isn't taken for raw.
            if (inflateInit2(&stream_, gzip_ ? 15 + 16 : raw ? -15 : 15) != Z_OK) return fail("OutOfMemory");
            open_ = true;
        }
        stream_.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(piece.data()));
        stream_.avail_in = static_cast<uInt>(piece.size());
        bool more = true;
        while (more || stream_.avail_in) {
            if (ended_) {
                // A gzip body may have several members; what else follows the data is padding.
                if (!gzip_ || !stream_.avail_in || *stream_.next_in != 0x1f) return {};
                // The reset leaves next_in alone, so decoding goes on at the new member. ended_
                // must be false again, or finish would miss that this member is cut off.
                inflateReset(&stream_);
                ended_ = false;
            }
            stream_.next_out = reinterpret_cast<Bytef*>(room_.get());
            stream_.avail_out = kRoom;
            int result = inflate(&stream_, Z_SYNC_FLUSH);
            if (result != Z_OK && result != Z_STREAM_END && result != Z_BUF_ERROR)
                return invalid(stream_.msg);
            ended_ = result == Z_STREAM_END;
            // A full buffer may mean that more output is held back, even with all input taken. 150
            // KiB come as 64, 64 and 22, and the last one ends the loop.
            more = stream_.avail_out == 0;
            size_t size = kRoom - stream_.avail_out;
            if (size) TRY(sink({room_.get(), size}));
            // No progress is possible without more input; this is not damage, and the next piece
            // goes on from here.
            if (result == Z_BUF_ERROR && !size) return {};
        }
        return {};
    }
    Result<void> finish() override {
        // A body without a single byte never opened the stream and passes as complete.
        if (open_ && !ended_) return cut_off();
        return {};
    }

private:
    bool gzip_, open_ = false, ended_ = false;
    z_stream stream_{};
    std::unique_ptr<char[]> room_{new char[kRoom]};
};

class ZstdDecoder final : public ContentDecoder {
public:
    Result<void> add(std::string_view piece, const Sink& sink) override {
        ZSTD_inBuffer in{piece.data(), piece.size(), 0};
        // Goes round again after a full buffer, since the decoder may hold output that didn't fit.
        for (bool more = false; more || in.pos < in.size;) {
            ZSTD_outBuffer out{room_.get(), kRoom, 0};
            // 0 when a frame is decoded and flushed to its end, otherwise a hint at how much input
            // is wanted. The last result is kept for finish.
            left_ = ZSTD_decompressStream(stream_.get(), &out, &in);
            if (ZSTD_isError(left_)) return invalid(ZSTD_getErrorName(left_));
            if (out.pos) TRY(sink({room_.get(), out.pos}));
            more = out.pos == out.size;
        }
        return {};
    }
    Result<void> finish() override {
        if (left_) return cut_off();
        return {};
    }

private:
    struct Free {
        void operator()(ZSTD_DStream* stream) const { ZSTD_freeDStream(stream); }
    };
    std::unique_ptr<ZSTD_DStream, Free> stream_{ZSTD_createDStream()};
    std::unique_ptr<char[]> room_{new char[kRoom]};
    // Starts at 0, so an empty body isn't reported as cut off.
    size_t left_ = 0;
};

}  // namespace

// Null is a success here: the body needs no decoder. A list such as "gzip, zstd" isn't taken apart
// and counts as unknown.
Result<std::unique_ptr<ContentDecoder>> ContentDecoder::make(std::string_view encoding) {
    encoding = trim(encoding, " \t");
    auto is = [&](std::string_view name) { return equal_ignoring_case(encoding, name); };
    if (encoding.empty() || is("identity")) return nullptr;
    if (is("gzip") || is("x-gzip")) return std::make_unique<ZlibDecoder>(true);
    if (is("deflate")) return std::make_unique<ZlibDecoder>(false);
    if (is("zstd")) return std::make_unique<ZstdDecoder>();
    return fail("HttpContentEncodingUnsupported", "The answer came in an unknown encoding.");
}

}  // namespace zelk::http
