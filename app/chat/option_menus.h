#pragma once
#include <optional>
#include <string_view>

#include "app/chat/composer_view.h"
#include "app/parts/main_window.h"
#include "ui/element.h"

namespace zelk::app {

// A chip that shows what is chosen for the session ("mode"), with the menu of the other choices. None where
// the engine offers no such choice.
std::optional<ui::Element> option_chip(MainWindow& window, Cx& cx, std::string_view key);

// The chip of the model, with its effort; opens a searchable list and the effort's slider. `whose`: not the
// session's, but that of somebody whom the page is about.
std::optional<ui::Element> model_picker(MainWindow& window, Cx& cx, std::optional<ModelOwner> whose = {});

bool model_key(MainWindow& window, Cx& cx, std::string_view key);  // while its list is open

}  // namespace zelk::app
