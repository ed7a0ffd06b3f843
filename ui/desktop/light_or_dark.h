#pragma once
#include <functional>
#include <memory>

namespace zelk::ui {

// Tells whether the desktop wants dark windows: soon, and whenever its user changes that. Never where the
// desktop doesn't say. Ends with what it answers.
[[nodiscard]] std::shared_ptr<void> watch_light_or_dark(std::function<void(bool dark)> f);

}  // namespace zelk::ui
