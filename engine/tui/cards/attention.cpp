/*
 * Gives a card's last row while the composer has the keys: hint_row gets the wordings from longest
 * to shortest, with the columns there are. For a card that is settling or listens the Line is
 * empty.
 */
#include "engine/tui/cards/attention.h"

#include "engine/tui/view/status_rows.h"

namespace zelk::tui {

Line attention_hint(Attention attention, int columns, const Theme& theme) {
    constexpr std::string_view kWriting[] = {"↑↓ choose here    enter send your message",
                                             "↑↓ choose  enter send", "↑↓ choose"};
    constexpr std::string_view kSent[] = {"↑↓ choose here    other keys write a message    esc cancel",
                                          "↑↓ choose here    esc cancel", "↑↓ choose"};
    return attention == Attention::writing ? hint_row(kWriting, columns, theme)
           : attention == Attention::sent  ? hint_row(kSent, columns, theme)
                                           : Line();
}

}  // namespace zelk::tui
