#pragma once
#include <string>

#include "base/error.h"

namespace zelk::ui {

// Qt's name for the display server at hand, empty where somebody chose one for Qt. NoDisplay where there is
// none: Qt would end the process.
Result<std::string> choose_display();

}  // namespace zelk::ui
