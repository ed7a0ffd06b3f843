#pragma once
#include <string>
#include <string_view>

#include "app/parts/main_window.h"

// What a click does to the one menu that a window has open. `menu` is its name.
namespace zelk::app {

inline auto close_menu(Cx& cx) {
    return cx.listen([](MainWindow& window, Cx& now) {
        window.open_menu.clear();
        now.notify();
    });
}

inline auto toggle_menu(Cx& cx, std::string_view menu) {
    return cx.listen([menu = std::string(menu)](MainWindow& window, Cx& now) {
        window.open_menu = window.open_menu == menu ? "" : menu;
        now.notify();
    });
}

}  // namespace zelk::app
