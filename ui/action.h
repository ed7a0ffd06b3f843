#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "ui/event.h"

namespace zelk::ui {

// A key with the action that it asks for: {"ctrl-k", "zelk::SearchThreads"}, or, only while the focus lies in
// elements that declare these key contexts, {"enter", "picker::PickEnter", "Picker > TextInput"}.
//
// Of several bindings of one key that with the deepest context comes first, then the one bound last. Its
// action goes to the focused element and then outwards to the first listener, at last to the application's
// own. A listener takes the key, unless it calls `pass_on`: then the listeners further out have their turn,
// and after them the next binding of the same key. What no action takes goes to the key listeners, and then,
// as text, into the focused input.
struct Binding {
    std::string_view key, action, context;
};

struct ActionEvent {
    std::string_view action;
    void pass_on() { passed_on = true; }
    bool passed_on = false;
};

using ActionListener = std::function<void(ActionEvent&)>;

}  // namespace zelk::ui
