#pragma once
#include <cstdint>
#include <string>

namespace zelk::tui {

// One thing that came from the terminal for a person: a key, a paste, the wheel.
struct Key {
    enum class Kind : uint8_t {
        text,  // `text` holds it: one character, or several that came at once
        paste,
        paste_lost,  // it stopped before its end and was dropped
        enter,       // with shift or alt: a line break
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
        control,   // with a small letter or a sign in `character`: ctrl+c is 'c'
        alt,       // the same with the alt key, where ctrl isn't held too
        super,     // the same with the super key, whatever else is held
        wheel_up,
        wheel_down,
        click,
        drag,
        release
    } kind{};
    bool shift{}, alt{}, ctrl{}, super{};
    char32_t character{};
    int column{}, row{};  // of the mouse; the first is 0
    std::string text;

    bool is(Kind wanted, char32_t sign = 0) const { return kind == wanted && character == sign; }
    bool operator==(const Key&) const = default;
};

}  // namespace zelk::tui
