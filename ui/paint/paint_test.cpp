/*
 * Checks painting by its results: it builds canvases, has picture_of or paint turn them into
 * pictures, and reads the pixels back. Some tests look at one pixel or one column with a worked
 * expectation, others compare two ways to the same picture, such as painting the changes and
 * painting the whole. Random input comes from generators with fixed seeds, so a failure comes back
 * on the next run. The tests of single colours depend on the icon files set at the start of their
 * test.
 */
#include <gtest/gtest.h>

#include <QImage>
#include <cmath>
#include <random>

#include "ui/paint/blend.h"
#include "ui/paint/image_qt.h"
#include "ui/paint/painter.h"
#include "ui/paint/raster_qt.h"

namespace zelk::ui {
namespace {

constexpr std::string_view kDisc =
    R"(<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24"><circle cx="12" cy="12" r="12"/></svg>)";

// pixelColor gives straight colours even from a premultiplied image, so what comes back can be
// compared with the colour a command asked for. The pixel must lie inside the image.
Colour at(const Image& image, int x, int y) {
    QColor c = image.pixels()->image.pixelColor(x, y);
    return {static_cast<uint8_t>(c.red()), static_cast<uint8_t>(c.green()), static_cast<uint8_t>(c.blue()),
            static_cast<uint8_t>(c.alpha())};
}

// Both squares run the same way round. The winding number in the middle is therefore 2, not 0, and
// the hole stays open only where paths are filled by the even-odd rule.
const Path kFrame = Path()
                        .move_to({4, 4})
                        .line_to({28, 4})
                        .line_to({28, 28})
                        .line_to({4, 28})
                        .closed()
                        .move_to({10, 10})
                        .line_to({22, 10})
                        .line_to({22, 22})
                        .line_to({10, 22})
                        .closed();

TEST(Paint, ColoursStandWhereTheyBelong) {
    const Colour red = rgb(0xff0000), blue = rgb(0x0000ff), none;
    // Icons are looked up by name through this function, so it has to stand before the first
    // canvas with an icon is painted. A name other than disc.svg gets no content, which makes the
    // case of the absent icon.
    set_icon_files([](std::string_view path) { return path == "disc.svg" ? kDisc : std::string_view(); });
    struct Case {
        std::string_view what;
        std::vector<Canvas::Command> commands;
        int x, y;
        Colour colour;
    };
    // At scale 1 this covers the pixels 4 to 27 both ways: 28 is the first one beside it and (16,
    // 16) lies in the middle.
    const Box box{4, 4, 24, 24};
    // The pixels are chosen well away from soft edges. A clip of this box with radius 12 is a
    // circle around (16, 16): the centre of pixel (5, 5) is 14.8 away from there and so outside.
    // The line with zoom 2 runs from (4, 4) to (4 + 8 * 2, 4 + 9 * 2) = (20, 22), so pixel (20,
    // 21) lies near its end.
    const Case cases[] = {
        {"a box", {Canvas::Fill{box, {}, red}}, 4, 4, red},
        {"beside it", {Canvas::Fill{box, {}, red}}, 28, 10, none},
        {"a round corner", {Canvas::Fill{box, 10, red}}, 4, 4, none},
        {"one square corner", {Canvas::Fill{box, {0, 10, 10, 10}, red}}, 4, 4, red},
        {"the hole of a border", {Canvas::Border{box, 6, {2, 2, 2, 2}, red}}, 16, 16, none},
        {"a border", {Canvas::Border{box, 6, {2, 2, 2, 2}, red}}, 5, 16, red},
        {"a border below alone", {Canvas::Border{box, {}, {0, 0, 0, 1}, red}}, 4, 16, none},
        {"its line", {Canvas::Border{box, {}, {0, 0, 0, 1}, red}}, 16, 27, red},
        {"a clip", {Canvas::Clip{box, 12}, Canvas::Fill{{0, 0, 32, 32}, {}, red}, Canvas::End{}}, 5, 5, none},
        {"after a clip",
         {Canvas::Clip{box, 12}, Canvas::End{}, Canvas::Fill{{0, 0, 32, 32}, {}, red}},
         5,
         5,
         red},
        {"a clip in a clip",
         {Canvas::Clip{box, 12}, Canvas::Clip{{0, 0, 32, 32}, 16}, Canvas::Fill{{0, 0, 32, 32}, {}, red},
          Canvas::End{}, Canvas::End{}},
         5,
         5,
         none},
        // What lies below another thing of the group doesn't shine through it.
        {"a faded group",
         {Canvas::Group{0.5f}, Canvas::Fill{box, {}, red}, Canvas::Fill{box, {}, blue}, Canvas::End{}},
         16,
         16,
         blue.faded(0.5f)},
        {"an invisible group",
         {Canvas::Group{0}, Canvas::Fill{box, {}, red}, Canvas::End{}, Canvas::Fill{{0, 0, 4, 4}, {}, red}},
         16,
         16,
         none},
        {"a shadow under its box", {Canvas::Cast{box, 4, {0, 2, 8, 0, red}}}, 16, 16, none},
        {"an upright line", {Canvas::Draw{Path().move_to({8, 2}).line_to({8, 30}), red, 1}}, 8, 16, red},
        {"a slanted line", {Canvas::Draw{Path().move_to({2, 2}).line_to({30, 30}), red, 4}}, 16, 16, red},
        {"beside it", {Canvas::Draw{Path().move_to({2, 2}).line_to({30, 30}), red, 4}}, 20, 12, none},
        {"a line elsewhere and larger",
         {Canvas::Draw{Path().move_to({0, 0}).line_to({8, 9}), red, 4, {4, 4}, 2}},
         20,
         21,
         red},
        {"a filled path", {Canvas::Draw{kFrame, red}}, 5, 16, red},
        {"its hole", {Canvas::Draw{kFrame, red}}, 16, 16, none},
        {"a path that reaches far beyond the window",
         {Canvas::Draw{Path().move_to({-4e6f, -4e6f}).line_to({4e6f, 4e6f}).line_to({-4e6f, 4e6f}), red}},
         8,
         20,
         red},
        {"a path without an end",
         {Canvas::Draw{Path().move_to({0, 0}).line_to({NAN, 3}), red, 2}},
         0,
         0,
         none},
        {"an icon", {Canvas::Icon{"disc.svg", box, blue, 0}}, 16, 16, blue},
        {"beside the icon", {Canvas::Icon{"disc.svg", box, blue, 0}}, 4, 4, none},
        {"an icon that isn't there", {Canvas::Icon{"none.svg", box, blue, 0}}, 16, 16, none},
    };
    for (const Case& c : cases) {
        Canvas canvas;
        canvas.commands = c.commands;
        Colour found = at(picture_of(canvas, 32, 32), c.x, c.y);
        EXPECT_NEAR(found.a, c.colour.a, 1) << c.what;
        // Opacity may be off by one from rounding, as in the faded group. Once that is checked it
        // is set equal, so that the exact comparison below judges red, green and blue alone.
        found.a = c.colour.a;
        EXPECT_TRUE(found == c.colour) << c.what;
    }
}

// Makes a random frame of 30 turns, many of them copied from the frame before, as frames of a real
// window would be. `open` counts clips and groups that still need an End. A stray End can take it
// below zero, and a later clip may then stay open: the planner ignores the one and closes the
// other.
Canvas any_frame(std::mt19937& chance, const Canvas& before) {
    auto number = [&](int most) { return static_cast<float>(chance() % static_cast<unsigned>(most)); };
    auto colour = [&] {
        return Colour{static_cast<uint8_t>(chance()), static_cast<uint8_t>(chance()), 80,
                      static_cast<uint8_t>(chance() % 2 ? 255 : 90)};
    };
    const TextStyle style{.colour = kWhite, .size = 12, .font = kSans, .weight = Weight::normal};
    Canvas canvas;
    int open = 0;
    for (int i = 0; i < 30; i++) {
        // Three times out of four the command at the same index is taken over, if there is one.
        // For the first frame `before` is empty, so everything is new.
        if (before.commands.size() > static_cast<size_t>(i) &&
            chance() % 4) {  // most of a frame is like the one before
            canvas.commands.push_back(before.commands[static_cast<size_t>(i)]);
            const Canvas::Command& last = canvas.commands.back();
            if (std::holds_alternative<Canvas::End>(last)) open--;
            if (std::holds_alternative<Canvas::Clip>(last) || std::holds_alternative<Canvas::Group>(last))
                open++;
            continue;
        }
        // Widths run from 5.4 to 64.4, so at scale 1 the right edges fall between two pixels and
        // their rounding is tested too.
        Box box{number(150), number(100), 5 + number(60) + 0.4f, 5 + number(40)};
        switch (chance() % 9) {
            case 0: canvas.add(Canvas::Border{box, 5, {1, 1, 2, 1}, colour()}); break;
            case 1: canvas.add(Canvas::Cast{box, 5, {1, 2, 9, 1, colour()}}); break;
            case 2: canvas.write(shape("Word " + std::to_string(chance() % 9), style), {box.x, box.y}); break;
            case 3:
                canvas.add(Canvas::Draw{Path().move_to({box.x, box.y}).line_to({box.x + 20, box.y + 9}),
                                        colour(), 2});
                break;
            case 4: canvas.add(Canvas::Blend{box, 3, {90, colour(), colour()}}); break;
            case 5: canvas.add(Canvas::Clip{box, 8}), open++; break;
            case 6: canvas.add(Canvas::Group{0.6f}), open++; break;
            case 7: canvas.add(Canvas::End{}), open--; break;
            default: canvas.fill(box, colour(), 4);
        }
    }
    for (; open > 0; open--) canvas.add(Canvas::End{});
    return canvas;
}

// Frame by frame only the changes are painted; nobody must be able to tell.
TEST(Paint, PixelsAreBlendedAlikeOneByOneAndManyAtOnce) {
    std::mt19937 random(5);
    std::vector<Pixel> top(200), together(top.size());
    for (size_t i = 0; i < top.size(); ++i) {
        // The kinds come in runs of ten: pixels 0 to 9 are invisible, 10 to 19 opaque, 20 to 29
        // have an opacity of their own each. Code that handles several pixels at once meets both
        // pure and mixed neighbours.
        const uint8_t opacities[] = {0, 255, static_cast<uint8_t>(random())};
        const auto part = [&] { return static_cast<uint8_t>(random()); };
        // Most stand beside others of their kind.
        top[i] = premultiplied({part(), part(), part(), opacities[i / 10 % 3]});
        together[i] = premultiplied({part(), part(), part(), i % 2 ? part() : uint8_t(255)});
    }
    std::vector<Pixel> alone = together;
    // 199 pixels are no multiple of 2, 4 or 8, so some are left over after whole groups. The 200th
    // must stay as it was: `alone` doesn't touch it either, and the comparison includes it.
    blend_pixels(together.data(), static_cast<int>(top.size()) - 1, top.data(), nullptr);
    for (size_t i = 0; i + 1 < top.size(); ++i) blend_pixels(&alone[i], 1, &top[i], nullptr);
    EXPECT_EQ(together, alone);
}

TEST(Paint, PaintedChangesMakeTheWholeFrame) {
    std::mt19937 chance(7);
    for (float scale : {1.0f, 1.25f, 2.0f}) {
        Canvas before;
        QImage screen(static_cast<int>(200 * scale), static_cast<int>(140 * scale),
                      QImage::Format_ARGB32_Premultiplied);
        // An empty canvas looks like this, and `before` starts as one. The first call of changes
        // is thus already measured against what the screen really shows.
        screen.fill(0);
        for (int i = 0; i < 25; i++) {
            Canvas now = any_frame(chance, before);
            // The screen keeps its pixels from frame to frame. A box missing from the changes
            // leaves old pixels behind, and the comparison with the whole picture finds them in
            // this frame or a later one.
            paint(now, screen, scale, changes(before, now));
            ASSERT_EQ(screen, picture_of(now, 200, 140, scale).pixels()->image)
                << "frame " << i << " at " << scale;
            EXPECT_TRUE(changes(now, now).empty());
            before = std::move(now);
        }
    }
}

// A path's coverage is kept for places that differ by whole pixels, and made in parts where it is large:
// neither may be seen.
TEST(Paint, PathsLookAlikeWhereverTheyStand) {
    const SharedPath curl = Path().move_to({0, 0}).curve_to({60, -40}, {90, 50}, {20, 60}).line_to({-10, 30});
    // `seen` is the window through which the path is looked at, and the path's origin stands at
    // (x, 50) outside of it. Taking off the window's corner gives the place inside the picture.
    auto drawn = [&](float x, float zoom, float width, Box seen) {
        Canvas canvas;
        canvas.add(Canvas::Draw{curl, kWhite, width, {x - seen.x, 50 - seen.y}, zoom});
        return picture_of(canvas, seen.width, seen.height).pixels()->image;
    };
    const QImage first = drawn(20, 1, 3, {0, 0, 100, 120});
    EXPECT_EQ(drawn(27, 1, 3, {7, 0, 100, 120}), first);
    EXPECT_EQ(drawn(20, 1, 3, {0, 0, 200, 120}).copy(0, 0, 100, 120), first);
    for (float width : {0.0f, 5.0f}) {
        // At zoom 20 the curl is far larger than the small window. There its origin lies at (200 -
        // 900, 50 - 700) = (-700, -650), outside the picture, yet the pixels must equal those cut
        // from the large one.
        const QImage whole = drawn(200, 20, width, {0, 0, 1900, 1400});
        EXPECT_EQ(drawn(200, 20, width, {900, 700, 400, 400}), whole.copy(900, 700, 400, 400));
    }
}

TEST(Paint, StrokesAreWholeAndEven) {
    Path wave;
    for (int i = 0; i <= 120; i++) {
        const Point p{static_cast<float>(i), 30 + 20 * std::sin(static_cast<float>(i) * 0.1f)};
        i == 0 ? wave.move_to(p) : wave.line_to(p);
    }
    Canvas canvas;
    canvas.add(Canvas::Draw{wave, kWhite, 3, {10, 0}});
    const QImage image = picture_of(canvas, 140, 60).pixels()->image;
    // The wave runs from x = 10 to 130. The columns near its two ends are left out, as the line
    // doesn't cross them in full.
    for (int x = 12; x < 128; x++) {
        int whole = 0, all = 0;
        for (int y = 0; y < 60; y++)
            whole += image.pixelColor(x, y).alpha() == 255, all += image.pixelColor(x, y).alpha();
        EXPECT_GE(whole, 2) << x;
        // Three pixels, as the line leans a few more.
        const float slope = 2 * std::cos(static_cast<float>(x - 10) * 0.1f);
        EXPECT_NEAR(static_cast<float>(all) / 255, 3 * std::hypot(1.0f, slope), 0.7f) << x;
    }
}

TEST(Paint, FarChangesStayApart) {
    Canvas before, now;
    now.fill({0, 0, 4, 4}, kWhite);
    now.fill({1000, 700, 4, 4}, kWhite);
    // One box around both would have 1004 * 704 pixels to paint in place of 2 * 16.
    EXPECT_EQ(changes(before, now).size(), 2u);
}

TEST(Paint, ImagesComeBackFromTheirFiles) {
    std::string pixels;
    // The bytes stand as blue, green, red, opacity, so red is 0x30 below. Six pixels are just
    // enough for 3 by 2.
    for (int i = 0; i < 6; i++) pixels += std::string("\x10\x20\x30\xff", 4);
    Image image = Image::from_bgra(3, 2, pixels);
    auto read = Image::decode(image.png());
    ASSERT_TRUE(read);
    EXPECT_EQ(read->width(), 3);
    EXPECT_TRUE((at(*read, 2, 1) == Colour{0x30, 0x20, 0x10, 255}));
    EXPECT_EQ(Image::decode(image.png(), 2)->width(), 2);
    EXPECT_EQ(Image::decode("no image").error().name, "NotAnImage");
    EXPECT_FALSE(Image::from_bgra(3, 3, pixels));  // too few
}

}  // namespace
}  // namespace zelk::ui
