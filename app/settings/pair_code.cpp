/*
 * Turns a text into a picture of its QR code, black on white with a quiet margin, ready to be
 * shown as an image.
 */
#include "app/settings/pair_code.h"

#include <qrencode.h>

#include <memory>

#include "base/free_with.h"

namespace zelk::app {

ui::Image pair_code(const std::string& text) {
    constexpr int kDot = 8, kMargin = 4;  // pixels, and dots of white around
    const std::unique_ptr<QRcode, FreeWith<QRcode_free>> code(
        QRcode_encodeString8bit(text.c_str(), 0, QR_ECLEVEL_M));
    // The encoder gives null when it fails, for instance on empty text or text too long for a QR
    // code; the caller then gets an empty image.
    if (!code) return {};
    // A code 21 dots wide gives (21 + 8) * 8 = 232 pixels a side.
    const int side = (code->width + 2 * kMargin) * kDot;
    std::string pixels(static_cast<size_t>(side * side) * 4, '\xff');
    for (int y = 0; y < side; ++y)
        for (int x = 0; x < side; ++x) {
            // Pixels 0 to 31 give -4 to -1, the margin; pixel 32 is dot 0.
            const int column = x / kDot - kMargin, row = y / kDot - kMargin;
            if (column < 0 || row < 0 || column >= code->width || row >= code->width ||
                !(code->data[row * code->width + column] & 1))
                continue;
            // Blackens three bytes of the four; the alpha byte stays 0xff, so the dot is opaque.
            pixels.replace(static_cast<size_t>(y * side + x) * 4, 3, 3, '\0');
        }
    return ui::Image::from_bgra(side, side, pixels);
}

}  // namespace zelk::app
