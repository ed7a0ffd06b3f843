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
    : face_(face),
      pixels_(pixels),
      index_(static_cast<size_t>(face.file ? face.file->num_glyphs : 0) * kPhases + kPhases) {}

const GlyphPicture& GlyphSet::make(uint16_t glyph, unsigned phase, uint32_t& known) {
    GlyphPicture picture;
    FT_Face file = face_.file;
    auto done = [&]() -> const GlyphPicture& {
        pictures_.push_back(picture);
        known = static_cast<uint32_t>(pictures_.size());
        return pictures_.back();
    };
    if (face_.pictures) {  // drawn in one size, for all to scale
        if (FT_Load_Glyph(file, glyph, FT_LOAD_COLOR) != 0 ||
            file->glyph->bitmap.pixel_mode != FT_PIXEL_MODE_BGRA)
            return done();
        const FT_Bitmap& map = file->glyph->bitmap;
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
    FT_Outline_Translate(&outline, static_cast<FT_Pos>(phase * 64 / kPhases), 0);
    if (FT_Render_Glyph(file->glyph, FT_RENDER_MODE_NORMAL) != 0) return done();
    const FT_Bitmap& map = file->glyph->bitmap;
    picture = {file->glyph->bitmap_left,   -file->glyph->bitmap_top, static_cast<int>(map.width),
               static_cast<int>(map.rows), coverage.size(),          false};
    for (unsigned y = 0; y < map.rows; y++) {
        const unsigned char* row = map.buffer + static_cast<ptrdiff_t>(y) * map.pitch;
        coverage.insert(coverage.end(), row, row + map.width);
    }
    return done();
}

GlyphSet& glyphs_of(const Face& face, float pixels) {
    static auto& sets = *new std::map<std::pair<const Face*, int>, std::unique_ptr<GlyphSet>>;
    constexpr size_t kMost = 96;
    auto key = std::pair(&face, static_cast<int>(std::lround(pixels * 64)));
    auto known = sets.find(key);
    if (known == sets.end()) {
        if (sets.size() >= kMost) sets.clear();  // while a text grows from frame to frame, say
        known = sets.emplace(key, std::make_unique<GlyphSet>(face, pixels)).first;
    }
    return *known->second;
}

}  // namespace zelk::ui
