#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace zelk {

// "image/png", "image/jpeg", "image/gif" or "image/webp" by the first bytes; empty for anything else.
std::string_view image_type(std::string_view bytes);

struct ImageSize {
    uint32_t width{}, height{};
    bool operator==(const ImageSize&) const = default;
};
std::optional<ImageSize> image_size(std::string_view bytes);

// The same for an image that is not read as a whole: `read` gives the bytes from an offset on, fewer at the
// end. It is asked for 30 bytes, and for 9 at each marker of a JPEG.
std::optional<ImageSize> image_size(const std::function<std::string(uint64_t offset, size_t size)>& read);

}  // namespace zelk
