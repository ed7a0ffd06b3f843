/*
 * Tells an image's kind and size from its header, without decoding the picture. Both forms of
 * image_size() end in any_size(), which reads the first 30 bytes, asks image_type() for the kind
 * and takes the numbers from their fixed places. Only a JPEG needs further reads, as its size
 * stands behind blocks of any length. Whatever is cut short, unknown or zero in one direction
 * gives no size.
 */
#include "base/files/image_type.h"

namespace zelk {
namespace {

using Read = std::function<std::string(uint64_t, size_t)>;

// Bytes of a header as numbers.
struct Header {
    // Only a view: the string behind it must outlive the Header. The readers below check no
    // bounds, so has() comes first.
    std::string_view bytes;

    bool has(size_t size) const { return bytes.size() >= size; }
    uint32_t byte(size_t at) const { return static_cast<uint8_t>(bytes[at]); }
    uint32_t big(size_t at, size_t size) const {
        uint32_t number = 0;
        for (size_t i = 0; i < size; ++i) number = number << 8 | byte(at + i);
        return number;
    }
    uint32_t little(size_t at, size_t size) const {
        uint32_t number = 0;
        while (size--) number = number << 8 | byte(at + size);
        return number;
    }
};

std::optional<ImageSize> jpeg_size(const Read& read) {
    constexpr int kMostMarkers = 4096;
    // Behind the two bytes ff d8 that begin the file.
    uint64_t at = 2;
    // The limit ends the search in a file that holds nothing but fill bytes or tiny blocks.
    for (int i = 0; i < kMostMarkers; ++i) {
        // Nine bytes reach to the end of the size in a frame: marker 2, length 2, precision 1,
        // height 2, width 2.
        std::string bytes = read(at, 9);
        Header marker{bytes};
        if (!marker.has(2) || marker.byte(0) != 0xff) return {};
        uint32_t kind = marker.byte(1);
        if (kind == 0xff) {  // a fill byte
            at += 1;
            continue;
        }
        if (kind == 0x01 || (kind >= 0xd0 && kind <= 0xd8)) {  // markers without content
            at += 2;
            continue;
        }
        if (kind == 0xd9 || kind == 0xda || !marker.has(4)) return {};  // the end, or the picture itself
        uint32_t length = marker.big(2, 2);
        if (length < 2) return {};
        // c4, c8 and cc lie in the range of the frame markers but hold no frame.
        bool frame = kind >= 0xc0 && kind <= 0xcf && kind != 0xc4 && kind != 0xc8 && kind != 0xcc;
        if (frame && !marker.has(9)) return {};
        if (frame) return ImageSize{marker.big(7, 2), marker.big(5, 2)};
        // The length counts its own two bytes but not the marker's: 0xffff moves on by 65537.
        at += length + 2;
    }
    return {};
}

std::optional<ImageSize> webp_size(Header head) {
    if (!head.has(16)) return {};
    std::string_view chunk = head.bytes.substr(12, 4);
    if (chunk == "VP8 " && head.has(30) && head.big(23, 3) == 0x9d012a)
        return ImageSize{head.little(26, 2) & 0x3fff, head.little(28, 2) & 0x3fff};
    if (chunk == "VP8L" && head.has(25) && head.byte(20) == 0x2f) {
        // Two numbers of 14 bits, each one less than the size: 01 81 00 00 is 0x8101, so 257 + 1
        // wide and 2 + 1 high.
        uint32_t packed = head.little(21, 4);
        return ImageSize{(packed & 0x3fff) + 1, (packed >> 14 & 0x3fff) + 1};
    }
    if (chunk == "VP8X" && head.has(30)) return ImageSize{head.little(24, 3) + 1, head.little(27, 3) + 1};
    return {};
}

std::optional<ImageSize> any_size(const Read& read) {
    // Enough for every kind but JPEG; the longest WebP headers end at byte 30.
    std::string bytes = read(0, 30);
    Header head{bytes};
    std::string_view type = image_type(bytes);
    if (type == "image/png" && head.has(24) && head.bytes.substr(12, 4) == "IHDR")
        return ImageSize{head.big(16, 4), head.big(20, 4)};
    if (type == "image/jpeg") return jpeg_size(read);
    if (type == "image/gif" && head.has(10)) return ImageSize{head.little(6, 2), head.little(8, 2)};
    if (type == "image/webp") return webp_size(head);
    return {};
}

}  // namespace

std::string_view image_type(std::string_view bytes) {
    if (bytes.starts_with("\x89PNG\r\n\x1a\n")) return "image/png";
    if (bytes.starts_with("\xff\xd8\xff")) return "image/jpeg";
    if (bytes.starts_with("GIF87a") || bytes.starts_with("GIF89a")) return "image/gif";
    // Other formats start with RIFF too, so bytes 8 to 11 decide.
    if (bytes.starts_with("RIFF") && bytes.size() >= 12 && bytes.substr(8, 4) == "WEBP") return "image/webp";
    return {};
}

std::optional<ImageSize> image_size(const Read& read) {
    auto size = any_size(read);
    if (size && (size->width == 0 || size->height == 0)) return {};
    return size;
}

std::optional<ImageSize> image_size(std::string_view bytes) {
    return image_size([bytes](uint64_t offset, size_t size) {
        // A JPEG's block length can lead past the end, where substr() would throw.
        return offset < bytes.size() ? std::string(bytes.substr(offset, size)) : std::string();
    });
}

}  // namespace zelk
