#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "ui/colour.h"

namespace zelk::ui {

enum class Fit : uint8_t { contain, cover, stretch };

// Pixels ready to be painted; copies share them, the last one frees them. May be made on any thread.
class Image {
public:
    struct Pixels;
    Image() = default;
    explicit Image(std::shared_ptr<const Pixels> pixels) : pixels_(std::move(pixels)) {}

    // PNG, JPEG, GIF (its first picture), WebP, BMP, ICO, TIFF, SVG. `longest` keeps huge pictures small: at
    // most that many pixels on the longer side. Fails with NotAnImage.
    static Result<Image> decode(std::string_view file_content, int longest = 8192);
    // Rows of blue, green, red, opacity, a byte each, premultiplied.
    static Image from_bgra(int width, int height, std::string_view pixels);
    // The pictures over each other, the first at the back, in a square of that many pixels.
    static Image layered(const std::vector<Image>& layers, int size);
    std::string png() const;

    int width() const;
    int height() const;
    explicit operator bool() const { return pixels_ != nullptr; }
    const Pixels* pixels() const { return pixels_.get(); }
    long shared_by() const { return pixels_.use_count(); }

private:
    std::shared_ptr<const Pixels> pixels_;
};

}  // namespace zelk::ui
