#pragma once
#include <string>
#include <string_view>

#include "engine/tui/app/agents.h"

namespace zelk::tui {

struct Face;

// The images that will go with the next prompt.
void run_image(Face& face, std::string_view path);
void run_images(Face& face, std::string_view word);
void run_paste(Face& face, std::string_view);

void attach_image(Face& face, AgentId agent, std::string bytes);  // one that has no path

}  // namespace zelk::tui
