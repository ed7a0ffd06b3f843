#pragma once
#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/net/http_server.h"

namespace zelk::test {

// Plays the services that make pictures and speech, and the one that has pictures for everybody.
class MediaServer {
public:
    MediaServer() {
        server_ = *http::Server::start(
            [this](const http::ServerRequest& request, http::Responder& out) { answer(request, out); });
    }
    std::string address() const { return "http://127.0.0.1:" + std::to_string(server_->port()); }

    std::string picture = "a picture";  // what is made, and what lies at /picture
    std::string last() const {          // target, key and body of the last request
        std::lock_guard lock(mutex_);
        return last_;
    }
    int asked() const { return asked_; }

private:
    void answer(const http::ServerRequest& request, http::Responder& out);

    mutable std::mutex mutex_;
    std::string last_;
    std::atomic<int> asked_ = 0;
    std::unique_ptr<http::Server> server_;
};

}  // namespace zelk::test
