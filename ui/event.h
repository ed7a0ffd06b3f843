#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "ui/style.h"

namespace zelk::ui {

struct Modifiers {
    bool shift = false, control = false, alt = false;
    bool command = false;  // the key with the desktop's sign on it
    bool operator==(const Modifiers&) const = default;
};

// Events go down to the element that is hit (capture) and up again from it (bubble). Whoever calls `stop` is
// the last to see it. The pointer hits the topmost element that listens to it or is filled: what only
// decorates lets it through. From an overlay its events don't go on to what that hangs at; keys do.
struct Event {
    void stop() { stopped = true; }
    bool stopped = false;
};

struct PointerEvent : Event {
    enum Button : uint8_t { none, left, middle, right };
    Point at;      // in the window
    Point inside;  // in the listening element
    Button button = none;
    int clicks = 0;  // 2 for a double click
    Modifiers with;
};

struct WheelEvent : Event {
    Point at;
    Point lines;   // notches of a wheel: x to the left, y upwards are positive
    Point pixels;  // from a touchpad; only one of both is given
    Modifiers with;
};

// Two fingers on a touchpad, as they move apart or together.
struct PinchEvent : Event {
    Point at;          // the pointer
    float factor = 1;  // since the last one: above 1 they move apart
    Modifiers with;
};

struct KeyEvent : Event {
    std::string key;   // "a", "enter", "left", "f1", ","
    std::string text;  // what it types; empty: it does something else
    Modifiers with;
    bool repeated = false;
    // As in the key map: "ctrl-shift-p".
    std::string name() const;
};

struct DropEvent : Event {
    Point at;
    std::vector<std::string> files;
    std::string text;
};

}  // namespace zelk::ui
