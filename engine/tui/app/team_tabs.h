#pragma once

namespace zelk::tui {

struct Face;

// Gives each subagent its place below the agent that started it, and takes those away that were closed.
void follow_teams(Face& face);

}  // namespace zelk::tui
