#pragma once
#include <cstdint>
#include <string>

namespace zelk::tui {

// One thing that came from the terminal for a person: a key, a paste, the wheel.
struct Key {
    enum class Kind : uint8_t {
        text,  // `text` holds it: one character, or several that came at once
        paste,
        enter,
        tab,
        backspace,
        delete_,
        escape,
        up,
        down,
        left,
        right,
        home,
        end,
        page_up,
        page_down,
        insert,
        function,  // `character` is its number
        control,   // with a letter or sign in `character`: ctrl+c is 'c'
        wheel_up,
        wheel_down,
        click
    } kind{};
    bool shift{}, alt{}, ctrl{};
    char32_t character{};
    int column{}, row{};  // of wheel and click
    std::string text;
};

}  // namespace zelk::tui
