#pragma once
#include <string_view>

namespace zelk::tui {

struct Face;

void run_usage(Face& face, std::string_view);    // a panel: what was used, and what is left
void run_credits(Face& face, std::string_view);  // a notice, once the gateway has answered

}  // namespace zelk::tui
