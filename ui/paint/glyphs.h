#pragma once
#include <cstdint>
#include <vector>

#include "ui/text/face.h"

namespace zelk::ui {

// A glyph as it stands on the pixels of a screen.
struct GlyphPicture {
    int left = 0, top = 0;  // of its first pixel, from the pen on the baseline
    int width = 0, height = 0;
    size_t at = 0;          // in `GlyphSet::coverage`, or in `GlyphSet::colours`
    bool coloured = false;  // premultiplied pixels in place of coverage
};

// The glyphs of a face in one size, made when first painted. Pens stand on whole pixels up and down, and on
// quarters of them sideways: letters keep their distances, and look alike wherever they stand.
class GlyphSet {
public:
    static constexpr int kPhases = 4;
    GlyphSet(const Face& face, float pixels);
    const GlyphPicture& picture(uint16_t glyph, unsigned phase) {
        uint32_t& known = index_[glyph * size_t{kPhases} + phase];
        return known ? pictures_[known - 1] : make(glyph, phase, known);
    }
    std::vector<uint8_t> coverage;
    std::vector<uint32_t> colours;

private:
    const GlyphPicture& make(uint16_t glyph, unsigned phase, uint32_t& known);
    const Face& face_;
    float pixels_;
    std::vector<uint32_t> index_;
    std::vector<GlyphPicture> pictures_;
};

// Kept for the faces and sizes that are in use.
GlyphSet& glyphs_of(const Face& face, float pixels);

}  // namespace zelk::ui
