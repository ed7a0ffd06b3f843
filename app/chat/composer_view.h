#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "app/chat/completions.h"
#include "base/text/interface_language.h"
#include "ui/element.h"
#include "ui/input/text_input.h"
#include "ui/state/cx.h"

namespace zelk::app {

struct MainWindow;
using Cx = ui::Cx<MainWindow>;

// Who has a model of their own. An empty one: the session's.
struct ModelOwner {
    std::string model;
    void (*choose)(MainWindow&, Cx&, std::string value);
};

// What the composer's view remembers.
struct ComposerMemory {
    ui::Entity<ui::TextInput> input =
        ui::make_text_input({.placeholder = "Ask anything, / for commands"_t, .many_lines = true});
    uint64_t taken_over = 0;  // the state's `replaced` that the input shows

    bool typing = false;  // the text changed a moment ago
    ui::Task pause;

    size_t chosen = 0;  // in the list over the input; beyond its end: the last one
    ui::Scroll list_scroll;
    FolderNames names;  // of the folder that is worked in
    SkillPart skill_part = SkillPart::all;
    ui::Entity<ui::TextInput> model_search = ui::make_text_input({.placeholder = "Search models"_t});
    std::optional<ModelOwner> model_owner;  // for whom the picker was last drawn; none: the session
    std::optional<size_t> model_row;        // of the rows that are left; none: not moved to yet
    bool plan_open = false;
};

// Ties the input to the state, once: what is typed, submitted and pasted.
void connect_composer(MainWindow& window, Cx& cx);

// The card at the bottom of the conversation: text, attachments, choices, send and stop.
ui::Element composer_view(MainWindow& window, Cx& cx);
ui::Element composer_note(std::string id, const ui::Theme& theme);  // a line over its text, still empty

}  // namespace zelk::app
