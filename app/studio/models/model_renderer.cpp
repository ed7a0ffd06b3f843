/*
 * Turns a mesh into a picture on the processor, in three passes that split their work among
 * threads. Corners are first projected to pixels, then triangles are listed by the horizontal
 * bands of rows they touch, and last each band finds the nearest triangle at its pixels and
 * colours it. Each pass reads what the one before it filled in, so their order is fixed. A
 * cancelled drawing gives no pixels at all rather than a part of them.
 */
#include "app/studio/models/model_renderer.h"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "base/sync/workers.h"

namespace zelk::app {
namespace {

constexpr float kDistance = 3, kNearest = 0.05f;     // of the eye, in radii of the model
// kFocus is the square root of 3 * 3 - 1. With it the outline of a ball of radius 1, seen from a
// distance of 3, gets a radius of kShare times the shorter side: 470 pixels of 1000 at zoom 1.
constexpr float kShare = 0.47f, kFocus = 2.828427f;  // so a model's ball spans most of the picture
constexpr unsigned kMostThreads = 4;
constexpr size_t kChunk = 16'384;                 // triangles, or vertices
constexpr int64_t kPixelsBetweenLooks = 1 << 18;  // at the cancellation
constexpr Vec3 kLight = {-0.4506539f, 0.65094453f, 0.61088645f};
constexpr Vec3 kShine = {-0.2510705f, 0.36265737f, 0.8974649f};  // half way from the light to the eye

struct Corner {
    float x, y;  // pixels
    float near;  // larger is nearer
    Vec3 normal;
};

// Rows by the millions are drawn by whoever has time: pieces are handed out one after the other.
template <typename Work>
void in_pieces(size_t pieces, Work work) {
    // Workers take the next number until none is left, so `work` runs for several pieces at once
    // and may write only what belongs to its own piece. With no pieces, one worker starts and
    // finds nothing to do.
    std::atomic<size_t> next = 0;
    const auto threads =
        static_cast<unsigned>(std::min<size_t>(pieces, std::clamp(processor_count(), 1u, kMostThreads)));
    run_workers(std::max(threads, 1u), [&](unsigned) {
        for (size_t piece = next++; piece < pieces; piece = next++) work(piece);
    });
}

// Expects a unit normal turned to the eye's axes, z towards the eye. One that points straight at
// the eye has a wrap of 0.805 and a shade of 0.742, so a channel of 200 becomes 148.
uint32_t shaded(const Vec3& normal, uint32_t colour) {
    const float wrap = normal.dot(kLight) * 0.5f + 0.5f, rim = 1 - std::abs(normal.z);
    const float shade =
        0.34f + 0.62f * wrap * wrap + 0.12f * std::max(normal.y, 0.0f) + 0.12f * rim * rim * rim;
    const float shine = std::max(normal.dot(kShine), 0.0f);
    const float shine2 = shine * shine, shine8 = shine2 * shine2 * shine2 * shine2;
    // The fortieth power of `shine`, which keeps the highlight small: at 0.9 it adds only about
    // half a step of 255.
    const float spot = 34 * (shine8 * shine8 * shine8 * shine8 * shine8);
    uint32_t pixel = 0xff000000;
    for (int shift = 0; shift < 24; shift += 8)
        pixel |= static_cast<uint32_t>(
                     std::clamp(shade * static_cast<float>(colour >> shift & 0xff) + spot, 0.0f, 255.0f))
                 << shift;
    return pixel;
}

class Renderer {
public:
    // There are at most 32 bands, each of at least 16 rows except perhaps the last. 1400 rows make
    // 32 bands of 44, the last with 36; 350 rows make 22 bands of 16.
    Renderer(const Mesh& mesh, int width, int height, const Cancel& cancel)
        : mesh_(mesh),
          width_(width),
          height_(height),
          band_(std::max(16, (height + 31) / 32)),
          bands_(static_cast<size_t>((height + band_ - 1) / band_)),
          cancel_(cancel) {}

    // Works once for each Renderer, since the pixels are moved out at the end.
    std::vector<uint32_t> draw(const ModelCamera& camera) {
        project(camera);
        sort();
        // New pixels are zero, which is fully transparent, so the bands write only where the model
        // shows.
        pixels_.resize(static_cast<size_t>(width_) * static_cast<size_t>(height_));
        in_pieces(bands_, [&](size_t band) { draw_band(band); });
        if (cancel_.requested()) return {};
        return std::move(pixels_);
    }

private:
    void project(const ModelCamera& camera) {
        const double x = (double{mesh_.low.x} + mesh_.high.x) / 2,
                     y = (double{mesh_.low.y} + mesh_.high.y) / 2,
                     z = (double{mesh_.low.z} + mesh_.high.z) / 2;
        // Half the diagonal of the bounding box. The lower limit keeps a model whose corners all
        // coincide from dividing by zero.
        const double radius =
            std::max(std::hypot(mesh_.high.x - x, mesh_.high.y - y, mesh_.high.z - z), 1e-12);
        const float scale = static_cast<float>(std::min(width_, height_)) * kShare * camera.zoom * kFocus;
        const float middle_x = static_cast<float>(width_) / 2 + camera.pan_x * scale / kDistance;
        const float middle_y = static_cast<float>(height_) / 2 + camera.pan_y * scale / kDistance;
        const float ca = std::cos(camera.yaw), sa = std::sin(camera.yaw);
        const float cb = std::cos(camera.pitch), sb = std::sin(camera.pitch);
        // Yaw turns about the upright axis first, then pitch tips the result about the horizontal
        // one. At a pitch of a quarter turn the last row is (0, 1, 0), so what was on top faces
        // the eye.
        const Vec3 rows[] = {{ca, 0, -sa}, {-sb * sa, cb, -sb * ca}, {cb * sa, sb, cb * ca}};
        auto turned = [&](Vec3 v) {
            // This is a rotation and not a mirroring, so the winding of the triangles stays as it
            // was, which shows_back relies on.
            if (camera.z_up) v = {v.x, v.z, -v.y};
            return Vec3{rows[0].dot(v), rows[1].dot(v), rows[2].dot(v)};
        };
        corners_.resize(mesh_.positions.size());
        in_pieces((corners_.size() + kChunk - 1) / kChunk, [&](size_t chunk) {
            if (cancel_.requested()) return;
            for (size_t i = chunk * kChunk; i < std::min(corners_.size(), (chunk + 1) * kChunk); i++) {
                const Vec3& p = mesh_.positions[i];
                const Vec3 v =
                    turned({static_cast<float>((p.x - x) / radius), static_cast<float>((p.y - y) / radius),
                            static_cast<float>((p.z - z) / radius)});
                // One over the distance changes linearly across the picture, so draw_band can
                // blend it by plain shares of the corners. The limit keeps it positive and finite
                // for a corner at or behind the eye.
                const float near = 1 / std::max(kDistance - v.z, kNearest);
                corners_[i] = {middle_x + scale * near * v.x, middle_y - scale * near * v.y, near,
                               turned(mesh_.normals[i])};
            }
        });
    }

    // The pixels whose middle may lie in the triangle.
    struct Reach {
        int x0, x1, y0, y1;
        bool empty() const { return x0 >= x1 || y0 >= y1; }
    };
    Reach reach(const Corner& a, const Corner& b, const Corner& c) const {
        // A pixel counts when its middle, at a half, lies between low and high. From 2.3 to 4.6
        // gives pixels 2, 3 and 4; from 2.6 to 3.4 there is no middle, begin and end are both 3,
        // and the triangle is dropped early.
        auto begin = [](float low) { return static_cast<int>(std::ceil(std::max(low, 0.0f) - 0.5f)); };
        auto end = [](float high, int most) {
            return static_cast<int>(std::floor(std::clamp(high, -1.0f, static_cast<float>(most)) - 0.5f)) + 1;
        };
        constexpr float kFar = 1e8f;  // still a number of pixels
        const float low_x = std::min({a.x, b.x, c.x, kFar}), low_y = std::min({a.y, b.y, c.y, kFar});
        return {std::max(begin(low_x), 0), std::min(end(std::max({a.x, b.x, c.x}), width_), width_),
                std::max(begin(low_y), 0), std::min(end(std::max({a.y, b.y, c.y}), height_), height_)};
    }

    // Which triangles touch which band: of a million most touch one pixel, or none.
    void sort() {
        const size_t chunks = (mesh_.triangles.size() + kChunk - 1) / kChunk;
        // Each chunk has one list for each band and writes only to its own, so no lock is needed.
        // A million triangles make 62 chunks.
        touching_.resize(chunks * bands_);
        in_pieces(chunks, [&](size_t chunk) {
            if (cancel_.requested()) return;
            std::vector<uint32_t>* touching = &touching_[chunk * bands_];
            for (size_t i = chunk * kChunk; i < std::min(mesh_.triangles.size(), (chunk + 1) * kChunk); i++) {
                const auto& at = mesh_.triangles[i];
                const Reach own = reach(corners_[at[0]], corners_[at[1]], corners_[at[2]]);
                if (own.empty()) continue;
                // y1 is one past the last row, hence the - 1. With bands of 44 rows, a triangle on
                // rows 40 to 49 goes into bands 0 and 1.
                for (int band = own.y0 / band_; band <= (own.y1 - 1) / band_; band++)
                    touching[band].push_back(static_cast<uint32_t>(i));
            }
        });
    }

    void draw_band(size_t band) {
        const int top = static_cast<int>(band) * band_, end = std::min(top + band_, height_);
        struct Seen {
            // Zero means that nothing was seen, as the corners' values are above zero.
            float near = 0;
            uint32_t triangle = 0;
        };
        std::vector<Seen> seen(static_cast<size_t>(end - top) * static_cast<size_t>(width_));
        int64_t looked_at = kPixelsBetweenLooks;
        // Steps through this band's list in each chunk, which visits the triangles in the order of
        // the mesh however the threads ran. Of two that are equally near, the earlier one
        // therefore stays.
        for (size_t list = band; list < touching_.size(); list += bands_)
            for (const uint32_t number : touching_[list]) {
                const auto& at = mesh_.triangles[number];
                const Corner &a = corners_[at[0]], &b = corners_[at[1]], &c = corners_[at[2]];
                const float area = (b.x - a.x) * (c.y - a.y) - (c.x - a.x) * (b.y - a.y);
                // Written as a negation so that an area that is not a number is skipped too.
                if (!(std::abs(area) >= 1e-9f)) continue;
                // Keeps the sign of the area, so the shares are positive inside a triangle of
                // either winding, and both sides get drawn.
                const float share = 1 / area;
                const Reach own = reach(a, b, c);
                for (int y = std::max(own.y0, top); y < std::min(own.y1, end); y++) {
                    // The 16 stands for the cost of a row itself, so that many narrow triangles
                    // also lead to a look at the cancellation.
                    looked_at -= own.x1 - own.x0 + 16;
                    if (looked_at < 0) {
                        if (cancel_.requested()) return;
                        looked_at = kPixelsBetweenLooks;
                    }
                    const float py = static_cast<float>(y) + 0.5f;
                    Seen* row = seen.data() + static_cast<ptrdiff_t>(y - top) * width_;
                    for (int x = own.x0; x < own.x1; x++) {
                        const float px = static_cast<float>(x) + 0.5f;
                        const float u = ((py - b.y) * (c.x - b.x) - (px - b.x) * (c.y - b.y)) * share;
                        const float v = ((py - c.y) * (a.x - c.x) - (px - c.x) * (a.y - c.y)) * share;
                        const float w = 1 - u - v;
                        if (u < 0 || v < 0 || w < 0) continue;
                        const float near = u * a.near + v * b.near + w * c.near;
                        if (near > row[x].near) row[x] = {near, number};
                    }
                }
            }
        for (int y = top; y < end; y++)
            for (int x = 0; x < width_; x++) {
                const size_t place =
                    static_cast<size_t>(y - top) * static_cast<size_t>(width_) + static_cast<size_t>(x);
                // Colours are worked out only now, once for a pixel, and not for triangles that
                // nearer ones cover.
                if (seen[place].near > 0)
                    pixels_[static_cast<size_t>(top) * static_cast<size_t>(width_) + place] = colour_at(
                        static_cast<float>(x) + 0.5f, static_cast<float>(y) + 0.5f, seen[place].triangle);
            }
    }

    uint32_t colour_at(float x, float y, uint32_t number) const {
        const auto& at = mesh_.triangles[number];
        const Corner &a = corners_[at[0]], &b = corners_[at[1]], &c = corners_[at[2]];
        const float area = (b.x - a.x) * (c.y - a.y) - (c.x - a.x) * (b.y - a.y);
        const float u = ((y - b.y) * (c.x - b.x) - (x - b.x) * (c.y - b.y)) / area;
        const float v = ((y - c.y) * (a.x - c.x) - (x - c.x) * (a.y - c.y)) / area;
        const std::array<float, 3> shares{u, v, 1 - u - v};
        Vec3 normal = (a.normal * shares[0] + b.normal * shares[1] + c.normal * shares[2]).unit();
        if (normal.z < 0 && shows_back(at, shares, area)) normal = normal * -1;  // it looks like the front
        return shaded(normal, mesh_.face_colors.empty() ? kPlainFace : mesh_.face_colors[number]);
    }

    // Not all that leans away from the eye is a back: around the edge of a box that has no normals of its own
    // those of its front do, too.
    bool shows_back(const std::array<uint32_t, 3>& at, const std::array<float, 3>& shares, float area) const {
        const Vec3& corner = mesh_.positions[at[0]];
        const Vec3 face = (mesh_.positions[at[1]] - corner).cross(mesh_.positions[at[2]] - corner);
        float along = 0;
        for (size_t i = 0; i < 3; i++) along += mesh_.normals[at[i]].dot(face) * shares[i];
        // Rows count downwards, so corners that run against the clock on screen give a negative
        // area. When the normals agree with the winding, `along` is positive, and a positive area
        // then means the back. Normals that oppose the winding turn both answers around.
        return (along < 0) == (area < 0);  // its corners run against the clock where the face looks at us
    }

    // The mesh and the cancellation are only referred to and must outlive the drawing.
    const Mesh& mesh_;
    // Must stay declared before `bands_`, whose initial value is computed from `band_`.
    const int width_, height_, band_;  // `band_` rows each
    const size_t bands_;
    const Cancel& cancel_;
    std::vector<Corner> corners_;
    std::vector<std::vector<uint32_t>> touching_;  // by the chunk, then by the band
    std::vector<uint32_t> pixels_;
};

// Four pixels become one. An edge has the colour of what is covered, as much as is covered.
std::vector<uint32_t> halved(const std::vector<uint32_t>& large, int width, int height) {
    std::vector<uint32_t> small(static_cast<size_t>(width) * static_cast<size_t>(height));
    const size_t stride = static_cast<size_t>(width) * 2;
    for (size_t y = 0; y < static_cast<size_t>(height); y++)
        for (size_t x = 0; x < static_cast<size_t>(width); x++) {
            const uint32_t* at = large.data() + 2 * y * stride + 2 * x;
            uint32_t pixel = 0;
            for (int shift = 0; shift < 32; shift += 8) {
                uint32_t sum = 0;
                // Averaging each channel alone is right because the colours are premultiplied and
                // the background is zero. With two of four pixels covered, a channel of 200
                // becomes 100 and the opacity 127.
                for (const uint32_t one : {at[0], at[1], at[stride], at[stride + 1]})
                    sum += one >> shift & 0xff;
                pixel |= sum / 4 << shift;
            }
            small[y * static_cast<size_t>(width) + x] = pixel;
        }
    return small;
}

}  // namespace

ModelPicture render_model(const Mesh& mesh, const ModelCamera& camera, int width, int height, bool fine,
                          const Cancel& cancel) {
    // An unusable size gives a picture of 0 by 0, while a drawing cancelled later keeps its size.
    // Both have no pixels, so that is what callers should test.
    if (width <= 0 || height <= 0 || cancel.requested()) return {};
    const int times = fine ? 2 : 1;
    std::vector<uint32_t> pixels = Renderer(mesh, width * times, height * times, cancel).draw(camera);
    if (fine && !pixels.empty()) pixels = halved(pixels, width, height);
    return {width, height, std::move(pixels)};
}

}  // namespace zelk::app
