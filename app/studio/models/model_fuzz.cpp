/*
 * Feeds arbitrary bytes to the model readers and draws whatever mesh comes out. The sources are
 * included directly, so they build as one unit with the entry point.
 */
#include <cstdint>
#include <cstdlib>

#include "app/studio/models/gltf.cpp"
#include "app/studio/models/mesh.cpp"
#include "app/studio/models/model_renderer.cpp"
#include "app/studio/models/model_text.cpp"
#include "app/studio/models/obj.cpp"
#include "app/studio/models/stl.cpp"
#include "app/studio/read_document.cpp"

// The first byte chooses the format. What can be read can be drawn.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    constexpr std::string_view kNames[] = {"a.stl", "a.obj", "a.gltf", "a.glb"};
    zelk::app::ModelFiles none("");
    const auto mesh =
        zelk::app::read_model(kNames[data[0] % 4], {reinterpret_cast<const char*>(data) + 1, size - 1}, none);
    if (!mesh) return 0;
    // The renderer looks up normals by the index of the position, so fewer normals than positions
    // would make it read past their end.
    if (mesh->triangles.empty() || mesh->normals.size() != mesh->positions.size()) std::abort();
    (void)zelk::app::render_model(*mesh, {}, 16, 12, false, zelk::Cancel::never());
    return 0;
}
