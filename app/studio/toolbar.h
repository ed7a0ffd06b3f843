#pragma once
#include <string>
#include <string_view>

#include "ui/element.h"
#include "ui/theme.h"

// What the bars over documents are made of. The caller adds `.on_click` and `.tooltip`.
namespace zelk::app {

ui::Element studio_icon_button(std::string id, std::string_view icon, bool active, const ui::Theme& theme);
ui::Element studio_text_button(std::string id, std::string label, bool active, const ui::Theme& theme);

}  // namespace zelk::app
