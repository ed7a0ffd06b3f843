#pragma once
#include <optional>
#include <string_view>

namespace zelk::tui {

// How commands answered in older sessions: a line with their end, then what they printed between tags. Views
// into the text; nothing: it is no such answer.
struct ProcessText {
    std::string_view output, errors;
};
std::optional<ProcessText> read_process_text(std::string_view text);

}  // namespace zelk::tui
