#pragma once
#include <optional>

#include "app/parts/main_window.h"
#include "ui/element.h"

namespace zelk::app {

// A ring in the composer that shows how full the model's context is, with the numbers at a touch. Nothing
// before the task's first message.
std::optional<ui::Element> context_gauge(MainWindow& window, Cx& cx);

}  // namespace zelk::app
