#pragma once
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/net/http_server.h"
#include "base/net/oauth_callback.h"

namespace zelk::oauth {

// A browser that has brought the result of a sign-in, and still waits for its page.
class WaitingBrowser {
public:
    WaitingBrowser(Connection connection, std::string origin)
        : connection_(std::make_unique<Connection>(std::move(connection))), origin_(std::move(origin)) {}
    WaitingBrowser(WaitingBrowser&&) = default;
    WaitingBrowser& operator=(WaitingBrowser&&) = delete;
    ~WaitingBrowser() { answer(false); }

    // One of them, once.
    void answer(bool success);
    void send_to(std::string_view address);  // the issuer has a page of its own

private:
    std::unique_ptr<Connection> connection_;
    std::string origin_;
};

struct BrowserCall {
    std::string target;  // path and query; of a form, its body
    WaitingBrowser browser;
};

// Waits until the browser comes back to the listener with what `is_result` takes. All others that call are
// sent away, however many and however slow they are. Nothing wakes up in between. Timeout, Cancelled,
// ReadFailed.
Result<BrowserCall> wait_for_browser(const http::Listener& listener, const CallbackRules& rules,
                                     const std::function<bool(std::string_view target)>& is_result,
                                     Deadline deadline, const Cancel& cancel);

}  // namespace zelk::oauth
