#pragma once
#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <typeinfo>
#include <utility>
#include <vector>

#include "ui/action.h"
#include "ui/event.h"
#include "ui/paint/canvas.h"
#include "ui/theme.h"
#include "ui/window/window.h"

namespace zelk::ui {

using Moment = std::chrono::steady_clock::time_point;
inline constexpr std::chrono::milliseconds kFrame(16);  // between two frames of something that moves

// What all windows of the application share.
struct Common {
    Theme theme;
    bool motion = true;
    std::vector<Binding> bindings;                                // in the order in which they were bound
    std::vector<std::pair<std::string, ActionListener>> actions;  // that no element takes
};
Common& common();

// What a window does, but for its place on a screen: from the view to paint commands, and from an event to
// its listener. It knows no display server and looks at no clock.
class Scene {
public:
    Scene(View view, std::weak_ptr<Window> window, const Common& common);
    ~Scene();
    Scene(const Scene&) = delete;
    Scene& operator=(const Scene&) = delete;

    // Told before each event and each frame.
    void advance(Moment now);
    void resize(float width, float height);
    // The state changed: the view runs for the next frame.
    void view_changed();
    // The view runs for the next frame again, even if it asks each time that it runs.
    void next_frame();
    void paint_again();  // what a drawing shows has changed: no view runs for that

    // A frame is asked for by events, animations, and by the passing of time. `next_wake`: when to call
    // `advance` again though no event came (a tooltip that waits, a bar that fades); an animation asks for a
    // frame after each frame.
    bool needs_frame() const;
    std::optional<Moment> next_wake() const;
    const Canvas& frame();  // stays as it is until the next one

    // Each answers whether a listener, or the toolkit itself, took the event. Places outside the window come
    // while a button is held.
    bool press(PointerEvent event);
    bool move(PointerEvent event);
    bool release(PointerEvent event);
    void pointer_left();
    bool wheel(WheelEvent event);
    bool pinch(PinchEvent event);
    bool key_up(KeyEvent event);
    bool key(KeyEvent event);         // actions, listeners, at last as text into the focused input
    bool drag_over(DropEvent event);  // files or text above the window; true: somebody there would take them
    void drag_left();
    bool drop(DropEvent event);
    bool do_action(std::string_view action);
    void set_active(bool active);  // the window has the keyboard

    Cursor cursor() const;
    // A press here that nobody took moves the window, a double click maximises it.
    bool drags_window(Point at) const;

    Focus focused() const;
    void focus(Focus focus);
    // The focused field, for input methods; null where there is none. What they change
    // shows in the next frame.
    std::shared_ptr<TextClient> text_client() const;

    // The last frame's tree; those with a name are found by it.
    const Element& tree() const;
    const Element* find(std::string_view id) const;
    std::optional<Box> box_of(std::string_view id) const;  // as Window has it
    // What a click there would go to; null: nothing takes it.
    const Element* taker(Point at) const;
    // A place where a click reaches the element; none if it isn't drawn or something lies over it.
    std::optional<Point> place_on(std::string_view id) const;

    // For `Context::state`.
    std::shared_ptr<void>& kept(std::string_view id, const std::type_info& type);

private:
    bool took(bool taken);  // then there may be something new to see
    struct Inside;
    std::unique_ptr<Inside> inside_;
};

}  // namespace zelk::ui
