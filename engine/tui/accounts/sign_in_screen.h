#pragma once
#include <functional>
#include <string>
#include <string_view>

#include "engine/providers/auth/sign_in.h"
#include "engine/tui/app/jobs.h"
#include "engine/tui/app/loop.h"
#include "engine/tui/view/layer.h"

namespace zelk::tui {

// What stands beside Cancelled when the person left by escape: what was there before may come back.
inline constexpr std::string_view kWentBack = "went back";

// A sign-in on the screen: the page to open, the code, a field for what a browser on another machine shows.
// It opens the browser itself.
class SignInScreen : public Layer {
public:
    // Once, when it has ended; Cancelled: the person left it.
    using Ended = std::function<void(Result<providers::SignedIn>)>;
    SignInScreen(Loop& loop, providers::Account account, providers::SignIn sign_in, Ended ended);
    ~SignInScreen() override;

    bool key(const Key& key) override;
    bool takes_text() const override;
    View view(const Room& room, const Theme& theme) override;

private:
    void look();
    void open_browser();
    void end(Result<providers::SignedIn> result);
    std::vector<Line> page(int columns, const Theme& theme) const;
    std::vector<Line> field(int columns, const Theme& theme) const;
    Line hints(int columns, const Theme& theme) const;

    const providers::Account account_;
    providers::SignIn sign_in_;
    providers::SignIn::State state_;
    Ended ended_;
    bool opened_ = false, pasting_ = false;
    std::string typed_, refusal_;
    Waker waker_;
};

// One that a browser on this machine does alone.
class BrowserScreen : public Layer {
public:
    using Show = std::function<void(const std::string& address)>;
    using Work = std::function<Result<void>(const Show& show, const Cancel& cancel)>;  // beside the loop
    // `name`: whom it signs in to. `left`: by escape.
    BrowserScreen(Loop& loop, std::string_view name, Work work,
                  std::function<void(const Result<void>&)> ended, std::function<void()> left);

    bool key(const Key& key) override;
    bool takes_text() const override { return false; }
    View view(const Room& room, const Theme& theme) override;

private:
    const std::string name_;
    const std::function<void(const Result<void>&)> ended_;
    const std::function<void()> left_;
    std::string address_;
    Jobs jobs_;  // which end with it
};

}  // namespace zelk::tui
