#pragma once
#include <string_view>

#include "app/studio/models/mesh.h"

namespace zelk::app {

// Both kinds of STL, told apart by their size: many binary ones begin with "solid", too.
Result<Mesh> read_stl(std::string_view bytes);

}  // namespace zelk::app
