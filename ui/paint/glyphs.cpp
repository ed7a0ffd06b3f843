/*
 * Turns glyphs into pixels with FreeType and keeps them in sets, one for each face and size.
 * `GlyphSet::number` calls `make` on a first request, which appends the pixels to `coverage` or
 * `colours` and a picture that says where they begin. The map in `sets` owns the sets, so
 * references from `glyphs_of` end when `forget_old_glyphs` clears it.
 */
#include "ui/paint/glyphs.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H

#include <QImage>
#include <algorithm>
#include <cmath>
#include <map>
#include <memory>

namespace zelk::ui {

GlyphSet::GlyphSet(const Face& face, float pixels)
    : id([] {
          // Counted rather than taken from the address, which a later set could get again while a
          // painter still has pictures of the old one.
          static uint64_t made = 0;
          return ++made;
      }()),
      face_(face),
      pixels_(pixels),
      index_(static_cast<size_t>(face.file ? face.file->num_glyphs : 0) * kPhases + kPhases) {}

void GlyphSet::make(uint16_t glyph, unsigned phase) {
    GlyphPicture picture;
    FT_Face file = face_.file;
    // Each way out adds exactly one picture, as `number` takes the new size for its index. A glyph
    // that fails gets an empty one and isn't tried again.
    auto done = [&] { pictures_.push_back(picture); };
    if (face_.pictures) {  // drawn in one size, for all to scale
        if (FT_Load_Glyph(file, glyph, FT_LOAD_COLOR) != 0 ||
            file->glyph->bitmap.pixel_mode != FT_PIXEL_MODE_BGRA)
            return done();
        const FT_Bitmap& map = file->glyph->bitmap;
        // With pixels_ 32 and a y_ppem of 128 the share is 0.25, and a map 136 wide becomes 34.
        float share = pixels_ / static_cast<float>(std::max<int>(file->size->metrics.y_ppem, 1));
        QImage whole(map.buffer, static_cast<int>(map.width), static_cast<int>(map.rows), map.pitch,
                     QImage::Format_ARGB32_Premultiplied);
        QImage image = whole
                           .scaled(std::max(1l, std::lround(static_cast<float>(map.width) * share)),
                                   std::max(1l, std::lround(static_cast<float>(map.rows) * share)),
                                   Qt::IgnoreAspectRatio, Qt::SmoothTransformation)
                           .convertToFormat(QImage::Format_ARGB32_Premultiplied);
        picture = {static_cast<int>(std::lround(static_cast<float>(file->glyph->bitmap_left) * share)),
                   -static_cast<int>(std::lround(static_cast<float>(file->glyph->bitmap_top) * share)),
                   image.width(),
                   image.height(),
                   colours.size(),
                   true};
        for (int y = 0; y < image.height(); y++) {
            auto* row = reinterpret_cast<const uint32_t*>(image.constScanLine(y));
            colours.insert(colours.end(), row, row + image.width());
        }
        return done();
    }
    // In 64ths of a pixel, as a point is a pixel at 72 dpi: 13.5 becomes 864. Set each time, since
    // sets of other sizes use the same file.
    FT_Set_Char_Size(file, 0, std::lround(pixels_ * 64), 72, 72);
    // Only heights are fitted to the pixels, and only where pixels are large enough to show.
    int how = pixels_ < 28 ? FT_LOAD_TARGET_LIGHT : FT_LOAD_NO_HINTING;
    if (FT_Load_Glyph(file, glyph, how | FT_LOAD_NO_BITMAP) != 0 ||
        file->glyph->format != FT_GLYPH_FORMAT_OUTLINE)
        return done();
    FT_Outline& outline = file->glyph->outline;
    if (face_.embolden) FT_Outline_EmboldenXY(&outline, std::lround(pixels_ * 64 / 28), 0);
    if (face_.slant) {
        FT_Matrix lean{0x10000, 0x3300, 0, 0x10000};
        FT_Outline_Transform(&outline, &lean);
    }
    // Phase 3 moves the outline by 48 of 64, three quarters of a pixel.
    FT_Outline_Translate(&outline, static_cast<FT_Pos>(phase * 64 / kPhases), 0);
    if (FT_Render_Glyph(file->glyph, FT_RENDER_MODE_NORMAL) != 0) return done();
    const FT_Bitmap& map = file->glyph->bitmap;
    picture = {file->glyph->bitmap_left,   -file->glyph->bitmap_top, static_cast<int>(map.width),
               static_cast<int>(map.rows), coverage.size(),          false};
    for (unsigned y = 0; y < map.rows; y++) {
        // The pitch may be more than the width; what is kept has no gaps.
        const unsigned char* row = map.buffer + static_cast<ptrdiff_t>(y) * map.pitch;
        coverage.insert(coverage.end(), row, row + map.width);
    }
    return done();
}

namespace {
std::map<std::pair<const Face*, int>, std::unique_ptr<GlyphSet>>& sets() {
    static auto& made = *new std::map<std::pair<const Face*, int>, std::unique_ptr<GlyphSet>>;
    return made;
}
}  // namespace

GlyphSet& glyphs_of(const Face& face, float pixels) {
    // 13.5 and 13.501 both round to 864 and share a set.
    auto& set = sets()[{&face, static_cast<int>(std::lround(pixels * 64))}];
    if (!set) set = std::make_unique<GlyphSet>(face, pixels);
    return *set;
}

void forget_old_glyphs() {
    constexpr size_t kMost = 96;  // sizes: passed while a text grows from frame to frame, say
    if (sets().size() > kMost) sets().clear();
}

}  // namespace zelk::ui
