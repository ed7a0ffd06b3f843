#pragma once
#include <functional>

#include "engine/tui/accounts/account_lists.h"
#include "engine/tui/view/layer.h"

namespace zelk::tui {

// What somebody without an account sees first: six ways to one. Whoever writes instead leaves it, and so does
// escape. It comes by itself: enter counts only once it was there to be read.
class WelcomeScreen : public Layer {
public:
    using Choose = std::function<void(ConnectStep)>;
    WelcomeScreen(const AccountFacts& facts, Choose choose, std::function<void()> left);

    bool key(const Key& key) override;
    View view(const Room& room, const Theme& theme) override;
    void reached_terminal() override { seen_ = true; }

private:
    struct Way {
        ConnectStep step{};
        std::string name;
    };
    std::vector<Way> ways_;
    size_t selected_{};
    bool seen_{};
    Choose choose_;
    std::function<void()> left_;
};

}  // namespace zelk::tui
