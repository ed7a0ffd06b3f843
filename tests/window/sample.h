#pragma once
#include "ui/input/code_editor.h"
#include "ui/input/text_input.h"
#include "ui/state/cx.h"

namespace zelk::ui {

// A window with every element of the toolkit in every state.
struct Sample {
    Entity<TextInput> name, notes, key;
    Entity<CodeEditor> code;
    bool power = true, quiet = false;
    bool menu = false;
    int chosen = 1;
    std::string effort = "high";
    Scroll rows, menu_scroll, page;

    static Entity<Sample> make();
};

Element sample_view(Sample& sample, Cx<Sample>& cx);
Theme dark_sample_theme();
Theme light_sample_theme();

}  // namespace zelk::ui
