#pragma once
#include <string>
#include <string_view>

#include "app/state/app_state.h"

namespace zelk::app {

// A click on a link that a model wrote: files and web pages open in the panel beside the conversation, what
// only other programs can show in those. A file that would run is shown in its folder instead.
void open_link(App& app, std::string_view address);

// What somebody means by an address that they typed: ":3000" is http://localhost:3000, "/a" a file, "a.b" a
// page. Empty: nothing.
std::string full_address(std::string_view typed);

}  // namespace zelk::app
