#pragma once
#include <memory>
#include <string>
#include <vector>

#include "engine/conversation/message.h"
#include "engine/tui/input/key.h"
#include "engine/tui/screen/screen.h"

namespace zelk::tui {

struct Theme;

// The text that a person writes: many lines, long pastes behind placeholders, undo, kill and yank, history.
class Composer {
public:
    Composer();
    ~Composer();

    // Whether the key meant something here; keys that don't (enter, escape, ctrl+c on an empty text) go on to
    // others.
    bool key(const Key& key);

    bool empty() const;
    std::string text() const;   // as sent: pastes expanded
    std::string shown() const;  // as written: with placeholders
    size_t cursor() const;      // in shown()
    void set_text(std::string text);
    UserContent take();  // the prompt; leaves the composer empty and remembers it in the history

    struct View {
        std::vector<Line> rows;
        Cursor cursor;
    };
    View view(int columns, int max_rows, const Theme& theme) const;

    void load_history(const std::string& workspace);  // at the first key that asks for it, not at start

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace zelk::tui
