#pragma once
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/sync/cancel.h"

// What programs of the desktop can do where no Python serves it. The answers are those of `use_desktop`.
namespace zelk::app {

std::string list_apps_without_worker(std::string_view note, const Cancel& cancel);
std::string open_app_without_worker(std::string_view name, const Cancel& cancel);
std::string screenshot_without_worker(const Cancel& cancel);

// The whole screen, as it is now, as a picture in a new file. An error carries a sentence for people.
Result<void> capture_screen(const std::string& path, const Cancel& cancel);

// A line of wmctrl's list, or of the running programs; empty: it names nothing for people.
std::string_view listed_window(std::string_view line);
std::string_view listed_program(std::string_view line);

}  // namespace zelk::app
