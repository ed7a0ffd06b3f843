#pragma once
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "ui/action.h"
#include "ui/event.h"
#include "ui/look.h"
#include "ui/paint/image.h"
#include "ui/style.h"
#include "ui/text/text.h"
#include "ui/window/focus.h"
#include "ui/window/scroll.h"

namespace zelk::ui {

class Canvas;
class Element;
class TextClient;

// The size of something that lays itself out, in at most `width` pixels. Asked with a width near 0 it answers
// with its longest word, asked with infinity with its size on one line.
struct Measured {
    float width = 0, height = 0;
    float baseline = 0;  // from the top
};
using Measure = std::function<Measured(float width)>;

// What an element shows in place of children.
struct Icon {
    std::string path;  // of a carried SVG file, painted in one colour: that of the text
    float turned = 0;  // degrees
};
struct Picture {
    Image image;
    Fit fit = Fit::contain;
};
// Paints itself, each time something in the window changed. Both functions get the surrounding text style.
struct Drawing {
    std::function<Measured(const TextStyle&, float width)> measure;  // may be empty: the style says the size
    std::function<void(Canvas&, Box, const TextStyle&)> paint;
};
// A long list: `row` is called for rows that show, and a few around them.
struct RowList {
    size_t count = 0;
    float height = 0;  // of every row; 0: measured, and kept in `rows`
    std::shared_ptr<Rows> rows;
    std::function<Element(size_t)> row;
};
using Content = std::variant<std::monostate, Text, Icon, Picture, Drawing, RowList>;

// Changes an element's look over time, without views or layout. It begins when an element with
// this name is first drawn, and goes on while elements are built anew under it. Under reduced
// motion the end shows at once.
struct Animation {
    std::string name;
    float seconds = 0.18f;
    bool repeats = false;
    float (*easing)(float) = nullptr;  // ui/widgets/motion.h; none: even
    std::function<void(Look&, float)> change;
};

// Stands outside the layout and over everything drawn so far: menus, tooltips, dialogs. Its corner `own` is
// put on corner `of` of the element that it is a child of, then moved by `shift`; it is kept 8 pixels inside
// the window. A higher priority lies over a lower one.
struct Overlay {
    enum Corner : uint8_t { top_left, top_right, bottom_left, bottom_right, centre };
    enum Blocks : uint8_t { nothing, all };  // of the pointer's events below it, where it lies
    Corner of = bottom_left, own = top_left;
    Point shift;
    int priority = 1;
    Blocks blocks = all;
    bool over_window = false;  // the window takes the parent's part
};

struct Listeners {
    std::function<void(PointerEvent&)> click, press, release, move;
    std::function<void(PointerEvent&)> press_first;  // before the elements inside it
    // Anywhere else in the window. What opened an overlay is no outside of it, or the click that closes it
    // would open it again: the element that it hangs at, and a button beside it there.
    std::function<void(PointerEvent&)> press_outside;
    std::function<void(PointerEvent&)> drag, drag_end;  // after a press on it, wherever the pointer goes
    std::function<void(bool inside)> hover, focus;      // comes into the element, or leaves it
    std::function<void(WheelEvent&)> wheel;
    std::function<void(PinchEvent&)> pinch;
    // While the focus is in it; `key_first` before those inside.
    std::function<void(KeyEvent&)> key, key_first, key_up;
    // Wherever the focus is, and before the key does anything: an open menu goes with it.
    std::function<void(KeyEvent&)> any_key;
    std::function<void(DropEvent&)> drop;
    std::vector<std::pair<std::string, ActionListener>> actions;
};

// What few elements need.
struct Extras {
    Listeners on;
    LookChange hover, dragged_over, group_hover;
    std::string group, in_group;  // names: while the pointer is in the group, `group_hover` applies
    std::vector<Shadow> shadows;
    std::vector<Animation> animations;
    std::unique_ptr<Gradient> gradient;
    std::unique_ptr<Overlay> overlay;
    std::unique_ptr<Scroll> scroll;
    bool scroll_x = false, scroll_y = false;
    Focus focus = Focus::none();
    int tab = -1;  // its turn when Tab moves on; -1: passed over
    std::string key_context;
    std::weak_ptr<TextClient> text_client;
    std::function<Element()> tooltip;
    Cursor cursor = Cursor::inherited;
    bool window_drag = false;  // a press moves the window, a double click maximises it
    bool once = false;
};

// One thing on screen, rebuilt for each frame. Setters are chained on the fresh value,
//     Element buttons = row().gap(8).child(button("Cancel"));
// and one that has a name takes further children by `add`.
class Element {
public:
    // Names the element from frame to frame, once in a window; empty: nothing is kept for it.
    std::string key;
    Style style;
    Look look;
    TextStyle text_style;  // for all that is in it
    std::vector<Element> children;
    std::unique_ptr<Content> content;
    std::unique_ptr<Extras> more;
    Measure measure;  // of the content; the window sets it for texts
    Box box;          // its place in the window, written by `lay_out`

    Element() = default;
    Element(Element&&) noexcept = default;
    // A chain on a named element gives it back to itself: `button = std::move(button).fill(red);`
    Element& operator=(Element&& other) noexcept {
        if (this != &other) {
            std::destroy_at(this);
            std::construct_at(this, std::move(other));
        }
        return *this;
    }

    void add(Element element) { children.push_back(std::move(element)); }
    Element&& child(Element element) && { return add(std::move(element)), std::move(*this); }
    template <typename Some>
    Element&& all(Some&& elements) && {
        for (Element& element : elements) add(std::move(element));
        return std::move(*this);
    }
    // Only if it is to be seen: `.when(busy, [&] { return spinner(); })`.
    template <typename Make>
    Element&& when(bool wanted, Make make) && {
        if (wanted) add(make());
        return std::move(*this);
    }

    // A name alone, or a name with the number or the text that tells one row from the next.
    Element&& id(std::string name) && { return key = std::move(name), std::move(*this); }
    Element&& id(std::string_view name, size_t n) && { return std::move(*this).id(name, std::to_string(n)); }
    Element&& id(std::string_view name, std::string_view which) && {
        return key.assign(name).append("/").append(which), std::move(*this);
    }

    // Place: see ui/style.h.
    Element&& width(Length v) && { return style.width = v, std::move(*this); }
    Element&& height(Length v) && { return style.height = v, std::move(*this); }
    Element&& size(Length w, Length h) && { return std::move(*this).width(w).height(h); }
    Element&& full() && { return std::move(*this).size(percent(100), percent(100)); }
    Element&& min_width(Length v) && { return style.min_width = v, std::move(*this); }
    Element&& min_height(Length v) && { return style.min_height = v, std::move(*this); }
    Element&& max_width(Length v) && { return style.max_width = v, std::move(*this); }
    Element&& max_height(Length v) && { return style.max_height = v, std::move(*this); }
    Element&& grow(float v = 1) && { return style.grow = v, std::move(*this); }
    Element&& shrink(float v) && { return style.shrink = v, std::move(*this); }
    Element&& basis(Length v) && { return style.basis = v, std::move(*this); }
    // Takes the room that is left, whatever its content.
    Element&& fill_rest() && { return std::move(*this).grow().basis(0).min_width(0).min_height(0); }
    // Never becomes smaller than its own size.
    Element&& rigid() && { return std::move(*this).shrink(0); }
    Element&& gap(float v) && { return style.column_gap = style.row_gap = v, std::move(*this); }
    Element&& padding(Edges v) && { return style.padding = v, std::move(*this); }
    Element&& padding(float v) && { return std::move(*this).padding(Edges{v, v, v, v}); }
    Element&& padding(float x, float y) && { return std::move(*this).padding(Edges{x, y, x, y}); }
    Element&& margin(Edges v) && { return style.margin = v, std::move(*this); }
    Element&& margin(float v) && { return std::move(*this).margin(Edges{v, v, v, v}); }
    Element&& wrap() && { return style.wrap = true, std::move(*this); }
    Element&& clip() && { return style.clip = true, std::move(*this); }
    Element&& justify(Justify v) && { return style.justify = v, std::move(*this); }
    Element&& align(Align v) && { return style.align = v, std::move(*this); }
    Element&& centred() && { return std::move(*this).justify(Justify::center).align(Align::center); }
    Element&& align_self(Align v) && {
        return style.aligns_itself = true, style.align_self = v, std::move(*this);
    }
    // Outside the flow; an edge that is not given is left to the size.
    Element&& absolute(Length left, Length top, Length right = {}, Length bottom = {}) && {
        style.absolute = true;
        style.left = left, style.top = top, style.right = right, style.bottom = bottom;
        return std::move(*this);
    }

    // Look: see ui/look.h.
    Element&& fill(Colour v) && { return look.fill = v, std::move(*this); }
    Element&& radius(Corners v) && { return look.radius = v, std::move(*this); }
    Element&& border(Edges widths, Colour v = {}) && {
        return style.border = widths, look.border = v, std::move(*this);
    }
    Element&& border(float width, Colour v = {}) && {
        return std::move(*this).border(Edges{width, width, width, width}, v);
    }
    Element&& opacity(float v) && { return look.opacity = v, std::move(*this); }
    Element&& gradient(Gradient v) && {
        return extras().gradient = std::make_unique<Gradient>(v), std::move(*this);
    }
    Element&& shadow(Shadow v) && { return extras().shadows.push_back(v), std::move(*this); }
    Element&& hover(LookChange v) && { return extras().hover = v, std::move(*this); }
    Element&& dragged_over(LookChange v) && { return extras().dragged_over = v, std::move(*this); }
    Element&& group(std::string name) && { return extras().group = std::move(name), std::move(*this); }
    Element&& group_hover(std::string name, LookChange v) && {
        return extras().in_group = std::move(name), extras().group_hover = v, std::move(*this);
    }
    Element&& cursor(Cursor v) && { return extras().cursor = v, std::move(*this); }
    Element&& animate(Animation v) && {
        return extras().animations.push_back(std::move(v)), std::move(*this);
    }

    // Text: for this element and all in it.
    Element&& text(TextStyle v) && { return text_style = v, std::move(*this); }
    Element&& colour(Colour v) && { return text_style.colour = v, std::move(*this); }
    Element&& text_size(float v, float line_height = 0) && {
        return text_style.size = v, text_style.line_height = line_height, std::move(*this);
    }
    Element&& weight(Weight v) && { return text_style.weight = v, std::move(*this); }
    Element&& font(Font v) && { return text_style.font = v, std::move(*this); }
    Element&& mono() && { return std::move(*this).font(kMono); }
    Element&& italic() && { return text_style.slant = Slant::italic, std::move(*this); }
    // One line, cut with "…" where it doesn't fit.
    Element&& ellipsis() && { return cut_text(1), std::move(*this); }
    Element&& max_lines(int n) && { return cut_text(n), std::move(*this); }

    // Events. `cx.listen` makes listeners that reach the state (ui/state/cx.h).
    Element&& on_click(std::function<void(PointerEvent&)> f) && {
        return on().click = std::move(f), std::move(*this);
    }
    // Of a double click it takes the first one alone: the next would do something else.
    Element&& once() && { return extras().once = true, std::move(*this); }
    Element&& on_press(std::function<void(PointerEvent&)> f) && {
        return on().press = std::move(f), std::move(*this);
    }
    Element&& on_release(std::function<void(PointerEvent&)> f) && {
        return on().release = std::move(f), std::move(*this);
    }
    Element&& on_move(std::function<void(PointerEvent&)> f) && {
        return on().move = std::move(f), std::move(*this);
    }
    Element&& on_press_outside(std::function<void(PointerEvent&)> f) && {
        return on().press_outside = std::move(f), std::move(*this);
    }
    Element&& on_drag(std::function<void(PointerEvent&)> f, std::function<void(PointerEvent&)> end = {}) && {
        return on().drag = std::move(f), on().drag_end = std::move(end), std::move(*this);
    }
    Element&& on_hover(std::function<void(bool inside)> f) && {
        return on().hover = std::move(f), std::move(*this);
    }
    Element&& on_focus(std::function<void(bool inside)> f) && {
        return on().focus = std::move(f), std::move(*this);
    }
    Element&& on_wheel(std::function<void(WheelEvent&)> f) && {
        return on().wheel = std::move(f), std::move(*this);
    }
    Element&& on_pinch(std::function<void(PinchEvent&)> f) && {
        return on().pinch = std::move(f), std::move(*this);
    }
    Element&& on_key(std::function<void(KeyEvent&)> f) && {
        return on().key = std::move(f), std::move(*this);
    }
    Element&& on_key_first(std::function<void(KeyEvent&)> f) && {
        return on().key_first = std::move(f), std::move(*this);
    }
    Element&& on_key_up(std::function<void(KeyEvent&)> f) && {
        return on().key_up = std::move(f), std::move(*this);
    }
    Element&& on_any_key(std::function<void(KeyEvent&)> f) && {
        return on().any_key = std::move(f), std::move(*this);
    }
    Element&& on_drop(std::function<void(DropEvent&)> f) && {
        return on().drop = std::move(f), std::move(*this);
    }
    Element&& on_action(std::string name, ActionListener f) && {
        return on().actions.emplace_back(std::move(name), std::move(f)), std::move(*this);
    }
    Element&& key_context(std::string name) && {
        return extras().key_context = std::move(name), std::move(*this);
    }
    Element&& focus(Focus v, int tab = -1) && {
        return extras().focus = v, extras().tab = tab, std::move(*this);
    }
    Element&& tooltip(std::function<Element()> make) && {
        return extras().tooltip = std::move(make), std::move(*this);
    }
    Element&& tooltip(std::string text) &&;  // in the theme's colours
    Element&& drags_window() && { return extras().window_drag = true, std::move(*this); }

    Element&& scroll_y(Scroll v) && { return scrolls(std::move(v), false, true), std::move(*this); }
    Element&& scroll_x(Scroll v) && { return scrolls(std::move(v), true, false), std::move(*this); }
    Element&& overlay(Overlay v) && {
        return extras().overlay = std::make_unique<Overlay>(v), std::move(*this);
    }

    Extras& extras() {
        if (!more) more = std::make_unique<Extras>();
        return *more;
    }
    template <typename T>
    T* shows() const {
        return content ? std::get_if<T>(content.get()) : nullptr;
    }

private:
    Listeners& on() { return extras().on; }
    void cut_text(int lines) {
        if (Text* text = shows<Text>())
            text->max_lines = lines, text->wraps = lines > 1, text->ellipsis = true;
        if (lines == 1) style.min_width = 0;
        style.clip = true;
    }
    void scrolls(Scroll v, bool x, bool y) {
        extras().scroll = std::make_unique<Scroll>(std::move(v));
        extras().scroll_x = x, extras().scroll_y = y, style.clip = true;
    }
};

inline Element row() { return {}; }

inline Element column() {
    Element element;
    element.style.direction = Direction::column;
    return element;
}

inline Element showing(Content content) {
    Element element;
    element.content = std::make_unique<Content>(std::move(content));
    return element;
}

inline Element text(std::string words) { return showing(Text{.text = std::move(words)}); }
inline Element text(Text rich) { return showing(std::move(rich)); }
inline Element drawing(Drawing drawing) { return showing(std::move(drawing)); }
inline Element picture(Image image, Fit fit = Fit::contain) {
    return showing(Picture{std::move(image), fit});
}

// A carried SVG, "icons/" + name + ".svg", in one colour. An unknown name leaves a gap of that size.
inline Element icon(std::string_view name, float size, Colour colour = {}) {
    std::string path = "icons/";
    path.append(name).append(".svg");
    return showing(Icon{std::move(path)}).size(size, size).rigid().colour(colour);
}

// 100,000 rows cost as much as those that show. It scrolls by itself.
inline Element rows(Scroll scroll, size_t count, float height, std::function<Element(size_t)> row) {
    return showing(RowList{count, height, nullptr, std::move(row)}).scroll_y(std::move(scroll));
}
inline Element rows(const Rows& rows, std::function<Element(size_t)> row) {
    return showing(RowList{rows.count(), 0, std::make_shared<Rows>(rows), std::move(row)})
        .scroll_y(rows.scroll());
}

inline Element measured(Measure measure) {
    Element element;
    element.measure = std::move(measure);
    return element;
}

}  // namespace zelk::ui
