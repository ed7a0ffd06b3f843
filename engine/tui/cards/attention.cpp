#include "engine/tui/cards/attention.h"

#include "engine/tui/view/status_rows.h"

namespace zelk::tui {

Line attention_hint(Attention attention, int columns, const Theme& theme) {
    constexpr std::string_view kWriting[] = {"↑↓ choose here    enter send your message",
                                             "↑↓ choose  enter send", "↑↓ choose"};
    return attention == Attention::writing ? hint_row(kWriting, columns, theme) : Line();
}

}  // namespace zelk::tui
