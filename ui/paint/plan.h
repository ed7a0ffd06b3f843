#pragma once
#include <QImage>
#include <memory>
#include <variant>
#include <vector>

#include "ui/paint/blend.h"
#include "ui/paint/canvas.h"
#include "ui/paint/coverage.h"
#include "ui/paint/glyphs.h"
#include "ui/paint/masks.h"
#include "ui/paint/round_box.h"

namespace zelk::ui {

// What a canvas comes to on the pixels of a screen. All that may look different from painter to painter is
// decided here: where edges lie, which glyphs, how large an image is. Painters only fill.
struct Plan {
    struct Fill {
        RoundBox shape;
        Pixel colour;
    };
    struct Shade {
        RoundBox shape;
        Gradient gradient;
    };
    struct Ring {  // what lies between the two
        RoundBox shape, hole;
        Pixel colour;
    };
    struct Soft {        // a shadow, but not below its box
        PixelBox place;  // with all that it reaches
        std::shared_ptr<const SoftBox> soft;
        float radius, blur;
        RoundBox hole;
        Pixel colour;
    };
    struct Glyphs {
        GlyphSet* set;
        size_t first, last;  // in `glyphs`
        PixelBox place;      // of them all
        Colour colour;
    };
    struct Stencil {
        PixelBox place;
        std::shared_ptr<const Mask> mask;
        Pixel colour;
    };
    struct Covered {  // by a path
        Coverings::Part part;
        Pixel colour;
    };
    struct Picture {
        RoundBox shape;
        QImage image;
        int x, y;  // of the image's first pixel
    };
    struct Clip {  // until the matching End
        RoundBox shape;
    };
    struct Group {  // until the matching End
        PixelBox place;
        float opacity;
    };
    struct End {};
    using Step = std::variant<Fill, Shade, Ring, Soft, Glyphs, Stencil, Covered, Picture, Clip, Group, End>;

    struct GlyphAt {
        int x, y;         // of its first pixel
        uint32_t number;  // in the set
    };
    std::vector<Step> steps;
    std::vector<GlyphAt> glyphs;
};

// Only what touches the area. What the plan points to stays until the next one is made.
void make_plan(const Canvas& canvas, float scale, const PixelBox& area, Plan& plan);

// How far along the gradient a pixel lies: start + across * x + down * y, cut to 0 and 1.
struct GradientLine {
    float start, across, down;
};
GradientLine gradient_line(const Gradient& gradient, const PixelBox& box);

// Light letters on a dark ground look thinner than they are when their edges are mixed as numbers: coverage
// to this power gives them back what they lose. Texts have a lightness from 0 to 3.
int lightness(Colour text);
float edge_power(int lightness);

}  // namespace zelk::ui
