#pragma once
#include <string_view>

namespace zelk::tui {

struct Face;

// /status: a notice with what the session runs with: its model, credential, permissions and limits. It comes
// when the credential was looked up.
void run_status(Face& face, std::string_view);
void run_version(Face& face, std::string_view);

}  // namespace zelk::tui
