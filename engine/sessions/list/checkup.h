#pragma once
#include <string>

#include "engine/sessions/store/store.h"

namespace zelk::sessions {

struct Checkup {
    bool reads{};         // its log, to the end, as a resume does
    size_t lost_parts{};  // pictures and long texts that it names and that aren't there
};
Checkup check_session(SessionStore& store, const std::string& id);

}  // namespace zelk::sessions
