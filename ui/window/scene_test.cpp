#include "ui/window/scene.h"

#include <gtest/gtest.h>

#include "ui/window/keys.h"

namespace zelk::ui {
namespace {

using std::chrono::milliseconds;

// A scene without a window around it: time and events are handed in.
class SceneTest : public testing::Test {
protected:
    void show(std::function<Element()> view) {
        scene_ = std::make_unique<Scene>([view = std::move(view)](const Context&) { return view(); },
                                         std::weak_ptr<Window>(), common_);
        scene_->resize(400, 300);
        pass(milliseconds(0));
    }
    void pass(milliseconds time) {
        now_ += time;
        scene_->advance(now_);
        for (int i = 0; i < 3 && scene_->needs_frame(); ++i) scene_->frame();
    }
    void press(Point at, int clicks = 1) {
        PointerEvent event;
        event.at = at, event.button = PointerEvent::left, event.clicks = clicks;
        scene_->press(event);
        pass(milliseconds(0));
    }
    void move(Point at) {
        PointerEvent event;
        event.at = at;
        scene_->move(event);
        pass(milliseconds(0));
    }
    void release(Point at) {
        PointerEvent event;
        event.at = at, event.button = PointerEvent::left;
        scene_->release(event);
        pass(milliseconds(0));
    }
    void click(Point at) { press(at), release(at); }
    void key(std::string_view name) {
        scene_->key(key_named(name));
        pass(milliseconds(0));
    }

    Common common_;
    Moment now_ = Moment() + std::chrono::hours(1);
    std::unique_ptr<Scene> scene_;
};

TEST_F(SceneTest, ClicksReachWhatLiesOnTop) {
    std::string log;
    auto says = [&log](std::string word) { return [&log, word](PointerEvent&) { log += word + " "; }; };
    show([&] {
        return column()
            .on_click(says("page"))
            .child(row()
                       .id("card")
                       .size(100, 50)
                       .on_click(says("card"))
                       .child(row().size(20, 20).on_click(
                           [&](PointerEvent& event) { log += "button ", event.stop(); })))
            .child(row().absolute(0, 0).size(100, 50))  // nothing to see, nothing to hit
            .child(row().absolute(60, 0).size(40, 50).fill(kWhite));
    });
    click({10, 10});
    click({40, 10});
    click({70, 10});
    click({10, 200});
    press({10, 10}), release({40, 10});  // a click begins and ends on the same element
    EXPECT_EQ(log, "button card page page page card page ");
    EXPECT_TRUE(scene_->place_on("card"));
}

}  // namespace
}  // namespace zelk::ui
