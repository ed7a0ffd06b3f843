#pragma once
#include <cstdint>
#include <optional>

#include "app/state/thread_state.h"
#include "app/window/main_window.h"
#include "ui/element.h"

namespace zelk::app {

// What the turn did to files, with the button that takes it back. Nothing where there is nothing to tell.
std::optional<ui::Element> checkpoint_card(MainWindow& window, Cx& cx, const ThreadState& thread,
                                           uint64_t ord);

}  // namespace zelk::app
