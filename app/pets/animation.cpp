/*
 * Plays short films of a pet, picture by picture, on a single timer. play() takes a scene and
 * begins it if it differs from the last one; State::begin() then picks the film by mood and a way
 * to play it: one still picture, idle(), loop() or react(). run() walks through a stretch of
 * pictures and hands on to what follows, by which movements repeat themselves. The pictures arrive
 * through a callback, which keeps the latest for shown() and asks for the next frame.
 */
#include "app/pets/animation.h"

#include <algorithm>
#include <functional>
#include <optional>

#include "app/characters/film.h"
#include "app/characters/looks.h"
#include "base/crypto/random.h"

namespace zelk::app {
namespace {

using std::chrono::milliseconds;

constexpr int kCalmRate = 12, kQuickRate = 24;  // pictures in a second, at most
constexpr milliseconds kWavesAgain{8000}, kBetweenHops{250}, kSways{1800};

std::string_view state_word(const PetAnimation::Scene& scene) {
    if (scene.held || scene.mood == PetMood::proud) return "-happy";
    if (scene.mood == PetMood::working) return "-work";
    if (scene.mood == PetMood::waiting) return scene.look == "zelk" && scene.moves ? "-wave" : "-happy";
    return "-idle";
}

// A role has no pictures of its own for some moods: then it is what it wears.
std::string film_name(const std::string& look, std::string_view state) {
    std::string name = look + std::string(state);
    const auto worn = parse_look(look);
    return small_character(has_character(name) || !worn ? name : dressed(*worn) + std::string(state));
}

}  // namespace

// Callbacks hold `this`, so it stays at one address behind a const pointer.
struct PetAnimation::State {
    Scene scene;
    ui::Context shown_in;
    std::function<void()> hop;
    std::optional<Film> film;
    ui::Image shown;
    bool mark = false;
    int plays = 0;
    ui::Task timer;

    void show(size_t frame) {
        film->ask(frame, scene.pixels, [this](ui::Image picture) {
            // An empty picture leaves the last one standing.
            if (picture) shown = std::move(picture);
            shown_in.next_frame();
        });
    }

    // Each picture of the stretch in its turn, then what follows.
    void run(size_t from, int rate, std::function<void()> then) {
        if (from >= film->size()) return then();
        show(from);
        // A film of 30 a second at the calm rate gets 12, so 83 ms for a picture. The lower bound
        // of 1 keeps the division from zero.
        const int fps = std::clamp(std::min(film->fps(), rate), 1, kQuickRate);
        timer = ui::after(milliseconds(1000 / fps),
                          [this, from, rate, then = std::move(then)] { run(from + 1, rate, then); });
    }

    // Still, but for a blink now and then.
    void idle() {
        show(0);
        if (film->size() < 2) return;
        // Of 60 pictures, 47 to 59 are played after a rest of 5000 to 9080 ms, then picture 0
        // rests again. Below 3 the start is 0, as the unsigned difference would wrap.
        const size_t rest = film->size() * 5 / 6;
        uint8_t chance = 0;
        random_bytes(&chance, 1);
        timer = ui::after(milliseconds(5000 + 16 * chance), [this, from = rest < 3 ? 0 : rest - 3] {
            run(from, kCalmRate, [this] { idle(); });
        });
    }
    void loop() {
        if (film->size() < 2) return show(0);
        run(0, kCalmRate, [this] { loop(); });
    }
    void react() {
        hop();
        run(0, kQuickRate, [this] {
            // Proud hops twice, with 250 ms between, and then rests as idle; the other moods that
            // come here go on, with 8 seconds between, until the scene changes.
            const bool proud = scene.mood == PetMood::proud;
            if (proud && ++plays == 2) {
                if (open("-idle")) idle();
            } else {
                timer = ui::after(proud ? kBetweenHops : kWavesAgain, [this] { react(); });
            }
        });
    }
    void sway() {
        mark = !mark;
        shown_in.next_frame();
        timer = ui::after(kSways, [this] { sway(); });
    }

    bool open(std::string_view state) {
        film.emplace(film_name(scene.look, state));
        return film->size() > 0;
    }
    void begin() {
        plays = 0;
        timer = {};
        if (!open(state_word(scene))) return;
        // Held comes before mood, as it does in state_word(), so that the film and the way of
        // playing it agree.
        if (scene.held) {
            show(film->size() / 4);
        } else if (scene.mood == PetMood::sorry || scene.mood == PetMood::asleep) {
            show(film->size() * 5 / 6);
            if (scene.mood == PetMood::asleep && scene.moves) sway();
        } else if (!scene.moves) {
            show(0);
        } else if (scene.mood == PetMood::working) {
            loop();
        } else if (scene.mood == PetMood::idle) {
            idle();
        } else {
            react();
        }
    }
};

PetAnimation::PetAnimation() : state_(std::make_unique<State>()) {}
PetAnimation::~PetAnimation() = default;

void PetAnimation::play(const Scene& scene, const ui::Context& shown_in, std::function<void()> hop) {
    // Context and hop are taken over even when the scene is the same, as the caller's may be new.
    state_->shown_in = ui::Context(shown_in.window());
    state_->hop = std::move(hop);
    // The scene kept at first has 0 pixels and one without size is never taken over, so the first
    // that has a size differs from it and begins.
    if (scene == state_->scene || scene.pixels <= 0) return;
    state_->scene = scene;
    state_->begin();
}
const ui::Image& PetAnimation::shown() const { return state_->shown; }
bool PetAnimation::other_sleep_mark() const { return state_->mark; }

}  // namespace zelk::app
