/*
 * Turns window calls such as clicks, keys, drops and waits into events for one Scene, and runs the
 * loop's posted functions around them. Most input methods call handle() first, so that the event
 * meets a scene that is up to date, then reach the scene through now(), then call handle() again
 * so that its effects are done on return. The pointer's place and held button are kept between
 * calls, so a move between press and release carries the button. begin() has to come before
 * whatever touches the scene.
 */
#include "ui/window/scene_window.h"

#include <algorithm>

#include "base/text/utf8.h"
#include "ui/application_inside.h"
#include "ui/input/text_client.h"
#include "ui/paint/painter.h"
#include "ui/state/loop.h"
#include "ui/window/contents.h"
#include "ui/window/keys.h"

namespace zelk::ui {
namespace {

using namespace std::chrono_literals;

}  // namespace

SceneWindow::SceneWindow(const WindowOptions& options)
    : companion_(options.companion),
      width_(std::max(options.width, options.min_width)),
      height_(std::max(options.height, options.min_height)) {}

// The scene is made here and not in the constructor because weak_from_this() is empty until a
// shared_ptr owns the window.
void SceneWindow::begin(View view) {
    scene_ = std::make_unique<Scene>(std::move(view), weak_from_this(), common());
    now().resize(width_, height_);
}

Scene& SceneWindow::now() {
    scene_->advance(loop::now());
    return *scene_;
}

void SceneWindow::set_size(float width, float height) {
    width_ = width;
    height_ = height;
    now().resize(width_, height_);
}

void SceneWindow::set_active(bool active) {
    // exchange() stores the new state and gives back the old one, so a repeated call ends here
    // without telling the scene.
    if (std::exchange(active_, active) == active) return;
    now().set_active(active);
    scene_->view_changed();  // views may ask for it
}

void SceneWindow::close() {
    // Closing waits for the loop, so the caller's own stack is done with the window first. The
    // weak pointer lets the window die meanwhile, and the locked one keeps it alive through
    // forget_window().
    post([weak = weak_from_this()] {
        auto self = weak.lock();
        if (!self || !self->may_close()) return;
        self->closed();
        forget_window(*self);
    });
}

Focus SceneWindow::focused() const { return scene_->focused(); }
void SceneWindow::focus(Focus focus) {
    now().focus(focus);
    loop::wake();
}
void SceneWindow::do_action(std::string_view action) {
    now().do_action(action);
    loop::wake();
}

std::optional<Box> SceneWindow::box_of(std::string_view id) const { return scene_->box_of(id); }

void SceneWindow::handle() {
    // Functions that post themselves again and again are for the loop, not for one event.
    for (int round = 0; round < 100 && loop::run_posted(); ++round) {}
    settle_windows();
}

const Element& SceneWindow::tree() {
    handle();
    return scene_->tree();
}

const Element* SceneWindow::find(std::string_view id) {
    handle();
    return scene_->find(id);
}

std::string SceneWindow::text_of(std::string_view id) {
    const Element* element = find(id);
    return element ? text_in(*element) : std::string();
}

void SceneWindow::press(Point at, int clicks, Modifiers with) {
    // Goes before held_ is set, so the scene sees the pointer arrive without this press's button.
    move(at);
    held_ = PointerEvent::left;
    now().press({.at = at, .button = held_, .clicks = clicks, .with = with});
    handle();
}

void SceneWindow::move(Point at) {
    handle();
    pointer_ = at;
    now().move({.at = at, .button = held_});
    handle();
}

void SceneWindow::release(Point at) {
    // A release elsewhere first brings a move with the button still held, which ends a drag where
    // it is let go.
    if (at.x != pointer_.x || at.y != pointer_.y) move(at);
    now().release({.at = at, .button = std::exchange(held_, PointerEvent::none), .clicks = 1});
    handle();
}

bool SceneWindow::click(std::string_view id) {
    handle();
    // What arrives from other threads meanwhile may move it: it is pressed where it rests.
    auto place = scene_->place_on(id);
    // Ends when two places in a row are equal, or when the element has none. After five rounds it
    // is pressed at the last place found, even if that still moves.
    for (int round = 0; place && round < 5; ++round) {
        move(*place);
        const auto before = std::exchange(place, scene_->place_on(id));
        if (place && place->x == before->x && place->y == before->y) break;
    }
    if (!place) return false;
    held_ = PointerEvent::left;
    now().press({.at = *place, .button = held_, .clicks = 1, .with = {}});
    handle();
    release(scene_->place_on(id).value_or(*place));  // it may have moved once more
    return true;
}

void SceneWindow::wheel(Point at, Point lines, Point pixels) {
    handle();
    now().wheel({.at = at, .lines = lines, .pixels = pixels});
    handle();
}

void SceneWindow::key(std::string_view name) {
    handle();
    now().key(key_named(name));
    handle();
}

void SceneWindow::key_up(std::string_view name) {
    handle();
    now().key_up(key_named(name));
    handle();
}

void SceneWindow::pinch(Point at, float factor) {
    handle();
    now().pinch({.at = at, .factor = factor, .with = {}});
    handle();
}

void SceneWindow::type(std::string_view text) {
    while (!text.empty()) {
        std::string_view letter = text.substr(0, utf8_step(text).size);
        key(letter == "\n" ? "enter" : letter == " " ? "space" : letter);
        text.remove_prefix(letter.size());
    }
}

void SceneWindow::compose(std::string_view marked, std::string_view settled) {
    handle();
    if (auto client = now().text_client()) {
        if (!settled.empty()) client->insert(settled);
        // Settled text goes in before the new marked text. Both ends of the range are
        // marked.size(), a count of bytes, so it is empty and lies at the end.
        client->mark(marked, {marked.size(), marked.size()});
        scene_->view_changed();
    }
    handle();
}

void SceneWindow::drop(Point at, std::vector<std::string> files) {
    handle();
    DropEvent event{.at = at, .files = std::move(files)};
    if (now().drag_over(event)) scene_->drop(std::move(event));
    handle();
}

void SceneWindow::pass_time(std::chrono::milliseconds time) {
    handle();
    const Moment end = loop::now() + time;
    while (loop::now() < end) {
        Moment next = end;
        if (scene_->needs_frame()) next = std::min(next, loop::now() + kFrame);
        // With 100 ms left, no frame needed and a wake in 40 ms, the step is 40 ms. A wake already
        // due still takes 1 ms, so time moves on.
        if (auto wake = scene_->next_wake()) next = std::clamp(*wake, loop::now() + 1ms, next);
        loop::pass(next - loop::now());
        handle();
    }
}

bool SceneWindow::wait_for(const std::function<bool()>& condition) {
    // Measured on the steady clock, not by loop::now(), which pass_time() moves along below.
    const auto last = std::chrono::steady_clock::now() + 2min;  // where many tests run at once
    while (true) {
        handle();
        if (condition()) return true;
        if (std::chrono::steady_clock::now() > last) return false;
        loop::wait(1ms);
        pass_time(1ms);
    }
}

Image SceneWindow::picture() {
    handle();
    return picture_of(scene_->frame(), width_, height_, scale());
}

}  // namespace zelk::ui
