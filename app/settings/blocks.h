#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "ui/element.h"
#include "ui/theme.h"

// What the pages of the settings are put together from.
namespace zelk::app {

ui::Element settings_header(std::string_view title, std::string_view subtitle, const ui::Theme& theme);

// A title over a card with its rows. Both translate the texts themselves.
ui::Element settings_section(std::string_view title, std::vector<ui::Element> rows, const ui::Theme& theme);

// Words at the left, which shrink, and what they are about at the right.
ui::Element settings_row(std::string label, std::optional<std::string> description, ui::Element control,
                         const ui::Theme& theme);

}  // namespace zelk::app
