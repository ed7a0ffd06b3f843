/*
 * Checks that character packs are read whole or refused, that the bundled characters load and
 * decode, and that sprites pick the right picture. The first two tests call the readers directly.
 * The sprite tests open a headless window and look at the picture in the drawn tree, waiting for
 * it because it arrives some time after the first drawing.
 */
#include "app/characters/sprite.h"

#include <gtest/gtest.h>

#include "app/assets/assets.h"
#include "app/characters/character_pack.h"
#include "ui/application.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using namespace std::string_view_literals;

TEST(Characters, ReadOnlyWholePacks) {
    // The sv suffix keeps the zero bytes; a plain literal would end at the first one. The lengths
    // 3 and 2 split the five last bytes into "abc" and "de".
    constexpr std::string_view kTwo = "ZSPR\x0c\0\2\0\3\0\0\0\2\0\0\0abcde"sv;
    const auto pack = read_character_pack(kTwo);
    ASSERT_TRUE(pack);
    EXPECT_EQ(pack->fps, 12);
    EXPECT_EQ(pack->frames, (std::vector{"abc"sv, "de"sv}));
    // The last of these is the good pack less one byte, so its second frame is cut short.
    for (std::string_view broken : {"ZSPR"sv, "VSPR\x0c\0\1\0\0\0\0\0"sv, "ZSPR\0\0\1\0\0\0\0\0"sv,
                                    "ZSPR\x0c\0\0\0"sv, "ZSPR\x0c\0\xff\xff\0\0\0\0"sv,
                                    "ZSPR\x0c\0\1\0\xff\xff\xff\xff"sv, kTwo.substr(0, kTwo.size() - 1)})
        EXPECT_FALSE(read_character_pack(broken)) << broken.size();
}

TEST(Characters, AreCarriedWithEveryPicture) {
    for (const char* name :
         {"zelk-idle", "zelk-happy", "zelk-wave", "scout-idle", "maker-idle", "critic-idle", "tester-idle",
          "writer-idle", "keeper-idle", "maker-work", "writer-work", "keeper-work", "critic-work"}) {
        const auto packs = load_character(name);
        ASSERT_EQ(packs.size(), 1u) << name;
        for (std::string_view frame : {packs[0].frames.front(), packs[0].frames.back()}) {
            const auto picture = ui::Image::decode(frame);
            ASSERT_TRUE(picture) << name;
            EXPECT_EQ(picture->width(), std::string_view(name).starts_with("zelk") ? 576 : 288);
        }
    }
    EXPECT_EQ(character_layers("fur-red+cap-idle"), (std::vector<std::string>{"fur-red-idle", "cap-idle"}));
    EXPECT_TRUE(load_character("scout-idle+nothing-idle").empty());
    EXPECT_TRUE(load_character("scout-idle+maker-work").empty());
}

TEST(Sprite, IsSharpInTheLargestSizeThatItShows) {
    auto application = *ui::Application::start({.headless = true, .asset = asset});
    // Without motion a new picture can come from a change of size alone.
    application->set_motion(false);
    std::vector<float> sizes{60};
    auto window = application->open({}, [&](const ui::Context& cx) {
        ui::Element all = ui::row();
        for (float size : sizes)
            all.add(sprite({.id = "zelk", .name = "zelk-idle", .then = {}, .size = size}, cx));
        return all;
    });
    const auto shows = [&](int pixels) {
        return window->wait_for([&] {
            const auto& drawn = window->tree().children[0].children;
            return !drawn.empty() && drawn[0].shows<ui::Picture>()->image.width() == pixels;
        });
    };
    EXPECT_TRUE(shows(60));
    // Both sprites have the id "zelk" and so share one player. It grows to 80, then to 120, and
    // the first sprite, 80 wide, must show the 120 pixel picture too.
    sizes = {80, 120};
    ui::redraw();
    EXPECT_TRUE(shows(120));
}

TEST(Sprite, StandsStillWhereItIsAsked) {
    auto application = *ui::Application::start({.headless = true, .asset = asset});
    auto window = application->open({}, [](const ui::Context& cx) {
        return ui::row()
            .child(sprite({.id = "still", .name = "zelk-idle", .size = 60, .still = true}, cx))
            .child(sprite({.id = "moves", .name = "zelk-idle", .size = 60}, cx));
    });
    const auto picture = [&](size_t which) {
        const auto& drawn = window->tree().children[which].children;
        return drawn.empty() ? ui::Image() : drawn[0].shows<ui::Picture>()->image;
    };
    ASSERT_TRUE(window->wait_for([&] { return picture(0) && picture(1); }));
    const ui::Image still = picture(0), first = picture(1);
    // Once the moving one has changed, the still one has had the same time to do so.
    ASSERT_TRUE(window->wait_for([&] { return picture(1).pixels() != first.pixels(); }));
    EXPECT_EQ(picture(0).pixels(), still.pixels());
}

}  // namespace
}  // namespace zelk::app
