#pragma once
#include <functional>
#include <memory>
#include <string>

#include "ui/state/entity.h"

namespace zelk::app {

// Tells on the window thread that open documents may have changed on disk, once they were still for a moment
// (after 800 ms at the latest). One thread for all; there is one as long as somebody keeps this.
class DocumentWatch {
public:
    DocumentWatch();
    ~DocumentWatch();

    // As long as the answer is kept.
    [[nodiscard]] ui::Subscription watch(const std::string& path, std::function<void()> changed);

private:
    struct State;
    std::shared_ptr<State> state_;
};

}  // namespace zelk::app
