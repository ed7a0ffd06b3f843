#pragma once
#include "engine/tui/render/line.h"

namespace zelk::tui {

struct Theme;

// A card takes no key that was meant for something else.
enum class Attention {
    settling,  // it has only just come up, or somebody typed a moment ago
    writing,   // the composer has the keys: there is a text in it
    sent,      // and still has them, though that is gone: the next one may begin with a digit
    listens
};
// Somebody has to turn to it by an arrow key before it takes an answer.
constexpr bool is_beside(Attention attention) {
    return attention == Attention::writing || attention == Attention::sent;
}

// What the last row of a card says while it doesn't listen.
Line attention_hint(Attention attention, int columns, const Theme& theme);

}  // namespace zelk::tui
