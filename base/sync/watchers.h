#pragma once
#include <functional>
#include <list>
#include <memory>
#include <mutex>

namespace zelk {

// Those who want to hear that something has changed. Any thread; what they do must not wait.
class Watchers {
public:
    // `changed` runs after each change for as long as the answer lives, and isn't running after that.
    std::shared_ptr<void> add(std::function<void()> changed) {
        std::lock_guard lock(all_->mutex);
        const auto place = all_->list.insert(all_->list.end(), std::move(changed));
        return {nullptr, [all = all_, place](void*) {
                    std::lock_guard end(all->mutex);
                    all->list.erase(place);
                }};
    }
    void tell() const {
        std::lock_guard lock(all_->mutex);
        for (const std::function<void()>& changed : all_->list) changed();
    }

private:
    struct All {
        std::mutex mutex;
        std::list<std::function<void()>> list;
    };
    std::shared_ptr<All> all_ = std::make_shared<All>();
};

}  // namespace zelk
