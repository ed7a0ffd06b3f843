#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/net/browser_call.h"
#include "engine/providers/auth/login_store.h"

namespace zelk::providers {

// A sign-in on the issuer's page, which sends the browser back to a port of ours with a code.
class BrowserSignIn {
public:
    // ChatGptOAuthCallbackPortUnavailable, errors of the network.
    static Result<std::unique_ptr<BrowserSignIn>> open(Account account, const Issuer& issuer,
                                                       bool ask_consent_again);
    ~BrowserSignIn();

    const std::string& address() const;         // for the browser
    Result<void> paste(std::string_view text);  // any thread; as SignIn::paste

    struct Granted {
        Login login;
        std::optional<oauth::WaitingBrowser> browser;  // unless the result was pasted
    };
    // `given_up` ends the wait for the person. Once the code is out only `stop` ends it.
    Result<Granted> wait(const Cancel& given_up, const Cancel& stop);

private:
    struct State;
    explicit BrowserSignIn(std::unique_ptr<State> state);
    std::unique_ptr<State> state_;
};

}  // namespace zelk::providers
