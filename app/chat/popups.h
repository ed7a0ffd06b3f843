#pragma once
#include <optional>
#include <string_view>

#include "app/parts/main_window.h"
#include "ui/element.h"

namespace zelk::app {

// The list over the composer while a command ("/") or a file ("@") is being typed.
std::optional<ui::Element> composer_popup(MainWindow& window, Cx& cx);

// Where something can open that hangs at the element with this name: over it, or under it where more room is.
struct Room {
    ui::Overlay place;
    float height;
};
Room room_at(const Cx& cx, std::string_view id);

// "up", "down", "enter", "tab", "escape": false when the list has no use for the key, or there is none.
// The list of models counts as one.
bool popup_key(MainWindow& window, Cx& cx, std::string_view key);

}  // namespace zelk::app
