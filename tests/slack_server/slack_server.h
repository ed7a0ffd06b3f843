#pragma once
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/net/http_server.h"

namespace zelk::test {

// Slack with one workspace, and the web service through which a bot gets there. A code and a refresh token
// count once.
class SlackServer {
public:
    SlackServer();
    std::string address() const { return "http://127.0.0.1:" + std::to_string(server_->port()); }

    // A browser in which somebody looks at the page and says yes, or what else is to be sent back: "{state}"
    // stands for the right one. The last page's address, or its status and text.
    std::string browse(std::string_view page, std::string form = "code={code}&state={state}");

    void answer_once(const std::string& path, std::string body);  // in place of the right answer
    int count(std::string_view path) const;                       // of requests
    bool accepts(std::string_view access_token) const;

private:
    std::string answer(const http::ServerRequest& request);
    std::string give_token(std::string_view form);

    mutable std::mutex mutex_;
    std::map<std::string, std::string> once_;
    std::vector<std::string> asked_;
    std::string code_, challenge_, access_ = "xoxb-0", refresh_;
    int given_ = 0;
    std::unique_ptr<http::Server> server_;
};

}  // namespace zelk::test
