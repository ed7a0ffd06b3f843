#pragma once
#include <memory>
#include <string>

#include "base/error.h"

struct xcb_connection_t;

namespace zelk::ui {

struct Display {
    std::string platform;  // Qt's name for it, empty where somebody chose one for Qt
    std::shared_ptr<xcb_connection_t>
        held;  // until Qt is there: some servers begin anew when the last one goes
};
// The display server at hand. NoDisplay where there is none: Qt would end the process.
Result<Display> choose_display();

// Whether what lies behind a see-through window shows. Else it is black there.
bool windows_blend();

}  // namespace zelk::ui
