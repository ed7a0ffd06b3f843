/*
 * Measures how long it takes to read and to draw a mesh of a million triangles. One bumpy ring is
 * written out as file bytes in two formats, once with the corners of each triangle spelled out and
 * once as shared points with indices. The benchmarks hand these bytes to read_model, and the
 * drawing one passes the mesh on to render_model.
 */
#include <benchmark/benchmark.h>

#include <cmath>
#include <cstring>

#include "app/studio/models/model_renderer.h"

namespace zelk::app {
namespace {

constexpr int kAlong = 1000, kAround = 500;  // a million triangles

// Appends the raw bytes of the values in argument order, so the argument types decide the file's
// layout: a uint16_t adds two bytes, a uint32_t four.
template <typename... T>
void add(std::string& bytes, const T&... values) {
    (bytes.append(reinterpret_cast<const char*>(&values), sizeof values), ...);
}

// A bent tube with bumps.
Vec3 place(int along, int around) {
    // The remainder puts step 1000 exactly on step 0, so the ring closes without a gap.
    const float t = static_cast<float>(along % kAlong) / kAlong * 6.2831853f;
    const float u = static_cast<float>(around % kAround) / kAround * 6.2831853f;
    const float wide = 3 + (1 + 0.1f * std::sin(40 * t)) * std::cos(u);
    return {wide * std::cos(t), wide * std::sin(t), std::sin(u)};
}

std::string stl() {
    std::string file(80, ' ');
    add(file, uint32_t{2 * kAlong * kAround});
    for (int i = 0; i < kAlong; i++)
        for (int k = 0; k < kAround; k++) {
            const Vec3 a = place(i, k), b = place(i + 1, k), c = place(i, k + 1), d = place(i + 1, k + 1);
            add(file, Vec3(), a, b, c, uint16_t{0}, Vec3(), b, d, c, uint16_t{0});
        }
    return file;
}

std::string glb() {
    std::string data;
    for (int i = 0; i < kAlong; i++)
        for (int k = 0; k < kAround; k++) add(data, place(i, k));
    // The indices start where the points end, so this is the byteOffset of the second view. The
    // counts in the JSON are fixed text, 1000 * 500 points and six indices for each, and must
    // change along with kAlong and kAround.
    const size_t corners = data.size();
    for (uint32_t i = 0; i < kAlong; i++)
        for (uint32_t k = 0; k < kAround; k++) {
            const uint32_t next = (i + 1) % kAlong, beside = (k + 1) % kAround;
            add(data, i * kAround + k, next * kAround + k, i * kAround + beside);
            add(data, next * kAround + k, next * kAround + beside, i * kAround + beside);
        }
    const std::string json =
        R"({"nodes":[{"mesh":0}],"meshes":[{"primitives":[{"attributes":{"POSITION":0},"indices":1}]}],"accessors":[)"
        R"({"bufferView":0,"componentType":5126,"count":500000},{"bufferView":1,"componentType":5125,"count":3000000}],)"
        R"("bufferViews":[{"buffer":0},{"buffer":0,"byteOffset":)" +
        std::to_string(corners) + "}],\"buffers\":[{}]}";
    std::string file = "glTF";
    add(file, uint32_t{2}, uint32_t{0}, static_cast<uint32_t>(json.size()));
    file += "JSON" + json;
    add(file, static_cast<uint32_t>(data.size()));
    // The length is given because the zero byte would otherwise end the text after three letters.
    return file.append("BIN\0", 4) + data;
}

void BM_ReadModel(benchmark::State& state) {
    const std::string file = state.range(0) ? glb() : stl();
    for (auto _ : state) {
        ModelFiles none("");
        benchmark::DoNotOptimize(read_model(state.range(0) ? "a.glb" : "a.stl", file, none));
    }
}
BENCHMARK(BM_ReadModel)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

// As it is turned (0), and when it rests (1).
void BM_DrawModel(benchmark::State& state) {
    ModelFiles none("");
    const Mesh mesh = *read_model("a.glb", glb(), none);
    ModelCamera camera;
    const int part = state.range(0) ? 1 : 2;
    for (auto _ : state) {
        camera.yaw += 0.01f;
        benchmark::DoNotOptimize(
            render_model(mesh, camera, 1000 / part, 700 / part, state.range(0) != 0, Cancel::never()));
    }
}
// Workers do the drawing, and the calling thread's processor time would miss theirs.
BENCHMARK(BM_DrawModel)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace zelk::app
