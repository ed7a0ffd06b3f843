/*
 * Cuts the first picture out of an animated PNG, GIF or WebP by walking its blocks and copying
 * bytes; no pixels are decoded. first_frame picks the walker by the detected type, and each walker
 * relies on a helper that checks a block's bounds before handing it out. `animated` is set as soon
 * as the format shows it, while `image` is filled only once a whole picture has been gathered, so
 * a broken animation comes back as animated with an empty image. Views into the input are used
 * throughout, and only the result is a copy.
 */
#include "base/files/first_frame.h"

#include <cstdint>
#include <optional>

#include "base/files/image_type.h"

namespace zelk {
namespace {

constexpr std::string_view kPngSignature("\x89PNG\r\n\x1a\n", 8);
// The length is given because the text begins with zero bytes, at which a plain literal would end.
// It is a whole chunk: 4 bytes of length 0, 4 of type and 4 of checksum.
constexpr std::string_view kPngEnd("\0\0\0\0IEND\xae\x42\x60\x82", 12);
constexpr size_t kMaxRiff = UINT32_MAX;

// char may be signed, in which case 0xff would become -1 in the sums and shifts.
uint8_t byte_at(std::string_view bytes, size_t at) { return static_cast<uint8_t>(bytes[at]); }

uint32_t big_endian(std::string_view b) {
    // The first byte is widened to unsigned before the shift, as 0x80 or more shifted by 24
    // doesn't fit an int. The bytes 0, 0, 1, 0 give 256.
    return uint32_t{byte_at(b, 0)} << 24 | byte_at(b, 1) << 16 | byte_at(b, 2) << 8 | byte_at(b, 3);
}
uint32_t little_endian(std::string_view b) {
    return uint32_t{byte_at(b, 3)} << 24 | byte_at(b, 2) << 16 | byte_at(b, 1) << 8 | byte_at(b, 0);
}

// A PNG is a row of chunks: length, type, data, checksum.
struct PngChunk {
    std::string_view type, whole;
};
std::optional<PngChunk> png_chunk(std::string_view png, size_t at) {
    if (at + 12 > png.size()) return std::nullopt;
    // Counted in 64 bits, so that a claimed length near 2^32 can't wrap to a small one when the 12
    // bytes around the data are added.
    uint64_t size = uint64_t{big_endian(png.substr(at))} + 12;
    if (size > png.size() - at) return std::nullopt;
    return PngChunk{png.substr(at + 4, 4), png.substr(at, size)};
}

FirstFrame png_frame(std::string_view png) {
    FirstFrame frame;
    for (size_t at = kPngSignature.size();;) {
        auto chunk = png_chunk(png, at);
        // acTL counts only before the first IDAT, so reaching the picture data or the end means
        // that the PNG is still.
        if (!chunk || chunk->type == "IDAT" || chunk->type == "IEND") return frame;
        if (chunk->type == "acTL") break;
        at += chunk->whole.size();
    }
    frame.animated = true;
    std::string image(kPngSignature);
    bool in_data = false;
    for (size_t at = kPngSignature.size();;) {
        auto chunk = png_chunk(png, at);
        if (!chunk) return frame;
        bool data = chunk->type == "IDAT";
        // Tested before IEND: when IEND directly follows the data, the picture is complete and
        // must be kept. An IEND with no data before it leaves the image empty.
        if (in_data && !data) break;
        if (chunk->type == "IEND") return frame;
        in_data = data;
        // Chunks are copied whole, so their checksums stay valid. Without the three animation
        // chunks the result reads as a still PNG.
        if (chunk->type != "acTL" && chunk->type != "fcTL" && chunk->type != "fdAT") image += chunk->whole;
        at += chunk->whole.size();
    }
    image += kPngEnd;
    frame.image = std::move(image);
    return frame;
}

// Bytes of a colour table, three per colour. The low three bits hold the size: 0x80 gives 3 << 1 =
// 6 bytes for 2 colours, 0x87 gives 3 << 8 = 768 for 256.
size_t gif_colours(uint8_t flags) { return flags & 0x80 ? size_t{3} << ((flags & 7) + 1) : 0; }

// The end of the block that begins at `at`: an image or an extension. Nothing at the end of the blocks, or
// when it is broken.
std::optional<size_t> gif_block_end(std::string_view gif, size_t at) {
    if (at >= gif.size()) return std::nullopt;
    size_t next;
    if (gif[at] == ',') {
        if (at + 10 > gif.size()) return std::nullopt;
        // Past the 10 bytes of the descriptor, its own colour table and one byte of code size, to
        // the first length byte of the data.
        next = at + 10 + gif_colours(byte_at(gif, at + 9)) + 1;
    } else if (gif[at] == '!') {
        next = at + 2;
    } else {
        return std::nullopt;
    }
    for (;;) {
        if (next >= gif.size()) return std::nullopt;
        size_t size = byte_at(gif, next);
        // Data comes in pieces, each led by its length, and a length of 0 ends them. For an
        // extension at 20 with one piece of 4 bytes, `next` goes 22, 27, 28.
        next += size + 1;
        if (size == 0) return next;
    }
}

FirstFrame gif_frame(std::string_view gif) {
    FirstFrame frame;
    if (gif.size() < 13) return frame;
    // The header and screen description take 13 bytes; the flags at 10 tell whether a shared
    // colour table follows.
    size_t start = 13 + gif_colours(byte_at(gif, 10));
    if (start > gif.size()) return frame;
    std::string image(gif.substr(0, start));
    bool complete = false;
    for (size_t at = start; at < gif.size();) {
        bool picture = gif[at] == ',';
        // Only the start of a second picture proves an animation. The closing ';' makes
        // gif_block_end return nothing, so a GIF with one picture leaves as still.
        if (picture && complete) {
            frame.animated = true;
            frame.image = image + ';';
            return frame;
        }
        auto end = gif_block_end(gif, at);
        if (!end) return frame;
        // Application extensions say how often the animation repeats.
        bool application = gif[at] == '!' && byte_at(gif, at + 1) == 0xff;
        // Extensions before the first picture are kept, as they may hold its transparency; those
        // after it belong to the next one.
        if (!complete && !application) image += gif.substr(at, *end - at);
        complete |= picture;
        at = *end;
    }
    return frame;
}

// A WebP is a row of chunks as well: tag, length, data, and a byte more after an odd length.
struct RiffChunk {
    std::string_view tag, data;
    size_t next{};
};
std::optional<RiffChunk> riff_chunk(std::string_view bytes, size_t at) {
    if (at + 8 > bytes.size()) return std::nullopt;
    size_t size = little_endian(bytes.substr(at + 4));
    if (size > bytes.size() - at - 8) return std::nullopt;
    // With 5 bytes of data at 12, the next chunk is at 12 + 8 + 5 + 1 = 26. The data excludes the
    // filling byte.
    return RiffChunk{bytes.substr(at, 4), bytes.substr(at + 8, size), at + 8 + size + (size & 1)};
}
void append_little_endian(std::string& out, size_t number) {
    for (int shift = 0; shift < 32; shift += 8) out += static_cast<char>(number >> shift);
}
void append_riff_chunk(std::string& out, std::string_view tag, std::string_view data) {
    out += tag;
    append_little_endian(out, data.size());
    out += data;
    if (data.size() & 1) out += '\0';
}

// Builds a WebP from the data of one ANMF chunk: 16 bytes of frame description, then the chunks of
// the picture. Returns an empty string when no picture is found or the result would be too large.
std::string webp_from_frame(std::string_view frame) {
    if (frame.size() < 16) return {};
    std::string_view alpha;
    for (size_t at = 16;;) {
        auto chunk = riff_chunk(frame, at);
        if (!chunk) return {};
        if (chunk->tag == "ALPH") alpha = chunk->data;
        bool lossless = chunk->tag == "VP8L";
        if (lossless || chunk->tag == "VP8 ") {
            // The first byte holds the flags, where 0x10 announces transparency. A lossless
            // picture carries its transparency within itself, so the flag is set for it without an
            // ALPH chunk.
            std::string canvas(1, !alpha.empty() || lossless ? '\x10' : '\0');
            canvas.append(3, '\0');
            // Both sizes take three bytes and are stored less one, in the frame as in VP8X, so
            // they can be copied as they are.
            canvas += frame.substr(6, 6);  // width and height
            std::string body = "WEBP";
            append_riff_chunk(body, "VP8X", canvas);
            if (!alpha.empty() && !lossless) append_riff_chunk(body, "ALPH", alpha);
            append_riff_chunk(body, chunk->tag, chunk->data);
            if (body.size() > kMaxRiff) return {};
            std::string image = "RIFF";
            // The length covers everything after itself, "WEBP" included: with VP8X (18 bytes) and
            // 5 bytes of picture, 4 + 18 + 14 = 36.
            append_little_endian(image, body.size());
            return image + body;
        }
        at = chunk->next;
    }
}

FirstFrame webp_frame(std::string_view webp) {
    FirstFrame frame;
    // Chunks begin after "RIFF", the length and "WEBP", 4 bytes each.
    for (size_t at = 12;;) {
        auto chunk = riff_chunk(webp, at);
        if (!chunk) return frame;
        if (chunk->tag == "VP8X" && !chunk->data.empty() && (chunk->data[0] & 2)) frame.animated = true;
        if (chunk->tag == "ANMF") {
            frame.animated = true;
            frame.image = webp_from_frame(chunk->data);
            return frame;
        }
        at = chunk->next;
    }
}

}  // namespace

FirstFrame first_frame(std::string_view image) {
    std::string_view type = image_type(image);
    if (type == "image/png") return png_frame(image);
    if (type == "image/gif") return gif_frame(image);
    if (type == "image/webp") return webp_frame(image);
    return {};
}

}  // namespace zelk
