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
    // Where the glyph's picture stands in `pictures`.
    uint32_t number(uint16_t glyph, unsigned phase) {
        uint32_t& known = index_[glyph * size_t{kPhases} + phase];
        if (!known) make(glyph, phase), known = static_cast<uint32_t>(pictures_.size());
        return known - 1;
    }
    const std::vector<GlyphPicture>& pictures() const { return pictures_; }
    std::vector<uint8_t> coverage;
    std::vector<uint32_t> colours;
    const uint64_t id;  // no other set ever has it

private:
    void make(uint16_t glyph, unsigned phase);
    const Face& face_;
    float pixels_;
    std::vector<uint32_t> index_;
    std::vector<GlyphPicture> pictures_;
};

// Kept until many others were made, and at least until the next `forget_old_glyphs`.
GlyphSet& glyphs_of(const Face& face, float pixels);
void forget_old_glyphs();

}  // namespace zelk::ui
