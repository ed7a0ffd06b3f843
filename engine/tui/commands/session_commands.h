#pragma once
#include <string>
#include <string_view>

namespace zelk::tui {

struct Face;

// What becomes of the conversation that shows, and of the program.
void run_new(Face& face, std::string_view);
void run_clear(Face& face, std::string_view);  // its commands go on in the new session
void run_resume(Face& face, std::string_view);
void look_at_all_sessions(Face& face);  // a key's: where nothing is written that would be left behind
void run_fork(Face& face, std::string_view);
void run_compact(Face& face, std::string_view);
void run_quit(Face& face, std::string_view);

// `wanted`: a session that was asked for by its id and works in another folder: the person says where it goes
// on.
void open_session_menu(Face& face, std::string wanted = {}, bool everywhere = false);
void open_named_session(Face& face, std::string id);  // or asks first

}  // namespace zelk::tui
