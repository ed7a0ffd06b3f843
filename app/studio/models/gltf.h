#pragma once
#include <string_view>

#include "app/studio/models/mesh.h"

namespace zelk::app {

// The surfaces of a glTF scene in their plain colours, with buffers inside the file or beside it.
Result<Mesh> read_gltf(std::string_view bytes, ModelFiles& files);
Result<Mesh> read_glb(std::string_view bytes, ModelFiles& files);  // the same in one file

}  // namespace zelk::app
