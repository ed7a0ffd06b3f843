#pragma once
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "ui/style.h"

namespace zelk::ui {

struct PointerEvent {
    enum Button : uint8_t { none, left, middle, right };
    Point at;
    Button button = none;
    int clicks = 0;  // 2 for a double click
    bool shift = false, control = false, alt = false;
};

// Each slot is empty until somebody listens.
struct Listeners {
    std::function<void(const PointerEvent&)> click, press, release, move;
    std::function<void(bool inside)> hover;
};

// The size of a text, or of anything else that lays itself out, in at most `width` pixels. Asked with a
// width near 0 it answers with its longest word, asked with infinity with its size on one line.
struct Measured {
    float width = 0, height = 0;
    float baseline = 0;  // from the top
};
using Measure = std::function<Measured(float width)>;

// One thing on screen, rebuilt for each frame. Setters are chained on the fresh value,
//     Element buttons = row().gap(8).child(button("Cancel"));
// and one that has a name takes further children by `add`.
class Element {
public:
    std::string key;  // names the element from frame to frame; empty: nothing is kept for it
    Style style;
    std::vector<Element> children;
    Measure measure;                       // its content, in place of children
    std::unique_ptr<Listeners> listeners;  // null where nobody listens
    Box box;                               // its place in the window, written by `lay_out`

    Element() = default;
    Element(Element&&) noexcept = default;
    Element& operator=(Element&&) noexcept = default;

    void add(Element element) { children.push_back(std::move(element)); }
    Element&& child(Element element) && { return add(std::move(element)), std::move(*this); }

    // A name alone, or a name with the number or the text that tells one row from the next.
    Element&& id(std::string name) && { return key = std::move(name), std::move(*this); }
    Element&& id(std::string_view name, size_t n) && { return std::move(*this).id(name, std::to_string(n)); }
    Element&& id(std::string_view name, std::string_view which) && {
        return key.assign(name).append("/").append(which), std::move(*this);
    }

    Element&& width(Length v) && { return style.width = v, std::move(*this); }
    Element&& height(Length v) && { return style.height = v, std::move(*this); }
    Element&& size(Length w, Length h) && { return std::move(*this).width(w).height(h); }
    Element&& min_width(Length v) && { return style.min_width = v, std::move(*this); }
    Element&& min_height(Length v) && { return style.min_height = v, std::move(*this); }
    Element&& max_width(Length v) && { return style.max_width = v, std::move(*this); }
    Element&& max_height(Length v) && { return style.max_height = v, std::move(*this); }

    Element&& grow(float v = 1) && { return style.grow = v, std::move(*this); }
    Element&& shrink(float v) && { return style.shrink = v, std::move(*this); }
    Element&& basis(Length v) && { return style.basis = v, std::move(*this); }
    // Takes the room that is left, whatever its content.
    Element&& fill_rest() && { return std::move(*this).grow().basis(0); }
    // Never becomes smaller than its own size.
    Element&& rigid() && { return std::move(*this).shrink(0); }

    Element&& gap(float v) && { return style.column_gap = style.row_gap = v, std::move(*this); }
    Element&& padding(Edges v) && { return style.padding = v, std::move(*this); }
    Element&& padding(float v) && { return std::move(*this).padding(Edges{v, v, v, v}); }
    Element&& padding(float x, float y) && { return std::move(*this).padding(Edges{x, y, x, y}); }
    Element&& margin(Edges v) && { return style.margin = v, std::move(*this); }
    Element&& margin(float v) && { return std::move(*this).margin(Edges{v, v, v, v}); }
    Element&& border(Edges v) && { return style.border = v, std::move(*this); }
    Element&& border(float v) && { return std::move(*this).border(Edges{v, v, v, v}); }

    Element&& wrap() && { return style.wrap = true, std::move(*this); }
    Element&& clip() && { return style.clip = true, std::move(*this); }
    Element&& justify(Justify v) && { return style.justify = v, std::move(*this); }
    Element&& align(Align v) && { return style.align = v, std::move(*this); }
    Element&& align_self(Align v) && {
        return style.aligns_itself = true, style.align_self = v, std::move(*this);
    }

    // Outside the flow; an edge that is not given is left to the size.
    Element&& absolute(Length left, Length top, Length right = {}, Length bottom = {}) && {
        style.absolute = true;
        style.left = left, style.top = top, style.right = right, style.bottom = bottom;
        return std::move(*this);
    }

    Element&& on_click(std::function<void(const PointerEvent&)> f) && {
        return listen().click = std::move(f), std::move(*this);
    }
    Element&& on_press(std::function<void(const PointerEvent&)> f) && {
        return listen().press = std::move(f), std::move(*this);
    }
    Element&& on_release(std::function<void(const PointerEvent&)> f) && {
        return listen().release = std::move(f), std::move(*this);
    }
    Element&& on_move(std::function<void(const PointerEvent&)> f) && {
        return listen().move = std::move(f), std::move(*this);
    }
    Element&& on_hover(std::function<void(bool inside)> f) && {
        return listen().hover = std::move(f), std::move(*this);
    }

private:
    Listeners& listen() {
        if (!listeners) listeners = std::make_unique<Listeners>();
        return *listeners;
    }
};

inline Element row() { return {}; }

inline Element column() {
    Element element;
    element.style.direction = Direction::column;
    return element;
}

inline Element measured(Measure measure) {
    Element element;
    element.measure = std::move(measure);
    return element;
}

}  // namespace zelk::ui
