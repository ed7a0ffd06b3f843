#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/net/json_rpc.h"
#include "base/process/child.h"

namespace zelk::test {

// An editor at the other end of `zelk acp`. Whatever doesn't come within ten seconds throws.
class AcpClient {
public:
    explicit AcpClient(const Command& server);

    void send(std::string_view line);
    void notify(std::string_view method, std::string_view params);
    int64_t request(std::string_view method, std::string_view params);  // its id

    // What the server asks of us, and what we answer: a result, or nothing yet.
    std::function<std::string(const rpc::Frame&)> on_request;

    std::function<void(const rpc::Frame&)> on_notification;  // but for updates

    rpc::Frame answer(const rpc::Id& id);  // all that comes before it is kept
    rpc::Frame call(std::string_view method, std::string_view params) {
        return answer(request(method, params));
    }
    std::string result(std::string_view method, std::string_view params);  // as JSON; an error throws
    std::string error(std::string_view method, std::string_view params);   // "-32600 Its message"
    void wait_for(std::string_view text);                                  // in an update
    void wait_for_next() { (void)next(); }

    // The updates so far, as JSON, and the texts of one kind of chunk put together: of all sessions, or of
    // one.
    const std::vector<std::string>& updates() const { return updates_; }
    std::string text(std::string_view kind, std::string_view session = {}) const;
    void forget_updates() {
        updates_.clear();
        updated_.clear();
    }

    std::string open_session(std::string_view capabilities = "{}", std::string_view cwd = "null");
    std::string new_session(std::string_view params = R"({"mcpServers":[]})");  // another one
    ChildEnd leave();                                                           // closes its input
    Child& process() { return server_; }

private:
    rpc::Frame next();

    Child server_;
    rpc::LineReader lines_;
    std::vector<std::string> updates_, updated_;  // and the session of each
    int64_t last_id_ = 0;
};

}  // namespace zelk::test
