/*
 * Draws a pet's window and turns pointer, key and drop events on it into actions. pet_view finds
 * the window and its slot by id, starts the animation for the mood, places the picture and cuts
 * the window's shape to it. The handlers share state in PetWindow: press notes a point, move makes
 * a drag of it or, with no button down, measures a stroke, and release counts as a click only if
 * no drag has begun. A hop just sets `move` and `moving_since`; shape_of plays it over the
 * following frames.
 */
#include <cmath>
#include <numbers>

#include "app/pets/home.h"
#include "app/pets/place.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "ui/paint/outline.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using Clock = std::chrono::steady_clock;
using Seconds = std::chrono::duration<float>;

constexpr float kPicture = 0.86f;  // of the window's width: the tallest hat has room above
constexpr float kGround = 0.85f;   // of the picture: where the feet stand

// `wide` and `tall` are factors on the picture's side, `lift` is a distance upwards in the
// window's units. The defaults are the pet at rest.
struct Shape {
    float wide = 1, tall = 1, lift = 0;
};

Shape shape_of(PetWindow& window, PetMood mood, float width, const PetCx& cx) {
    constexpr float kSeconds = 0.28f;
    Shape shape;
    // Being held wins over the mood. The result is the resting pose, which a running move then
    // multiplies.
    if (window.held)
        shape = {0.95f, 1.05f, 0};
    else if (mood == PetMood::sorry || mood == PetMood::asleep)
        shape = {1.03f, 0.94f, 0};
    if (!window.moving_since) return shape;
    const float t = Seconds(Clock::now() - *window.moving_since).count() / kSeconds;
    // With motion turned off a pending move is dropped at once, so it can't start late when motion
    // is turned on again.
    if (t >= 1 || !cx.motion()) {
        window.moving_since.reset();
        return shape;
    }
    // The wave goes from 0 to 1 at half time and back to 0, so a move starts and ends in the
    // resting pose without a jump. For a width of 100, a hop at t = 0.5 lifts the pet by 7 and
    // stretches it by 1.04.
    const float wave = std::sin(std::numbers::pi_v<float> * t);
    if (window.move == PetMove::hop) {
        shape.lift = width * wave * 0.07f;
        shape.tall *= 1 + 0.04f * wave;
    } else {
        // This squash fades as it goes: at t = 0.5 `soft` is 0.75, which gives about 1.07 times
        // the width and 0.925 times the height.
        const float soft = wave * (1 - 0.5f * t);
        shape.wide *= 1 + 0.09f * soft;
        shape.tall *= 1 - 0.1f * soft;
    }
    // Another frame is asked for only while a move runs, so a resting pet causes no redraws from
    // here.
    cx.next_frame();
    return shape;
}

// pet_view draws the letters at this corner and cut_out keeps the same box in the window's shape;
// if the two differed, the letters would be cut off.
ui::Box sleep_mark(PetSize size) { return {0.74f * pet_width(size), 0.14f * pet_height(size), 18, 14}; }

// Clicks beside the figure go to what lies below, and where windows can't be seen through, it stands there
// alone.
void cut_out(PetWindow& window, const ui::Box& at, bool sleeps) {
    const ui::Image& picture = window.animation.shown();
    const PetWindow::Cut cut{picture.pixels(), at, sleeps};
    // Same pixels, same box and same sleep state mean the same shape, which saves searching the
    // picture again.
    if (cut == window.cut) return;
    window.cut = cut;
    // The visible parts are in picture pixels and must follow the drawn size. A picture 200 wide
    // drawn 100 wide gives a factor of 0.5, so a part at x = 40 lands 20 to the right of the box's
    // edge.
    const float wide = at.width / static_cast<float>(picture.width()),
                tall = at.height / static_cast<float>(picture.height());
    std::vector<ui::Box> parts = ui::visible_parts(picture);
    for (ui::Box& part : parts)
        part = {at.x + part.x * wide, at.y + part.y * tall, part.width * wide, part.height * tall};
    if (sleeps) parts.push_back(sleep_mark(window.size));
    window.window->set_shape(std::move(parts));
}

void hop(PetWindow& window) {
    window.move = PetMove::hop;
    window.moving_since = Clock::now();
}

// Back and forth over it, as one strokes a cat.
void stroke(PetHome& home, PetCx& cx, PetWindow& window, float x) {
    constexpr Seconds kLongest{1.4f}, kPause{3};
    constexpr float kWay = 2.2f;  // of its width
    auto& stroke = window.stroke;
    const auto now = Clock::now();
    // A stroke has 1.4 seconds to succeed; a later movement begins a new one, measured from this
    // point.
    if (now - stroke.began > kLongest) {
        stroke.began = now, stroke.x = x, stroke.way = 0;
        return;
    }
    // Both directions add up: going from 10 to 40 and back makes 60. The exchange leaves the new x
    // for the next event.
    stroke.way += std::abs(x - std::exchange(stroke.x, x));
    // For a width of 100 the way must exceed 220, and more than three seconds must have passed
    // since the last stroke that counted.
    if (stroke.way <= kWay * pet_width(window.size) || now - stroke.last <= kPause) return;
    stroke.last = now, stroke.way = 0;
    hop(window);
    if (const PetRecord* pet = home.config.find(window.pet)) poke_pet(home.memory, *pet, monotonic_ms());
    look_at_threads(home, cx);
}

void press(PetHome& home, PetCx& cx, PetWindow& window, const ui::PointerEvent& event) {
    if (event.button == ui::PointerEvent::left) window.pressed = event.at;
    if (event.button == ui::PointerEvent::right)
        open_pet_panel(home, cx, window.pet, BubbleContent{.kind = BubbleContent::Kind::menu});
}

void move(PetHome& home, PetCx& cx, PetWindow& window, const ui::PointerEvent& event) {
    constexpr float kDragStart = 4;
    if (event.button == ui::PointerEvent::none) {
        if (window.held) return pet_was_held(home, cx, window);  // the pointer is back from moving it
        return stroke(home, cx, window, event.at.x);
    }
    // A small tremble still counts as a click: an offset of (3, 2) is about 3.6 and stays one, (3,
    // 3) is about 4.2 and starts a drag.
    if (!window.pressed ||
        std::hypot(event.at.x - window.pressed->x, event.at.y - window.pressed->y) <= kDragStart)
        return;
    window.pressed.reset();
    // Set before begin_move, because a release may arrive as soon as the desktop takes over, and
    // release ignores it only while `held` is set.
    window.held = window.dragged = true;
    follow_drag(cx, window);
    if (PetSlot* slot = home.memory.find(window.pet)) slot->touched_ms = monotonic_ms();
    look_at_threads(home, cx);
    window.window->begin_move();
}

void release(PetHome& home, PetCx& cx, PetWindow& window) {
    // The desktop moves it from here on, and may tell so by letting the button go.
    if (window.held || !std::exchange(window.pressed, std::nullopt)) return;
    hop(window);
    touch_pet(home, cx, window.pet);
}

// Where bubbles have no keys of their own, they come from here. There a pet is also given the keys as it
// appears, whatever it says: who types means the window that had them before.
void hand_on(const PetHome& home, const PetWindow& window, ui::KeyEvent& event) {
    const bool panel = window.bubble && window.bubble->content.takes_keys();
    const auto to = panel ? window.bubble->window : home.main_window.lock();
    // With nobody to take the key, the event isn't stopped.
    if (!to) return;
    event.stop();
    // Text wins over the key's name, so a shifted letter arrives as the capital that was typed.
    event.text.empty() ? to->key(event.name()) : to->type(event.text);
}

}  // namespace

ui::Element pet_view(PetHome& home, PetCx& cx, const std::string& pet) {
    PetWindow* window = home.find(pet);
    const PetSlot* slot = home.memory.find(pet);
    if (!window || !slot || !window->window) return ui::row();
    follow_keys(cx, *window);
    const float width = pet_width(window->size), height = pet_height(window->size), side = width * kPicture;
    // The picture is asked for in the screen's pixels: a width of 100 gives a side of 86, which at
    // scale 2 makes 172.
    window->animation.play({.look = window->look,
                            .mood = slot->mood,
                            .held = window->held,
                            .moves = cx.motion(),
                            .pixels = static_cast<int>(std::lround(side * window->window->scale()))},
                           cx, [weak = cx.weak(), pet] {
                               if (const auto own = weak.lock())
                                   if (PetWindow* its = own.cell().value.find(pet)) hop(*its);
                           });
    const Shape shape = shape_of(*window, slot->mood, width, cx);
    // Handlers keep the id rather than the window's address, since the window may be gone when the
    // event comes.
    const auto listen = [&](auto act) {
        return cx.listen([pet, act](PetHome& in, PetCx& now, auto& event) {
            if (PetWindow* its = in.find(pet)) act(in, now, *its, event);
        });
    };
    ui::Element root = ui::row()
                           .id("pet")
                           .full()
                           .cursor(window->held ? ui::Cursor::grabbing : ui::Cursor::hand)
                           .on_press(listen(press))
                           .on_move(listen(move))
                           .on_drag(listen(move))
                           .on_release(listen([](PetHome& in, PetCx& now, PetWindow& its, ui::PointerEvent&) {
                               release(in, now, its);
                           }))
                           .on_any_key(listen([](PetHome& in, PetCx&, PetWindow& its, ui::KeyEvent& event) {
                               hand_on(in, its, event);
                           }))
                           .on_drop(listen([](PetHome& in, PetCx& now, PetWindow& its, ui::DropEvent& event) {
                               if (event.files.empty()) return;
                               hop(its);
                               attach_files(in, now, its.pet, event.files);
                           }));
    if (const ui::Image& picture = window->animation.shown()) {
        const float wide = side * shape.wide, tall = side * shape.tall, foot = height - 3;
        // Stretching is anchored at the feet: the line kGround down the picture stays at `foot`,
        // and only `lift` raises it. With width 100 and height 120 at rest, the side is 86, `foot`
        // is 117 and the top lies at 43.9.
        const ui::Box at{(width - wide) / 2, foot - tall * kGround - shape.lift, wide, tall};
        root.add(ui::picture(picture, ui::Fit::stretch).absolute(at.x, at.y).size(wide, tall));
        cut_out(*window, at, slot->mood == PetMood::asleep);
    }
    if (slot->mood == PetMood::asleep)
        root.add(ui::text(window->animation.other_sleep_mark() ? "zz" : "z")
                     .text_size(12, 14)
                     .weight(ui::Weight::bold)
                     .colour(cx.theme().text_muted)
                     .absolute(sleep_mark(window->size).x, sleep_mark(window->size).y));
    return root;
}

}  // namespace zelk::app
