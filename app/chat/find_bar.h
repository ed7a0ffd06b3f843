#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "app/parts/main_window.h"
#include "app/state/thread_state.h"
#include "base/text/interface_language.h"
#include "ui/element.h"
#include "ui/input/text_input.h"

namespace zelk::app {

// The messages of a conversation that hold a text, found anew only where something was said since.
class FoundMessages {
public:
    const std::vector<size_t>& in(const ThreadState& thread, std::string_view query);

private:
    std::string thread_, query_;
    bool loaded_ = false;
    size_t searched_ = 0;  // items
    std::vector<size_t> items_;
};

// What the find bar remembers. The text stays when it closes.
struct FindMemory {
    bool open = false;
    ui::Entity<ui::TextInput> input = ui::make_text_input({.placeholder = "Find in this task"_t});
    FoundMessages found;
    std::string thread;          // where the current match is…
    std::optional<size_t> item;  // …and which item that is
};

void open_find_bar(MainWindow& window, Cx& cx);  // nothing where there is nothing to find
void connect_find(MainWindow& window, Cx& cx);   // once

// The strip over the conversation, while it is searched.
std::optional<ui::Element> find_strip(MainWindow& window, Cx& cx);

// Whether the item is the match that the person stepped to, and its row's look.
bool is_found(const MainWindow& window, const ThreadState& thread, size_t item);
ui::Element ring_of_match(ui::Element row, const ui::Theme& theme);

}  // namespace zelk::app
