/*
 * Keeps the offset of a scrolling element and the row heights of a long list. Copies of a `Scroll`
 * work on one shared `Place`; calls from code change it and ask for a redraw. A wheel notch sets a
 * target, and `glide`, called with later moments, moves the offset there and lands through
 * `turn_to`. `Heights` finds rows by block sums that are brought up to date at the next query, so
 * a change of heights has to lower `known_`.
 */
#include "ui/window/scroll.h"

#include <algorithm>
#include <cmath>

#include "ui/state/cx.h"
#include "ui/window/scroll_place.h"

namespace zelk::ui {
namespace {

constexpr size_t kBlock = 256;

bool differ(Point a, Point b, float much) {
    return std::abs(a.x - b.x) >= much || std::abs(a.y - b.y) >= much;
}

// Leaves the number of the running view in the place, so that a read made while a view runs can be
// traced back to it.
const Scroll::Place& asked(Scroll::Place& place) {
    if (Scroll::Place::running_views != 0) place.asked_by = Scroll::Place::running_views;
    return place;
}

}  // namespace

Scroll::Scroll() : place_(std::make_shared<Place>()) {}

Point Scroll::offset() const { return asked(*place_).offset; }
Point Scroll::largest() const { return asked(*place_).largest; }
Box Scroll::view() const { return asked(*place_).view; }

bool Scroll::at_end(float slack) const {
    const Place& place = asked(*place_);
    return place.largest.y - place.offset.y <= slack && place.largest.x - place.offset.x <= slack;
}

void Scroll::to(Point offset) {
    place_->offset = offset;
    place_->follows_end = place_->gliding = false;
    redraw();
}

void Scroll::to_end() {
    place_->follows_end = place_->end_is_wanted = true;
    place_->gliding = false;
    redraw();
}

void Scroll::to_element(std::string_view key) {
    place_->wanted = key;
    place_->follows_end = place_->gliding = false;
    redraw();
}

Point Scroll::Place::clamped(Point to) const {
    return {std::clamp(to.x, 0.f, largest.x), std::clamp(to.y, 0.f, largest.y)};
}

void Scroll::Place::turn_to(Point to, Moment now) {
    gliding = false;
    offset = clamped(to);
    // Following the end resumes once both axes are less than a pixel from it, but only where
    // `end_is_wanted` was set before.
    follows_end = end_is_wanted && !differ(offset, largest, 1);
    moved = now;
}

bool Scroll::Place::notch(Point delta, Moment now) {
    // During a glide a notch counts from the target, so quick notches add up: with offset 10 and
    // target 60, a delta of -50 aims at 110.
    const Point base = gliding ? target : offset;
    const Point to = clamped({base.x - delta.x, base.y - delta.y});
    if (!differ(to, base, 0.01f)) return false;
    target = to;
    follows_end = false;
    moved = now;
    if (!gliding) gliding = true, glide_began = last_step = now;
    return true;
}

bool Scroll::Place::glide(Moment now) {
    using Seconds = std::chrono::duration<float>;
    constexpr float kTimeConstant = 0.04f, kLongest = 0.32f;
    if (!gliding || now <= last_step) return false;
    // The share covered goes by time, not by frames: 16 ms give 1 - exp(-0.4), a third of what is
    // left. A late frame counts as 50 ms at most.
    const float step = std::clamp(Seconds(now - last_step).count(), 0.004f, 0.05f);
    last_step = moved = now;
    // The range may have shrunk since the notch.
    target = clamped(target);
    const float share = 1 - std::exp(-step / kTimeConstant);
    offset.x += (target.x - offset.x) * share;
    offset.y += (target.y - offset.y) * share;
    if (!differ(offset, target, 0.45f) || Seconds(now - glide_began).count() >= kLongest)
        turn_to(target, now);
    return true;
}

void Rows::Heights::set(size_t row, float height) {
    if (rows_[row] == height) return;
    rows_[row] = height;
    // A block's top sums only the rows before it, so that of the changed row's own block stays
    // right: row 300 is in block 1 and leaves two tops known.
    known_ = std::min(known_, row / kBlock + 1);
}

void Rows::Heights::replace(size_t from, size_t to, size_t count) {
    from = std::min(from, rows_.size());
    to = std::clamp(to, from, rows_.size());
    // Changed rows keep their heights until they are measured again.
    const size_t kept = std::min(to - from, count);
    // Rows 10 to 14 replaced by 2 lose rows 12 and 13; replaced by 6, they get two estimates at
    // 14. Only one branch can run, so `rest` is still valid.
    const auto rest = rows_.begin() + static_cast<ptrdiff_t>(from + kept);
    if (to - from > count) rows_.erase(rest, rows_.begin() + static_cast<ptrdiff_t>(to));
    if (to - from < count) rows_.insert(rest, count - kept, estimate);
    known_ = std::min(known_, from / kBlock + 1);
}

void Rows::Heights::sum_up() const {
    // The extra entry lets `top_of` take the row count itself: 512 rows have three tops, the last
    // being the total.
    tops_.resize(rows_.size() / kBlock + 1);
    known_ = std::clamp<size_t>(known_, 1, tops_.size());
    tops_[0] = 0;
    for (; known_ < tops_.size(); ++known_) {
        double sum = tops_[known_ - 1];
        for (size_t i = (known_ - 1) * kBlock; i < known_ * kBlock; ++i) sum += rows_[i];
        tops_[known_] = sum;
    }
}

double Rows::Heights::top_of(size_t row) const {
    sum_up();
    double top = tops_[row / kBlock];
    for (size_t i = row / kBlock * kBlock; i < row; ++i) top += rows_[i];
    return top;
}

size_t Rows::Heights::row_at(double y) const {
    if (rows_.empty()) return 0;
    sum_up();
    const auto after = std::upper_bound(tops_.begin() + 1, tops_.end(), y);
    const size_t block = static_cast<size_t>(after - tops_.begin() - 1);
    size_t row = block * kBlock;
    for (double top = tops_[block]; row + 1 < rows_.size() && top + rows_[row] <= y; ++row) top += rows_[row];
    return std::min(row, rows_.size() - 1);
}

Rows::Rows(size_t count, float estimate) : heights_(std::make_shared<Heights>()) {
    heights_->estimate = estimate;
    heights_->replace(0, 0, count);
}

size_t Rows::count() const { return heights_->count(); }
Scroll Rows::scroll() const { return heights_->scroll; }

void Rows::reset(size_t count) {
    // Emptied first, because a single replace would keep old heights.
    heights_->replace(0, heights_->count(), 0);
    heights_->replace(0, 0, count);
    heights_->scroll.to({});
}

void Rows::replace(size_t from, size_t to, size_t count) {
    Heights& heights = *heights_;
    Scroll::Place& place = heights.scroll.place();
    // What shows stays where it is: rows that come or go above it move the offset along.
    const bool above = heights.count() > 0 && heights.top_of(std::min(to, heights.count())) <= place.offset.y;
    const double before = heights.total();
    heights.replace(from, to, count);
    if (!above) return;
    const float grown = static_cast<float>(heights.total() - before);
    place.offset.y += grown;
    // The target moves along with the offset, so a running glide keeps the distance it still has
    // to go.
    place.target.y += grown;
}

void Rows::show_at(size_t row, float top) {
    heights_->wanted = row;
    heights_->wanted_top = top;
    heights_->scroll.place().follows_end = heights_->scroll.place().gliding = false;
    redraw();
}

}  // namespace zelk::ui
