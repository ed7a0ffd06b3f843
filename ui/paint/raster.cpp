#include <QPainter>
#include <QPainterPath>
#include <algorithm>
#include <cmath>
#include <cstring>

#include "ui/paint/blend.h"
#include "ui/paint/extent.h"
#include "ui/paint/glyphs.h"
#include "ui/paint/image_qt.h"
#include "ui/paint/masks.h"
#include "ui/paint/painter.h"
#include "ui/paint/raster_qt.h"
#include "ui/text/shaped.h"

namespace zelk::ui {
namespace {

// What shapes are filled with: each blends some pixels of a row.
struct Solid {
    Pixel colour;
    void blend(Pixel* row, int, int, int count, const uint8_t* coverage) const {
        blend_colour(row, count, colour, coverage);
    }
};

struct Picture {
    const Pixel* pixels;
    ptrdiff_t stride;
    int x0, y0;
    void blend(Pixel* row, int x, int y, int count, const uint8_t* coverage) const {
        blend_pixels(row, count, pixels + (y - y0) * stride + (x - x0), coverage);
    }
};

class Shade {
public:
    Shade(const Gradient& gradient, const PixelBox& box) {
        float angle = gradient.angle * static_cast<float>(M_PI) / 180, dx = std::sin(angle),
              dy = -std::cos(angle);
        float length =
            std::abs(dx) * static_cast<float>(box.width()) + std::abs(dy) * static_cast<float>(box.height());
        float span = std::max(gradient.to_at - gradient.from_at, 1e-4f) * std::max(length, 1.0f);
        across_ = dx / span, down_ = dy / span;
        float cx = static_cast<float>(box.x0 + box.x1 - 1) / 2,
              cy = static_cast<float>(box.y0 + box.y1 - 1) / 2;
        start_ = (0.5f - gradient.from_at) * length / span - cx * across_ - cy * down_;
        auto part = [](Pixel p, int i) { return static_cast<float>(p >> (8 * i) & 0xff); };
        Pixel from = premultiplied(gradient.from), to = premultiplied(gradient.to);
        for (int i = 0; i < 4; i++) from_[i] = part(from, i), change_[i] = part(to, i) - from_[i];
    }
    void blend(Pixel* row, int x, int y, int count, const uint8_t* coverage) const {
        // A fine pattern in place of rounding: wide, faint gradients would show steps.
        static constexpr float kPattern[4][4] = {
            {0, 8, 2, 10}, {12, 4, 14, 6}, {3, 11, 1, 9}, {15, 7, 13, 5}};
        auto colour = [&](int px) {
            float t = std::clamp(start_ + across_ * static_cast<float>(px) + down_ * static_cast<float>(y),
                                 0.0f, 1.0f);
            float more = (kPattern[y & 3][px & 3] + 0.5f) / 16;
            Pixel mixed = 0;
            for (int k = 0; k < 4; k++)
                mixed |= static_cast<Pixel>(from_[k] + change_[k] * t + more) << (8 * k);
            return mixed;
        };
        const bool even = std::abs(across_) < 1e-6f;  // all along the row, but for the pattern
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
    float start_, across_, down_;
    float from_[4], change_[4];
};

// Light letters on a dark ground look thinner than they are when their edges are mixed as numbers; this gives
// them back what they lose.
const uint8_t* edges_for(Colour text) {
    static const auto tables = [] {
        std::array<std::array<uint8_t, 256>, 4> made{};
        for (size_t i = 0; i < made.size(); i++)
            for (size_t share = 0; share < 256; share++)
                made[i][share] = static_cast<uint8_t>(
                    std::pow(static_cast<float>(share) / 255, 1 / (1 + 0.1f * static_cast<float>(i))) * 255 +
                    0.5f);
        return made;
    }();
    int light = (text.r * 2 + text.g * 5 + text.b) / 8;
    return tables[static_cast<size_t>(light / 64)].data();
}

class Raster {
public:
    Raster(Pixel* pixels, ptrdiff_t stride, const PixelBox& area, float scale)
        : pixels_(pixels), stride_(stride), clip_(area), scale_(scale) {}

    void run(const std::vector<Canvas::Command>& commands) {
        for (next_ = 0; next_ < commands.size(); next_++) {
            commands_ = &commands;
            std::visit([this](const auto& command) { draw(command); }, commands[next_]);
        }
        while (!open_.empty()) draw(Canvas::End());
    }

private:
    void draw(const Canvas::Fill& c) {
        if (c.colour.visible())
            fill(RoundBox(to_pixels(c.box, scale_), c.radius, scale_), Solid{premultiplied(c.colour)});
    }
    void draw(const Canvas::Blend& c) {
        PixelBox box = to_pixels(c.box, scale_);
        fill(RoundBox(box, c.radius, scale_), Shade(c.gradient, box));
    }

    void draw(const Canvas::Border& c) {
        if (!c.colour.visible()) return;
        PixelBox box = to_pixels(c.box, scale_);
        if (box.cut(clip_).empty()) return;
        float left = border_pixels(c.widths.left, scale_), top = border_pixels(c.widths.top, scale_);
        float right = border_pixels(c.widths.right, scale_), bottom = border_pixels(c.widths.bottom, scale_);
        RoundBox outer(box, c.radius, scale_);
        PixelBox hole{box.x0 + static_cast<int>(left), box.y0 + static_cast<int>(top),
                      box.x1 - static_cast<int>(right), box.y1 - static_cast<int>(bottom)};
        if (hole.empty()) return fill(outer, Solid{premultiplied(c.colour)});
        float most = static_cast<float>(std::min(box.width(), box.height())) / 2;
        auto inner = [&](float radius, float x, float y) {
            float r = std::min(radius * scale_, most);
            return std::array{std::max(r - x, 0.0f), std::max(r - y, 0.0f)};
        };
        RoundBox inside(
            hole, {inner(c.radius.top_left, left, top), inner(c.radius.top_right, right, top),
                   inner(c.radius.bottom_right, right, bottom), inner(c.radius.bottom_left, left, bottom)});
        around(box, inside, Solid{premultiplied(c.colour)},
               [&](int y, int x0, int x1, uint8_t* out) { outer.row(y, x0, x1, out); });
    }

    void draw(const Canvas::Cast& c) {
        if (!c.shadow.colour.visible()) return;
        PixelBox box = to_pixels(c.box, scale_);
        const Shadow& s = c.shadow;
        PixelBox cast = to_pixels({c.box.x + s.x - s.spread, c.box.y + s.y - s.spread,
                                   c.box.width + 2 * s.spread, c.box.height + 2 * s.spread},
                                  scale_);
        if (cast.empty()) return;
        float radius =
            std::max({c.radius.top_left, c.radius.top_right, c.radius.bottom_left, c.radius.bottom_right});
        if (radius > 0) radius = std::max(0.0f, radius + s.spread);
        radius = std::min(radius * scale_, static_cast<float>(std::min(cast.width(), cast.height())) / 2);
        auto soft = soft_box(cast.width(), cast.height(), radius, s.blur * scale_);
        cast = {cast.x0 - soft->reach, cast.y0 - soft->reach, cast.x1 + soft->reach, cast.y1 + soft->reach};
        around(cast, RoundBox(box, c.radius, scale_), Solid{premultiplied(s.colour)},
               [&](int y, int x0, int x1, uint8_t* out) {
                   soft->row(cast.width(), cast.height(), y - cast.y0, x0 - cast.x0, x1 - cast.x0, out);
               });
    }

    void draw(const Canvas::Draw& c) {
        if (!c.colour.visible()) return;
        if (c.width > 0 && c.path.points.size() == 2 && straight_line(c)) return;
        PixelBox place = to_pixels(extent(c), scale_).cut(clip_);
        if (place.empty()) return;
        QPainterPath path;
        size_t next = 0;
        auto take = [&] {
            Point p = c.path.points[next++];
            return QPointF(p.x, p.y);
        };
        for (Path::Verb verb : c.path.verbs) {
            if (verb == Path::move) path.moveTo(take());
            if (verb == Path::line) path.lineTo(take());
            if (verb == Path::close) path.closeSubpath();
            if (verb == Path::curve) {
                QPointF a = take(), b = take();
                path.cubicTo(a, b, take());
            }
        }
        QImage image(place.width(), place.height(), QImage::Format_ARGB32_Premultiplied);
        image.fill(0);
        QPainter painter(&image);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.translate(-place.x0, -place.y0);
        painter.scale(scale_, scale_);
        QColor colour(c.colour.r, c.colour.g, c.colour.b, c.colour.a);
        if (c.width > 0)
            painter.strokePath(path, QPen(colour, c.width, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
        else
            painter.fillPath(path, colour);
        painter.end();
        fill(RoundBox(place, {}, 1), picture(image, place.x0, place.y0));
    }

    // Level and upright lines are as sharp as borders.
    bool straight_line(const Canvas::Draw& c) {
        Point a = c.path.points[0], b = c.path.points[1];
        if (a.x != b.x && a.y != b.y) return false;
        int thick = static_cast<int>(border_pixels(c.width, scale_));
        auto start = [&](float middle) {
            return static_cast<int>(std::floor(middle * scale_ - static_cast<float>(thick) / 2 + 0.5f));
        };
        PixelBox box = to_pixels(
            {std::min(a.x, b.x), std::min(a.y, b.y), std::abs(a.x - b.x), std::abs(a.y - b.y)}, scale_);
        if (a.x == b.x)
            box.x0 = start(a.x), box.x1 = box.x0 + thick;
        else
            box.y0 = start(a.y), box.y1 = box.y0 + thick;
        fill(RoundBox(box, {}, 1), Solid{premultiplied(c.colour)});
        return true;
    }

    void draw(const Canvas::Write& c) {
        if (!c.text) return;
        const auto& text = static_cast<const Shaped&>(*c.text);
        const Colour colour = c.colour.visible() ? c.colour : text.colour;
        // The whole text moves by whole pixels: its lines and letters never change their distances.
        const auto x = static_cast<int>(std::floor(c.at.x * scale_ + 0.5f)),
                   y = static_cast<int>(std::floor(c.at.y * scale_ + 0.5f));
        auto bars = [&](const std::vector<Shaped::Bar>& some) {
            for (const Shaped::Bar& bar : some) {
                PixelBox box = to_pixels(bar.box, scale_);
                fill(RoundBox({box.x0 + x, box.y0 + y, box.x1 + x, box.y1 + y}, bar.radius, scale_),
                     Solid{premultiplied(bar.colour)});
            }
        };
        bars(text.under);
        auto above = [&](const Shaped::Group& group) {
            return static_cast<float>(y) + (group.baseline + group.size) * scale_ <
                   static_cast<float>(clip_.y0);
        };
        for (auto group = std::partition_point(text.groups.begin(), text.groups.end(), above);
             group != text.groups.end(); ++group) {
            if (static_cast<float>(y) + (group->baseline - 2 * group->size) * scale_ >
                static_cast<float>(clip_.y1))
                break;
            write(*group, x, y, group->colour.visible() ? group->colour : colour);
        }
        bars(text.over);
    }

    void write(const Shaped::Group& group, int x, int y, Colour colour) {
        GlyphSet& set = glyphs_of(*group.face, group.size * scale_);
        const Solid ink{premultiplied(colour)};
        const uint8_t* edges = edges_for(colour);
        const int baseline = y + static_cast<int>(std::lround(group.baseline * scale_));
        for (const Glyph* glyph = group.first; glyph < group.last; glyph++) {
            if (glyph->number == kNothing) continue;
            float pen = (group.shift + glyph->pen + static_cast<float>(glyph->dx) / 32) * scale_;
            int quarters = static_cast<int>(std::floor(pen * GlyphSet::kPhases + 0.5f));
            const GlyphPicture& picture =
                set.picture(glyph->number, static_cast<unsigned>(quarters) & (GlyphSet::kPhases - 1));
            int left = x + (quarters >> 2) + picture.left;
            int top = baseline + picture.top +
                      static_cast<int>(std::lround(static_cast<float>(glyph->dy) / 32 * scale_));
            PixelBox seen = PixelBox{left, top, left + picture.width, top + picture.height}.cut(clip_);
            if (seen.empty()) continue;
            if (picture.coloured) {
                Picture pixels{set.colours.data() + picture.at, picture.width, left, top};
                for (int row = seen.y0; row < seen.y1; row++) put(row, seen.x0, seen.x1, pixels, nullptr);
                continue;
            }
            const uint8_t* coverage = set.coverage.data() + picture.at +
                                      static_cast<ptrdiff_t>(seen.y0 - top) * picture.width +
                                      (seen.x0 - left);
            std::array<uint8_t, 256> line;
            for (int row = seen.y0; row < seen.y1; row++, coverage += picture.width)
                for (int done = 0; done < seen.width();) {
                    int some = std::min<int>(seen.width() - done, line.size());
                    for (int i = 0; i < some; i++) line[static_cast<size_t>(i)] = edges[coverage[done + i]];
                    put(row, seen.x0 + done, seen.x0 + done + some, ink, line.data());
                    done += some;
                }
        }
    }

    void draw(const Canvas::Show& c) {
        if (!c.image || c.box.width <= 0 || c.box.height <= 0) return;
        auto width = static_cast<float>(c.image.width()), height = static_cast<float>(c.image.height());
        float across = c.box.width / width, down = c.box.height / height;
        if (c.fit == Fit::contain) across = down = std::min(across, down);
        if (c.fit == Fit::cover) across = down = std::max(across, down);
        width *= across, height *= down;
        PixelBox whole = to_pixels(
            {c.box.x + (c.box.width - width) / 2, c.box.y + (c.box.height - height) / 2, width, height},
            scale_);
        PixelBox place = whole.cut(to_pixels(c.box, scale_));
        if (place.cut(clip_).empty()) return;
        QImage image = resized(c.image, whole.width(), whole.height());
        fill(RoundBox(place, c.radius, scale_), picture(image, whole.x0, whole.y0));
    }

    void draw(const Canvas::Icon& c) {
        PixelBox place = to_pixels(c.box, scale_), seen = place.cut(clip_);
        if (seen.empty() || !c.colour.visible()) return;
        auto mask = icon_mask(c.path, place.width(), place.height(), c.turned);
        if (mask->coverage.empty()) return;
        const Solid ink{premultiplied(c.colour)};
        for (int y = seen.y0; y < seen.y1; y++)
            put(y, seen.x0, seen.x1, ink,
                mask->coverage.data() + static_cast<ptrdiff_t>(y - place.y0) * mask->width +
                    (seen.x0 - place.x0));
    }

    void draw(const Canvas::Clip& c) {
        open_.push_back({clip_, rounds_.size(), nullptr, 0});
        RoundBox box(to_pixels(c.box, scale_), c.radius, scale_);
        clip_ = clip_.cut(box.box);
        if (!box.square()) rounds_.push_back(std::move(box));
    }

    void draw(const Canvas::Group& c) {
        open_.push_back({clip_, rounds_.size(), nullptr, 0});
        if (c.opacity >= 1) return;
        Box inside;
        int depth = 1;
        for (size_t i = next_ + 1; i < commands_->size() && depth > 0; i++) {
            const Canvas::Command& command = (*commands_)[i];
            if (std::holds_alternative<Canvas::End>(command))
                depth--;
            else if (std::holds_alternative<Canvas::Clip>(command) ||
                     std::holds_alternative<Canvas::Group>(command))
                depth++;
            inside = joined(inside, extent(command));
        }
        clip_ =
            clip_.cut(to_pixels({inside.x - 1, inside.y - 1, inside.width + 2, inside.height + 2}, scale_));
        if (clip_.empty() || c.opacity <= 0) {
            clip_ = {};
            return;
        }
        Open& group = open_.back();
        group.below = pixels_, group.below_stride = stride_, group.opacity = c.opacity, group.area = clip_;
        group.own.resize(static_cast<size_t>(clip_.width()) * static_cast<size_t>(clip_.height()));
        group.outer = std::exchange(rounds_, {});  // the group is cut as a whole
        stride_ = clip_.width();
        pixels_ = group.own.data() - clip_.y0 * stride_ - clip_.x0;
    }

    void draw(const Canvas::End&) {
        if (open_.empty()) return;
        Open group = std::move(open_.back());
        open_.pop_back();
        if (!group.below) {
            rounds_.resize(group.rounds);
        } else {
            rounds_ = std::move(group.outer);
            pixels_ = group.below, stride_ = group.below_stride;
            const auto share = static_cast<uint32_t>(group.opacity * 255 + 0.5f);
            for (Pixel& pixel : group.own) pixel = times(pixel, share);
            clip_ = group.area;
            fill(RoundBox(clip_, {}, 1), Picture{group.own.data(), clip_.width(), clip_.x0, clip_.y0});
        }
        clip_ = group.clip;
    }

    static Picture picture(const QImage& image, int x, int y) {
        return {reinterpret_cast<const Pixel*>(image.constBits()), image.bytesPerLine() / 4, x, y};
    }

    template <typename Ink>
    void fill(const RoundBox& shape, const Ink& ink) {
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
            if (x0 >= round.box.x0 + round.left_part(y) && x1 <= round.box.x1 - round.right_part(y)) continue;
            uint8_t* cut = room(clipped_, x1 - x0);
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

    static uint8_t* room(std::vector<uint8_t>& buffer, int count) {
        if (buffer.size() < static_cast<size_t>(count)) buffer.resize(static_cast<size_t>(count));
        return buffer.data();
    }

    struct Open {
        PixelBox clip;
        size_t rounds;
        Pixel* below;  // of a group that is painted apart
        ptrdiff_t below_stride;
        float opacity = 1;
        PixelBox area;
        std::vector<Pixel> own;
        std::vector<RoundBox> outer;
    };
    Pixel* pixels_;
    ptrdiff_t stride_;
    PixelBox clip_;
    float scale_;
    std::vector<RoundBox> rounds_;
    std::vector<Open> open_;
    std::vector<uint8_t> coverage_, cut_, clipped_;
    const std::vector<Canvas::Command>* commands_ = nullptr;
    size_t next_ = 0;
};

}  // namespace

void paint(const Canvas& canvas, QImage& target, float scale, const std::vector<Box>& where) {
    auto* pixels = reinterpret_cast<Pixel*>(target.bits());
    const ptrdiff_t stride = target.bytesPerLine() / 4;
    for (const Box& box : where) {
        PixelBox area{static_cast<int>(std::floor(box.x * scale)),
                      static_cast<int>(std::floor(box.y * scale)),
                      static_cast<int>(std::ceil((box.x + box.width) * scale)),
                      static_cast<int>(std::ceil((box.y + box.height) * scale))};
        area = area.cut({0, 0, target.width(), target.height()});
        for (int y = area.y0; y < area.y1; y++)
            std::fill_n(pixels + y * stride + area.x0, std::max(0, area.width()), 0);
        if (!area.empty()) Raster(pixels, stride, area, scale).run(canvas.commands);
    }
}

Image picture_of(const Canvas& canvas, float width, float height, float scale) {
    QImage image(static_cast<int>(std::ceil(width * scale)), static_cast<int>(std::ceil(height * scale)),
                 QImage::Format_ARGB32_Premultiplied);
    if (image.isNull()) return {};
    paint(canvas, image, scale, {{0, 0, width, height}});
    return image_of(std::move(image));
}

}  // namespace zelk::ui
