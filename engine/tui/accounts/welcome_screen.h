#pragma once
#include <functional>
#include <utility>
#include <vector>

#include "engine/tui/accounts/account_lists.h"
#include "engine/tui/view/layer.h"

namespace zelk::tui {

// What somebody without a model sees first: the ways to one. Whoever writes instead leaves it, and so does
// escape. It comes by itself: enter counts only once it was there to be read.
class WelcomeScreen : public Layer {
public:
    using Choose = std::function<void(ConnectStep)>;
    // `prompt_waits`: in the composer, where nothing may be written behind it unseen.
    WelcomeScreen(bool prompt_waits, Choose choose, std::function<void()> left)
        : prompt_waits_(prompt_waits), choose_(std::move(choose)), left_(std::move(left)) {}

    bool key(const Key& key) override;
    View view(const Room& room, const Theme& theme) override;
    void reached_terminal() override { seen_ = true; }

private:
    const std::vector<ConnectStep> ways_ = connect_steps();
    size_t selected_{};
    const bool prompt_waits_;
    bool seen_{};
    Choose choose_;
    std::function<void()> left_;
};

}  // namespace zelk::tui
