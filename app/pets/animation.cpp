#include "app/pets/animation.h"

#include <algorithm>
#include <functional>
#include <vector>

#include "app/characters/character_pack.h"
#include "app/characters/looks.h"
#include "base/crypto/random.h"
#include "ui/paint/outline.h"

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

struct Picture {
    ui::Image image;
    std::vector<ui::Box> parts;  // that can be seen
};
struct Film {
    int fps = 1;
    std::vector<Picture> pictures;
};
using Films = std::shared_ptr<const Film>;

Films make_film(const std::string& look, std::string_view state, int pixels, const Cancel& stop) {
    std::string name = look + std::string(state);
    if (has_character(name + "-small")) name += "-small";
    // A role has no pictures of its own for some moods: then it is what it wears.
    if (const auto worn = parse_look(look); !has_character(name) && worn)
        name = dressed(*worn) + std::string(state);
    auto film = std::make_shared<Film>();
    const std::vector<CharacterPack> packs = load_character(name);
    if (packs.empty()) return nullptr;
    film->fps = packs[0].fps;
    for (size_t i = 0; i < packs[0].frames.size() && !stop.requested(); ++i) {
        std::vector<ui::Image> layers;
        for (const CharacterPack& pack : packs)
            if (auto layer = ui::Image::decode(pack.frames[i])) layers.push_back(*std::move(layer));
        if (layers.size() != packs.size()) continue;
        Picture& picture = film->pictures.emplace_back(ui::Image::layered(layers, pixels));
        picture.parts = ui::visible_parts(picture.image);
    }
    return film->pictures.empty() ? nullptr : film;
}

}  // namespace

struct PetAnimation::State : std::enable_shared_from_this<State> {
    Scene scene;
    ui::Context shown_in;
    std::function<void()> hop;
    Picture shown;
    bool mark = false;
    int plays = 0;
    ui::Task work, timer;

    template <typename Act>
    void later(milliseconds time, Act act) {
        timer = ui::after(time, [weak = weak_from_this(), act = std::move(act)] {
            if (auto self = weak.lock()) std::invoke(act, *self);
        });
    }
    template <typename Act>
    void with_film(std::string_view state, Act act) {
        work = ui::run_in_background([weak = weak_from_this(), look = scene.look, state = std::string(state),
                                      pixels = scene.pixels, act = std::move(act)](const Cancel& stop) {
            return std::function<void()>([weak, act, film = make_film(look, state, pixels, stop)] {
                if (auto self = weak.lock(); self && film) std::invoke(act, *self, film);
            });
        });
    }
    void show(const Picture& picture) {
        shown = picture;
        shown_in.next_frame();
    }

    // Each picture of the stretch in its turn, then what follows.
    void run(const Films& film, size_t from, int rate, std::function<void(State&)> then) {
        if (from >= film->pictures.size()) return then(*this);
        show(film->pictures[from]);
        const int fps = std::clamp(std::min(film->fps, rate), 1, kQuickRate);
        later(milliseconds(1000 / fps), [film, from, rate, then = std::move(then)](State& self) {
            self.run(film, from + 1, rate, then);
        });
    }

    // Still, but for a blink now and then.
    void idle(const Films& film) {
        show(film->pictures[0]);
        if (film->pictures.size() < 2) return;
        const size_t rest = film->pictures.size() * 5 / 6;
        uint8_t chance = 0;
        random_bytes(&chance, 1);
        later(milliseconds(5000 + 16 * chance), [film, from = rest < 3 ? 0 : rest - 3](State& self) {
            self.run(film, from, kCalmRate, [film](State& after) { after.idle(film); });
        });
    }
    void loop(const Films& film) {
        if (film->pictures.size() < 2) return show(film->pictures[0]);
        run(film, 0, kCalmRate, [film](State& self) { self.loop(film); });
    }
    void react(const Films& film) {
        hop();
        run(film, 0, kQuickRate, [film](State& self) {
            const bool proud = self.scene.mood == PetMood::proud;
            if (proud && ++self.plays == 2) return self.with_film("-idle", &State::idle);
            self.later(proud ? kBetweenHops : kWavesAgain, [film](State& again) { again.react(film); });
        });
    }
    void sway() {
        mark = !mark;
        shown_in.next_frame();
        later(kSways, &State::sway);
    }

    void begin() {
        plays = 0;
        const bool rests = scene.mood == PetMood::sorry || scene.mood == PetMood::asleep;
        with_film(state_word(scene), [rests](State& self, const Films& film) {
            const size_t count = film->pictures.size();
            if (self.scene.held) return self.show(film->pictures[count / 4]);
            if (rests) {
                self.show(film->pictures[count * 5 / 6]);
                if (self.scene.mood == PetMood::asleep && self.scene.moves) self.sway();
            } else if (!self.scene.moves) {
                self.show(film->pictures[0]);
            } else if (self.scene.mood == PetMood::working) {
                self.loop(film);
            } else if (self.scene.mood == PetMood::idle) {
                self.idle(film);
            } else {
                self.react(film);
            }
        });
    }
};

PetAnimation::PetAnimation() : state_(std::make_shared<State>()) {}
PetAnimation::~PetAnimation() = default;

void PetAnimation::play(const Scene& scene, const ui::Context& shown_in, std::function<void()> hop) {
    state_->shown_in = ui::Context(shown_in.window());
    state_->hop = std::move(hop);
    if (scene == state_->scene || scene.pixels <= 0) return;
    state_->scene = scene;
    state_->timer = {};
    state_->begin();
}
const ui::Image& PetAnimation::shown() const { return state_->shown.image; }
const std::vector<ui::Box>& PetAnimation::visible_parts() const { return state_->shown.parts; }
bool PetAnimation::other_sleep_mark() const { return state_->mark; }

}  // namespace zelk::app
