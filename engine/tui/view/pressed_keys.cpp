#include "engine/tui/view/pressed_keys.h"

#include <string_view>

#include "engine/tui/view/layer.h"

namespace zelk::tui {
namespace {

using Kind = Key::Kind;
using Use = conversation::KeyGate::Use;

// As the gate knows it. Several characters at once are text, whatever they are, and so is a line break.
std::string_view name_of(const Key& key) {
    switch (key.kind) {
        case Kind::text: return key.text.size() == 1 ? std::string_view(key.text) : " ";
        case Kind::paste: return " ";
        case Kind::enter: return key.shift || key.alt ? " " : "enter";
        case Kind::up: return "up";
        case Kind::down: return "down";
        default: return "other";
    }
}

}  // namespace

void PressedKeys::take(const Key& key) {
    // A digit that came several times at once was held down, or the loop was late.
    const bool many = key.kind == Kind::text && key.text.size() > 1 && key.text[0] > '0' &&
                      key.text[0] <= '9' && key.text.find_first_not_of(key.text[0]) == std::string::npos;
    if (!many) return take_one(key);
    Key one = key;
    one.text.resize(1);
    for (size_t i = 0; i < key.text.size(); ++i) take_one(one);
}

void PressedKeys::take_one(const Key& key) {
    if (key.kind >= Kind::wheel_up) return give(key);  // the mouse
    const Use use = gate_.use(name_of(key), layers_.target(), monotonic_ms());
    pause();
    if (use == Use::wait) waiting_.push_back(key);
    if (use == Use::write) write(key);
    if (use == Use::take) give(key);
}

void PressedKeys::pause() {
    const Use use = waiting_.empty() ? Use::wait : gate_.waited(monotonic_ms());
    if (use == Use::wait) return;
    const std::vector<Key> keys = std::exchange(waiting_, {});
    if (use == Use::write)
        for (const Key& key : keys) write(key);
    const KeyTarget target = layers_.target();
    if (use == Use::take && (target == KeyTarget::card || target == KeyTarget::list)) give(keys.back());
}

void PressedKeys::give(const Key& key) {
    const KeyTarget target = layers_.target();
    if (layers_.key(key))
        gate_.closed(target, name_of(key), monotonic_ms());
    else
        write_(key);
}

void PressedKeys::write(const Key& key) {
    layers_.typed();
    write_(key);
}

}  // namespace zelk::tui
