#pragma once
#include <cstddef>
#include <memory>
#include <string_view>

#include "ui/style.h"

namespace zelk::ui {

// Where a scrolling element stands. Copies share the place: the state keeps one, each
// frame's element another.
class Scroll {
public:
    Scroll();

    Point offset() const;   // 0, 0 at the start; grows as the content moves up and left
    Point largest() const;  // 0 where all fits
    Box view() const;       // in the window, as last drawn
    bool at_end(float slack = 1) const;

    void to(Point offset);  // clamped in the next frame
    void to_end();          // and stays there while the content grows, until somebody scrolls away
    void to_element(std::string_view key);  // as little as needed

    struct Place;
    Place& place() const { return *place_; }

private:
    std::shared_ptr<Place> place_;
};

// The rows of a long list whose heights are known only once they were drawn: a number for each row. Rows that
// change are replaced, the others keep their heights, and what shows stays where it is.
class Rows {
public:
    explicit Rows(size_t count = 0, float estimate = 28);

    size_t count() const;
    void reset(size_t count);
    void replace(size_t from, size_t to, size_t count);  // rows [from, to) by `count` others
    void show_at(size_t row, float top);                 // that far below the upper edge, where it can be
    Scroll scroll() const;

    struct Heights;
    Heights& heights() const { return *heights_; }

private:
    std::shared_ptr<Heights> heights_;
};

}  // namespace zelk::ui
