/*
 * Works out how much of each pixel a path covers and keeps the results for later frames. `find`
 * places a path on the pixels, divides a large one into parts and asks `get` for each; `get`
 * returns a known coverage or an empty one that it notes in `wanted_`. `make_missing` fills these
 * in, on several threads if there is much to do, so a new coverage holds nothing until it has run.
 * To fill one, `cover` sends the lines from `walk` through a `Filling` or a `Pen` into a `Sheet`,
 * whose rows then become spans.
 */
#include "ui/paint/coverage.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <cstring>

#include "base/sync/workers.h"
#include "ui/paint/sum.h"

namespace zelk::ui {
namespace {

constexpr double kFarthest = 1e9;  // pixels; nothing beyond can be counted
constexpr int kPart = 1024;        // larger paths are covered in squares of this size, where they are seen
constexpr int kPhases = 4;         // places in a pixel at which paths stand
// In bytes, shared by the two generations in `fresh_` and `old_`; `make_missing` changes them over
// at half of it.
constexpr size_t kKept = 24 << 20;

struct Place {  // in pixels from the part's corner
    double x, y;
};

// Calls `line(a, b)` for each piece of the path, curves in short ones.
template <typename Line>
void walk(const Path& path, const PathOnPixels& how, bool closes, Line line) {
    // Points are used up in the order of the verbs, so each verb must take exactly as many as it
    // owns.
    size_t next = 0;
    auto take = [&] {
        const Point p = path.points[next++];
        return Place{double{p.x} * how.zoom + how.right - how.part.x0,
                     double{p.y} * how.zoom + how.down - how.part.y0};
    };
    Place first{}, last{};
    // True at first, so that the first move doesn't leave a dot for a place that never was.
    bool drawn = true;
    auto end = [&](bool close) {
        if (close || !drawn) line(last, first);  // a place alone is a dot
        // After a close the next line starts where the piece began.
        last = first, drawn = true;
    };
    for (Path::Verb verb : path.verbs) {
        const size_t wanted = verb == Path::curve ? 3 : verb == Path::close ? 0 : 1;
        // A path with fewer points than its verbs need ends here; what came before is still drawn.
        if (next + wanted > path.points.size()) break;
        if (verb == Path::move) {
            end(closes);
            first = last = take(), drawn = false;
        } else if (verb == Path::line) {
            const Place to = take();
            line(last, to);
            last = to, drawn = true;
        } else if (verb == Path::close) {
            end(true);
        } else {
            const Place a = last, b = take(), c = take(), d = take();
            // How far the control points are from lying evenly on a straight line; 0 if they do,
            // and then one step is enough.
            const double bend = std::hypot(a.x - 2 * b.x + c.x, a.y - 2 * b.y + c.y) +
                                std::hypot(b.x - 2 * c.x + d.x, b.y - 2 * c.y + d.y);
            // The steps grow with the root of the bend: 25 gives 5 * 1.8 + 1 = 10.
            const int steps = std::clamp(static_cast<int>(std::sqrt(bend) * 1.8) + 1, 1, 64);
            for (int i = 1; i <= steps; i++) {
                // At the last step t is exactly 1, so the curve ends on its last point without a
                // gap.
                const double t = double(i) / steps, s = 1 - t;
                const double p = s * s * s, q = 3 * s * s * t, r = 3 * s * t * t, u = t * t * t;
                const Place to{p * a.x + q * b.x + r * c.x + u * d.x, p * a.y + q * b.y + r * c.y + u * d.y};
                line(last, to);
                last = to;
            }
            drawn = true;
        }
    }
    end(closes);
}

// A part's rows while they are covered, and how far each is touched. Used for one path after the other:
// between them all of it is 0.
struct Sheet {
    // `Pen` writes four values at once, up to three past the last pixel, and `Filling` puts
    // changes at `width` and `width + 1`.
    static constexpr int kRoom = 4;  // beyond each row
    void begin(int wide, int high) {
        width = wide, height = high, stride = wide + kRoom;
        // Only ever grows. What is there is 0 already, because `cover` clears the rows it touched,
        // and new values start as 0; so another stride does no harm.
        values.resize(std::max(values.size(), static_cast<size_t>(stride) * static_cast<size_t>(height)));
        // From `width` to 0 means untouched, and the first `touch` replaces both.
        reach.assign(static_cast<size_t>(height), {width, 0});
    }
    void clear(int y) {
        const Reach& r = reach[static_cast<size_t>(y)];
        // Values may have been written past `to`, so the room behind it is cleared as well.
        std::fill(row(y) + r.from, row(y) + r.to + kRoom, 0.0f);
    }
    struct Reach {
        int from, to;
    };
    float* row(int y) { return values.data() + static_cast<ptrdiff_t>(y) * stride; }
    void touch(int y, int from, int to) {
        Reach& r = reach[static_cast<size_t>(y)];
        r.from = std::min(r.from, from), r.to = std::max(r.to, to);
    }
    int width = 0, height = 0, stride = 0;
    std::vector<float> values;
    std::vector<Reach> reach;
};

// The piece of a line inside the box, longer than seen: its ends stay outside. False: none.
bool cut_line(Place& a, Place& b, double x0, double y0, double x1, double y1) {
    // Shares of the way from a to b. Each side of the box moves one of them inwards: with x from
    // -10 to 30 and a box from 0 to 20, `from` becomes 10 / 40 = 0.25 and `to` 30 / 40 = 0.75.
    double from = 0, to = 1;
    const double dx = b.x - a.x, dy = b.y - a.y;
    for (auto [way, room] : {std::pair{-dx, a.x - x0}, {dx, x1 - a.x}, {-dy, a.y - y0}, {dy, y1 - a.y}}) {
        // Parallel to this side and beyond it, so no part of the line can be inside.
        if (way == 0 && room < 0) return false;
        if (way < 0) from = std::max(from, room / way);
        if (way > 0) to = std::min(to, room / way);
    }
    if (from > to) return false;
    const Place begin = a;
    if (to < 1) b = {begin.x + dx * to, begin.y + dy * to};
    if (from > 0) a = {begin.x + dx * from, begin.y + dy * from};
    return true;
}

using Four = float __attribute__((vector_size(16)));
using FourWhole = int32_t __attribute__((vector_size(16)));

// Near enough for an edge, and four at once.
Four square_root(Four value) {
    value += 1e-12f;
    // Arithmetic on the bits of the float gives a rough 1 / root, and two Newton steps sharpen it.
    // Times the value, that is the root.
    Four inverse = std::bit_cast<Four>(0x5f375a86 - (std::bit_cast<FourWhole>(value) >> 1));
    for (int i = 0; i < 2; i++) inverse *= 1.5f - 0.5f * value * inverse * inverse;
    return value * inverse;
}
Four within(Four value, float low, float high) {
    const Four none{}, least = none + low, most = none + high;
    value = value < least ? least : value;
    return value > most ? most : value;
}

// Lines with round ends: each pixel is covered by its distance to the nearest one, so that joints and
// crossings look no darker.
class Pen {
public:
    // Coverage falls from full to none over one pixel at the edge: at width 3 the reach is 2, so a
    // distance of 1 is full, 1.5 half and 2 nothing. Lines thinner than a pixel are drawn one
    // pixel wide but fainter, at 0.25 with a quarter of the strength.
    Pen(Sheet& sheet, float width)
        : sheet_(sheet), reach_(std::max(width, 1.0f) / 2 + 0.5f), most_(std::min(width, 1.0f)) {}

    void line(Place from, Place to) {
        // Cut ends lie further outside the sheet than the pen reaches, so their round ends can't
        // show in it. Cutting before the change to float also keeps far places precise.
        const double room = reach_ + 1;
        if (!cut_line(from, to, -room, -room, sheet_.width + room, sheet_.height + room)) return;
        const Point a{static_cast<float>(from.x), static_cast<float>(from.y)};
        const Point b{static_cast<float>(to.x), static_cast<float>(to.y)};
        const float length = std::sqrt((b.x - a.x) * (b.x - a.x) + (b.y - a.y) * (b.y - a.y));
        // A dot has no direction. With 0, 0 each pixel is measured from `a` alone.
        const Point way = length > 0 ? Point{(b.x - a.x) / length, (b.y - a.y) / length} : Point{0, 0};
        const int top = std::max(0, static_cast<int>(std::floor(std::min(a.y, b.y) - reach_)));
        const int bottom = std::min(sheet_.height, static_cast<int>(std::ceil(std::max(a.y, b.y) + reach_)));
        for (int y = top; y < bottom; y++) row(y, a, b, way, length);
    }

private:
    void row(int y, Point a, Point b, Point way, float length) {
        const float middle = static_cast<float>(y) + 0.5f;
        // If nothing is added, `from` ends up beyond `to` and the row is left alone.
        float left = 1e9f, right = -1e9f;
        auto add = [&](float x0, float x1) { left = std::min(left, x0), right = std::max(right, x1); };
        auto add_end = [&](Point end) {
            // The square of half the width that the round end has at this height; none if the row
            // passes it by.
            const float away = middle - end.y, half = reach_ * reach_ - away * away;
            if (half <= 0) return;
            const float wide = std::sqrt(half);
            add(end.x - wide, end.x + wide);
        };
        add_end(a);
        add_end(b);
        // Nearly level lines would divide by almost 0. Their two round ends already span the rows
        // they touch.
        if (std::abs(way.y) > 1e-4f)
            for (const float side : {-reach_, reach_}) {  // the line's two edges
                const float x = a.x - way.y * side, y0 = a.y + way.x * side, y1 = b.y + way.x * side;
                // The edge counts only between the line's two ends; beyond them the round ends set
                // the bounds.
                if (middle < std::min(y0, y1) || middle > std::max(y0, y1)) continue;
                const float at = x + (middle - y0) * way.x / way.y;
                add(at, at);
            }
        const int from = std::max(0, static_cast<int>(std::floor(left)));
        const int to = std::min(sheet_.width, static_cast<int>(std::ceil(right)));
        if (from >= to) return;
        sheet_.touch(y, from, to);
        float* out = sheet_.row(y);
        const float down = middle - a.y;
        for (int x = from; x < to; x += 4) {
            const Four across = Four{0.5f, 1.5f, 2.5f, 3.5f} + (static_cast<float>(x) - a.x);
            // The nearest place on the line, as a distance from `a`. Held between 0 and `length`,
            // it makes the ends round.
            const Four along = within(across * way.x + down * way.y, 0, length);
            const Four dx = across - along * way.x, dy = down - along * way.y;
            const Four share = within(reach_ - square_root(dx * dx + dy * dy), 0, 1) * most_;
            Four known;
            std::memcpy(&known, out + x, sizeof known);
            // The greater share stays, not the sum, whatever order the lines come in.
            known = share > known ? share : known;
            std::memcpy(out + x, &known, sizeof known);
        }
    }
    Sheet& sheet_;
    const float reach_, most_;
};

// Adds up, for each pixel, by how much the area to the right of the edges changes there.
class Filling {
public:
    explicit Filling(Sheet& sheet) : sheet_(sheet) {}

    void line(Place a, Place b) {
        // A level edge has nothing to its right that changes from row to row.
        if (a.y == b.y) return;
        const double height = sheet_.height, width = sheet_.width;
        // Above and below nothing counts.
        if (std::max(a.y, b.y) <= 0 || std::min(a.y, b.y) >= height) return;
        auto to_height = [&](Place& p, const Place& other, double y) {
            p.x += (other.x - p.x) * (y - p.y) / (other.y - p.y), p.y = y;
        };
        // Copies, since `a` may be moved before `b` is cut, and both cuts must follow the same
        // line. From (0, -5) to (10, 5), `a` becomes (5, 0).
        const Place from = a, to = b;
        if (a.y < 0) to_height(a, to, 0);
        if (a.y > height) to_height(a, to, height);
        if (b.y < 0) to_height(b, from, 0);
        if (b.y > height) to_height(b, from, height);
        // Beside the part an edge counts as one on its border.
        for (double side : {0.0, width})
            if ((a.x < side) != (b.x < side) && a.x != side && b.x != side) {
                // The cut is given `side` itself as x, so the two calls don't split there again.
                // Each call has fewer borders to cross.
                const Place cut{side, a.y + (b.y - a.y) * (side - a.x) / (b.x - a.x)};
                line(a, cut);
                line(cut, b);
                return;
            }
        // Pieces to the left must not be dropped: moved to x = 0, they still count for the whole
        // row. Those to the right land in the room behind it.
        for (Place* p : {&a, &b}) p->x = std::clamp(p->x, 0.0, width);
        add({static_cast<float>(a.x), static_cast<float>(a.y)},
            {static_cast<float>(b.x), static_cast<float>(b.y)});
    }

private:
    void add(Point a, Point b) {
        float sign = 1;
        // Edges that go up count against those that go down, so behind the far side of a shape the
        // sum returns to 0.
        if (a.y > b.y) std::swap(a, b), sign = -1;
        if (a.y == b.y) return;
        const float slope = (b.x - a.x) / (b.y - a.y), widest = static_cast<float>(sheet_.width);
        float x = a.x;
        for (int y = static_cast<int>(a.y); y < sheet_.height && static_cast<float>(y) < b.y; y++) {
            // The share of the row's height that the edge passes through; less than 1 only in its
            // first and last rows.
            const float high =
                std::min(static_cast<float>(y + 1), b.y) - std::max(static_cast<float>(y), a.y);
            // Rounding could push x a little over the border, and `row` uses it as an index.
            const float next = std::clamp(x + slope * high, 0.0f, widest);
            row(y, std::min(x, next), std::max(x, next), high * sign);
            x = next;
        }
    }
    // An edge that goes from x0 to x1 within a row and is `high` in it.
    void row(int y, float x0, float x1, float high) {
        float* out = sheet_.row(y);
        const int first = static_cast<int>(x0), end = std::max(first + 1, static_cast<int>(std::ceil(x1)));
        sheet_.touch(y, std::min(first, sheet_.width), std::min(end + 1, sheet_.width));
        if (end == first + 1) {
            // An edge from 2.2 to 2.6 through a whole row has 0.4 of pixel 2 to its left: pixel 2
            // gets 0.6 and pixel 3 the other 0.4, so the sum is 1 from there on.
            const float behind = (x0 + x1) / 2 - static_cast<float>(first);
            out[first] += high * (1 - behind);
            out[first + 1] += high * behind;
            return;
        }
        // What lies to the right of the edge, pixel by pixel, less what the one before had.
        const float share = high / (x1 - x0);
        // From 0.5 to 2.5 through a whole row the pixels are covered by 0.0625, 0.5 and 0.9375.
        // Stored are the differences 0.0625, 0.4375 and 0.4375, and then 0.0625 at `end`, which
        // together make 1.
        float before = 0;
        for (int x = first; x < end; x++) {
            const float left = std::max(x0, static_cast<float>(x)),
                        right = std::min(x1, static_cast<float>(x + 1));
            const float passed = (left - x0) * share, part = (right - left) * share;
            const float covered = passed + part * (static_cast<float>(x + 1) - (left + right) / 2);
            out[x] += covered - before;
            before = covered;
        }
        // Brings the sum to the full `high` for all pixels further right.
        out[end] += high - before;
    }
    Sheet& sheet_;
};

void add_up(const float* changes, int from, int to, uint8_t* out) {
    float sum = 0;
    for (int x = from; x < to; x++) {
        sum += changes[x];
        // The sign only tells which way round the path goes.
        float share = std::abs(sum);
        // Where two pieces lie over each other there is a hole.
        if (share > 1) share = std::abs(share - 2 * std::floor(share / 2 + 0.5f));
        out[x] = static_cast<uint8_t>(share * 255 + 0.5f);
    }
}

void as_bytes(const float* shares, int from, int to, uint8_t* out) {
    // The last step may read and write up to three places past `to`, so both rows need
    // `Sheet::kRoom` behind them.
    for (int x = from; x < to; x += 4) {
        Four four;
        std::memcpy(&four, shares + x, sizeof four);
        const FourWhole whole = __builtin_convertvector(four * 255 + 0.5f, FourWhole);
        const auto bytes = static_cast<uint32_t>(whole[0] | whole[1] << 8 | whole[2] << 16 | whole[3] << 24);
        std::memcpy(out + x, &bytes, 4);
    }
}

// Goes through a row's shares and keeps what isn't empty.
void keep_row(Coverage& coverage, const uint8_t* row, int from, int to) {
    constexpr int kWorthASpan = 8;
    auto same_until = [&](int x, uint8_t value) {
        // The value repeated in eight bytes, to compare eight pixels at once; the loop after it
        // finds the exact end.
        const uint64_t eight = value * uint64_t{0x0101010101010101};
        for (uint64_t next; x + 8 <= to; x += 8) {
            std::memcpy(&next, row + x, 8);
            if (next != eight) break;
        }
        while (x < to && row[x] == value) x++;
        return x;
    };
    for (int x = same_until(from, 0); x < to; x = same_until(x, 0)) {
        const int whole = same_until(x, 255);
        if (whole - x >= kWorthASpan) {
            // A long run of full pixels needs no shares of its own.
            coverage.spans.push_back({x, whole, Coverage::kAll});
            x = whole;
            continue;
        }
        // One pixel at least, or the loop would not move on.
        int end = std::max(whole, x + 1);  // until many are empty, or many are whole
        while (end < to) {
            const int same = row[end] == 0 || row[end] == 255 ? same_until(end, row[end]) : end + 1;
            // Short runs stay inside the span, as a new span for each would cost more. Empty ones
            // at the row's end are dropped even if short: 0 0 90 255 255 0 0 gives one span from 2
            // to 5 with three shares.
            if (same - end >= kWorthASpan || (same == to && row[end] == 0)) break;
            end = same;
        }
        coverage.spans.push_back({x, end, static_cast<uint32_t>(coverage.shares.size())});
        coverage.shares.insert(coverage.shares.end(), row + x, row + end);
        x = end;
    }
}

// `skipped`: of so many lines only one is drawn.
Coverage cover(const Path& path, const PathOnPixels& how, size_t skipped, Sheet& sheet) {
    const int width = how.part.width(), height = how.part.height();
    // The spans of row y go from `row_begins[y]` to `row_begins[y + 1]`, hence the 0 in front and
    // one entry more than there are rows.
    Coverage coverage{.place = how.part, .row_begins = {0}, .spans = {}, .shares = {}};
    sheet.begin(width, height);
    const bool fills = how.width <= 0;
    if (fills) {
        Filling filling(sheet);
        // A filled shape is closed even where the path isn't, or its rows would not sum to 0
        // behind it; a drawn line stays open.
        walk(path, how, true, [&](Place a, Place b) { filling.line(a, b); });
    } else {
        Pen pen(sheet, how.width);
        size_t line = 0;
        walk(path, how, false, [&](Place a, Place b) {
            if (line++ % skipped == 0) pen.line(a, b);
        });
    }
    std::vector<uint8_t> row(static_cast<size_t>(width + Sheet::kRoom));
    for (int y = 0; y < height; y++) {
        const auto [from, to] = sheet.reach[static_cast<size_t>(y)];
        if (from < to) {
            fills ? add_up(sheet.row(y), from, to, row.data()) : as_bytes(sheet.row(y), from, to, row.data());
            keep_row(coverage, row.data(), from, to);
        }
        // `<=`, because an edge on the right border touches from `width` to `width`: nothing to
        // show, but values in the room that must go.
        if (from <= to) sheet.clear(y);
        coverage.row_begins.push_back(static_cast<uint32_t>(coverage.spans.size()));
    }
    // So far the spans count from the part's corner; from here on they count from the path's
    // whole-pixel place, as `place` does.
    for (Coverage::Span& span : coverage.spans) span.x0 += how.part.x0, span.x1 += how.part.x0;
    return coverage;
}

// How many pixels the path's lines are long, where they can be seen.
double length(const Path& path, const PathOnPixels& how) {
    // An estimate: across plus down between neighbouring points, control points and moves
    // included. No step counts for more than the part's width and height together.
    const double most = how.part.width() + how.part.height();
    double all = 0;
    for (size_t i = 1; i < path.points.size(); i++)
        all += std::min(most, (std::abs(double{path.points[i].x} - path.points[i - 1].x) +
                               std::abs(double{path.points[i].y} - path.points[i - 1].y)) *
                                  how.zoom);
    return all;
}

}  // namespace

SharedPath::SharedPath(Path path) {
    // Without points, or with one that isn't finite, `content_` stays null and the path counts as
    // false; `path`, `box` and `sum` must not be called then.
    if (path.points.empty()) return;
    Point low = path.points[0], high = low;
    for (Point p : path.points) {
        if (!std::isfinite(p.x) || !std::isfinite(p.y)) return;
        low = {std::min(low.x, p.x), std::min(low.y, p.y)};
        high = {std::max(high.x, p.x), std::max(high.y, p.y)};
    }
    // Summed before the path is moved into the content, after which its points would be gone.
    Sum sum;
    sum.mix(path.points.data(), path.points.size() * sizeof(Point));
    sum.mix(path.verbs.data(), path.verbs.size());
    content_ = std::make_shared<const Content>(
        Content{std::move(path), {low.x, low.y, high.x - low.x, high.y - low.y}, sum.value});
}

size_t Coverage::bytes_used() const {
    return sizeof(Coverage) + row_begins.size() * sizeof(uint32_t) + spans.size() * sizeof(Span) +
           shares.size();
}

void Coverings::find(const SharedPath& path, float zoom, float width, double x, double y,
                     const PixelBox& area, std::vector<Part>& parts) {
    parts.clear();
    // To the nearest quarter of a pixel: 10.3 becomes 10.25. A path that moves by whole pixels
    // thus keeps its key and its coverage.
    x = std::floor(x * kPhases + 0.5) / kPhases, y = std::floor(y * kPhases + 0.5) / kPhases;
    const double left = std::floor(x), top = std::floor(y), reach = width / 2 + 1;
    const Box& box = path.box();
    const double x0 = x - left + double{box.x} * zoom - reach, x1 = x0 + double{box.width} * zoom + 2 * reach;
    const double y0 = y - top + double{box.y} * zoom - reach, y1 = y0 + double{box.height} * zoom + 2 * reach;
    // Written as a negation so that NaN is turned away too. Within this bound the casts to int
    // below can't overflow.
    for (double far : {left, top, x0, x1, y0, y1, left + x0, left + x1, top + y0, top + y1})
        if (!(std::abs(far) < kFarthest)) return;
    const int px = static_cast<int>(left), py = static_cast<int>(top);
    const PixelBox all{static_cast<int>(std::floor(x0)), static_cast<int>(std::floor(y0)),
                       static_cast<int>(std::ceil(x1)), static_cast<int>(std::ceil(y1))};
    const PixelBox seen = all.cut({area.x0 - px, area.y0 - py, area.x1 - px, area.y1 - py});
    if (seen.empty()) return;
    PathOnPixels how{zoom, width, static_cast<float>(x - left), static_cast<float>(y - top), all};
    // Up to 1280 pixels each way the whole path is covered, even if little of it is seen, so the
    // key doesn't depend on `area`.
    if (all.width() <= kPart * 5 / 4 && all.height() <= kPart * 5 / 4) {
        parts.push_back({px, py, get(path, how)});
        return;
    }
    // The squares are counted from the path's own corner, not from what is seen, so they stay the
    // same while the path scrolls. If 2500 pixels are hidden on the left, the first column is 2,
    // which begins at 2048.
    for (int row = (seen.y0 - all.y0) / kPart; all.y0 + row * kPart < seen.y1; row++)
        for (int column = (seen.x0 - all.x0) / kPart; all.x0 + column * kPart < seen.x1; column++) {
            const int part_x = all.x0 + column * kPart, part_y = all.y0 + row * kPart;
            how.part = all.cut({part_x, part_y, part_x + kPart, part_y + kPart});
            parts.push_back({px, py, get(path, how)});
        }
}

std::shared_ptr<const Coverage> Coverings::get(const SharedPath& path, const PathOnPixels& how) {
    const uint64_t key = Sum().add(path.sum(), how).value;
    if (auto known = fresh_.find(key); known != fresh_.end()) return known->second;
    // Still in use: it moves to the fresh generation, and so outlives the next change.
    if (auto known = old_.extract(key)) {
        filled_ += known.mapped()->bytes_used();
        return fresh_.insert(std::move(known)).position->second;
    }
    auto coverage = std::make_shared<Coverage>();
    // Shared while still empty. Whoever asks for the same key again finds it in `fresh_`, so it is
    // made only once.
    wanted_.push_back({coverage, path, how});
    fresh_.emplace(key, coverage);
    return coverage;
}

void Coverings::make_missing() {
    constexpr size_t kWorthAThread = 4000;  // points
    constexpr double kMostPixels = 2e7;     // of lines in a frame: nobody sees more in so dense a scribble
    size_t points = 0;
    double pixels = 0;
    for (const Wanted& wanted : wanted_) {
        // The 20 stand for the work that even a tiny path takes.
        points += wanted.path.path().points.size() + 20;
        if (wanted.how.width > 0) pixels += length(wanted.path.path(), wanted.how);
    }
    // With 5e7 pixels of lines this is 3, and `cover` draws one line in three.
    const auto skipped = static_cast<size_t>(pixels / kMostPixels) + 1;
    // 9000 points ask for 3 threads. If nothing is wanted the result is 0, and `work` runs once
    // here and finds nothing to do.
    const auto threads =
        std::min({points / kWorthAThread + 1, wanted_.size(), size_t{processor_count()}, size_t{8}});
    // Threads take the next 16 from this counter, so no two write to the same coverage, and each
    // has a sheet of its own.
    std::atomic<size_t> next = 0;
    auto work = [&](unsigned) {
        constexpr size_t kSome = 16;
        Sheet sheet;
        for (size_t first = next.fetch_add(kSome); first < wanted_.size(); first = next.fetch_add(kSome))
            for (size_t i = first; i < std::min(first + kSome, wanted_.size()); i++)
                *wanted_[i].coverage = cover(wanted_[i].path.path(), wanted_[i].how, skipped, sheet);
    };
    threads > 1 ? run_workers(static_cast<unsigned>(threads), work) : work(0);
    for (const Wanted& wanted : wanted_) filled_ += wanted.coverage->bytes_used();
    wanted_.clear();
    // The fresh generation becomes the old one, and what was old and not asked for since is let
    // go. Coverages that someone still holds live on through their shared pointers.
    if (filled_ > kKept / 2) {
        old_ = std::move(fresh_);
        fresh_.clear(), filled_ = 0;
    }
}

}  // namespace zelk::ui
