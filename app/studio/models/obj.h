#pragma once
#include <string_view>

#include "app/studio/models/mesh.h"

namespace zelk::app {

// Faces with the colours of their materials, which lie in files beside the model.
Result<Mesh> read_obj(std::string_view bytes, ModelFiles& files);

}  // namespace zelk::app
