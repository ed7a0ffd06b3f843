/*
 * Checks the model readers, the files beside a model and the renderer, with inputs built in
 * memory, written to a temporary folder or taken from the samples. Helpers pack values into the
 * formats; read runs them through read_model without a folder, and told shrinks the outcome to one
 * string, so that tables can list input next to result. "2/4" stands for two triangles and four
 * positions, with a note behind it if there is one. The drawing tests look at single pixels, whose
 * top byte is the opacity.
 */
#include "app/studio/models/mesh.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>

#include "app/studio/models/model_renderer.h"
#include "base/text/base64.h"
#include "tests/temp_folder.h"

namespace zelk::app {
namespace {

// Appends the values as they lie in memory, without gaps between them. The formats store the low
// byte first, so this counts on a machine that does the same. Only plain data may be passed.
template <typename... T>
std::string bytes_of(const T&... values) {
    std::string bytes;
    (bytes.append(reinterpret_cast<const char*>(&values), sizeof values), ...);
    return bytes;
}

// 80 bytes of header, 4 for the count, then 50 for each triangle: 12 for a normal left at zero, 36
// for the corners and 2 at the end.
std::string binary_stl(std::string header, const std::vector<std::array<Vec3, 3>>& triangles) {
    header.resize(80);
    std::string file = header + bytes_of(static_cast<uint32_t>(triangles.size()));
    for (const auto& triangle : triangles) file += bytes_of(Vec3(), triangle, uint16_t{0});
    return file;
}

Result<Mesh> read(std::string_view name, const std::string& bytes) {
    ModelFiles none("");
    return read_model(name, bytes, none);
}
// Triangles and vertices, or the sentence for the person.
std::string told(const Result<Mesh>& mesh) {
    if (!mesh) return mesh.error().text;
    return std::to_string(mesh->triangles.size()) + "/" + std::to_string(mesh->positions.size()) +
           (mesh->note.empty() ? "" : " " + mesh->note);
}

constexpr float kNan = std::numeric_limits<float>::quiet_NaN();
const std::string kNoSurface = "There is no surface to draw in this file";

TEST(Models, FiveFormsShowOneShape) {
    ModelPicture first;
    for (const char* name :
         {"bracket.stl", "bracket_binary.stl", "bracket.obj", "bracket.gltf", "bracket.glb"}) {
        const auto mesh = load_model("app/studio/models/samples/" + std::string(name));
        ASSERT_TRUE(mesh) << name << ": " << mesh.error().text;
        const bool stl = std::string_view(name).ends_with("stl");
        const ModelPicture picture = render_model(*mesh, {.z_up = stl}, 120, 90, true, Cancel::never());
        ASSERT_EQ(picture.pixels.size(), 120u * 90);
        if (first.pixels.empty()) first = picture;
        // Compares opacity only, so the shading may differ. A pixel counts as different from 71
        // levels of 255 up, and at most 5 of the 10800 pixels may be.
        size_t others = 0;
        for (size_t i = 0; i < picture.pixels.size(); i++)
            others += std::abs(static_cast<int>(picture.pixels[i] >> 24) -
                               static_cast<int>(first.pixels[i] >> 24)) > 70;
        EXPECT_LE(others, 5u) << name;
    }
    // Five blank pictures would agree as well, so the first must also show something.
    const auto covered =
        std::ranges::count_if(first.pixels, [](uint32_t pixel) { return pixel >> 24 == 255; });
    EXPECT_GT(covered, 1500);
}

TEST(Models, ReadsStl) {
    const std::array<Vec3, 3> first{{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}},
        beside{{{1, 0, 0}, {1, 1, -0.0f}, {0, 1, 0}}}, upright{{{0, 0, 0}, {0, 0, 1}, {1, 0, 0}}},
        broken{{{0, 0, kNan}, {1, 0, 0}, {0, 1, 0}}};
    // Corners in one place are joined where the faces lie flat, giving 4, and stay apart at a
    // right angle, giving 6; -0.0 equals 0. One triangle takes 84 + 50 = 134 bytes: at exactly
    // that size "solid" is still read as binary, with one more byte it isn't. A triangle with NaN
    // goes, yet its positions stay, hence "1/6".
    const std::pair<std::string, std::string> cases[] = {
        {binary_stl("", {first, beside}), "2/4"},
        {binary_stl("", {first, upright}), "2/6"},
        {binary_stl("solid", {first}), "1/3"},
        {binary_stl("solid", {first}) + "!", kNoSurface},
        {binary_stl("", {first}) + "more", "1/3"},
        {binary_stl("", {first, broken}), "1/6"},
        {binary_stl("", {broken}), kNoSurface},
        {binary_stl("", {first}).substr(0, 100), kNoSurface},
        {"solid a\n facet normal 0 0 1\n  outer loop\r\n\tvertex 0 0 0\n vertex 1e0 x +0 -.0\nvertex 0 1 "
         "0\nvertex 9 9 9",
         "1/3"},
        {"vertex 1 2", "This STL file is damaged"},
        {"vertex 1 2 3 4", "This STL file is damaged"},
        {"", kNoSurface},
    };
    for (const auto& [bytes, result] : cases) EXPECT_EQ(told(read("a.StL", bytes)), result) << bytes;
    // A download that broke off ends in zeros: a million flat triangles in one place.
    std::string zeros = binary_stl("", {first});
    // The first triangle stays, the count at byte 80 is overwritten and zeros fill the rest. Flat
    // triangles with finite corners are kept, and exactly 1000000 is still allowed.
    const uint32_t count = 1'000'000;
    zeros.resize(84 + 50 * size_t{count});
    std::memcpy(zeros.data() + 80, &count, 4);
    EXPECT_EQ(told(read("a.stl", zeros)), "1000000/3000000");
    // The lowest byte of the count goes from 0x40 to 0x41, which makes 1000001; the 50 bytes added
    // below keep the size in step.
    zeros[80]++;
    EXPECT_EQ(told(read("a.stl", zeros + std::string(50, '\0'))),
              "This model has more than 1000000 triangles");
}

TEST(Models, ReadsObj) {
    const test::TempFolder folder;
    // Kd is limited to 0 to 1: 1.2, 0.5 and -3 become ff, 80 and 00. The broken line after it
    // changes nothing.
    folder.write("my colours.mtl", "newmtl dark  red\nKd 1.2 0.5 -3\nKd broken\n");
    const std::string places = "v 0 0 0\nv 1 0 0 1.0\nv 1 1 0\nv 0 1 0\nvn 0 0 9\nvn 0 1 0\n";
    // Negative numbers count back from the last vertex: -1 is the fourth, -2 the third. Each pair
    // of position and normal is a vertex of its own, so the second face with 1//2 and 3//9 adds
    // two to the three of the first. A position must come before the face that uses it.
    const std::pair<std::string, std::string> cases[] = {
        {places + "f 1 2 3 4", "2/4"},
        {places + "f -1 -2/7 +1//1", "1/3"},
        {places + "f 1//1 2//1 3//1\nf 1//2 2//1 3//9", "2/5"},
        {places + "f 0 1 2", "Line 7 can't be read"},
        {places + "f 1 2 5\nv 9 9 9", "Line 7 can't be read"},
        {"v 1 2", "Line 1 can't be read"},
        {places, kNoSurface},
    };
    for (const auto& [text, result] : cases) EXPECT_EQ(told(read("a.obj", text)), result) << text;
    // The first face is plain as its material is named before the library is read, the last
    // because "none" is unknown. Runs of blanks in a name count as one, and the library outside
    // the folder is passed over.
    folder.write("a.obj",
                 places +
                     "usemtl dark red\nf 1 2 3\nmtllib my colours.mtl\nmtllib ../a.mtl\nusemtl dark   red\n"
                     "f 1 2 4\nusemtl none\nf 2 3 4");
    const auto mesh = load_model(folder.path() + "/a.obj");
    ASSERT_TRUE(mesh);
    EXPECT_EQ(mesh->face_colors, (std::vector<uint32_t>{kPlainFace, 0xff8000, kPlainFace}));
    std::string fan = "v 0 0 0\nv 1 0 0\nv 0 1 0\nf";
    for (int i = 0; i < 1'000'010; i++) fan += " 1 2 3";
    EXPECT_EQ(told(read("a.obj", fan)), "This model has more than 1000000 triangles");
}

// A triangle in a buffer of its own, with one thing changed.
std::string gltf(std::string_view from = {}, std::string_view to = {}) {
    // Positions fill the first 36 bytes, the indices the last 6, which is why the second view
    // starts at 36.
    const std::string buffer =
        base64(bytes_of(Vec3{0, 0, 0}, Vec3{1, 0, 0}, Vec3{0, 2, 0}, std::array<uint16_t, 3>{0, 1, 2}));
    std::string text =
        R"({"nodes": [{"mesh": 0}], "meshes": [{"primitives": [{"attributes": {"POSITION": 0}, "indices": 1}]}],
        "accessors": [{"bufferView": 0, "componentType": 5126, "count": 3, "type": "VEC3"},
                      {"bufferView": 1, "componentType": 5123, "count": 3, "type": "SCALAR"}],
        "bufferViews": [{"buffer": 0, "byteOffset": 0}, {"buffer": 0, "byteOffset": 36}],
        "buffers": [{"uri": "data:a;base64,)" +
        buffer + R"("}], "materials": [{"pbrMetallicRoughness":
            {"baseColorFactor": [0.5, 0.5, 1, 1], "baseColorTexture": {}}}]})";
    // Only the first match is replaced; from must occur in the text, or replace throws.
    if (!from.empty()) text.replace(text.find(from), from.size(), to);
    return text;
}

TEST(Models, ReadsGltf) {
    struct Case {
        std::string_view from, to, result;
    };
    const std::string_view damaged = "This model's data is damaged";
    // Node 0 lists itself 300001 times, and the triangle hangs on node 1; the result must still be
    // one triangle.
    std::string many = "\"nodes\": [{\"children\": [0";
    for (int i = 0; i < 300'000; i++) many += ",0";
    many += "]},";
    // Four positions need 48 bytes where the buffer has 42; 3000001 is refused for its number of
    // triangles, not as damaged; the largest 64-bit offset would wrap if a length were added to
    // it. Symbol 42 is the "*".
    const Case cases[] = {
        {"", "", "1/3"},
        {R"("indices": 1)", R"("mode": 5)", "1/3"},
        {R"("indices": 1)", R"("material": 0)", "1/3 Shown without its textures"},
        {R"([{"attributes")", R"([{"mode": 1}, {"attributes")", "1/3 Lines and points are not shown"},
        {R"({"mesh": 0})", R"({"mesh": 0}, {"children": [0]})", "2/6"},
        {"\"nodes\": [", many, "1/3"},  // a node that is its own child, very often
        {R"("count": 3)", R"("count": 4)", damaged},
        {R"("count": 3)", R"("count": 3000001)", "This model has more than 1000000 triangles"},
        {R"("byteOffset": 36)", R"("byteOffset": 18446744073709551615)", damaged},
        {R"("componentType": 5126)", R"("componentType": 5127)", damaged},
        {R"("buffer": 0)", R"("buffer": 1)", damaged},
        {R"("bufferView": 0,)", R"("sparse": {},)", "This model uses sparse data, which can't be shown yet"},
        {"AAAA", "AA*A", "Invalid symbol 42, offset 2."},
        {"data:a", "../a", "../a;base64,"},
        {"data:a;base64,", "http://a/", "http://a/"},
        {R"("nodes")", R"("extensionsRequired": ["KHR_a", "KHR_draco_mesh_compression"], "nodes")",
         "This model is compressed with KHR_draco_mesh_compression, which can't be read here"},
        {R"("nodes")", "nodes", "a member's name is missing at line 1 column 2"},
    };
    for (const Case& c : cases) {
        const std::string result = told(read("a.gltf", gltf(c.from, c.to)));
        EXPECT_TRUE(result.starts_with(c.result)) << c.to.substr(0, 99) << ": " << result;
    }
    const auto tinted = read("a", gltf(R"("indices": 1)", R"("material": 0)"));
    ASSERT_TRUE(tinted);
    // 0.5 to the power 1/2.2 is about 0.73, times 255 is 186 or 0xba; the mask leaves 0xbabaff.
    EXPECT_EQ(tinted->face_colors, std::vector<uint32_t>{0xbababaff & 0xffffff});

    // Scale comes first, then rotation, then translation: (1, 0) goes to (2, 0), (0, 2) and (5,
    // 2), while (0, 2) goes to (-2, 0) and (3, 0). These two points set the bounds below.
    const auto moved =
        read("a", gltf(R"("mesh": 0)", R"("mesh": 0, "translation": [5, 0, 0], "scale": [2, 1, 1],
        "rotation": [0, 0, 0.70710678, 0.70710678])"));
    ASSERT_TRUE(moved);
    EXPECT_NEAR(moved->low.x, 3, 1e-5);
    EXPECT_NEAR(moved->high.y, 2, 1e-5);
}

TEST(Models, RefusesBrokenContainers) {
    const std::string json = gltf(), magic = "glTF" + bytes_of(uint32_t{2}, uint32_t{0});
    auto chunk = [](std::string_view kind, std::string_view data) {
        return bytes_of(static_cast<uint32_t>(data.size())) + std::string(kind) + std::string(data);
    };
    // The length is given because the zero at the end belongs to the kind and would otherwise be
    // cut off.
    const std::string_view binary("BIN\0", 4);
    EXPECT_EQ(told(read("a.glb", magic + chunk("ELSE", "x") + chunk("JSON", json) + "tail")), "1/3");
    for (const std::string& bytes :
         {std::string("glTF"), magic + chunk(binary, "data"), magic + chunk("JSON", json).substr(0, 99),
          "glTF" + bytes_of(uint32_t{1}, uint32_t{0}) + chunk("JSON", json)})
        EXPECT_EQ(told(read("a.glb", bytes)), "This GLB file is damaged");
}

TEST(Models, FilesBesideAModelHaveALimitTogether) {
    const test::TempFolder folder;
    folder.write("a b.bin", "content");
    ModelFiles files(folder.path());
    EXPECT_EQ(files.read(" a%20b.bin").value_or(""), "content");
    folder.write("a b.bin", "other");
    EXPECT_EQ(files.read("a b.bin").value_or(""), "content") << "it is read once";
    EXPECT_EQ(files.read("c%2.bin").error().text, "c%2.bin is missing");
    EXPECT_EQ(files.read("%2e%2e/x").error().text, "../x is outside the model's folder");
    // The 7 bytes of the first file are charged already, so this leaves 3, too few for the 7 bytes
    // of "c".
    EXPECT_TRUE(files.count(kMostModelBytes - 10));
    folder.write("c", "content");
    EXPECT_EQ(files.read("c").error().text, "This file is too large to open here");
}

// The two triangles wind in opposite ways, so at the two corners they share their face normals
// cancel and finish_mesh leaves a zero normal there. The renderer has to cope with that.
Mesh square(uint32_t colour) {
    Mesh mesh;
    mesh.positions = {{-1, -1, 0}, {1, -1, 0}, {1, 1, 0}, {-1, 1, 0}};
    mesh.triangles = {{0, 1, 2}, {0, 3, 2}};
    mesh.face_colors = {colour, colour};
    return *finish_mesh(std::move(mesh));
}

TEST(Models, AreDrawnInLight) {
    const ModelCamera front{.yaw = 0, .pitch = 0};
    const ModelPicture picture = render_model(square(0x0000ff), front, 40, 30, false, Cancel::never());
    const uint32_t middle = picture.pixels[15 * 40 + 20];
    EXPECT_EQ(middle >> 24, 255u);
    EXPECT_GT(middle & 0xff, 150u);
    EXPECT_LT(middle >> 16 & 0xff, 40u);
    EXPECT_EQ(picture.pixels[0], 0u);
    // Both windings, and the seam between them, are closed: each row is covered without a gap.
    for (int y = 8; y < 22; y++)
        EXPECT_EQ(picture.pixels[static_cast<size_t>(y * 40 + y + 5)] >> 24, 255u) << y;
    // Soft edges are premultiplied: no part is larger than the opacity.
    bool soft = false;
    ModelCamera leaning = front;
    leaning.yaw = 0.3f, leaning.pitch = 0.3f;
    for (const uint32_t pixel :
         render_model(square(0xffffff), leaning, 40, 30, true, Cancel::never()).pixels) {
        soft = soft || (pixel >> 24 > 0 && pixel >> 24 < 255);
        for (int shift = 0; shift < 24; shift += 8) EXPECT_LE(pixel >> shift & 0xff, pixel >> 24);
    }
    EXPECT_TRUE(soft);
    Cancel cancel;
    cancel.request();
    EXPECT_TRUE(render_model(square(1), front, 40, 30, false, cancel).pixels.empty());
}

TEST(Models, ABoxWithoutNormalsHasNoSeamAcrossItsFaces) {
    const auto box = read("a.obj",
                          "v 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\nv 0 0 1\nv 1 0 1\nv 1 1 1\nv 0 1 1\n"
                          "f 1 4 3 2\nf 5 6 7 8\nf 1 2 6 5\nf 2 3 7 6\nf 3 4 8 7\nf 4 1 5 8\n");
    ASSERT_TRUE(box);
    const ModelPicture picture = render_model(*box, {}, 200, 200, false, Cancel::never());
    // From the far corner of its top, which leans away from the eye, to the near one.
    int before = 0;
    // Goes down column 100; from one row to the next the light may change by less than 20 levels,
    // as a larger jump would show as a seam.
    for (int y = 45; y < 70; y++) {
        const auto light = static_cast<int>(picture.pixels[static_cast<size_t>(y * 200 + 100)] & 0xff);
        if (before > 0) {
            EXPECT_LT(std::abs(light - before), 20) << y;
        }
        before = light;
    }
}

}  // namespace
}  // namespace zelk::app
