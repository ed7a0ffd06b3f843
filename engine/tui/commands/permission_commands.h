#pragma once
#include <string_view>

namespace zelk::tui {

struct Face;

// /permissions: what the agent that shows may do unasked.
void run_permissions(Face& face, std::string_view word);
void next_mode(Face& face);

}  // namespace zelk::tui
