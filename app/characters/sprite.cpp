#include "app/characters/sprite.h"

#include <memory>
#include <utility>
#include <vector>

#include "app/characters/character_pack.h"
#include "ui/paint/image.h"
#include "ui/state/task.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using Pictures = std::vector<ui::Image>;  // of all layers, the last one in front
using Packs = std::vector<CharacterPack>;
using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

constexpr float kSmall = 170;       // up to which the smaller pictures do
constexpr float kFoot = 0.85f;      // where the figure stands
constexpr milliseconds kLate{120};  // so much behind, it goes on from now

// Empty when one can't be read. A layer of another size is left out.
Pictures decode(const Packs& packs, size_t frame) {
    Pictures pictures;
    for (const CharacterPack& pack : packs) {
        auto picture = ui::Image::decode(pack.frames[frame]);
        if (!picture) return {};
        if (pictures.empty() ||
            (picture->width() == pictures[0].width() && picture->height() == pictures[0].height()))
            pictures.push_back(*std::move(picture));
    }
    return pictures;
}

// Decodes each picture on a worker while the one before it shows.
class Player : public std::enable_shared_from_this<Player> {
public:
    void play(const std::string& name, const std::string& then, bool moves) {
        if (name == name_ && then == then_ && moves == moves_) return;
        name_ = name, then_ = then, moves_ = moves, follows_ = then;
        due_ = Clock::now();
        begin(name);
    }
    const Pictures& shown() const { return shown_; }
    // Whenever it is drawn. It stands still in a window that isn't looked at, or that is drawn no more.
    void drawn(const ui::Context& cx, bool watched) {
        shown_in_ = ui::Context(cx.window());
        watched_ = watched;
        if (watched && waits_) show_next();
    }

private:
    void begin(const std::string& name) {
        packs_ = std::make_shared<Packs>(load_character(name));
        frame_ = 0;
        if (packs_->empty())
            work_ = {}, shown_.clear();
        else
            prepare();
    }

    void prepare() {
        work_ = ui::run_in_background([packs = packs_, frame = frame_,
                                       weak = weak_from_this()](const Cancel&) -> std::function<void()> {
            auto pictures = std::make_shared<Pictures>(decode(*packs, frame));
            return [weak, pictures] {
                if (auto self = weak.lock()) self->show_when_due(std::move(*pictures));
            };
        });
    }

    void show_when_due(Pictures pictures) {
        const auto early = std::chrono::ceil<milliseconds>(due_ - Clock::now());
        if (early <= milliseconds(0)) return show(std::move(pictures));
        work_ = ui::after(early, [weak = weak_from_this(), pictures = std::move(pictures)]() mutable {
            if (auto self = weak.lock()) self->show(std::move(pictures));
        });
    }

    void show(Pictures pictures) {
        if (!pictures.empty()) shown_ = std::move(pictures);  // a broken one is passed over
        shown_in_.next_frame();
        if (!moves_) return;
        waits_ = !std::exchange(watched_, false);
        if (!waits_) show_next();
    }

    void show_next() {
        waits_ = false;
        if (Clock::now() - due_ > kLate) due_ = Clock::now();
        // All of them move at the same moments: one frame shows many.
        const std::chrono::microseconds each(1'000'000 / packs_->front().fps);
        due_ = Clock::time_point((due_.time_since_epoch() / each + 1) * each);
        if (++frame_ < packs_->front().frames.size()) return prepare();
        if (!follows_.empty()) return begin(std::exchange(follows_, {}));
        frame_ = 0;
        prepare();
    }

    std::string name_, then_, follows_;
    bool moves_ = true, watched_ = false;
    bool waits_ = false;  // until it is
    std::shared_ptr<const Packs> packs_;
    size_t frame_ = 0;
    Clock::time_point due_;
    Pictures shown_;
    ui::Context shown_in_;
    ui::Task work_;
};

struct Playing {
    std::shared_ptr<Player> player = std::make_shared<Player>();
};

std::string fitting(const std::string& name, float size) {
    return !name.empty() && size <= kSmall && has_character(name + "-small") ? name + "-small" : name;
}

}  // namespace

ui::Element sprite(const Sprite& sprite, const ui::Context& cx) {
    Player& player = *cx.state<Playing>(sprite.id).player;
    const auto window = cx.window();
    player.play(fitting(sprite.name, sprite.size), fitting(sprite.then, sprite.size), cx.motion());
    player.drawn(cx, !window || window->active());
    ui::Element box = ui::row().size(sprite.size, sprite.size).rigid();
    for (const ui::Image& picture : player.shown())
        box.add(ui::picture(picture).absolute(0, 0).size(sprite.size, sprite.size));
    return box;
}

ui::Element standing(const Sprite& character, float x, float y, const ui::Context& cx) {
    return sprite(character, cx).absolute(x - 0.5f * character.size, y - kFoot * character.size);
}

std::vector<ui::Image> character_picture(const std::string& name, float size) {
    const Packs packs = load_character(fitting(name, size));
    return packs.empty() ? Pictures() : decode(packs, 0);
}

}  // namespace zelk::app
