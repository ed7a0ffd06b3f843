#pragma once
#include <array>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

// A 3D model as it is shown: triangles with colours. Errors carry their sentence for the person as text.
namespace zelk::app {

constexpr size_t kMostModelBytes = 128 << 20;
constexpr size_t kMostTriangles = 1'000'000;
constexpr uint32_t kPlainFace = 0xc9ccd3;

struct Vec3 {
    float x = 0, y = 0, z = 0;
    bool operator==(const Vec3&) const = default;
    Vec3 operator+(const Vec3& o) const { return {x + o.x, y + o.y, z + o.z}; }
    Vec3 operator-(const Vec3& o) const { return {x - o.x, y - o.y, z - o.z}; }
    Vec3 operator*(float by) const { return {x * by, y * by, z * by}; }
    float dot(const Vec3& o) const { return x * o.x + y * o.y + z * o.z; }
    Vec3 cross(const Vec3& o) const { return {y * o.z - z * o.y, z * o.x - x * o.z, x * o.y - y * o.x}; }
    bool finite() const { return std::isfinite(x) && std::isfinite(y) && std::isfinite(z); }
    // In the same direction with the length 1; nothing where it has none.
    Vec3 unit() const {
        const float share = 1 / std::sqrt(dot(*this));
        return share > 0 && std::isfinite(share) ? *this * share : Vec3();
    }
};

struct Mesh {
    std::vector<Vec3> positions, normals;  // one normal for each position
    std::vector<std::array<uint32_t, 3>> triangles;
    std::vector<uint32_t> face_colors;  // 0xrrggbb for each triangle; empty: all are plain
    std::string note;                   // what isn't shown, for the person
    Vec3 low, high;                     // the corners of the box around it
};

// Files that a model names, from its own folder. Each is read once, and all together have a limit.
class ModelFiles {
public:
    explicit ModelFiles(std::string folder) : folder_(std::move(folder)) {}  // empty: there are none
    Result<std::string_view> read(std::string_view name);
    // False: there would be too much.
    bool count(size_t bytes);

private:
    std::string folder_;
    std::map<std::string, Result<std::string>, std::less<>> files_;
    size_t left_ = kMostModelBytes;
};

// What the readers of single formats give still has to be finished: triangles that can't be drawn go, normals
// that are missing come.
Result<Mesh> finish_mesh(Mesh mesh);
Result<Mesh> read_model(std::string_view name, std::string_view bytes, ModelFiles& files);
Result<Mesh> load_model(const std::string& path);

std::unexpected<Error> too_many_triangles();
std::unexpected<Error> model_fault(std::string sentence);

}  // namespace zelk::app
