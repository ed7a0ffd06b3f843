/*
 * Checks shrink_png with a picture of noise: kept at its size when it fits, scaled to a longest
 * side, and scaled further until the bytes fit. Broken input must give UnsupportedPng.
 */
#include "base/files/shrink_png.h"

#include <gtest/gtest.h>
#include <png.h>

namespace zelk {
namespace {

// Noise, which no format makes small.
std::string noisy_png(uint32_t width, uint32_t height) {
    std::string points(size_t{width} * height * 4, '\xff');
    // A fixed start gives the same picture in every run. The top byte is taken because the low
    // bits of such a generator repeat after few steps.
    uint32_t random = 1;
    for (char& byte : points) byte = static_cast<char>((random = random * 1664525 + 1013904223) >> 24);
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = width;
    image.height = height;
    image.format = PNG_FORMAT_RGBA;
    png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(image);
    std::string png(size, '\0');
    png_image_write_to_memory(&image, png.data(), &size, 0, points.data(), 0, nullptr);
    png.resize(size);
    return png;
}

TEST(ShrinkPng, FitsTheSideAndTheBytes) {
    const std::string png = noisy_png(600, 300);
    auto whole = shrink_png(png, 1000, 10 << 20);
    ASSERT_TRUE(whole);
    EXPECT_EQ(whole->size, (ImageSize{600, 300}));
    auto narrow = shrink_png(png, 200, 10 << 20);
    ASSERT_TRUE(narrow);
    EXPECT_EQ(image_size(narrow->jpeg), (ImageSize{200, 100}));
    auto small = shrink_png(png, 1000, 20'000);
    ASSERT_TRUE(small);
    EXPECT_LE(small->jpeg.size(), 20'000u);
    EXPECT_LT(small->size.width, 600u);

    // The header is still whole here, so the failure comes with the points; the signature alone
    // below fails at the header.
    EXPECT_EQ(shrink_png(png.substr(0, 1000), 100, 1000).error(), "UnsupportedPng");
    EXPECT_EQ(shrink_png("\x89PNG\r\n\x1a\n", 100, 1000).error(), "UnsupportedPng");
}

}  // namespace
}  // namespace zelk
