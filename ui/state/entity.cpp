#include "ui/state/entity.h"

#include "ui/state/task.h"

namespace zelk::ui {

struct Listening::Ears {
    std::vector<std::weak_ptr<Listener>> listeners;
    bool change_waits = false;
};

Subscription Listening::add(Listener listener) {
    if (!ears_) ears_ = std::make_shared<Ears>();
    auto life = std::make_shared<Listener>(std::move(listener));
    std::erase_if(ears_->listeners, [](const auto& other) { return other.expired(); });
    ears_->listeners.push_back(life);
    return Subscription(std::move(life));
}

void Listening::tell(std::any event) {
    if (!ears_) return;
    if (!event.has_value() && std::exchange(ears_->change_waits, true)) return;
    // It keeps the ears, not the entity: the last event of one that goes is still heard.
    post([ears = ears_, event = std::move(event)] {
        if (!event.has_value()) ears->change_waits = false;
        const auto listeners = ears->listeners;  // they may add others
        for (const auto& each : listeners)
            if (auto listener = each.lock()) (*listener)(event);
    });
}

}  // namespace zelk::ui
