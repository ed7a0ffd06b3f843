#pragma once
#include <string_view>

namespace zelk::tui {

struct Face;

// Several agents side by side: what each does, and which one shows.
void open_agents_menu(Face& face);
inline void run_agents(Face& face, std::string_view) { open_agents_menu(face); }
void run_launch(Face& face, std::string_view profile);
void run_close(Face& face, std::string_view);

}  // namespace zelk::tui
