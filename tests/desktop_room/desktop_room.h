#pragma once
#include <optional>

#include "base/process/child.h"
#include "tests/temp_folder.h"

namespace zelk::test {

// A desktop of its own that nobody sees: a screen, a window manager, and a bus by which programs tell what
// they show. What is started while it lives opens its windows there.
class DesktopRoom {
public:
    explicit DesktopRoom(int width = 1024, int height = 768);

    // A window with that title, once it is there. Its button "Delete" ends it well.
    Child ask(const std::string& title) const;

    // The desktop's own way to point and type, which a person has allowed. It writes down what it is told, a
    // line for each: "button 272 1".
    Child portal() const;

private:
    TempFolder folder_;  // the sockets that such servers leave behind
    TempEnvironment runtime_{"XDG_RUNTIME_DIR", folder_.path().c_str()},
        cache_{"XDG_CACHE_HOME", folder_.path().c_str()};
    std::optional<Child> screen_, bus_server_, manager_;
    std::optional<TempEnvironment> display_, bus_;
    TempEnvironment no_wayland_{"WAYLAND_DISPLAY", nullptr}, modules_{"GTK_MODULES", "gail:atk-bridge"},
        titles_{"LC_ALL", "C.UTF-8"};  // else no window is found by a title that goes beyond ASCII
};

}  // namespace zelk::test
