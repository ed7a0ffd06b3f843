#pragma once
#include <vector>

#include "app/studio/board/board.h"

// What lies under the pointer, and what a drawn line comes to.
namespace zelk::app {

// The topmost item at the place, which may miss it by `near`; empty boxes and ellipses are hit at their rim.
// Null: nothing is there.
const BoardItem* hit_item(const BoardItems& items, BoardPoint at, float near);

// The line with few of its points: none of the others was farther from it than told. Where more than `most`
// would be left it is drawn more simply.
std::vector<BoardPoint> simplify_stroke(const std::vector<BoardPoint>& points, float farthest, size_t most);

}  // namespace zelk::app
