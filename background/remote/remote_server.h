#pragma once
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "background/remote/remote_routes.h"

// Lets a phone, or a program elsewhere, drive this computer: a small HTTP server that speaks JSON.
namespace zelk::background {

class RemoteServer {
public:
    explicit RemoteServer(AppStore& store) : store_(store), routes_(store, tunnel) {}

    // Nothing happens while it runs already. The error's text is a sentence for people.
    Result<void> start(uint16_t port, const std::string& host = "0.0.0.0");
    bool stop();  // what it is being asked goes on; false: it didn't run
    bool is_running() const;
    uint16_t port() const;  // the one it got where 0 was asked for; 0: it doesn't run

    Tunnel tunnel;

private:
    AppStore& store_;
    RemoteRoutes routes_;
    mutable std::mutex mutex_;
    std::unique_ptr<http::Server> server_;
    std::vector<std::unique_ptr<http::Server>> ending_;  // which still answer somebody
};

uint16_t remote_port(const AppStore& store);

// The link that a phone is paired by, with a new credential of its own.
Result<std::string> make_pair_link(const RemoteServer& server, uint16_t port);

}  // namespace zelk::background
