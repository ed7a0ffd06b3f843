#pragma once
#include <string>

#include "engine/sessions/store/store.h"

namespace zelk::sessions {

// Reads a session's log to the end, as a resume does, and looks whether all is there that it names.
bool is_whole(SessionStore& store, const std::string& id);

}  // namespace zelk::sessions
