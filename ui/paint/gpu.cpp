/*
 * Paints a canvas with OpenGL. `make_plan` turns the canvas into steps, and a `draw` for each sort
 * of step adds rectangles to `waiting_`, which `flush` sends to one shader program in a single
 * instanced call. A batch has one texture, one clip and one target, so whatever changes these, or
 * overwrites texture places still in use, must flush first. Glyphs and masks share an atlas, the
 * coverage of paths is cut into tiles, and images have textures of their own; all of these outlive
 * the frame. A group is painted into a framebuffer of its own, which its end lays over what is
 * below.
 */
#include <QImage>
#include <QOpenGLContext>
#include <QOpenGLExtraFunctions>
#include <QOpenGLFramebufferObject>
#include <QOpenGLShaderProgram>
#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <unordered_map>

#include "ui/paint/gpu_qt.h"
#include "ui/paint/gpu_shader.h"
#include "ui/paint/plan.h"

namespace zelk::ui {
namespace {

using Four = std::array<float, 4>;

// Goes to the program as a float in `more[0]`, so the order of the names is part of what the
// shaders are given.
enum Kind : uint8_t { box, ring, soft, stencil, picture, shade };

// Copied to the buffer as it stands: member i is vertex attribute i, so a new or moved member
// changes what the shaders get. For `stencil` and `picture`, `hole` holds the part of the texture
// to read.
struct Instance {
    Four place, shape{}, radii{}, hole{}, hole_radii{}, colour{}, second{}, more{};
};

Four edges(const PixelBox& b) {
    return {static_cast<float>(b.x0), static_cast<float>(b.y0), static_cast<float>(b.x1),
            static_cast<float>(b.y1)};
}
// A corner that isn't there counts as 0, and an oval one gets the smaller of its two radii.
Four radii(const RoundBox& shape) {
    Four all{};
    for (size_t i = 0; i < 4; i++)
        if (const Corner* corner = shape.corners[i]) all[i] = std::min(corner->rx, corner->ry);
    return all;
}
// From alpha, red, green, blue to red, green, blue, alpha: 0x80ff0000 gives 1, 0, 0 and about 0.5.
// Nothing is premultiplied here.
Four parts(Pixel p) {
    auto part = [p](int shift) { return static_cast<float>(p >> shift & 0xff) / 255; };
    return {part(16), part(8), part(0), part(24)};
}

// Small pictures side by side in one texture: glyphs and icons. When it is full it is begun anew.
class Atlas {
public:
    static constexpr int kSize = 2048;
    struct Place {
        Four texture{};  // left, top, right, bottom, as shares
        bool known = false;
    };

    std::unordered_map<uint64_t, std::vector<Place>> glyphs;  // by the set's id, then its picture
    // The key shares ownership, so no new mask can turn up at the address of one that is still
    // listed.
    std::unordered_map<std::shared_ptr<const Mask>, Place> masks;

    // Where a picture of this size fits; false when the atlas has to be cleared.
    bool find_room(int width, int height, int& x, int& y) {
        // Pictures stand in rows with a pixel between them. At x_ 2000 a width of 60 would end at
        // 2061, past 2048, so a new row begins below the tallest picture of the last.
        if (x_ + width + 1 > kSize) x_ = 0, y_ += row_ + 1, row_ = 0;
        if (y_ + height + 1 > kSize) return false;
        x = x_, y = y_;
        x_ += width + 1, row_ = std::max(row_, height);
        return true;
    }
    // Only the places are forgotten. The texture keeps its pixels until others are written over
    // them, so instances that wait for them have to be drawn before.
    void clear() {
        glyphs.clear(), masks.clear();
        x_ = y_ = row_ = 0;
    }

private:
    int x_ = 0, y_ = 0, row_ = 0;
};

// The coverage of paths, cut in tiles: most of a path's box is empty, and many paths fit into one texture.
class Tiles {
public:
    static constexpr int kTile = 16, kSide = 4096, kAcross = kSide / kTile;
    struct Tile {
        int x = 0, y = 0;  // as the coverage counts
        int number = -1;   // in the texture; -1: all of it is covered
    };

    // `upload` takes the pixels of tiles that stand side by side. False: there is no room, all must be
    // cleared.
    template <typename Upload>
    const std::vector<Tile>* get(const std::shared_ptr<const Coverage>& coverage, Upload upload) {
        // The coverage is known by its pointer and cut only once, so it must be filled before it
        // first comes here. The map keeps it alive until `clear`.
        if (auto known = known_.find(coverage); known != known_.end()) return &known->second;
        std::vector<Tile> tiles;
        std::vector<uint8_t> shares;
        cut(*coverage, tiles, shares);
        const int count = static_cast<int>(shares.size()) / (kTile * kTile);
        // Up to here nothing was uploaded or noted, so the caller can clear and ask again. The
        // texture holds 256 * 256 tiles.
        if (next_ + count > kAcross * kAcross) return nullptr;
        for (int done = 0; done < count;) {
            // An upload is one rectangle, so it stops at the end of a row of tiles. With next_ 250
            // and 10 tiles, 6 fill the places 250 to 255 and the other 4 begin the next row.
            const int place = next_ + done, some = std::min(count - done, kAcross - place % kAcross);
            std::vector<uint8_t> rows(static_cast<size_t>(some) * kTile * kTile);
            for (int i = 0; i < some; i++)
                for (int y = 0; y < kTile; y++)
                    std::copy_n(shares.begin() + ((done + i) * kTile + y) * kTile, kTile,
                                rows.begin() + (y * some + i) * kTile);
            upload(place % kAcross * kTile, place / kAcross * kTile, some * kTile, kTile, rows.data());
            done += some;
        }
        // `cut` numbers from 0 for each coverage; here the numbers become places in the texture.
        // Wholly covered tiles keep their -1.
        for (Tile& tile : tiles)
            if (tile.number >= 0) tile.number += next_;
        next_ += count;
        // Entries of an unordered_map don't move when others are added, so the pointer holds until
        // `clear`.
        return &known_.emplace(coverage, std::move(tiles)).first->second;
    }
    void clear() { known_.clear(), next_ = 0; }

private:
    // Works through the box one row of tiles at a time and keeps only tiles with something in
    // them. Tiles are counted from the box's own corner, and the last ones may reach beyond it.
    static void cut(const Coverage& coverage, std::vector<Tile>& tiles, std::vector<uint8_t>& shares) {
        // Rounded up: a box 35 wide takes 3 tiles.
        const int across = (coverage.place.width() + kTile - 1) / kTile;
        for (int top = coverage.place.y0; top < coverage.place.y1; top += kTile) {
            // Starts as zeros, which stay wherever no span comes, also beyond the edges of the
            // box.
            std::vector<std::array<uint8_t, kTile * kTile>> row(static_cast<size_t>(across));
            for (int y = top; y < std::min(top + kTile, coverage.place.y1); y++) {
                const auto at = static_cast<size_t>(y - coverage.place.y0);
                for (uint32_t i = coverage.row_begins[at]; i < coverage.row_begins[at + 1]; i++) {
                    const Coverage::Span& span = coverage.spans[i];
                    for (int x = span.x0; x < span.x1; x++) {
                        const int in = x - coverage.place.x0;
                        row[static_cast<size_t>(in / kTile)]
                           [static_cast<size_t>((y - top) * kTile + in % kTile)] =
                               span.at == Coverage::kAll
                                   ? 255
                                   : coverage.shares[span.at + static_cast<uint32_t>(x - span.x0)];
                    }
                }
            }
            for (int i = 0; i < across; i++) {
                const auto& tile = row[static_cast<size_t>(i)];
                if (std::ranges::all_of(tile, [](uint8_t c) { return c == 0; })) continue;
                Tile& added = tiles.emplace_back(Tile{coverage.place.x0 + i * kTile, top});
                // Such a tile needs no room in the texture: its number stays -1 and it is drawn as
                // a plain box.
                if (std::ranges::all_of(tile, [](uint8_t c) { return c == 255; })) continue;
                // Taken before the pixels are added: with 512 bytes there already, this is tile 2.
                added.number = static_cast<int>(shares.size()) / (kTile * kTile);
                shares.insert(shares.end(), tile.begin(), tile.end());
            }
        }
    }
    std::unordered_map<std::shared_ptr<const Coverage>, std::vector<Tile>> known_;
    int next_ = 0;
};

// `clip_`, `rounds_` and `open_` follow the steps of one frame, while the textures and the lists
// of what is in them stay for the next.
class Painter : public GpuPainter, QOpenGLExtraFunctions {
public:
    // After false the painter is of no use, and `make` drops it.
    bool start() {
        initializeOpenGLFunctions();
        const bool es = QOpenGLContext::currentContext()->isOpenGLES();
        // GLSL wants the version before all else, so it is put in front of the shared source. ES
        // also has no default precision for floats in fragment shaders.
        const QByteArray version = es ? "#version 300 es\nprecision highp float;\n" : "#version 330 core\n";
        if (!program_.addShaderFromSourceCode(QOpenGLShader::Vertex, version + kVertexShader) ||
            !program_.addShaderFromSourceCode(QOpenGLShader::Fragment, version + kFragmentShader) ||
            !program_.link())
            return false;
        size_place_ = program_.uniformLocation("u_size");
        clip_place_ = program_.uniformLocation("u_clip");
        clip_radii_place_ = program_.uniformLocation("u_clip_radii");
        glGenVertexArrays(1, &array_);
        glGenBuffers(1, &buffer_);
        glBindVertexArray(array_);
        glBindBuffer(GL_ARRAY_BUFFER, buffer_);
        for (GLuint i = 0; i < sizeof(Instance) / sizeof(Four); i++) {
            glEnableVertexAttribArray(i);
            glVertexAttribPointer(i, 4, GL_FLOAT, GL_FALSE, sizeof(Instance),
                                  reinterpret_cast<void*>(i * sizeof(Four)));
            // Moves on once for each instance instead of each vertex, so all four corners get the
            // same values.
            glVertexAttribDivisor(i, 1);
        }
        glBindVertexArray(0);
        atlas_texture_ = make_texture(Atlas::kSize, Atlas::kSize, nullptr, Atlas::kSize);
        GLint largest = 0;
        glGetIntegerv(GL_MAX_TEXTURE_SIZE, &largest);
        // An error left behind by earlier calls in this context counts as well. The size matters
        // for the tiles' texture, which is made only with the first path.
        return glGetError() == GL_NO_ERROR && largest >= Tiles::kSide;
    }

    // The context has to be current here too, as the names are deleted in whichever one is.
    ~Painter() override {
        for (auto& [key, known] : images_) glDeleteTextures(1, &known.texture);
        glDeleteTextures(1, &atlas_texture_);
        if (tiles_texture_) glDeleteTextures(1, &tiles_texture_);
        glDeleteBuffers(1, &buffer_);
        glDeleteVertexArrays(1, &array_);
    }

    void paint(const Canvas& canvas, int width, int height, float scale) override {
        clip_ = {0, 0, width, height};
        size_ = clip_;
        make_plan(canvas, scale, clip_, plan_);
        // The caller's framebuffer need not be number 0; it is bound again when the outermost
        // group ends.
        glGetIntegerv(GL_FRAMEBUFFER_BINDING, &target_);
        program_.bind();
        program_.setUniformValue(size_place_, static_cast<float>(width), static_cast<float>(height));
        program_.setUniformValue("u_texture", 0);
        glActiveTexture(GL_TEXTURE0);
        glBindVertexArray(array_);
        glBindBuffer(GL_ARRAY_BUFFER, buffer_);
        glViewport(0, 0, width, height);
        glEnable(GL_BLEND);
        glDisable(GL_DEPTH_TEST);
        // For premultiplied colours: the new one is added whole, and what is below keeps the share
        // that its alpha leaves.
        glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
        glEnable(GL_SCISSOR_TEST);
        // Comes before the clearing, which obeys the scissors: those left from elsewhere would
        // spare parts of the old frame.
        use_clip();
        glClearColor(0, 0, 0, 0);
        glClear(GL_COLOR_BUFFER_BIT);
        // Can be set without a flush, as nothing waits yet.
        texture_ = atlas_texture_;
        for (const Plan::Step& step : plan_.steps) std::visit([this](const auto& s) { draw(s); }, step);
        flush();
        glDisable(GL_SCISSOR_TEST);
        glBindVertexArray(0);
        program_.release();
        for (auto known = images_.begin(); known != images_.end();) {  // what the frame didn't show goes
            // Reads the mark and takes it off at once, so an image has to be drawn again in the
            // next frame to keep its texture.
            if (std::exchange(known->second.used, false)) {
                ++known;
                continue;
            }
            glDeleteTextures(1, &known->second.texture);
            known = images_.erase(known);
        }
    }

private:
    // The colour is taken as the plan has it, while those of gradients and glyphs go through
    // `premultiplied` here.
    void draw(const Plan::Fill& s) {
        waiting_.push_back({.place = edges(s.shape.box),
                            .shape = edges(s.shape.box),
                            .radii = radii(s.shape),
                            .colour = parts(s.colour),
                            .more = {box}});
    }
    // Half of both slopes is taken off the start, which moves the origin by half a unit each way:
    // start 0.5, across 1 and down 0 give 0.
    void draw(const Plan::Shade& s) {
        const GradientLine line = gradient_line(s.gradient, s.shape.box);
        waiting_.push_back(
            {.place = edges(s.shape.box),
             .shape = edges(s.shape.box),
             .radii = radii(s.shape),
             .colour = parts(premultiplied(s.gradient.from)),
             .second = parts(premultiplied(s.gradient.to)),
             .more = {shade, line.start - (line.across + line.down) / 2, line.across, line.down}});
    }
    void draw(const Plan::Ring& s) {
        waiting_.push_back({.place = edges(s.shape.box),
                            .shape = edges(s.shape.box),
                            .radii = radii(s.shape),
                            .hole = edges(s.hole.box),
                            .hole_radii = radii(s.hole),
                            .colour = parts(s.colour),
                            .more = {ring}});
    }
    void draw(const Plan::Soft& s) {
        // `place` includes the room for the blur. With a reach of 10, a place from 0 to 100
        // belongs to a box from 10 to 90.
        PixelBox cast{s.place.x0 + s.soft->reach, s.place.y0 + s.soft->reach, s.place.x1 - s.soft->reach,
                      s.place.y1 - s.soft->reach};
        waiting_.push_back({.place = edges(s.place),
                            .shape = edges(cast),
                            .radii = {s.radius, s.radius, s.radius, s.radius},
                            .hole = edges(s.hole.box),
                            .hole_radii = radii(s.hole),
                            .colour = parts(s.colour),
                            .more = {soft, s.radius, s.blur / 2}});
    }

    void draw(const Plan::Glyphs& s) {
        use_texture(atlas_texture_);
        const Four colour = parts(premultiplied(s.colour));
        const float edge = edge_power(lightness(s.colour));
        for (size_t i = s.first; i < s.last; i++) {
            const Plan::GlyphAt& at = plan_.glyphs[i];
            const GlyphPicture& own = s.set->pictures()[at.number];
            // May flush and clear the atlas, so the instance is added only afterwards: those
            // before it are drawn with the old pixels, this one with the new.
            const Four texture = place_of(*s.set, at.number, own);
            PixelBox place{at.x, at.y, at.x + own.width, at.y + own.height};
            // Coloured glyphs bring their own colours, and the text's colour has no effect on
            // them.
            if (own.coloured)
                waiting_.push_back({.place = edges(place),
                                    .shape = edges(place),
                                    .hole = texture,
                                    .colour = {1, 1, 1, 1},
                                    .more = {picture}});
            else
                waiting_.push_back(
                    {.place = edges(place), .hole = texture, .colour = colour, .more = {stencil, edge}});
        }
    }

    void draw(const Plan::Stencil& s) {
        use_texture(atlas_texture_);
        Atlas::Place* known = &atlas_.masks[s.mask];
        if (!known->known) {
            std::vector<Pixel> pixels(s.mask->coverage.size());
            // Puts the coverage in all four channels, 0x80 becoming 0x80808080, so the exchange of
            // red and blue in `upload` changes nothing.
            std::transform(s.mask->coverage.begin(), s.mask->coverage.end(), pixels.begin(),
                           [](uint8_t c) { return c * 0x01010101u; });
            Four texture = keep(pixels.data(), s.mask->width, s.mask->height);
            known = &atlas_.masks[s.mask];  // it may have been cleared
            *known = {texture, true};
        }
        waiting_.push_back({.place = edges(s.place),
                            .hole = known->texture,
                            .colour = parts(s.colour),
                            .more = {stencil, 1}});
    }

    void draw(const Plan::Covered& s) {
        auto upload = [this](int x, int y, int width, int height, const uint8_t* shares) {
            glBindTexture(GL_TEXTURE_2D, tiles_texture_);
            glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
            glTexSubImage2D(GL_TEXTURE_2D, 0, x, y, width, height, GL_RED, GL_UNSIGNED_BYTE, shares);
            glPixelStorei(GL_UNPACK_ALIGNMENT, 4);
        };
        // Made with the first path, since it takes 16 MB that many canvases don't need.
        if (!tiles_texture_) {
            tiles_texture_ = make_texture(Tiles::kSide, Tiles::kSide, nullptr, 0, GL_R8, GL_RED);
            // The texture has only red. Read as alpha too, it gives the program its coverage in
            // the same channel as the atlas does. `make_texture` has left it bound for this.
            glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_SWIZZLE_A, GL_RED);
        }
        use_texture(tiles_texture_);
        const std::vector<Tiles::Tile>* tiles = tiles_.get(s.part.coverage, upload);
        if (!tiles) {
            // What waits still points at the old tiles, so it is drawn before their places are
            // given away.
            flush();
            tiles_.clear();
            tiles = tiles_.get(s.part.coverage, upload);
        }
        // Still nothing when the path alone has more partly covered tiles than the texture holds;
        // it is then left out.
        if (!tiles) return;
        const Four colour = parts(s.colour);
        for (const Tiles::Tile& tile : *tiles) {
            const int x = s.part.x + tile.x, y = s.part.y + tile.y;
            const PixelBox place{x, y, x + Tiles::kTile, y + Tiles::kTile};
            if (place.cut(clip_).empty()) continue;
            // A box reads no texture, so it can wait in the same batch as the stencils.
            if (tile.number < 0) {
                waiting_.push_back(
                    {.place = edges(place), .shape = edges(place), .colour = colour, .more = {box}});
                continue;
            }
            // Tile 300 is in column 44 of row 1, so its left is 44/256 and its top 1/256.
            constexpr float kShare = 1.0f / Tiles::kAcross;
            const auto left = static_cast<float>(tile.number % Tiles::kAcross) * kShare;
            const auto top = static_cast<float>(tile.number / Tiles::kAcross) * kShare;
            waiting_.push_back({.place = edges(place),
                                .hole = {left, top, left + kShare, top + kShare},
                                .colour = colour,
                                .more = {stencil, 1}});
        }
    }

    void draw(const Plan::Picture& s) {
        // Qt gives an image another key once its pixels change, so a changed image gets a new
        // texture and the old one goes at the end of the frame.
        Known& known = images_[s.image.cacheKey()];
        if (!known.texture)
            known.texture = make_texture(s.image.width(), s.image.height(), s.image.constBits(),
                                         static_cast<int>(s.image.bytesPerLine() / 4));
        known.used = true;
        draw_texture(known.texture, s.shape, 1, {s.x, s.y, s.x + s.image.width(), s.y + s.image.height()},
                     false);
    }

    void draw_texture(GLuint texture, const RoundBox& shape, float opacity, const PixelBox& whole,
                      bool upside_down) {
        use_texture(texture);
        const Four place = edges(shape.box), all = edges(whole);
        const float width = all[2] - all[0], height = all[3] - all[1];
        // Which part of the texture lies under the shape: with the whole from 100 to 300 and the
        // shape from 150 to 200, it is 0.25 to 0.5.
        Four part{(place[0] - all[0]) / width, (place[1] - all[1]) / height, (place[2] - all[0]) / width,
                  (place[3] - all[1]) / height};
        // Framebuffers count their rows from the bottom, so 0.25 from the top is 0.75 here.
        if (upside_down) part[1] = 1 - part[1], part[3] = 1 - part[3];
        waiting_.push_back({.place = place,
                            .shape = place,
                            .radii = radii(shape),
                            .hole = part,
                            .colour = {1, 1, 1, opacity},
                            .more = {picture}});
    }

    void draw(const Plan::Clip& s) {
        // What waits belongs to the old clip. `open_` keeps that clip for the matching end, and
        // having no layer tells it apart from a group.
        flush();
        open_.push_back({clip_, rounds_, nullptr, 1});
        clip_ = clip_.cut(s.shape.box);
        // A square clip is fully done by the scissors and needs no place among the round ones.
        if (!s.shape.square()) rounds_.push_back(s.shape);
        use_clip();
    }

    void draw(const Plan::Group& s) {
        flush();
        // The round clips outside are put aside, not used inside: they cut the layer once, when it
        // is laid down. Applied twice, they would thin the soft edges.
        open_.push_back({clip_, std::move(rounds_),
                         std::make_unique<QOpenGLFramebufferObject>(size_.width(), size_.height()),
                         s.opacity});
        rounds_.clear();
        clip_ = clip_.cut(s.place);
        open_.back().layer->bind();
        use_clip();
        // Clears only within the scissors, which is enough: the group paints nowhere else, and no
        // more than that is read at its end.
        glClear(GL_COLOR_BUFFER_BIT);
    }

    void draw(const Plan::End&) {
        flush();
        // Taken off the list first, so that the search below finds only layers further out.
        Open ended = std::move(open_.back());
        open_.pop_back();
        // Inner clips have ended by now, so this is the clip of what ends: for a group, the part
        // of the layer that was painted.
        const PixelBox place = clip_;
        clip_ = ended.clip, rounds_ = std::move(ended.rounds);
        if (ended.layer) {
            // Clips in between have no layer; the nearest group around this one gets the pixels,
            // or else the caller's framebuffer.
            auto below =
                std::find_if(open_.rbegin(), open_.rend(), [](const Open& o) { return o.layer != nullptr; });
            glBindFramebuffer(GL_FRAMEBUFFER,
                              below != open_.rend() ? below->layer->handle() : static_cast<GLuint>(target_));
        }
        use_clip();
        if (ended.layer && !place.empty()) {
            draw_texture(ended.layer->texture(), RoundBox(place, {}, 1), ended.opacity, size_, true);
            flush();  // before the layer goes
        }
    }

    // Square clips cut by the scissors, the two innermost round ones in the program.
    void use_clip() {
        // Clips that don't meet may leave a negative size, which glScissor refuses.
        const int width = std::max(0, clip_.width()), height = std::max(0, clip_.height());
        // OpenGL counts from the bottom: in a frame 600 high, a clip at 100 with a height of 50
        // begins at 450.
        glScissor(clip_.x0, size_.height() - clip_.y0 - height, width, height);
        std::array<Four, 2> boxes, corners{};
        for (size_t i = 0; i < 2; i++) {
            // Large enough to cut nothing, for when there are fewer than two round clips.
            boxes[i] = {-1e5f, -1e5f, 1e5f, 1e5f};
            if (rounds_.size() <= i) continue;
            // The last one added is the innermost. Of any beyond two only the box still cuts, as
            // it is already part of `clip_`.
            const RoundBox& round = rounds_[rounds_.size() - 1 - i];
            boxes[i] = edges(round.box), corners[i] = radii(round);
        }
        program_.setUniformValueArray(clip_place_, boxes[0].data(), 2, 4);
        program_.setUniformValueArray(clip_radii_place_, corners[0].data(), 2, 4);
    }

    // Has to be called before instances that read the texture are added, as a batch is drawn with
    // the one in `texture_`.
    void use_texture(GLuint texture) {
        if (texture == texture_) return;
        flush();
        texture_ = texture;
    }

    void flush() {
        if (waiting_.empty()) return;
        // Bound each time, as uploads and new textures change the binding in between.
        glBindTexture(GL_TEXTURE_2D, texture_);
        glBufferData(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(waiting_.size() * sizeof(Instance)),
                     waiting_.data(), GL_STREAM_DRAW);
        // Four corners for each instance. No attribute differs between them, so the vertex shader
        // has only their number to tell them apart.
        glDrawArraysInstanced(GL_TRIANGLE_STRIP, 0, 4, static_cast<GLsizei>(waiting_.size()));
        waiting_.clear();
    }

    Four place_of(const GlyphSet& set, uint32_t number, const GlyphPicture& own) {
        std::vector<Atlas::Place>* places = &atlas_.glyphs[set.id];
        // The set grows as more glyphs are made, so the list is brought up to its present size;
        // new entries begin as not known.
        if (places->size() <= number) places->resize(set.pictures().size());
        if ((*places)[number].known) return (*places)[number].texture;
        const size_t count = static_cast<size_t>(own.width) * static_cast<size_t>(own.height);
        std::vector<Pixel> pixels(count);
        for (size_t i = 0; i < count; i++)
            pixels[i] = own.coloured ? set.colours[own.at + i] : set.coverage[own.at + i] * 0x01010101u;
        Four texture = keep(pixels.data(), own.width, own.height);
        places = &atlas_.glyphs[set.id];  // it may have been cleared
        if (places->size() <= number) places->resize(set.pictures().size());
        (*places)[number] = {texture, true};
        return texture;
    }

    // Copies a picture into the atlas and returns its edges as shares of the texture: pixel 512 is
    // 0.25. May clear the atlas, after which pointers into `glyphs` and `masks` no longer hold.
    Four keep(const Pixel* pixels, int width, int height) {
        int x = 0, y = 0;
        if (!atlas_.find_room(width, height, x, y)) {
            // The waiting instances need the old pixels, so they are drawn before new ones take
            // their places.
            flush();
            atlas_.clear();
            if (!atlas_.find_room(width, height, x, y)) return {};
        }
        glBindTexture(GL_TEXTURE_2D, atlas_texture_);
        upload(x, y, width, height, pixels, width);
        constexpr float kAll = Atlas::kSize;
        auto share = [](int at) { return static_cast<float>(at) / kAll; };
        return {share(x), share(y), share(x + width), share(y + height)};
    }

    // `stride` counts pixels, not bytes. The new texture stays bound, which callers may use to set
    // more on it.
    GLuint make_texture(int width, int height, const void* pixels, int stride, GLint kept_as = GL_RGBA8,
                        GLenum parts = GL_RGBA) {
        GLuint texture = 0;
        glGenTextures(1, &texture);
        glBindTexture(GL_TEXTURE_2D, texture);
        for (GLenum side : {GL_TEXTURE_WRAP_S, GL_TEXTURE_WRAP_T})
            glTexParameteri(GL_TEXTURE_2D, side, GL_CLAMP_TO_EDGE);
        // Pixels are shown one to one. The usual filter for shrinking would also need mipmaps,
        // which these textures don't have.
        for (GLenum size : {GL_TEXTURE_MIN_FILTER, GL_TEXTURE_MAG_FILTER})
            glTexParameteri(GL_TEXTURE_2D, size, GL_NEAREST);
        glTexImage2D(GL_TEXTURE_2D, 0, kept_as, width, height, 0, parts, GL_UNSIGNED_BYTE, nullptr);
        if (pixels) upload(0, 0, width, height, pixels, stride);
        return texture;
    }

    // OpenGL ES knows no blue, green, red: the order is turned on the way.
    void upload(int x, int y, int width, int height, const void* pixels, int stride) {
        // Writes to the texture that is bound. Red and blue change places, 0x11223344 becoming
        // 0x11443322, and the rows are packed, so the stride doesn't matter to OpenGL.
        std::vector<Pixel> turned;
        turned.reserve(static_cast<size_t>(width) * static_cast<size_t>(height));
        for (int row = 0; row < height; row++) {
            const Pixel* from = static_cast<const Pixel*>(pixels) + static_cast<ptrdiff_t>(row) * stride;
            for (int i = 0; i < width; i++)
                turned.push_back((from[i] & 0xff00ff00) | (from[i] >> 16 & 0xff) | (from[i] & 0xff) << 16);
        }
        glTexSubImage2D(GL_TEXTURE_2D, 0, x, y, width, height, GL_RGBA, GL_UNSIGNED_BYTE, turned.data());
    }

    struct Known {
        GLuint texture = 0;
        bool used = false;
    };
    // What to return to when a clip or group ends: the state from before it began, and for a group
    // also its layer.
    struct Open {
        PixelBox clip;
        std::vector<RoundBox> rounds;
        std::unique_ptr<QOpenGLFramebufferObject> layer;
        float opacity;
    };
    QOpenGLShaderProgram program_;
    int size_place_ = -1, clip_place_ = -1, clip_radii_place_ = -1;
    // `texture_` is the one that the waiting instances read, not always the one that is bound.
    GLuint array_ = 0, buffer_ = 0, atlas_texture_ = 0, tiles_texture_ = 0, texture_ = 0;
    GLint target_ = 0;
    Plan plan_;
    Atlas atlas_;
    Tiles tiles_;
    std::unordered_map<qint64, Known> images_;
    std::vector<Instance> waiting_;
    PixelBox clip_, size_;
    std::vector<RoundBox> rounds_;
    std::vector<Open> open_;
};

}  // namespace

// Null means that the caller has to paint in some other way. The context must be current, and the
// painter belongs to it.
std::unique_ptr<GpuPainter> GpuPainter::make() {
    QOpenGLContext* context = QOpenGLContext::currentContext();
    if (!context) return nullptr;
    const auto version = context->format().version();
    // From these versions on, attributes can move on by instance, which `start` relies on.
    if (version < (context->isOpenGLES() ? qMakePair(3, 0) : qMakePair(3, 3))) return nullptr;
    const QByteArray name(reinterpret_cast<const char*>(context->functions()->glGetString(GL_RENDERER)));
    // Renderers with these names draw on the processor and are turned down, even when their
    // version would do.
    for (const char* software : {"llvmpipe", "softpipe", "swrast", "SwiftShader", "Software"})
        if (name.contains(software)) return nullptr;
    auto painter = std::make_unique<Painter>();
    return painter->start() ? std::move(painter) : nullptr;
}

}  // namespace zelk::ui
