/*
 * Checks that the landscape's picture changes at most three times a second however often the page
 * is redrawn, and that its last row of pixels is empty over an invisible ground.
 */
#include "app/landscape/landscape.h"

#include <gtest/gtest.h>

#include <chrono>
#include <vector>

#include "app/assets/assets.h"
#include "app/landscape/field.h"
#include "ui/application.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

TEST(Landscape, MovesThreeTimesASecondHoweverOftenThePageIsDrawn) {
    using Clock = std::chrono::steady_clock;
    auto application = *ui::Application::start({.headless = true, .asset = asset});
    auto window = application->open(
        {}, [](const ui::Context& cx) { return landscape({.width = 600, .height = 400}, cx); });
    // The first child is the picture only once the background work is done; before that the
    // characters stand there.
    const auto land = [&] {
        const ui::Picture* picture = window->tree().children[0].shows<ui::Picture>();
        return picture ? picture->image : ui::Image();
    };
    ASSERT_TRUE(window->wait_for([&] { return static_cast<bool>(land()); }));
    const auto began = Clock::now();
    std::vector<ui::Image> seen{land()};
    for (int frame = 0; frame < 30; ++frame) {
        ui::redraw();
        if (const ui::Image now = land(); now.pixels() != seen.back().pixels()) seen.push_back(now);
    }
    const double seconds = std::chrono::duration<double>(Clock::now() - began).count();
    // The 2 covers the first image and a third of a second already begun: half a second allows 3
    // images.
    EXPECT_LE(static_cast<double>(seen.size()), 2 + 3 * seconds);
}

TEST(Landscape, EndsWithoutAnEdgeOverAPicture) {
    for (bool dark : {false, true}) {
        const std::string pixels = landscape_pixels(0, dark, ui::Colour());
        // The last 560 * 4 bytes are the lowest row.
        EXPECT_EQ(pixels.find_first_not_of('\0', pixels.size() - 560 * 4), pixels.npos);
    }
}

}  // namespace
}  // namespace zelk::app
