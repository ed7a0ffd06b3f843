#pragma once
#include <string>

#include "engine/config/settings.h"

namespace zelk::cli::theme {

struct Report {
    std::string text;
    bool failed{};
};
// Whether a theme loads, and every value and key of its files that zelk can't use.
Report check(const std::string& target, bool json);
Report list(const config::LoadedSettings& settings, bool json);
Report show(const config::LoadedSettings& settings, bool json);

// Why that value can't be saved as the theme; empty: it can.
std::string refusal(const std::string& value);
// What a person should know of a theme that was saved; mostly nothing.
std::string remark(const std::string& value);

}  // namespace zelk::cli::theme
