#pragma once
#include <cstdint>

#include "ui/look.h"

struct FT_FaceRec_;
struct hb_font_t;

namespace zelk::ui {

// One font file, for shaping and for painters. Faces live as long as the process, so plain pointers do.
struct Face {
    FT_FaceRec_* file = nullptr;
    hb_font_t* shaper = nullptr;  // in units of the font: one serves all sizes
    float unit = 1;               // of an em
    float ascent = 1, descent = 0.25f;
    float underline = 0.1f, stroke = 0.05f,
          strike = 0.3f;    // below the baseline, how thick, above the baseline
    bool pictures = false;  // letters in their own colours
    bool mono = false;
    bool slant = false, embolden = false;  // drawn so, because the family has no such file
};

// All measures but `unit` are shares of the size.
const Face& face_of(Font font, Weight weight, Slant slant);
// For a letter that the chosen face lacks; null when no font has it.
const Face* fallback_for(char32_t letter, Weight weight, Slant slant);
bool has_letter(const Face& face, char32_t letter);

}  // namespace zelk::ui
