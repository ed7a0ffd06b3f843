#pragma once
#include <cstdint>

#include "ui/element.h"
#include "ui/state/cx.h"

namespace zelk::app {

struct MainWindow;
using Cx = ui::Cx<MainWindow>;

// The first start: five steps to a working prompt, over all of the window, until somebody has finished or
// skipped them. What is chosen counts at once.
enum class OnboardingStep : uint8_t { cover, model, look, role, ready };

void begin_onboarding(MainWindow& window);  // unless that was before
bool shows_onboarding(const MainWindow& window);
void show_onboarding_step(MainWindow& window, Cx& cx, OnboardingStep step);

ui::Element onboarding_view(MainWindow& window, Cx& cx);

}  // namespace zelk::app
