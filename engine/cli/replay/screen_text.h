#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "engine/terminal/vt/vt_screen.h"

namespace zelk::cli {

// The screen as plain text: "|", the row, "|" and a line feed for each.
std::string screen_text(const terminal::VtScreen& screen);

// Where the composer may stand: a prompt between two rules. Rows count from 1.
struct FooterCandidate {
    size_t top_divider{}, input{}, bottom_divider{};
};
std::vector<FooterCandidate> find_footers(std::string_view screen_text);

}  // namespace zelk::cli
