#pragma once
#include <optional>
#include <string_view>

namespace zelk::app {

// The next line, without its end; the text loses it. Nothing at the end.
std::optional<std::string_view> take_line(std::string_view& text);
// The next word; empty at the end.
std::string_view take_piece(std::string_view& line);

// "1", "-.5", "+2e3", "inf": how models write numbers.
std::optional<float> read_model_number(std::string_view text);

}  // namespace zelk::app
