#pragma once
#include <string>

namespace zelk::tui {

struct Face;

// What a terminal had open beside that session, when it had it last, comes back as agents beside it.
void bring_back_others(Face& face, const std::string& session);

}  // namespace zelk::tui
