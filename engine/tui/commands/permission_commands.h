#pragma once
#include <string_view>

#include "engine/conversation/choices.h"

namespace zelk::tui {

struct Face;

// /permissions: what the agent that shows may do unasked.
void run_permissions(Face& face, std::string_view word);
void next_mode(Face& face);
void set_mode(Face& face, PermissionMode mode);

}  // namespace zelk::tui
