#pragma once
#include <cstdint>

#include "ui/element.h"
#include "ui/input/text_input.h"
#include "ui/state/cx.h"

namespace zelk::app {

struct MainWindow;
using Cx = ui::Cx<MainWindow>;

// What the composer's view remembers.
struct ComposerMemory {
    ui::Entity<ui::TextInput> input =
        ui::make_text_input({.placeholder = "Ask anything, / for commands", .many_lines = true});
    uint64_t taken_over = 0;  // the state's `replaced` that the input shows
};

// Ties the input to the state, once: what is typed, submitted and pasted.
void connect_composer(MainWindow& window, Cx& cx);

// The card at the bottom of the conversation: text, attachments, choices, send and stop.
ui::Element composer_view(MainWindow& window, Cx& cx);

}  // namespace zelk::app
