#pragma once
#include <functional>
#include <string_view>

#include "base/error.h"

namespace zelk::tui {

struct Face;

// Ends all agents and gives everything back, or starts the program anew where Face::exit says so; answers the
// exit status. `let_go`: the terminal is no longer ours to listen to; this was typed until then.
Result<int> leave(Face& face, const std::function<void(std::string_view typed)>& let_go);

}  // namespace zelk::tui
