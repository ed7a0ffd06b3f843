#pragma once
#include <cmath>
#include <string>
#include <vector>

#include "ui/event.h"
#include "ui/window/scene.h"
#include "ui/window/scroll.h"

namespace zelk::ui {

// What stands behind a `Scroll`: the window writes it, as its element is laid out and turned by the wheel.
struct Scroll::Place {
    Point offset, largest;
    Box view;
    bool follows_end = false;    // now
    bool end_is_wanted = false;  // and again, once somebody has scrolled back to it
    std::string wanted;          // the element to bring into view in the next frame

    // Notches of a wheel set a target, and the offset glides there.
    Point target;
    bool gliding = false;
    Moment glide_began, last_step;

    Moment moved;  // by hand: its bar shows for a while

    // Views that ask where it stands run again when that changes. Their runs are numbered; 0: none runs now.
    static inline uint32_t running_views = 0;
    uint32_t asked_by = 0;

    // As it is drawn: on whole pixels, so that lines and letters keep their distances while they move.
    Point drawn() const { return {std::round(offset.x), std::round(offset.y)}; }

    // By hand: to the nearest possible offset.
    void turn_to(Point offset, Moment now);
    // A notch of the wheel, in pixels. False where there is nothing left to scroll.
    bool notch(Point delta, Moment now);
    // True if the offset changed.
    bool glide(Moment now);
    Point clamped(Point offset) const;
};

// The heights of all rows, with sums over blocks of them, so that the place of a row is found quickly.
struct Rows::Heights {
    Scroll scroll;
    float estimate = 28;
    size_t wanted = static_cast<size_t>(-1);  // the row to bring into view…
    float wanted_top = 0;                     // …and where

    size_t count() const { return rows_.size(); }
    float of(size_t row) const { return rows_[row]; }
    void set(size_t row, float height);
    void replace(size_t from, size_t to, size_t count);
    double top_of(size_t row) const;
    size_t row_at(double y) const;  // the last one if y lies below
    double total() const { return top_of(count()); }

private:
    void sum_up() const;
    std::vector<float> rows_;
    mutable std::vector<double> tops_;  // of each block
    mutable size_t known_ = 0;          // blocks whose tops are right
};

}  // namespace zelk::ui
