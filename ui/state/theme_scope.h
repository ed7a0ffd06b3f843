#pragma once
#include "ui/theme.h"

namespace zelk::ui {

// While it lives, views get these colours in place of the application's: for one part of a window.
class ThemeScope {
public:
    explicit ThemeScope(const Theme& theme);
    ~ThemeScope();
    ThemeScope(const ThemeScope&) = delete;
    ThemeScope& operator=(const ThemeScope&) = delete;

private:
    const Theme before_;
};

}  // namespace zelk::ui
