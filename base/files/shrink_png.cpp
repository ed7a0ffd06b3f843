/*
 * Turns a PNG into a JPEG that keeps to a longest side and a number of bytes. The PNG is decoded
 * once into plain RGB points; from these shrink_png makes a scaled copy, encodes it and looks at
 * its size, and repeats this with a smaller copy while the result is too big. libpng and libjpeg
 * do the coding, and their failures come back as UnsupportedPng and CannotFit.
 */
#include "base/files/shrink_png.h"

#include <jpeglib.h>
#include <png.h>

#include <algorithm>
#include <cmath>
#include <csetjmp>
#include <cstdio>
#include <cstdlib>
#include <vector>

namespace zelk {
namespace {

constexpr uint64_t kMostPixels = 100'000'000;
constexpr int kQuality = 85;

struct Picture {
    ImageSize size;
    std::vector<uint8_t> colours;  // red, green and blue of each point, row by row
};

Result<Picture> read_png(std::string_view bytes) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    if (!png_image_begin_read_from_memory(&image, bytes.data(), bytes.size())) return fail("UnsupportedPng");
    Picture picture{{image.width, image.height}, {}};
    // Looked at before the points get their memory, three bytes for each. The product is taken in
    // 64 bits: 65536 × 65536 would be 0 in 32.
    if (uint64_t{image.width} * image.height > kMostPixels) {
        png_image_free(&image);
        return fail("CannotFit");
    }
    image.format = PNG_FORMAT_RGB;
    picture.colours.resize(PNG_IMAGE_SIZE(image));
    // The format has no alpha, so libpng needs a colour to blend see-through points with.
    const png_color white{255, 255, 255};
    if (!png_image_finish_read(&image, &white, picture.colours.data(), 0, nullptr))
        return fail("UnsupportedPng");
    return picture;
}

// Each point is the mean of those that it stands for.
Picture scaled(const Picture& from, ImageSize to) {
    Picture out{to, std::vector<uint8_t>(size_t{to.width} * to.height * 3)};
    const uint64_t width = from.size.width, height = from.size.height;
    for (uint64_t y = 0; y < to.height; ++y) {
        // The rows that this one stands for, without the last. From 5 rows to 3 these are 0–1, 1–3
        // and 3–5, so that none is left out or used twice. At least one row is taken, which keeps
        // the division below from being by zero.
        const uint64_t top = y * height / to.height, bottom = std::max((y + 1) * height / to.height, top + 1);
        for (uint64_t x = 0; x < to.width; ++x) {
            const uint64_t left = x * width / to.width,
                           right = std::max((x + 1) * width / to.width, left + 1);
            uint64_t sums[3] = {};
            for (uint64_t row = top; row < bottom; ++row) {
                const uint8_t* point = &from.colours[(row * width + left) * 3];
                for (uint64_t i = left; i < right; ++i)
                    for (uint64_t& sum : sums) sum += *point++;
            }
            uint8_t* point = &out.colours[(y * to.width + x) * 3];
            for (uint64_t sum : sums)
                *point++ = static_cast<uint8_t>(sum / ((bottom - top) * (right - left)));
        }
    }
    return out;
}

// The library leaves by longjmp when it fails: nothing here has a destructor.
struct JpegFailure {
    jpeg_error_mgr manager;
    std::jmp_buf way_out;
};
// libjpeg's error_exit must not return. The cast holds because `manager` is the first member of
// JpegFailure, so both have the same address.
void leave(j_common_ptr codec) { std::longjmp(reinterpret_cast<JpegFailure*>(codec->err)->way_out, 1); }

bool write_jpeg(const uint8_t* colours, ImageSize size, unsigned char** out, unsigned long* out_size) {
    jpeg_compress_struct codec;
    JpegFailure failure;
    codec.err = jpeg_std_error(&failure.manager);
    failure.manager.error_exit = leave;
    if (setjmp(failure.way_out)) {
        jpeg_destroy_compress(&codec);
        return false;
    }
    jpeg_create_compress(&codec);
    jpeg_mem_dest(&codec, out, out_size);
    codec.image_width = size.width;
    codec.image_height = size.height;
    codec.input_components = 3;
    codec.in_color_space = JCS_RGB;
    jpeg_set_defaults(&codec);
    jpeg_set_quality(&codec, kQuality, TRUE);
    jpeg_start_compress(&codec, TRUE);
    // The library moves next_scanline on with the row that it is given.
    while (codec.next_scanline < codec.image_height) {
        auto* row = const_cast<JSAMPROW>(colours + size_t{codec.next_scanline} * size.width * 3);
        jpeg_write_scanlines(&codec, &row, 1);
    }
    jpeg_finish_compress(&codec);
    jpeg_destroy_compress(&codec);
    return true;
}

Result<std::string> to_jpeg(const Picture& picture) {
    // Given a null pointer, jpeg_mem_dest allocates the buffer itself, and it is for the caller to
    // release it with free().
    unsigned char* bytes = nullptr;
    unsigned long size = 0;
    const bool written = write_jpeg(picture.colours.data(), picture.size, &bytes, &size);
    std::string jpeg;
    if (written) jpeg.assign(reinterpret_cast<char*>(bytes), size);
    std::free(bytes);
    if (!written) return fail("CannotFit");
    return jpeg;
}

}  // namespace

Result<SmallerImage> shrink_png(std::string_view png, uint32_t most_side, size_t most_bytes) {
    const Picture whole = TRY(read_png(png));
    double part = std::min(1.0, double(most_side) / std::max(whole.size.width, whole.size.height));
    // Each try has 0.7 times the sides of the last, about half its points; the eighth is at 0.08
    // of the first.
    for (int tries = 0; tries < 8; ++tries, part *= 0.7) {
        // A long, thin picture must not lose its short side: 1000 × 4 at a tenth would be 100 × 0.
        const ImageSize size{std::max(uint32_t(whole.size.width * part), 1u),
                             std::max(uint32_t(whole.size.height * part), 1u)};
        // Scaled from the whole picture each time, so that the blur of one try doesn't add to the
        // next. A failed encoding ends the call; only a result that is too big leads to another
        // try.
        auto jpeg = TRY(to_jpeg(size == whole.size ? whole : scaled(whole, size)));
        if (jpeg.size() <= most_bytes) return SmallerImage{std::move(jpeg), size};
    }
    return fail("CannotFit");
}

}  // namespace zelk
