#pragma once
#include <span>
#include <string>
#include <type_traits>

namespace zelk::app {

struct App;

// What a room does when something happens to the window or to a task. The table is in app/window/rooms.cpp.
struct Room {
    void (*window_opens)(App&) = nullptr;
    void (*window_closes)() = nullptr;
    void (*turn_ends)() = nullptr;                         // or is being stopped
    void (*task_closes)(const std::string& id) = nullptr;  // before it is deleted
    // Not on the UI thread:
    void (*task_deleted)(const std::string& id) = nullptr;
    void (*task_copied)(const std::string& from, const std::string& to) = nullptr;
};
std::span<const Room> rooms();

// tell_rooms(&Room::turn_ends): in the table's order.
template <typename... Given>
void tell_rooms(void (*Room::*event)(Given...), std::type_identity_t<Given>... given) {
    for (const Room& room : rooms())
        if (room.*event) (room.*event)(given...);
}

}  // namespace zelk::app
