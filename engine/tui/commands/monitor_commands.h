#pragma once
#include <string_view>
#include <vector>

namespace zelk::tui {

struct Face;
struct PaletteWord;

// What the agent on screen watches: a list, each one with its details, and how to stop it.
void run_monitor(Face& face, std::string_view argument);
std::vector<PaletteWord> monitor_words(Face& face);

// "reload": commands get the start-up files as they are now.
void run_shell(Face& face, std::string_view argument);

}  // namespace zelk::tui
