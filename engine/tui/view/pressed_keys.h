#pragma once
#include <functional>
#include <utility>
#include <vector>

#include "base/sync/deadline.h"
#include "engine/conversation/key_gate.h"
#include "engine/tui/input/key.h"

namespace zelk::tui {

class Layers;

// The way of the keys from the decoder to the layers, or to the composer below them: each goes to what was
// there when it was pressed. Some wait until it is clear what they are.
class PressedKeys {
public:
    // `write`: does what a key means in the composer.
    PressedKeys(Layers& layers, std::function<void(const Key&)> write)
        : layers_(layers), write_(std::move(write)) {}

    void take(const Key& key);

    Deadline due() const { return waiting_.empty() ? Deadline() : gate_.due(); }
    void pause();  // nothing more has come; does nothing before the time

private:
    void take_one(const Key& key);
    void give(const Key& key);
    void write(const Key& key);

    Layers& layers_;
    const std::function<void(const Key&)> write_;
    conversation::KeyGate gate_;
    std::vector<Key> waiting_;
};

}  // namespace zelk::tui
