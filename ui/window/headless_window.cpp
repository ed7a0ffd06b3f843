/*
 * Keeps the state of a window in plain fields, with no platform window behind it. Size and
 * activity are passed on through `set_size` and `set_active`, and `settle` runs the frames that
 * are still wanted.
 */
#include "ui/window/headless_window.h"

#include <algorithm>

namespace zelk::ui {
namespace {

class HeadlessWindow : public SceneWindow {
public:
    explicit HeadlessWindow(const WindowOptions& options)
        : SceneWindow(options),
          min_{options.min_width, options.min_height},
          place_(options.place.value_or(Point{})),
          takes_focus_(options.takes_focus) {}

    void begin(View view) override {
        SceneWindow::begin(std::move(view));
        set_active(takes_focus_);
    }

    // What a view changes while it runs asks for one more frame. What moves goes on when time passes.
    std::optional<Moment> settle() override {
        // Three frames at most, so a view that asks for another in each of them can't keep the
        // caller here for good. One that asks for nothing gets none.
        for (int frame = 0; frame < 3 && now().needs_frame(); ++frame) scene_->frame();
        return {};
    }

    float scale() const override { return 1; }
    bool maximised() const override { return maximised_; }
    bool fullscreen() const override { return false; }
    void set_title(std::string) override {}
    void activate() override { set_active(true); }
    void minimise() override { set_active(false); }
    void toggle_maximised() override { maximised_ = !maximised_; }
    void begin_move() override {}
    void begin_resize(int, int) override {}
    std::optional<Point> place() const override { return place_; }
    void set_place(Point place) override { place_ = place; }
    void resize(float width, float height) override {
        // The least size holds here too: a width of 100 with a least width of 300 gives 300.
        set_size(std::max(width, min_.x), std::max(height, min_.y));
        handle();
    }

private:
    Point min_, place_;
    bool takes_focus_, maximised_ = false;
};

}  // namespace

std::shared_ptr<SceneWindow> headless_window(const WindowOptions& options) {
    return std::make_shared<HeadlessWindow>(options);
}

}  // namespace zelk::ui
