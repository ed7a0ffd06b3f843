#pragma once
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "ui/element.h"
#include "ui/state/cx.h"

namespace zelk::ui {

class Scene;

// What a window shows, from the state as it is now.
using View = std::function<Element(const Context&)>;

template <typename T>
View view_of(const Entity<T>& entity, Element (*view)(T&, Cx<T>&)) {
    return [entity, view](const Context& context) {
        Cx<T> cx(entity, context);
        return view(entity.cell().value, cx);
    };
}

class Window;

struct WindowOptions {
    std::string title;
    float width = 1280, height = 820, min_width = 0, min_height = 0;
    bool own_frame = false;    // no title bar of the desktop's: the view draws one (`drags_window`)
    bool transparent = false;  // where nothing is painted, what lies behind shows
    bool on_top = false, takes_focus = true, resizable = true;
    std::optional<Point> place;  // on the desktop, where the display server allows it
    bool companion = false;      // goes with the others: the program doesn't go on for it alone
    // The window that it belongs to. Where places on the desktop are nobody's business, `place` counts from
    // there.
    std::weak_ptr<Window> beside{};
};

class Window {
public:
    virtual ~Window() = default;

    virtual float width() const = 0;
    virtual float height() const = 0;
    virtual float scale() const = 0;  // pixels of the screen for one of ours
    virtual bool active() const = 0;
    virtual bool maximised() const = 0;
    virtual bool fullscreen() const = 0;

    virtual void set_title(std::string title) = 0;
    virtual void activate() = 0;
    virtual void minimise() = 0;
    virtual void toggle_maximised() = 0;
    virtual void begin_move() = 0;  // with the pointer that is pressed now
    // -1, 0 or 1: the edge or corner that follows the pointer.
    virtual void begin_resize(int right, int down) = 0;
    virtual void close() = 0;                        // at the end of the event that is handled now
    virtual std::optional<Point> place() const = 0;  // unknown on some display servers
    virtual void set_place(Point place) = 0;
    // Where it takes the pointer: elsewhere clicks go to what lies below. Some display servers paint it only
    // there.
    virtual void set_shape(std::vector<Box>) {}
    virtual void on_moved(std::function<void()>) {}  // also while it still moves
    virtual void on_close(std::function<bool()> may_close) = 0;

    virtual Focus focused() const = 0;
    virtual void focus(Focus focus) = 0;  // of an element that is drawn now or in the next frame
    virtual void do_action(std::string_view action) = 0;  // as if its key had been pressed

    // The place of the element with this name in the last frame. Views that ask run again when it scrolls.
    virtual std::optional<Box> box_of(std::string_view id) const = 0;
    virtual Scene& scene() = 0;  // the toolkit's own use of it

    // For tests, in headless windows. Each event is handled whole, with the frame that follows from it.
    virtual const Element& tree() = 0;
    virtual const Element* find(std::string_view id) = 0;
    virtual std::string text_of(std::string_view id) = 0;  // all that is written in the element
    virtual void press(Point at, int clicks = 1, Modifiers with = {}) = 0;
    virtual void move(Point at) = 0;
    virtual void release(Point at) = 0;
    virtual bool click(std::string_view id) = 0;  // false: it isn't there, or something lies over it
    virtual void wheel(Point at, Point lines, Point pixels = {}) = 0;
    virtual void pinch(Point at, float factor) = 0;
    virtual void key(std::string_view name) = 0;  // "ctrl-a"
    virtual void key_up(std::string_view name) = 0;
    virtual void type(std::string_view text) = 0;
    virtual void compose(std::string_view marked, std::string_view settled = {}) = 0;  // an input method
    virtual void drop(Point at, std::vector<std::string> files) = 0;
    virtual void resize(float width, float height) = 0;
    virtual void pass_time(std::chrono::milliseconds time) = 0;  // timers and animations move on
    // Handles what comes back from other threads and programs, as time goes by, until the condition holds.
    // False after 20 seconds.
    virtual bool wait_for(const std::function<bool()>& condition) = 0;
    virtual Image picture() = 0;  // the window as it looks now
};

}  // namespace zelk::ui
