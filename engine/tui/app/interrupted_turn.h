#pragma once

namespace zelk::tui {

struct Face;

// At a fresh start: says so when the last session here that nobody has open ended in the middle of a turn.
void look_for_interrupted_turn(Face& face);

}  // namespace zelk::tui
