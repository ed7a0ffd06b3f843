/*
 * Runs image_type() and image_size() over small headers made by hand, most of them for a picture
 * of 258 by 3. Two different bytes in 258 (0x0102) show a wrong byte order at once, and 3 shows
 * swapped sides.
 */
#include "base/files/image_type.h"

#include <gtest/gtest.h>

namespace zelk {
namespace {

using namespace std::string_literals;

TEST(ImageType, KnowsKindAndSizeByTheFirstBytes) {
    struct Case {
        std::string bytes;
        std::string_view type;
        std::optional<ImageSize> size;
    };
    // The s suffix keeps the zero bytes. These 24 bytes are just enough for a size; cut to 20 the
    // type is still known, cut to 7 nothing is.
    std::string png = "\x89PNG\r\n\x1a\n\0\0\0\x0dIHDR\0\0\1\2\0\0\0\3"s;
    // The longest block there is: 0xffff counts its own two bytes and the 0xfffd that follow.
    std::string long_block = "\xff\xe1\xff\xff"s + std::string(0xfffd, 'x');
    for (const Case& c : {
             Case{png, "image/png", ImageSize{258, 3}},
             Case{png.substr(0, 20), "image/png", {}},
             Case{png.substr(0, 7), "", {}},
             Case{png.substr(0, 16) + std::string(8, '\0'), "image/png", {}},
             Case{"GIF89a\2\1\3\0"s, "image/gif", ImageSize{258, 3}},
             Case{"GIF89a\2\1\3"s, "image/gif", {}},
             Case{"\xff\xd8"s + long_block + "\xff\xff\xc2\0\x11\x08\0\3\1\2"s, "image/jpeg",
                  ImageSize{258, 3}},
             Case{"\xff\xd8\xff\xda\0\x08"s, "image/jpeg", {}},
             Case{"RIFF....WEBPVP8 ....\0\0\0\x9d\x01\x2a\2\x41\3\0"s, "image/webp", ImageSize{258, 3}},
             Case{"RIFF....WEBPVP8L....\x2f\x01\x81\0\0"s, "image/webp", ImageSize{258, 3}},
             Case{"RIFF....WEBPVP8X........\1\1\0\2\0\0"s, "image/webp", ImageSize{258, 3}},
             Case{"RIFF....WAVE"s, "", {}},
         }) {
        EXPECT_EQ(image_type(c.bytes), c.type);
        EXPECT_EQ(image_size(c.bytes), c.size) << c.type << " of " << c.bytes.size() << " bytes";
    }
}

}  // namespace
}  // namespace zelk
