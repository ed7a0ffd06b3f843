#pragma once
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "ui/window/scene.h"
#include "ui/window/window.h"

namespace zelk::ui {

// A window as far as its scene goes: all that tests do, and all that events bring. The two kinds add a place
// on a screen (platform_window.h), or none (headless_window.h).
class SceneWindow : public Window, public std::enable_shared_from_this<SceneWindow> {
public:
    explicit SceneWindow(const WindowOptions& options);
    virtual void begin(View view);  // right after the window was made

    // Brings what changed to the screen: at once, or when that is ready for a frame. Answers when to call it
    // again though nothing happened.
    virtual std::optional<Moment> settle() = 0;
    virtual void closed() {}  // gives up its place on the screen; the rest goes with its last owner
    bool is_companion() const { return companion_; }

    float width() const override { return width_; }
    float height() const override { return height_; }
    bool active() const override { return active_; }
    void close() override;
    void on_close(std::function<bool()> may_close) override { may_close_ = std::move(may_close); }

    Focus focused() const override;
    void focus(Focus focus) override;
    void do_action(std::string_view action) override;
    std::optional<Box> box_of(std::string_view id) const override;
    Scene& scene() override { return *scene_; }

    const Element& tree() override;
    const Element* find(std::string_view id) override;
    std::string text_of(std::string_view id) override;
    void press(Point at, int clicks, Modifiers with) override;
    void move(Point at) override;
    void release(Point at) override;
    bool click(std::string_view id) override;
    void wheel(Point at, Point lines, Point pixels) override;
    void pinch(Point at, float factor) override;
    void key(std::string_view name) override;
    void key_up(std::string_view name) override;
    void type(std::string_view text) override;
    void compose(std::string_view marked, std::string_view settled) override;
    void drop(Point at, std::vector<std::string> files) override;
    void pass_time(std::chrono::milliseconds time) override;
    bool wait_for(const std::function<bool()>& condition) override;
    Image picture() override;

protected:
    // Asks whoever may forbid it; then the application forgets the window.
    bool may_close() { return !may_close_ || may_close_(); }
    void set_size(float width, float height);
    void set_active(bool active);
    // The scene, told what time it is.
    Scene& now();
    // Runs what events of tests set going, and shows what came of it.
    void handle();

    std::unique_ptr<Scene> scene_;

private:
    const bool companion_;
    float width_, height_;
    bool active_ = false;
    Point pointer_;
    PointerEvent::Button held_ = PointerEvent::none;
    std::function<bool()> may_close_;
};

}  // namespace zelk::ui
