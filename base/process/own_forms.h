#pragma once
#include <string_view>

// Forms in which the program starts itself and that more than one room knows.
namespace zelk {

constexpr std::string_view kOverlayForm =
    "--zelk-internal-overlay";  // the window's module draws over the desktop

}  // namespace zelk
