/*
 * Turns a glTF document, as plain JSON or packed as GLB, into one mesh of triangles with a normal
 * for each position and a colour for each face. The buffers are loaded first; then the scene's
 * nodes are walked with an explicit stack, and each part of a mesh is placed by its node's matrix
 * and appended. Numbers from the file are checked before they are used as places or sizes, and
 * limits on visits, bytes read, positions and triangles bound the work, since a small file can
 * name the same mesh again and again.
 */
#include "app/studio/models/gltf.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <numeric>
#include <optional>
#include <type_traits>

#include "app/studio/read_document.h"
#include "base/json/json.h"
#include "base/text/base64.h"
#include "base/text/interface_language.h"

namespace zelk::app {
namespace {

using json::Kind, json::Value;

constexpr size_t kMostPositions = 3'000'000, kMostVisits = 100'000;
constexpr size_t kMostRead = 1 << 30;  // bytes of the document, where nodes share their parts again and again
constexpr int kDeepestNode = 64;
constexpr uint32_t kPlainMaterial = 0xe6e6e6;

std::unexpected<Error> damaged_data() { return model_fault(translate("This model's data is damaged")); }
std::unexpected<Error> damaged_file() { return model_fault(translate("This GLB file is damaged")); }

// None for a value that is missing or no unsigned number, so callers choose between a default and
// an error.
std::optional<size_t> index(Value value) {
    const auto number = value.unsigned_();
    return number ? std::optional(static_cast<size_t>(*number)) : std::nullopt;
}

// Exactly that many numbers in a list; what else is in it doesn't count.
template <size_t count>
std::optional<std::array<float, count>> numbers(Value list) {
    if (!list.is(Kind::array)) return {};
    std::array<float, count> read{};
    size_t found = 0;
    for (const Value item : list.items())
        if (const auto number = item.number()) {
            if (found == count) return {};
            read[found++] = static_cast<float>(*number);
        }
    return found == count ? std::optional(read) : std::nullopt;
}

// Row r of column c is at[c * 4 + r], and the last column is the shift. In a product the
// right-hand matrix acts first, so world * local takes a point from the node to its parent and on
// to the scene.
struct Matrix {  // column by column
    std::array<float, 16> at{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    Matrix operator*(const Matrix& o) const {
        Matrix product;
        for (size_t column = 0; column < 4; column++)
            for (size_t row = 0; row < 4; row++) {
                float sum = 0;
                for (size_t k = 0; k < 4; k++) sum += at[k * 4 + row] * o.at[column * 4 + k];
                product.at[column * 4 + row] = sum;
            }
        return product;
    }
    Vec3 column(size_t i) const { return {at[i * 4], at[i * 4 + 1], at[i * 4 + 2]}; }
    // The bottom row is left out: points are turned, stretched and shifted, without perspective.
    Vec3 place(const Vec3& p) const {
        return column(0) * p.x + column(1) * p.y + column(2) * p.z + column(3);
    }
};

Matrix local_matrix(Value node) {
    // A whole matrix goes before the separate parts, which are then not looked at.
    if (const auto whole = numbers<16>(node["matrix"])) return {*whole};
    const auto move = numbers<3>(node["translation"]).value_or(std::array{0.0f, 0.0f, 0.0f});
    const auto size = numbers<3>(node["scale"]).value_or(std::array{1.0f, 1.0f, 1.0f});
    // The quaternion is divided by its length before use. {0, 0, 2, 2} has length 2.83 and becomes
    // {0, 0, 0.71, 0.71}, a quarter turn about z: the first column below is then {0, 1, 0}, so x
    // points along y.
    auto [x, y, z, w] = numbers<4>(node["rotation"]).value_or(std::array{0.0f, 0.0f, 0.0f, 1.0f});
    const float length = std::sqrt(x * x + y * y + z * z + w * w);
    x /= length, y /= length, z /= length, w /= length;
    const std::array<Vec3, 3> turn = {{{1 - 2 * (y * y + z * z), 2 * (x * y + z * w), 2 * (x * z - y * w)},
                                       {2 * (x * y - z * w), 1 - 2 * (x * x + z * z), 2 * (y * z + x * w)},
                                       {2 * (x * z + y * w), 2 * (y * z - x * w), 1 - 2 * (x * x + y * y)}}};
    Matrix matrix;
    for (size_t i = 0; i < 3; i++) {
        // The size multiplies the columns of the turn, so a point is stretched first, then turned
        // and at last shifted.
        const Vec3 column = turn[i] * size[i];
        matrix.at[i * 4] = column.x, matrix.at[i * 4 + 1] = column.y, matrix.at[i * 4 + 2] = column.z;
        matrix.at[12 + i] = move[i];
    }
    return matrix;
}

// Why a text is no base64, by its first fault.
std::string base64_fault(std::string_view text) {
    constexpr std::string_view kLetters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    // Where the text is empty or only "=", find_last_not_of gives npos, and adding 1 wraps it to
    // 0.
    const size_t end = text.find_last_not_of('=') + 1;
    auto symbol = [&](std::string_view what, size_t at) {
        return std::string(what) + " " + std::to_string(static_cast<unsigned char>(text[at])) + ", offset " +
               std::to_string(at) + ".";
    };
    if (const size_t wrong = text.substr(0, end).find_first_not_of(kLetters); wrong != text.npos)
        return symbol("Invalid symbol", wrong);
    // A letter carries 6 bits, so a single one left over after the groups of four can't fill a
    // byte.
    if (end % 4 == 1) return "Invalid input length: " + std::to_string(text.size());
    if (end > 0 && end % 4 != 0) {
        const size_t last = kLetters.find(text[end - 1]);
        // The bits of the last letter that no byte uses must be 0: four after two letters, two
        // after three. In "QR==" the R is number 17, and 17 % 16 leaves 1, so the fault is symbol
        // 82 at offset 1; "QQ==" with number 16 passes this test. `last` is always found, as the
        // letters were checked above.
        if (last % (end % 4 == 2 ? 16 : 4) != 0) return symbol("Invalid last symbol", end - 1);
    }
    return "Invalid padding";
}

// The lists of the document: by themselves each look into one would walk through it.
struct Lists {
    explicit Lists(Value root) {
        for (auto [name, list] : {std::pair{"nodes", &nodes},
                                  {"meshes", &meshes},
                                  {"materials", &materials},
                                  {"accessors", &accessors},
                                  {"bufferViews", &views}})
            for (const Value item : root[name].items()) list->push_back(item);
    }
    // No index, or one past the end, gives an empty Value. Looking into that finds nothing, so a
    // node without a mesh simply has no parts.
    static Value at(const std::vector<Value>& list, std::optional<size_t> index) {
        return index && *index < list.size() ? list[*index] : Value();
    }
    std::vector<Value> nodes, meshes, materials, accessors, views;
};

// What an accessor points to.
struct Data {
    size_t count = 0, stride = 0, components = 1;
    uint64_t type = 0;
    bool normalized = false;
    const char* first = nullptr;  // null: all are 0
};

// Copied byte by byte, since an offset from the file need not be aligned for T.
template <typename T>
T stored(const char* at) {
    T value;
    std::memcpy(&value, at, sizeof value);
    return value;
}

// Calls `take(element, component, value)` for all values, as they are stored.
template <typename Take>
void each_value(const Data& data, Take take) {
    // The argument only carries the type, so one loop serves all the stored types. `first` must
    // not be null here; both callers return before that.
    auto walk = [&]<typename T>(T) {
        for (size_t i = 0; i < data.count; i++)
            for (size_t k = 0; k < data.components; k++)
                take(i, k, stored<T>(data.first + i * data.stride + k * sizeof(T)));
    };
    switch (data.type) {
        case 5120: return walk(int8_t());
        case 5121: return walk(uint8_t());
        case 5122: return walk(int16_t());
        case 5123: return walk(uint16_t());
        case 5125: return walk(uint32_t());
        // Means 5126 alone: find_data refuses other types that size_of_type gives no size for.
        default: return walk(float());
    }
}

size_t size_of_type(uint64_t type) {
    switch (type) {
        case 5120:
        case 5121: return 1;
        case 5122:
        case 5123: return 2;
        case 5125:
        case 5126: return 4;
        default: return 0;
    }
}

template <typename T>
float as_float(T value, bool normalized) {
    const auto plain = static_cast<float>(value);
    // Normalized 8 and 16 bit integers are fractions of their largest value: of uint8_t, 255 gives
    // 1 and 51 gives 0.2. Wider integers and floats pass as they are.
    if constexpr (std::is_integral_v<T> && sizeof(T) < 4)
        if (normalized) return plain / static_cast<float>(std::numeric_limits<T>::max());
    return plain;
}

class GltfReader {
public:
    GltfReader(Value root, std::optional<std::string_view> binary, ModelFiles& files)
        : root_(root), lists_(root), binary_(binary), files_(files) {}

    Result<Mesh> run() {
        // Only extensions that pack the data stop the reading, told by a part of their name, as in
        // KHR_draco_mesh_compression. Others are passed over even if the file calls them required.
        for (const Value needed : root_["extensionsRequired"].items())
            if (const std::string_view name = needed.text();
                name.find("compression") != name.npos || name.find("meshopt") != name.npos)
                return model_fault(translate("This model is compressed with {name}, which can't be read here",
                                             {{"name", name}}));
        // The buffers come first, as find_data looks into them for each part of the scene.
        TRY(load_buffers());
        TRY(walk_scene());
        if (without_textures_)
            mesh_.note = translate("Shown without its textures");
        else if (without_lines_)
            mesh_.note = translate("Lines and points are not shown");
        return std::move(mesh_);
    }

private:
    struct Visit {
        Matrix world;
        size_t node;
        int depth;
    };

    // Charges the JSON text of a value against the limit each time it is visited. The extra 100
    // make tiny values cost something too: a node of 300 bytes costs 400.
    bool may_read(Value value) { return (read_ += value.raw().size() + 100) <= kMostRead; }

    Result<void> load_buffers() {
        for (const Value buffer : root_["buffers"].items()) {
            const auto uri = buffer["uri"].string();
            if (!uri) {
                // A GLB file's binary chunk stands for the first buffer, if that names no source.
                // Later ones without a source are empty, so accessors that want values from them
                // fail the range check.
                buffers_.push_back(buffers_.empty() ? binary_.value_or("") : "");
            } else if (!uri->starts_with("data:")) {
                buffers_.push_back(TRY(files_.read(*uri)));
            } else {
                constexpr std::string_view kBegin = ";base64,";
                const size_t begin = uri->find(kBegin);
                const std::string_view text = begin == uri->npos ? "" : uri->substr(begin + kBegin.size());
                auto bytes = from_base64(text);
                if (!bytes) return model_fault(base64_fault(text));
                // Decoded bytes take up memory like files do, so they are counted there as well
                // and can be refused.
                if (!files_.count(bytes->size()))
                    return model_fault(translate("This file is too large to open here"));
                buffers_.push_back(decoded_.emplace_back(*std::move(bytes)));
            }
        }
        return {};
    }

    Result<void> walk_scene() {
        const Value roots = root_["scenes"][index(root_["scene"]).value_or(0)]["nodes"];
        if (roots.size() > 0) {
            add_children(roots, Matrix(), 0);
        } else {
            for (size_t i = 0; i < lists_.nodes.size(); i++) waiting_.push_back({Matrix(), i, 0});
            drop_unreached();
        }
        while (!waiting_.empty()) {
            // Taken from the back, where children are put, so the walk goes deep before it goes
            // wide and the entries in front wait longest.
            const Visit visit = waiting_.back();
            waiting_.pop_back();
            // Running out of visits is no error: the mesh keeps what was found so far.
            if (++visits_ >= kMostVisits) break;
            // The depth limit ends circles. A node that is its own child is visited at depths 0 to
            // 63 and then passed over.
            if (visit.node >= lists_.nodes.size() || visit.depth >= kDeepestNode) continue;
            const Value node = lists_.nodes[visit.node];
            if (!may_read(node)) return too_many_triangles();
            const Matrix world = visit.world * local_matrix(node);
            add_children(node["children"], world, visit.depth + 1);
            for (const Value part : Lists::at(lists_.meshes, index(node["mesh"]))["primitives"].items()) {
                if (!may_read(part)) return too_many_triangles();
                TRY(add_part(part, world));
            }
        }
        return {};
    }

    void add_children(Value children, const Matrix& world, int depth) {
        // Of a long list only the end has its turn before the visits are used up.
        size_t passed = children.size() - std::min(children.size(), kMostVisits);
        for (const Value child : children.items())
            if (passed > 0)
                passed--;
            else
                waiting_.push_back({world, index(child).value_or(0), depth});
        drop_unreached();
    }
    void drop_unreached() {
        while (waiting_.size() > kMostVisits - visits_) waiting_.pop_front();
    }

    // The number of components comes from the caller, not from the accessor. What is returned
    // either has `first` null or has been checked to lie within its buffer, so each_value can read
    // it without further tests.
    Result<Data> find_data(Value number, size_t components) {
        const auto which = index(number);
        if (!which) return damaged_data();
        const Value accessor = Lists::at(lists_.accessors, which);
        if (!may_read(accessor)) return too_many_triangles();
        Data data{.count = index(accessor["count"]).value_or(0),
                  .stride = 0,
                  .components = components,
                  .type = accessor["componentType"].unsigned_().value_or(0),
                  .normalized = accessor["normalized"].boolean().value_or(false),
                  .first = nullptr};
        // Checked before anybody makes room for that many elements.
        if (data.count > kMostPositions) return too_many_triangles();
        const auto view_number = index(accessor["bufferView"]);
        if (!view_number) {
            if (accessor["sparse"])
                return model_fault(translate("This model uses sparse data, which can't be shown yet"));
            return data;
        }
        const Value view = Lists::at(lists_.views, view_number);
        const size_t element = size_of_type(data.type) * components,
                     buffer = index(view["buffer"]).value_or(0);
        if (element == 0 || buffer >= buffers_.size()) return damaged_data();
        data.stride = index(view["byteStride"]).value_or(0);
        // No stride means the elements follow each other without gaps.
        if (data.stride == 0) data.stride = element;
        size_t offset = 0, end = 0;
        // Finds the end of the last element, which has no gap after it. Three elements of 12 bytes
        // with stride 16 from offset 8 end at 2 * 16 + 8 + 12 = 52, so the buffer needs 52 bytes.
        // Each step also fails on overflow, as a wrapped sum could pass for a small one. With no
        // elements max() keeps the subtraction from wrapping, and only the offset must fit.
        if (__builtin_add_overflow(index(view["byteOffset"]).value_or(0),
                                   index(accessor["byteOffset"]).value_or(0), &offset) ||
            __builtin_mul_overflow(std::max<size_t>(data.count, 1) - 1, data.stride, &end) ||
            __builtin_add_overflow(end, offset, &end) ||
            __builtin_add_overflow(end, data.count ? element : 0, &end) || end > buffers_[buffer].size())
            return damaged_data();
        data.first = buffers_[buffer].data() + offset;
        return data;
    }

    Result<void> read_vectors(Value number, std::vector<Vec3>& to) {
        const Data data = TRY(find_data(number, 3));
        const size_t begin = to.size();
        // Room is made first, so an accessor without stored data still adds its elements.
        to.resize(begin + data.count);
        if (!data.first || data.count == 0) return {};
        // Floats without gaps already lie as Vec3 does, so they are copied in one go. This relies
        // on Vec3 being just x, y and z as floats, in that order.
        if (data.type == 5126 && data.stride == sizeof(Vec3)) {
            std::memcpy(to.data() + begin, data.first, data.count * sizeof(Vec3));
            return {};
        }
        each_value(data, [&](size_t i, size_t k, auto value) {
            Vec3& vector = to[begin + i];
            (k == 0 ? vector.x : k == 1 ? vector.y : vector.z) = as_float(value, data.normalized);
        });
        return {};
    }

    // The corners, counted from the first of the whole mesh.
    Result<std::vector<uint32_t>> read_corners(Value number, size_t base) {
        std::vector<uint32_t> corners;
        if (!number) {
            // Without indices the positions of this part are its corners in their order: base,
            // base + 1 and so on.
            corners.resize(mesh_.positions.size() - base);
            std::iota(corners.begin(), corners.end(), static_cast<uint32_t>(base));
            return corners;
        }
        const Data data = TRY(find_data(number, 1));
        // An accessor without data means index 0 throughout, which is `base` in the whole mesh.
        corners.resize(data.count, static_cast<uint32_t>(base));
        if (!data.first || data.count == 0) return corners;
        each_value(data, [&](size_t i, size_t, auto value) {
            // What is no place in the list stays none: its triangles go later.
            constexpr double kMost = UINT32_MAX;
            const double own = std::is_integral_v<decltype(value)> && !data.normalized
                                   ? static_cast<double>(value)
                                   : static_cast<double>(as_float(value, data.normalized));
            // Counted in double, which holds these sums exactly where uint32_t would wrap: with
            // base 100 a stored 7 becomes 107, while 4294967295 becomes UINT32_MAX instead of 99.
            // Negative values and NaN fail the comparison and count as 0, fractions are cut off.
            const double at = std::trunc(own > 0 ? own : 0) + static_cast<double>(base);
            corners[i] = at < kMost ? static_cast<uint32_t>(at) : UINT32_MAX;
        });
        return corners;
    }

    uint32_t colour_of(Value part) {
        const auto number = index(part["material"]);
        // No material at all and a material without a colour get different plain colours.
        if (!number) return kPlainFace;
        const Value material = Lists::at(lists_.materials, number);
        // Over the limit only the colour is given up here, not the model.
        if (!may_read(material)) return kPlainMaterial;
        const Value look = material["pbrMetallicRoughness"];
        if (look["baseColorTexture"]) without_textures_ = true;
        const auto factor = numbers<4>(look["baseColorFactor"]);
        if (!factor) return kPlainMaterial;
        uint32_t colour = 0;
        for (size_t i = 0; i < 3; i++) {
            // The factor is linear light; the power of 1/2.2 brings it to screen values. {1, 0.5,
            // 0, 1} gives 255, 186 and 0, so 0xffba00. A negative factor gives NaN and counts as
            // 0. The fourth number must be there but isn't used.
            const float part_of_it = std::pow((*factor)[i], 0.45454544f);
            colour = colour << 8 |
                     static_cast<uint32_t>(
                         std::round(std::isnan(part_of_it) ? 0 : std::clamp(part_of_it, 0.0f, 1.0f) * 255));
        }
        return colour;
    }

    Result<void> add_part(Value part, const Matrix& world) {
        // 4 is a list of triangles and the default, 5 a strip and 6 a fan. Other modes add nothing
        // and only lead to the note.
        const uint64_t mode = part["mode"].unsigned_().value_or(4);
        if (mode < 4 || mode > 6) {
            without_lines_ = true;
            return {};
        }
        // Parts share one list of positions, so `base` is where this one begins. The normals are
        // equally long at this point, and `base` therefore fits both lists.
        const size_t base = mesh_.positions.size();
        const Value attributes = part["attributes"];
        TRY(read_vectors(attributes["POSITION"], mesh_.positions));
        for (size_t i = base; i < mesh_.positions.size(); i++)
            mesh_.positions[i] = world.place(mesh_.positions[i]);
        if (attributes["NORMAL"]) {
            TRY(read_vectors(attributes["NORMAL"], mesh_.normals));
            turn_normals(base, world);
        }
        // Keeps one normal for each position, whether the part had none, too few or too many; the
        // next part relies on it.
        mesh_.normals.resize(mesh_.positions.size());

        const std::vector<uint32_t> at = TRY(read_corners(part["indices"], base));
        const size_t count = at.size();
        if (mode == 4)
            for (size_t i = 0; i + 2 < count; i += 3)
                mesh_.triangles.push_back({at[i], at[i + 1], at[i + 2]});
        for (size_t i = 0; mode == 5 && i + 2 < count; i++)
            mesh_.triangles.push_back({at[i + i % 2], at[i + 1 - i % 2], at[i + 2]});
        for (size_t i = 0; mode == 6 && i + 2 < count; i++)
            mesh_.triangles.push_back({at[0], at[i + 1], at[i + 2]});
        // resize fills only what is new, so earlier parts keep their colours.
        mesh_.face_colors.resize(mesh_.triangles.size(), colour_of(part));
        if (mesh_.triangles.size() > kMostTriangles || mesh_.positions.size() > kMostPositions)
            return too_many_triangles();
        return {};
    }

    // They stay upright on surfaces that are stretched.
    void turn_normals(size_t begin, const Matrix& world) {
        const Vec3 a = world.column(0), b = world.column(1), c = world.column(2);
        const float side = a.dot(b.cross(c)) < 0 ? -1.0f : 1.0f;  // a mirror turns them inside out
        // The cross products of the columns give the matrix that normals need, up to a factor that
        // unit() removes, and without a division by the determinant. With x stretched to 2 they
        // are {1, 0, 0}, {0, 2, 0} and {0, 0, 2}: the normal {0.71, 0.71, 0} becomes {0.45, 0.89,
        // 0}, upright on the flatter slope.
        const Vec3 x = b.cross(c) * side, y = c.cross(a) * side, z = a.cross(b) * side;
        for (size_t i = begin; i < mesh_.normals.size(); i++) {
            const Vec3 n = mesh_.normals[i];
            mesh_.normals[i] = (x * n.x + y * n.y + z * n.z).unit();
        }
    }

    Value root_;
    Lists lists_;
    std::optional<std::string_view> binary_;
    ModelFiles& files_;
    std::vector<std::string_view> buffers_;
    // Owns the decoded texts that buffers_ points into. A deque leaves its elements in place when
    // it grows; a vector would move them and break the views.
    std::deque<std::string> decoded_;
    Mesh mesh_;
    // Used as a stack at the back and trimmed at the front.
    std::deque<Visit> waiting_;
    size_t visits_ = 0, read_ = 0;
    bool without_textures_ = false, without_lines_ = false;
};

}  // namespace

Result<Mesh> read_gltf(std::string_view bytes, ModelFiles& files) {
    const json::Document document = TRY(read_json_document(std::string(bytes)));
    return GltfReader(document.root(), {}, files).run();
}

Result<Mesh> read_glb(std::string_view bytes, ModelFiles& files) {
    auto number = [&](size_t at) { return stored<uint32_t>(bytes.data() + at); };
    // The length is tested first, so that number(4) stays within the bytes.
    if (bytes.size() < 16 || !bytes.starts_with("glTF") || number(4) != 2) return damaged_file();
    std::optional<std::string_view> text, binary;
    // After 12 bytes of header come the chunks: 4 bytes of size, 4 of kind, then the content. A
    // first chunk of size 20 has its content at 20 and the next chunk begins at 40. `at` never
    // passes the end, since a size that reaches beyond it is refused, so the subtraction can't
    // wrap. Fewer than 8 bytes at the end are passed over.
    for (size_t at = 12; bytes.size() - at >= 8;) {
        const size_t size = number(at), begin = at + 8;
        if (size > bytes.size() - begin) return damaged_file();
        const std::string_view kind = bytes.substr(at + 4, 4), content = bytes.substr(begin, size);
        if (kind == "JSON") text = content;
        // The length is given because the kind ends in a NUL, at which a plain literal would stop.
        if (kind == std::string_view("BIN\0", 4)) binary = content;
        at = begin + size;
    }
    if (!text) return damaged_file();
    const json::Document document = TRY(read_json_document(std::string(*text)));
    return GltfReader(document.root(), binary, files).run();
}

}  // namespace zelk::app
