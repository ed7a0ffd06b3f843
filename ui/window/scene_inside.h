#pragma once
#include <map>
#include <set>
#include <typeindex>

#include "ui/input/text_client.h"
#include "ui/window/animations.h"
#include "ui/window/painting.h"
#include "ui/window/scene.h"
#include "ui/window/spots.h"

namespace zelk::ui {

constexpr auto kTipRest = std::chrono::milliseconds(500);  // until a tooltip shows

struct Scene::Inside {
    Inside(View view, std::weak_ptr<Window> window, const Common& common)
        : view(std::move(view)), window(std::move(window)), common(common) {}

    View view;
    std::weak_ptr<Window> window;
    const Common& common;
    Moment now;
    Point size;

    // From the view to paint commands: scene.cpp.
    void build();  // runs the view, and gives everything its place
    void settle(Element& element);
    void settle_scroll(Element& element);
    void hang(Element& overlay, const Element& anchor);
    bool follow_scrolls();  // moves what was scrolled, without view and layout; false: nothing was
    void trace();
    void paint();
    void changed();
    void forget_undrawn();
    void check_names() const;
    bool moving() const;
    std::optional<Moment> next_wake() const;

    std::unique_ptr<Element> root;
    Spots spots;
    std::vector<int> layers;  // the spots with which the tree and its overlays begin, the lowest first
    Canvas canvas;
    Animations animations;
    uint32_t frames = 0;  // for which the view ran
    Moment painted;

    // A write to the state while views run asks for one more frame, but not again in that one: a view that
    // always writes would never let the window rest.
    bool view_due = true, building = false, asked_while_building = false, second_run = false;
    bool moves_by_itself = false, paint_due = true;
    // Views that asked where something is scrolled to run again when the layout changed that. What they then
    // show may change it once more, so it is given up after a few runs.
    bool places_changed = false;
    int runs_for_places = 0;
    bool scrolled_since = false;  // the last frame: its elements stand elsewhere by now
    int dispatching = 0;          // listeners run: their tree must stay

    struct Scrolled {
        Element* element;
        Point shown;   // the offset with which its content stands in the tree
        bool watched;  // the view asked where it stands
    };
    std::vector<Scrolled> scrolled;
    struct Hung {
        Element* element;
        const Element* anchor;
    };
    std::vector<Hung> hung;

    struct Kept {
        std::shared_ptr<void> value;
        uint32_t frame = 0;
    };
    std::map<std::pair<std::string, std::type_index>, Kept> kept;

    // The pointer: pointer.cpp.
    using PointerListener = std::function<void(PointerEvent&)> Listeners::*;
    bool press(PointerEvent event);
    bool move(PointerEvent event);
    bool release(PointerEvent event);
    bool wheel(WheelEvent event);
    bool scroll(const Spot& spot, Point way, bool glides);  // false: not that way, or not at all
    bool pinch(PinchEvent event);
    bool drag_over(const DropEvent& event);
    bool drop(DropEvent event);
    void pointer_moved();
    void update_hover();
    std::vector<int> path_at(Point at) const;  // what is hit there and around it, the innermost first
    void tell(int spot, PointerListener listener, PointerEvent& event);
    bool bubble(const std::vector<int>& path, PointerListener listener, PointerEvent& event);
    bool opened_by(int spot, const std::vector<int>& pressed_path) const;
    int taker(const std::vector<int>& path, Point at) const;  // the innermost that takes clicks, -1: none
    void trace_click(const std::vector<int>& path, const PointerEvent& click) const;
    Cursor cursor() const;

    std::optional<Point> pointer;         // none: outside the window
    std::vector<uint64_t> pressed;        // where the last press went
    std::vector<uint64_t> first_pressed;  // …and the first one of a double click
    PointerEvent::Button pressed_with = PointerEvent::none;
    int pressed_run = -1, clicks = 0;
    uint64_t dragging = 0, dragged_over = 0;
    std::set<uint64_t> hover_told, focus_told;  // who knows that it is inside

    // The scroll bar under the pointer.
    void find_bar();
    bool hold_bar(Point at);
    void drag_bar(Point at);
    struct {
        uint64_t element = 0;
        bool vertical = true, held = false;
        float grip = 0;
    } bar;

    void hide_tip();
    bool tip_is_due() const;
    void show_tip(bool view_ran);
    uint64_t tip_for = 0;  // the element whose tooltip waits or shows
    Moment rests_since = Moment::max();
    std::unique_ptr<Element> tip;
    Point tip_at;

    // The keyboard: keyboard.cpp.
    bool key(KeyEvent event);
    bool key_up(KeyEvent event);
    bool act(std::string_view action);
    void set_focus(Focus focus);
    bool focus_next(bool backwards);
    bool turn_page(bool back);
    int first_spot() const;  // that the keyboard reaches
    void bring_into_view(int spot);
    int open_menu() const;  // the spot of the uppermost one, -1: none
    bool menu_key(int menu, KeyEvent& event);
    void leave_menu(int menu);
    void click_by_key(int spot);
    uint64_t menu_row = 0;                // that the arrow keys came to, until the pointer moves
    std::string menu_typed;               // the letters that led there
    uint64_t left_menu = 0;               // by a key, until the view runs: the next letter isn't for it
    int focused_spot() const;             // -1: none
    std::vector<int> focus_path() const;  // the focused element and all around it; without one, the root
    void tell_changes();                  // hover and focus listeners

    Focus focused = Focus::none();
    uint32_t focused_in = 0;  // the frame
    bool active = true;
};

// Listeners run: no frame is built from under them.
class Dispatching {
public:
    explicit Dispatching(int& depth) : depth_(depth) { ++depth_; }
    ~Dispatching() { --depth_; }

private:
    int& depth_;
};

}  // namespace zelk::ui
