#pragma once
#include <cstdint>
#include <string_view>

#include "app/parts/main_window.h"
#include "app/state/thread_state.h"
#include "ui/element.h"

namespace zelk::app {

// What the turn did to files, with the button that takes it back, where there is something to tell.
bool has_checkpoint_card(const ThreadState& thread, uint64_t ord);
// `place` tells it from others of the same turn in the window.
ui::Element checkpoint_card(MainWindow& window, Cx& cx, const ThreadState& thread, uint64_t ord,
                            std::string_view place = {});

// Gives the keyboard to the last turn's button; false where there is none.
bool go_to_undo(MainWindow& window, Cx& cx);

}  // namespace zelk::app
