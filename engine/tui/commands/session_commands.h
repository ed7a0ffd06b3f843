#pragma once
#include <string_view>

namespace zelk::tui {

struct Face;

// What becomes of the conversation that shows, and of the program.
void run_new(Face& face, std::string_view);
void run_resume(Face& face, std::string_view);
void run_fork(Face& face, std::string_view);
void run_compact(Face& face, std::string_view);
void run_quit(Face& face, std::string_view);

void open_session_menu(Face& face);

}  // namespace zelk::tui
