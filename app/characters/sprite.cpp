#include "app/characters/sprite.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <optional>
#include <utility>

#include "app/characters/film.h"
#include "ui/state/task.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

constexpr float kSmall = 170;       // up to which the smaller pictures do
constexpr float kFoot = 0.85f;      // where the figure stands
constexpr milliseconds kLate{120};  // so much behind, it goes on from now

// Asks for each picture while the one before it shows.
class Player {
public:
    void play(const std::string& name, const std::string& then, bool moves, int pixels) {
        if (name == name_ && then == then_ && moves == moves_) return grow(pixels);
        name_ = name, then_ = then, moves_ = moves, follows_ = then;
        pixels_ = pixels;
        due_ = Clock::now();
        begin(name);
    }
    const ui::Image& shown() const { return shown_; }
    // Whenever it is drawn. It stands still in a window that isn't looked at, or that is drawn no more.
    void drawn(const ui::Context& cx, bool watched) {
        shown_in_ = ui::Context(cx.window());
        watched_ = watched;
        if (watched && waits_) show_next();
    }

private:
    // Where it is drawn in several sizes, it is made for the largest.
    void grow(int pixels) {
        if (pixels <= pixels_) return;
        pixels_ = pixels;
        if (waits_ || !moves_) prepare();
    }

    void begin(const std::string& name) {
        film_.emplace(name, follows_.empty() ? Film::Plays::again : Film::Plays::once);
        frame_ = 0;
        waits_ = false;
        timer_ = {};
        prepare();
    }

    void prepare() {
        if (film_->size() == 0) return void(shown_ = {});
        film_->ask(frame_, pixels_, [this](ui::Image picture) { show_when_due(std::move(picture)); });
    }

    void show_when_due(ui::Image picture) {
        const auto early = std::chrono::ceil<milliseconds>(due_ - Clock::now());
        if (early <= milliseconds(0)) return show(std::move(picture));
        timer_ = ui::after(early, [this, picture = std::move(picture)] { show(picture); });
    }

    void show(ui::Image picture) {
        if (picture) shown_ = std::move(picture);  // a broken one is passed over
        shown_in_.next_frame();
        if (!moves_) return;
        waits_ = !std::exchange(watched_, false);
        if (!waits_) show_next();
    }

    void show_next() {
        waits_ = false;
        if (Clock::now() - due_ > kLate) due_ = Clock::now();
        // All of them move at the same moments: one frame shows many.
        const std::chrono::microseconds each(1'000'000 / film_->fps());
        due_ = Clock::time_point((due_.time_since_epoch() / each + 1) * each);
        if (++frame_ < film_->size()) return prepare();
        if (!follows_.empty()) return begin(std::exchange(follows_, {}));
        frame_ = 0;
        prepare();
    }

    std::string name_, then_, follows_;
    bool moves_ = true, watched_ = false;
    bool waits_ = false;  // until it is
    std::optional<Film> film_;
    int pixels_ = 0;
    size_t frame_ = 0;
    Clock::time_point due_;
    ui::Image shown_;
    ui::Context shown_in_;
    ui::Task timer_;
};

std::string fitting(const std::string& name, float size) {
    return size <= kSmall ? small_character(name) : name;
}

}  // namespace

ui::Element sprite(const Sprite& sprite, const ui::Context& cx) {
    auto& player = cx.state<Player>(sprite.id);
    const auto window = cx.window();
    const float scale = window ? window->scale() : 1;
    const float pixels = std::round(sprite.size * scale);
    player.play(fitting(sprite.name, sprite.size), fitting(sprite.then, sprite.size),
                cx.motion() && !sprite.still, static_cast<int>(pixels));
    player.drawn(cx, !window || window->active());
    ui::Element box = ui::row().size(sprite.size, sprite.size).rigid();
    // In whole pixels: wherever it stands, its pictures are painted as they are.
    if (player.shown())
        box.add(ui::picture(player.shown()).absolute(0, 0).size(pixels / scale, pixels / scale));
    return box;
}

ui::Element standing(const Sprite& character, float x, float y, const ui::Context& cx) {
    return sprite(character, cx).absolute(x - 0.5f * character.size, y - kFoot * character.size);
}

}  // namespace zelk::app
