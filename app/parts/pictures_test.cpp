/*
 * Checks with pictures of 16,000,000 bytes that begin_frame() forgets the unseen ones once they
 * pass its limit together.
 */
#include "app/parts/pictures.h"

#include <gtest/gtest.h>

#include "ui/application.h"

namespace zelk::app {
namespace {

TEST(Pictures, LetGoOfLargeOnesThatNobodySees) {
    auto application = ui::Application::start({.headless = true});
    constexpr int kSide = 2000;  // 16 MB
    const ui::Image large = ui::Image::from_bgra(kSide, kSide, std::string(4 * kSide * kSide, 'x'));
    Pictures pictures;
    for (const char* name : {"seen", "a", "b"}) pictures.by_name[name].image = large;
    const auto pass_frames = [&] {
        for (int i = 0; i < 4; ++i) {
            pictures.begin_frame();
            pictures.by_name["seen"].used = pictures.frame;
        }
        return pictures.by_name.size();
    };
    // Unseen are a and b, 32,000,000 bytes and below the limit of 33,554,432; c makes it
    // 48,000,000, and all three go.
    EXPECT_EQ(pass_frames(), 3u) << "they may come back soon";
    pictures.by_name["c"].image = large;
    EXPECT_EQ(pass_frames(), 1u);
}

}  // namespace
}  // namespace zelk::app
