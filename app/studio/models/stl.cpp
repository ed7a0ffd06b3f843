/*
 * Turns an STL file, binary or text, into a mesh with shared vertices and smooth normals. read_stl
 * settles the kind, then hands the triangles one by one to a Welder, which answers with vertex
 * numbers. Its finish() has to come last, as normals are mere sums until then. The hash table
 * leads from a place to its first vertex, and further ones there hang on that by `next`. Normals
 * are worked out from the corners, not taken from the file.
 */
#include "app/studio/models/stl.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "app/studio/models/model_text.h"
#include "base/text/interface_language.h"

namespace zelk::app {
namespace {

constexpr size_t kHeader = 84, kRecord = 50;

// Corners at the same place become one vertex where their faces lean little against each other: round things
// look round, and edges stay sharp.
class Welder {
public:
    // A power of two, for the masks below: 204 corners give 102, and so 128 slots.
    explicit Welder(size_t corners) {
        places_.resize(std::bit_ceil(std::max<size_t>(corners / 2, 16)), kNone);
        vertices_.reserve(corners / 5);
    }

    // What the next faces need comes into the cache while this one is looked at.
    void expect(const Vec3& corner) const {
        // Only a hint for speed: if the table grows in between, the result is the same.
        __builtin_prefetch(&places_[hash(corner) & (places_.size() - 1)]);
    }

    std::array<uint32_t, 3> add(const std::array<Vec3, 3>& corners) {
        // The length of `face` is twice the triangle's area, so large faces weigh more in the sum
        // of normals; `way` is its direction alone, for comparing angles.
        const Vec3 face = (corners[1] - corners[0]).cross(corners[2] - corners[0]), way = face.unit();
        std::array<uint32_t, 3> triangle;
        for (size_t i = 0; i < 3; i++) triangle[i] = vertex(corners[i], face, way);
        return triangle;
    }

    void finish(Mesh& mesh) const {
        mesh.positions.reserve(vertices_.size());
        mesh.normals.reserve(vertices_.size());
        for (const Vertex& vertex : vertices_) {
            mesh.positions.push_back(vertex.place);
            mesh.normals.push_back(vertex.normal.unit());
        }
    }

private:
    static constexpr uint32_t kNone = UINT32_MAX;
    struct Vertex {
        Vec3 place, way, normal;
        uint32_t next;  // at the same place
    };
    static uint64_t hash(const Vec3& p) {
        auto bits = [](float value) { return uint64_t{std::bit_cast<uint32_t>(value + 0.0f)}; };  // -0 is 0
        uint64_t sum = (bits(p.x) | bits(p.y) << 32) * 0x9e3779b97f4a7c15 ^ bits(p.z) * 0xc2b2ae3d27d4eb4f;
        sum = (sum ^ sum >> 32) * 0xd6e8feb86659fd93;
        return sum ^ sum >> 32;
    }
    // By bits, as the hash goes, so that a NaN equals itself, which == would deny.
    static bool same(const Vec3& a, const Vec3& b) {
        auto bits = [](float value) { return std::bit_cast<uint32_t>(value + 0.0f); };
        return bits(a.x) == bits(b.x) && bits(a.y) == bits(b.y) && bits(a.z) == bits(b.z);
    }

    // Joins a vertex at this place whose first face leans less than about 37 degrees away (a dot
    // product above 0.8), or makes a new one. `way` stays that of the first face, so a long row of
    // small bends can't drift into one vertex.
    uint32_t vertex(const Vec3& place, const Vec3& face, const Vec3& way) {
        // A face without area fits to no other. A broken file may have millions of them in one place.
        const bool flat = way == Vec3();
        uint32_t* last = nullptr;
        if (!flat) {
            size_t at = hash(place) & (places_.size() - 1);
            while (places_[at] != kNone && !same(vertices_[places_[at]].place, place))
                at = (at + 1) & (places_.size() - 1);
            if (places_[at] == kNone) used_++;
            // The link to fill if nothing fits: the slot itself for a new place, else the `next`
            // of the last vertex there.
            last = &places_[at];
            for (; *last != kNone; last = &vertices_[*last].next)
                if (Vertex& known = vertices_[*last]; known.way.dot(way) > 0.8f) {
                    known.normal = known.normal + face;
                    return *last;
                }
        }
        const auto number = static_cast<uint32_t>(vertices_.size());
        // Before the push_back, which may move the vertices and leave `last` dangling.
        if (last) *last = number;
        vertices_.push_back({place, way, face, kNone});
        // After the push_back, as grow() hashes the place of each first vertex, this one too.
        // Places are counted, not vertices.
        if (used_ > places_.size() / 2) grow();
        return number;
    }

    void grow() {
        std::vector<uint32_t> old(places_.size() * 2, kNone);
        std::swap(old, places_);
        // Only first vertices move; those chained to them come along. Places differ, so any free
        // slot will do.
        for (const uint32_t first : old) {
            if (first == kNone) continue;
            size_t at = hash(vertices_[first].place) & (places_.size() - 1);
            while (places_[at] != kNone) at = (at + 1) & (places_.size() - 1);
            places_[at] = first;
        }
    }

    std::vector<uint32_t> places_;  // the first vertex of each place
    std::vector<Vertex> vertices_;
    size_t used_ = 0;
};

Result<std::vector<Vec3>> read_text(std::string_view text) {
    std::vector<Vec3> corners;
    while (auto line = take_line(text)) {
        std::string_view rest = *line;
        std::string_view word = take_piece(rest);
        if (!word.starts_with("vertex")) continue;
        word.remove_prefix(6);
        std::array<float, 3> numbers{};
        size_t count = 0;
        // The first number may be stuck to the word, as in "vertex1 2 3": the first round takes
        // that remainder, later ones the next pieces. What is no number is passed over, but there
        // must be three that are.
        for (; !word.empty() || !(word = take_piece(rest)).empty(); word = {})
            if (const auto number = read_model_number(word)) {
                if (count < 3) numbers[count] = *number;
                count++;
            }
        if (count != 3) return model_fault(translate("This STL file is damaged"));
        if (corners.size() == 3 * kMostTriangles) return too_many_triangles();
        corners.push_back({numbers[0], numbers[1], numbers[2]});
    }
    return corners;
}

}  // namespace

Result<Mesh> read_stl(std::string_view bytes) {
    uint32_t count = 0;
    // Stays 0 for a file too short to hold a count, which then is read as text.
    if (bytes.size() >= kHeader) std::memcpy(&count, bytes.data() + kHeader - 4, 4);
    const size_t size = kHeader + kRecord * size_t{count};
    // 68 triangles need 84 + 50 * 68 = 3484 bytes. Extra bytes at the end are allowed, except
    // after "solid", where only the exact size speaks for binary.
    const bool binary =
        count > 0 && bytes.size() >= size && (!bytes.starts_with("solid") || bytes.size() == size);
    if (binary && count > kMostTriangles) return too_many_triangles();
    std::vector<Vec3> corners;
    if (!binary) {
        corners = TRY(read_text(bytes));
        // Corners left over at the end are dropped: 7 make 2 triangles.
        count = static_cast<uint32_t>(corners.size() / 3);
    }
    auto triangle = [&](size_t i) {
        std::array<Vec3, 3> read;
        if (binary)
            std::memcpy(read.data(), bytes.data() + kHeader + kRecord * i + 12, sizeof read);
        else
            std::copy_n(corners.begin() + static_cast<ptrdiff_t>(3 * i), 3, read.begin());
        return read;
    };
    Mesh mesh;
    mesh.triangles.reserve(count);
    Welder welder(size_t{count} * 3);
    // The slots for the triangle 12 steps ahead are fetched while this one is welded.
    constexpr size_t kAhead = 12;
    for (size_t i = 0; i < count; i++) {
        if (i + kAhead < count)
            for (const Vec3& corner : triangle(i + kAhead)) welder.expect(corner);
        mesh.triangles.push_back(welder.add(triangle(i)));
    }
    welder.finish(mesh);
    return mesh;
}

}  // namespace zelk::app
