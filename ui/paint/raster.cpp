/*
 * Fills the steps of a plan into the pixels of a QImage. For each box to paint, paint makes a plan
 * and cuts the area into bands, and a Raster for each band goes through the same steps in order.
 * Shapes become rows of coverage, put takes the round corners of clips from them, and an ink
 * (Solid, Pixels or Shade) blends the row. Threads share the plan but only read it, while pixels
 * and buffers belong to one band. The plan itself is static, so two calls of paint must not
 * overlap.
 */
#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstring>

#include "base/sync/workers.h"
#include "ui/paint/image_qt.h"
#include "ui/paint/painter.h"
#include "ui/paint/plan.h"
#include "ui/paint/raster_qt.h"

namespace zelk::ui {
namespace {

// What shapes are filled with: each blends some pixels of a row.
struct Solid {
    Pixel colour;
    // The inks have this one signature, for put calls them through a template. A null coverage
    // means that the pixels are covered in full.
    void blend(Pixel* row, int, int, int count, const uint8_t* coverage) const {
        blend_colour(row, count, colour, coverage);
    }
};

// A picture whose first pixel stands at (x0, y0) of the target, with a stride in pixels. Nothing
// checks the bounds here: it must reach over whatever is painted with it.
struct Pixels {
    const Pixel* pixels;
    ptrdiff_t stride;
    int x0, y0;
    void blend(Pixel* row, int x, int y, int count, const uint8_t* coverage) const {
        blend_pixels(row, count, pixels + (y - y0) * stride + (x - x0), coverage);
    }
};

class Shade {
public:
    // The line is laid over the whole shape, not the part in this band; otherwise the colours
    // would jump from band to band.
    Shade(const Gradient& gradient, const PixelBox& box) : line_(gradient_line(gradient, box)) {
        auto part = [](Pixel p, int i) { return static_cast<float>(p >> (8 * i) & 0xff); };
        Pixel from = premultiplied(gradient.from), to = premultiplied(gradient.to);
        for (int i = 0; i < 4; i++) from_[i] = part(from, i), change_[i] = part(to, i) - from_[i];
    }
    void blend(Pixel* row, int x, int y, int count, const uint8_t* coverage) const {
        // A fine pattern in place of rounding: wide, faint gradients would show steps.
        static constexpr float kPattern[4][4] = {
            {0, 8, 2, 10}, {12, 4, 14, 6}, {3, 11, 1, 9}, {15, 7, 13, 5}};
        auto colour = [&](int px) {
            float t = std::clamp(
                line_.start + line_.across * static_cast<float>(px) + line_.down * static_cast<float>(y),
                0.0f, 1.0f);
            // Adds between 0.03 and 0.97 before the cast cuts the fraction off. A value of 100.25
            // becomes 101 in 4 of 16 pixels and 100 in the others, while 255 can't reach 256. The
            // four channels get the same amount, so no colour rises above its opacity.
            float more = (kPattern[y & 3][px & 3] + 0.5f) / 16;
            Pixel mixed = 0;
            for (int k = 0; k < 4; k++)
                mixed |= static_cast<Pixel>(from_[k] + change_[k] * t + more) << (8 * k);
            return mixed;
        };
        // If the gradient doesn't change along the row, colours repeat every four pixels with the
        // pattern. The first four are computed and copied, and later pieces use them again: 64 is
        // a multiple of 4, so the pattern stays in step.
        const bool even = std::abs(line_.across) < 1e-6f;  // all along the row, but for the pattern
        std::array<Pixel, 64> colours;
        for (int done = 0; done < count;) {
            int some = std::min<int>(count - done, colours.size());
            if (!even || done == 0)
                for (int i = 0; i < some; i++)
                    colours[static_cast<size_t>(i)] =
                        even && i >= 4 ? colours[static_cast<size_t>(i & 3)] : colour(x + done + i);
            blend_pixels(row + done, some, colours.data(), coverage ? coverage + done : nullptr);
            done += some;
        }
    }

private:
    GradientLine line_;
    float from_[4], change_[4];
};

// One table of 256 entries for each lightness from 0 to 3, made at the first call; C++ sees to it
// that threads don't make them twice. 0 and 255 stay what they are, so just the soft edges of
// letters change.
const uint8_t* edges_for(Colour text) {
    static const auto tables = [] {
        std::array<std::array<uint8_t, 256>, 4> made{};
        for (size_t i = 0; i < made.size(); i++)
            for (size_t share = 0; share < 256; share++)
                made[i][share] = static_cast<uint8_t>(
                    std::pow(static_cast<float>(share) / 255, edge_power(static_cast<int>(i))) * 255 + 0.5f);
        return made;
    }();
    return tables[static_cast<size_t>(lightness(text))].data();
}

// Fills the steps of a plan into one area. Several do it at once, each in its own.
class Raster {
public:
    // The constructor does the whole work. `pixels` is pixel (0, 0) of the target and not of the
    // area, and the stride counts pixels, not bytes. The area must lie inside the target, as
    // everything written is cut to it alone.
    Raster(const Plan& plan, Pixel* pixels, ptrdiff_t stride, const PixelBox& area)
        : plan_(plan), pixels_(pixels), stride_(stride), clip_(area) {
        for (const Plan::Step& step : plan.steps) std::visit([this](const auto& s) { draw(s); }, step);
    }

private:
    void draw(const Plan::Fill& s) { fill(s.shape, Solid{s.colour}); }
    void draw(const Plan::Shade& s) {
        if (!s.shape.box.cut(clip_).empty()) fill(s.shape, Shade(s.gradient, s.shape.box));
    }
    void draw(const Plan::Ring& s) {
        around(s.shape.box, s.hole, Solid{s.colour},
               [&](int y, int x0, int x1, uint8_t* out) { s.shape.row(y, x0, x1, out); });
    }
    void draw(const Plan::Soft& s) {
        around(s.place, s.hole, Solid{s.colour}, [&](int y, int x0, int x1, uint8_t* out) {
            s.soft->row(s.place.width(), s.place.height(), y - s.place.y0, x0 - s.place.x0, x1 - s.place.x0,
                        out);
        });
    }
    void draw(const Plan::Picture& s) {
        fill(s.shape, Pixels{reinterpret_cast<const Pixel*>(s.image.constBits()), s.image.bytesPerLine() / 4,
                             s.x, s.y});
    }
    void draw(const Plan::Covered& s) {
        const Coverage& all = *s.part.coverage;
        const Solid ink{s.colour};
        // The coverage counts in places of its own, and part.x and part.y move it onto the screen.
        // The clip is moved the other way to find the rows that are needed.
        const int first = std::max(all.place.y0, clip_.y0 - s.part.y);
        const int end = std::min(all.place.y1, clip_.y1 - s.part.y);
        for (int row = first; row < end; row++) {
            const auto at = static_cast<size_t>(row - all.place.y0);
            // row_begins holds one entry more than there are rows, so the last row finds its end
            // as well.
            for (uint32_t i = all.row_begins[at]; i < all.row_begins[at + 1]; i++) {
                const Coverage::Span& span = all.spans[i];
                const int left = span.x0 + s.part.x, from = std::max(left, clip_.x0);
                const int to = std::min(span.x1 + s.part.x, clip_.x1);
                if (from >= to) continue;
                // A span that is covered in full has no shares stored. For others the start moves
                // along with the clip: a span from 10 in a clip from 13 begins at its fourth
                // share.
                put(row + s.part.y, from, to, ink,
                    span.at == Coverage::kAll ? nullptr : all.shares.data() + span.at + (from - left));
            }
        }
    }
    void draw(const Plan::Stencil& s) {
        PixelBox seen = s.place.cut(clip_);
        for (int y = seen.y0; y < seen.y1; y++)
            put(y, seen.x0, seen.x1, Solid{s.colour},
                s.mask->coverage.data() + static_cast<ptrdiff_t>(y - s.place.y0) * s.mask->width +
                    (seen.x0 - s.place.x0));
    }

    void draw(const Plan::Glyphs& s) {
        if (s.place.cut(clip_).empty()) return;
        const Solid ink{premultiplied(s.colour)};
        const uint8_t* edges = edges_for(s.colour);
        for (size_t i = s.first; i < s.last; i++) {
            const Plan::GlyphAt& at = plan_.glyphs[i];
            const GlyphPicture& picture = s.set->pictures()[at.number];
            PixelBox seen = PixelBox{at.x, at.y, at.x + picture.width, at.y + picture.height}.cut(clip_);
            if (seen.empty()) continue;
            if (picture.coloured) {
                // A glyph with colours of its own is painted like a picture; the text's colour has
                // no part in it.
                Pixels pixels{s.set->colours.data() + picture.at, picture.width, at.x, at.y};
                for (int row = seen.y0; row < seen.y1; row++) put(row, seen.x0, seen.x1, pixels, nullptr);
                continue;
            }
            const uint8_t* coverage = s.set->coverage.data() + picture.at +
                                      static_cast<ptrdiff_t>(seen.y0 - at.y) * picture.width +
                                      (seen.x0 - at.x);
            uint8_t* line = room(coverage_, seen.width());
            for (int row = seen.y0; row < seen.y1; row++, coverage += picture.width) {
                // The set's coverage is shared by the threads, so the corrected edges go into this
                // raster's own buffer.
                for (int k = 0; k < seen.width(); k++) line[k] = edges[coverage[k]];
                put(row, seen.x0, seen.x1, ink, line);
            }
        }
    }

    void draw(const Plan::Clip& s) {
        // How many round clips there are is noted too, so that End can drop those added since. A
        // square clip costs no more than a smaller clip_, a round one has to be taken from the
        // rows in put.
        open_.push_back({clip_, rounds_.size()});
        clip_ = clip_.cut(s.shape.box);
        if (!s.shape.square()) rounds_.push_back(s.shape);
    }

    void draw(const Plan::Group& s) {
        open_.push_back({clip_, rounds_.size()});
        clip_ = clip_.cut(s.place);
        // Without `below` the End treats the group like a clip. That is enough, since nothing can
        // be painted in an empty clip.
        if (clip_.empty()) return;
        Open& group = open_.back();
        group.below = pixels_, group.below_stride = stride_, group.opacity = s.opacity, group.place = clip_;
        // New pixels are zero and thus transparent. If nested groups make open_ grow, its entries
        // are moved and `own` keeps its memory, so pixels_ still points to the right place.
        group.own.resize(static_cast<size_t>(clip_.width()) * static_cast<size_t>(clip_.height()));
        // Round clips from outside wait until the group is blended as one. Applied to its contents
        // as well, they would cut a corner twice and leave a quarter where half belongs.
        group.outer = std::exchange(rounds_, {});  // the group is cut as a whole
        stride_ = clip_.width();
        // Set back so that places on the screen can still be used: pixels_ + y * stride_ + x is
        // the first pixel of `own` for the clip's first corner.
        pixels_ = group.own.data() - clip_.y0 * stride_ - clip_.x0;
    }

    void draw(const Plan::End&) {
        Open group = std::move(open_.back());
        open_.pop_back();
        if (!group.below) {
            rounds_.resize(group.rounds);
        } else {
            // Clips, pixels and stride of what lies below have to be back before the fill, as put
            // writes through them.
            rounds_ = std::move(group.outer);
            pixels_ = group.below, stride_ = group.below_stride;
            // An opacity of 0.6 becomes 153 of 255. The pixels are premultiplied, so the share
            // applies to their opacity and colours alike.
            const auto share = static_cast<uint32_t>(group.opacity * 255 + 0.5f);
            for (Pixel& pixel : group.own) pixel = times(pixel, share);
            clip_ = group.place;
            fill(RoundBox(clip_, {}, 1), Pixels{group.own.data(), clip_.width(), clip_.x0, clip_.y0});
        }
        clip_ = group.clip;
    }

    template <typename Ink>
    void fill(const RoundBox& shape, const Ink& ink) {
        // Each row falls into up to three parts: two ends that may touch round corners and need
        // coverage, and a middle that is blended in full. `right` is held at or after `left`, so
        // no pixel of a narrow shape is painted twice.
        const PixelBox seen = shape.box.cut(clip_);
        for (int y = seen.y0; y < seen.y1; y++) {
            int left = std::clamp(shape.box.x0 + shape.left_part(y), seen.x0, seen.x1);
            int right = std::clamp(shape.box.x1 - shape.right_part(y), left, seen.x1);
            auto edge = [&](int x0, int x1) {
                if (x0 >= x1) return;
                shape.row(y, x0, x1, room(coverage_, x1 - x0));
                put(y, x0, x1, ink, coverage_.data());
            };
            edge(seen.x0, left);
            if (left < right) put(y, left, right, ink, nullptr);
            edge(right, seen.x1);
        }
    }

    // What lies in the area but outside the hole. `row` gives the coverage without it.
    template <typename Ink, typename Row>
    void around(const PixelBox& area, const RoundBox& hole, const Ink& ink, Row row) {
        const PixelBox seen = area.cut(clip_);
        if (seen.empty()) return;
        auto part = [&](int y, int x0, int x1, bool beside) {
            if (x0 >= x1) return;
            uint8_t* coverage = room(coverage_, x1 - x0);
            row(y, x0, x1, coverage);
            // Outside the hole's box there is nothing to take away. Inside, the coverage is
            // lowered by the hole's: 200 with a hole of 128 leaves 200 * 127 / 255 = 99.
            int from = std::max(x0, hole.box.x0), to = std::min(x1, hole.box.x1);
            if (beside && from < to) {
                uint8_t* cut = room(cut_, to - from);
                hole.row(y, from, to, cut);
                for (int x = from; x < to; x++)
                    coverage[x - x0] = static_cast<uint8_t>(coverage[x - x0] * (255 - cut[x - from]) / 255);
            }
            put(y, x0, x1, ink, coverage);
        };
        for (int y = seen.y0; y < seen.y1; y++) {
            if (y < hole.box.y0 || y >= hole.box.y1) {
                part(y, seen.x0, seen.x1, false);
                continue;
            }
            // Between `left` and `right` the hole covers its row in full, so those pixels are
            // skipped. Just the two sides are worked out, including the hole's round corners.
            int left = std::clamp(hole.box.x0 + hole.left_part(y), seen.x0, seen.x1);
            int right = std::clamp(hole.box.x1 - hole.right_part(y), left, seen.x1);
            part(y, seen.x0, left, true);
            part(y, right, seen.x1, true);
        }
    }

    // Every pixel comes through here: the round corners of clips are taken away.
    template <typename Ink>
    void put(int y, int x0, int x1, const Ink& ink, const uint8_t* coverage) {
        for (const RoundBox& round : rounds_) {
            // A row that keeps clear of the round corners needs no cutting, which spares most of
            // the work inside a large clip. clip_ has already cut it to the clip's box.
            if (x0 >= round.box.x0 + round.left_part(y) && x1 <= round.box.x1 - round.right_part(y)) continue;
            uint8_t* cut = room(clipped_, x1 - x0);
            // From the second cut on, coverage is the buffer clipped_ itself: room returns the
            // same memory for the same count. Writing the next corner there would lose the first,
            // so it goes into cut_, which `around` no longer needs by now.
            if (coverage == cut) {  // several round clips at once
                uint8_t* more = room(cut_, x1 - x0);
                round.row(y, x0, x1, more);
                for (int i = 0; i < x1 - x0; i++) cut[i] = static_cast<uint8_t>(cut[i] * more[i] / 255);
                continue;
            }
            round.row(y, x0, x1, cut);
            if (coverage)
                for (int i = 0; i < x1 - x0; i++) cut[i] = static_cast<uint8_t>(cut[i] * coverage[i] / 255);
            coverage = cut;
        }
        ink.blend(pixels_ + y * stride_ + x0, x0, y, x1 - x0, coverage);
    }

    // The buffer grows but doesn't shrink, and what it held before is still in it, so callers must
    // write each value they read. A pointer from here is void once the same buffer has to grow.
    static uint8_t* room(std::vector<uint8_t>& buffer, int count) {
        if (buffer.size() < static_cast<size_t>(count)) buffer.resize(static_cast<size_t>(count));
        return buffer.data();
    }

    // What End brings back. The fields from `below` on are filled for a group with pixels of its
    // own; a null `below` marks a clip or an empty group.
    struct Open {
        PixelBox clip;
        size_t rounds;
        Pixel* below = nullptr;  // of a group that is painted apart
        ptrdiff_t below_stride = 0;
        float opacity = 1;
        PixelBox place;
        std::vector<Pixel> own;
        std::vector<RoundBox> outer;
    };
    const Plan& plan_;
    Pixel* pixels_;
    ptrdiff_t stride_;
    PixelBox clip_;
    std::vector<RoundBox> rounds_;
    std::vector<Open> open_;
    // Three buffers, because they are in use together: coverage_ for the row of a shape, cut_ for
    // a hole or a further round clip, clipped_ for the row after the first one.
    std::vector<uint8_t> coverage_, cut_, clipped_;
};

}  // namespace

void paint(const Canvas& canvas, QImage& target, float scale, const std::vector<Box>& where) {
    // bits() copies an image that shares its pixels with another. It is called once, before
    // threads start, so they all write to the same memory. The pixels must be premultiplied and 32
    // bits wide.
    auto* pixels = reinterpret_cast<Pixel*>(target.bits());
    const ptrdiff_t stride = target.bytesPerLine() / 4;
    static Plan plan;
    for (const Box& box : where) {
        // Rounds outwards, so that a pixel touched in part is painted anew as a whole: 3 to 7 at
        // scale 1.25 is 3.75 to 8.75 and becomes 3 to 9.
        PixelBox area{static_cast<int>(std::floor(box.x * scale)),
                      static_cast<int>(std::floor(box.y * scale)),
                      static_cast<int>(std::ceil((box.x + box.width) * scale)),
                      static_cast<int>(std::ceil((box.y + box.height) * scale))};
        area = area.cut({0, 0, target.width(), target.height()});
        if (area.empty()) continue;
        make_plan(canvas, scale, area, plan);
        // Most windows begin with a ground of their own.
        const auto* ground = plan.steps.empty() ? nullptr : std::get_if<Plan::Fill>(&plan.steps.front());
        // Steps are blended over what is there, so old pixels have to go first. That can be left
        // out if the first step is an opaque, square fill over the whole area, as it hides them
        // anyway.
        const bool clear = !ground || ground->colour >> 24 != 255 || !ground->shape.square() ||
                           ground->shape.box.cut(area) != area;
        // A large area in bands, by several threads, and one with thousands of things: one alone would be
        // late for the screen's next picture.
        constexpr int kWorthAThread = 1'000'000, kStep = 400;  // pixels; a step is worth so many
        // An area of 100 by 100 with 5000 steps comes to 10,000 + 2,000,000 and gets two bands if
        // there are two processors. One of 3840 by 2160 reaches the limit of eight, or as many as
        // there are processors.
        const int work = area.width() * area.height() + static_cast<int>(plan.steps.size()) * kStep;
        const int bands =
            std::clamp(work / kWorthAThread, 1, static_cast<int>(std::min(processor_count(), 8u)));
        auto paint_band = [&](unsigned number) {
            PixelBox band = area;
            // A band ends by the same formula by which the next begins, so there are no gaps or
            // overlaps: 100 rows in three bands are cut at 33 and 66.
            band.y0 = area.y0 + area.height() * static_cast<int>(number) / bands;
            band.y1 = area.y0 + area.height() * static_cast<int>(number + 1) / bands;
            for (int y = band.y0; clear && y < band.y1; y++)
                std::fill_n(pixels + y * stride + band.x0, band.width(), 0);
            Raster(plan, pixels, stride, band);
        };
        if (bands == 1) {
            paint_band(0);
        } else {
            // Each worker takes the next free band until none is left. `next` and paint_band live
            // on this stack, so run_workers must not return before the workers are done.
            std::atomic<int> next = 0;
            run_workers(static_cast<unsigned>(bands), [&](unsigned) {
                for (int band = next++; band < bands; band = next++) paint_band(static_cast<unsigned>(band));
            });
        }
    }
}

Image picture_of(const Canvas& canvas, float width, float height, float scale) {
    QImage image(static_cast<int>(std::ceil(width * scale)), static_cast<int>(std::ceil(height * scale)),
                 QImage::Format_ARGB32_Premultiplied);
    // No picture comes of a size of zero or one too large for memory. Otherwise the pixels of a
    // new QImage are undefined until paint, with a box over the whole of it, has cleared or
    // covered them.
    if (image.isNull()) return {};
    paint(canvas, image, scale, {{0, 0, width, height}});
    return image_of(std::move(image));
}

}  // namespace zelk::ui
