#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "app/onboarding/onboarding.h"
#include "ui/theme.h"
#include "ui/window/scroll.h"

// The pages of the first start, and what they share.
namespace zelk::app {

struct OnboardingMemory {
    std::optional<OnboardingStep> step;  // none: it doesn't show
    bool languages_open = false;
    ui::Scroll scroll;
    std::string below_providers;  // what stood there in the last frame
};

struct Size {
    float width = 0, height = 0;
    float margin() const;  // at the left and the right
    bool wide() const { return width >= 1000; }
};

ui::Element cover_page(MainWindow& window, Cx& cx, OnboardingStep step, Size size);
ui::Element setup_page(MainWindow& window, Cx& cx, OnboardingStep step, Size size);

// What the steps put into their page: a column of `width`, and what stands beside it.
ui::Element provider_grid(MainWindow& window, Cx& cx, float width, bool tall);
ui::Element look_choices(MainWindow& window, Cx& cx);
ui::Element look_preview(MainWindow& window, Cx& cx, Size size);
ui::Element role_stage(MainWindow& window, Cx& cx, Size size);
ui::Element notification_switch(MainWindow& window, Cx& cx);

void finish_onboarding(MainWindow& window, Cx& cx);
void finish_with_folder(MainWindow& window, Cx& cx);  // asks for one to work in

// Comes in with a fade, a little after those before it.
ui::Element enters(ui::Element element, std::string name, float delay);
ui::Element layer(std::string name, float delay);  // as large as its parent
// Lines of one size, as large as asked for but never wider than that.
ui::Element headline(std::vector<std::string> lines, float size, float most_width, const ui::Theme& theme);
ui::Element nav_button(std::string id, std::string_view icon, std::string label, bool primary,
                       const ui::Theme& theme);
// A headline in two lines of much the same length.
std::vector<std::string> balanced_lines(const std::string& words);
float line_weight(std::string_view words);  // its width, in letters

}  // namespace zelk::app
