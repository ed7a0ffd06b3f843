#pragma once
#include <cstdint>
#include <vector>

#include "app/studio/models/mesh.h"
#include "base/sync/cancel.h"

namespace zelk::app {

struct ModelCamera {
    float yaw = 0.6f, pitch = 0.42f;  // radians
    float zoom = 1;                   // 1: the whole model shows
    float pan_x = 0, pan_y = 0;       // of its radius, to the right and down
    bool z_up = false;                // its z axis points up
    bool operator==(const ModelCamera&) const = default;
};

struct ModelPicture {
    int width = 0, height = 0;
    std::vector<uint32_t> pixels;  // blue, green, red, opacity, premultiplied; empty: it was cancelled
};

// The model in light from the upper left, on nothing. `fine`: with soft edges, at four times the work.
// Several threads draw it.
ModelPicture render_model(const Mesh& mesh, const ModelCamera& camera, int width, int height, bool fine,
                          const Cancel& cancel);

}  // namespace zelk::app
