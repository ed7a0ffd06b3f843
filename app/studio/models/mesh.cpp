/*
 * Turns the bytes of a model into one mesh that is ready to draw. load_model reads the file and
 * opens its folder for the files it names; read_model picks a reader by the name's ending, and
 * what that reader gives passes through finish_mesh, which drops bad triangles and fills in the
 * box and the normals. ModelFiles serves the readers from a cache with one byte budget, which
 * lasts for the whole load. Faults travel as Result, with a translated sentence.
 */
#include "app/studio/models/mesh.h"

#include <algorithm>
#include <limits>

#include "app/studio/models/gltf.h"
#include "app/studio/models/obj.h"
#include "app/studio/models/stl.h"
#include "app/studio/read_document.h"
#include "base/files/path.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/number.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

constexpr size_t kMostFiles = 10'000;
constexpr Phrase kTooLarge = "This file is too large to open here"_t;

// "%20" is a blank; a "%" that means nothing stays.
std::string file_of(std::string_view uri) {
    uri = trim(uri);
    std::string name;
    for (size_t i = 0; i < uri.size(); i++) {
        // Both digits must be there: "c%2.bin" keeps its "%", because "2." is no hexadecimal
        // number.
        const auto code = uri[i] == '%' && i + 2 < uri.size() ? read_number<uint8_t>(uri.substr(i + 1, 2), 16)
                                                              : std::nullopt;
        name += code ? static_cast<char>(*code) : uri[i];
        if (code) i += 2;
    }
    return to_valid_utf8(name);
}

// Gets the decoded name, so "%2e%2e/x" is caught as "../x". Only a whole part ".." counts; "a..b"
// is allowed.
bool leaves_folder(std::string_view name) {
    if (name.starts_with('/') || name.find("://") != name.npos || name.find('\0') != name.npos) return true;
    return std::ranges::count(split(name, '/'), "..") > 0;
}

}  // namespace

std::unexpected<Error> model_fault(std::string sentence) { return fail("InvalidModel", std::move(sentence)); }
std::unexpected<Error> too_many_triangles() {
    return model_fault(
        translate("This model has more than {n} triangles", {{"n", std::to_string(kMostTriangles)}}));
}

// Compares before it subtracts, as left_ is unsigned and would wrap. A refusal takes nothing from
// the budget.
bool ModelFiles::count(size_t bytes) {
    if (bytes > left_) return false;
    left_ -= bytes;
    return true;
}

// The view points into files_, whose nodes don't move when others are added, so it holds as long
// as this object does. Failures are kept as well, and a second request gives the same error
// without touching the disk.
Result<std::string_view> ModelFiles::read(std::string_view uri) {
    const std::string name = file_of(uri);
    if (leaves_folder(name))
        return model_fault(translate("{file} is outside the model's folder", {{"file", name}}));
    auto known = files_.find(name);
    if (known == files_.end()) {
        auto content = [&]() -> Result<std::string> {
            if (files_.size() >= kMostFiles) return model_fault(translate(kTooLarge));
            auto read =
                folder_.empty() ? fail("FileNotFound") : read_file_prefix(join_path(folder_, name), left_);
            if (!read) return model_fault(translate("{file} is missing", {{"file", name}}));
            if (!read->whole || !count(read->bytes.size())) return model_fault(translate(kTooLarge));
            return std::move(read->bytes);
        };
        known = files_.emplace(name, content()).first;
    }
    const Result<std::string>& content = known->second;
    if (!content) return std::unexpected(content.error());
    return *content;
}

Result<Mesh> finish_mesh(Mesh mesh) {
    if (mesh.triangles.size() > kMostTriangles) return too_many_triangles();
    std::vector<bool> sound(mesh.positions.size());
    for (size_t i = 0; i < sound.size(); i++) sound[i] = mesh.positions[i].finite();
    if (mesh.face_colors.size() != mesh.triangles.size()) mesh.face_colors.clear();
    size_t kept = 0;
    for (size_t i = 0; i < mesh.triangles.size(); i++) {
        const auto& corners = mesh.triangles[i];
        if (!std::ranges::all_of(corners, [&](uint32_t at) { return at < sound.size() && sound[at]; }))
            continue;
        // kept never passes i, so closing the gaps in place overwrites no triangle that is still
        // to be read.
        mesh.triangles[kept] = corners;
        if (!mesh.face_colors.empty()) mesh.face_colors[kept] = mesh.face_colors[i];
        kept++;
    }
    if (kept == 0) return model_fault(translate("There is no surface to draw in this file"));
    mesh.triangles.resize(kept);
    if (!mesh.face_colors.empty()) mesh.face_colors.resize(kept);
    if (std::ranges::all_of(mesh.face_colors, [](uint32_t color) { return color == kPlainFace; }))
        mesh.face_colors.clear();

    // The box starts inside out, so the first corner sets both ends. Only corners of kept
    // triangles widen it, and at least one is left here.
    constexpr float kFar = std::numeric_limits<float>::max();
    mesh.low = {kFar, kFar, kFar}, mesh.high = {-kFar, -kFar, -kFar};
    mesh.normals.resize(mesh.positions.size());
    constexpr float kHalfLength = 0.25f;  // squared
    // A normal is computed where it is missing, shorter than 0.5 or NaN; the negated comparison is
    // what catches NaN. It is set to zero first, as the faces are added onto it.
    std::vector<bool> wanted(mesh.normals.size());
    for (size_t i = 0; i < wanted.size(); i++)
        if (!(mesh.normals[i].dot(mesh.normals[i]) >= kHalfLength)) wanted[i] = true, mesh.normals[i] = {};
    for (const auto& corners : mesh.triangles) {
        const Vec3 &a = mesh.positions[corners[0]], &b = mesh.positions[corners[1]],
                   &c = mesh.positions[corners[2]];
        for (const Vec3* p : {&a, &b, &c}) {
            mesh.low = {std::min(mesh.low.x, p->x), std::min(mesh.low.y, p->y), std::min(mesh.low.z, p->z)};
            mesh.high = {std::max(mesh.high.x, p->x), std::max(mesh.high.y, p->y),
                         std::max(mesh.high.z, p->z)};
        }
        if (!wanted[corners[0]] && !wanted[corners[1]] && !wanted[corners[2]]) continue;
        const Vec3 face = (b - a).cross(c - a);  // larger faces weigh more
        for (const uint32_t corner : corners)
            if (wanted[corner]) mesh.normals[corner] = mesh.normals[corner] + face;
    }
    // Where the faces cancel out or no triangle uses the position, the sum is zero and unit()
    // leaves it zero.
    for (size_t i = 0; i < wanted.size(); i++)
        if (wanted[i]) mesh.normals[i] = mesh.normals[i].unit();
    return mesh;
}

Result<Mesh> read_model(std::string_view name, std::string_view bytes, ModelFiles& files) {
    const std::string ending = lower_ascii(file_ending(name));
    Mesh mesh;
    if (ending == "stl")
        mesh = TRY(read_stl(bytes));
    else if (ending == "obj")
        mesh = TRY(read_obj(bytes, files));
    else if (ending == "glb")
        mesh = TRY(read_glb(bytes, files));
    else
        mesh = TRY(read_gltf(bytes, files));
    return finish_mesh(std::move(mesh));
}

Result<Mesh> load_model(const std::string& path) {
    const FilePrefix file = TRY(read_file_prefix(path, kMostModelBytes));
    if (!file.whole) return model_fault(translate(kTooLarge));
    const std::string_view folder = parent_path(path);
    // An empty folder would mean that there are no files beside the model, so a bare file name
    // gets ".".
    ModelFiles beside(folder.empty() ? "." : std::string(folder));
    return read_model(file_name(path), file.bytes, beside);
}

}  // namespace zelk::app
