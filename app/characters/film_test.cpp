/*
 * Asks two films for pictures in a headless application and checks their size and whether they are
 * kept.
 */
#include "app/characters/film.h"

#include <gtest/gtest.h>

#include "app/assets/assets.h"
#include "ui/application.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

TEST(Film, MakesEachPictureOnceAtTheSizeThatShows) {
    auto application = *ui::Application::start({.headless = true, .asset = asset});
    auto window = application->open({}, [](const ui::Context&) { return ui::row(); });
    Film film("zelk-idle"), once("zelk-wave", Film::Plays::once);
    const auto ask = [&](Film& of, size_t frame, int pixels) {
        ui::Image picture;
        of.ask(frame, pixels, [&](ui::Image made) { picture = std::move(made); });
        // A picture may come from a worker later, so the window is waited on until it is there.
        window->wait_for([&] { return static_cast<bool>(picture); });
        return picture;
    };
    const ui::Image first = ask(film, 0, 100), second = ask(film, 1, 100);
    EXPECT_EQ(first.width(), 100);
    EXPECT_NE(first.png(), second.png());
    // This has to come before the next size is asked for, as that empties what was kept.
    EXPECT_EQ(ask(film, 0, 100).pixels(), first.pixels());
    EXPECT_EQ(ask(film, 0, 2000).width(), 576) << "as it was drawn";

    const ui::Image wave = ask(once, 0, 100);
    // Nobody but this test holds the picture: a film that plays once keeps none.
    EXPECT_EQ(wave.shared_by(), 1);
}

}  // namespace
}  // namespace zelk::app
