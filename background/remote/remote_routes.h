#pragma once
#include <atomic>
#include <functional>
#include <string>

#include "background/remote/failed_logins.h"
#include "background/remote/tunnel.h"
#include "background/store/app_store.h"
#include "base/net/http_server.h"

namespace zelk::background {

// What the server answers, and to whom. Without a credential there are its health and the login; what starts
// work on this computer needs the person's leave besides (`remote_control`). On any thread.
class RemoteRoutes {
public:
    RemoteRoutes(AppStore& store, const Tunnel& tunnel) : store_(store), tunnel_(tunnel) {}
    bool admits(const http::ServerRequest& head, http::Responder& out);  // false: it has had its answer
    void answer(const http::ServerRequest& request, http::Responder& out);
    static void refuse(int status, http::Responder& out);  // what never became a request

private:
    struct Answer {
        int status;
        std::string body;  // JSON; empty: none
    };
    static void reply(const http::ServerRequest& request, http::Responder& out, const Answer& answer);
    static Answer problem(int status, std::string_view message);
    static Answer too_many_logins();
    std::string caller(const http::ServerRequest& request) const;
    bool may_control() const;

    Answer find(const http::ServerRequest& request, const Cancel& stop);
    Answer log_in(const http::ServerRequest& request);
    Answer tell_status();
    Answer start_task(const http::ServerRequest& request, const Cancel& stop);
    Answer send_message(const http::ServerRequest& request, const Cancel& stop);
    Answer trigger_tide(const http::ServerRequest& request, const Cancel& stop);
    Answer control(const http::ServerRequest& request);
    // What an agent says in the end. Only some work at a time.
    Result<std::string> work(const std::function<Result<std::string>()>& run);
    Result<std::string> ask(const std::string& prompt, const std::string& folder, const Cancel& stop);

    AppStore& store_;
    const Tunnel& tunnel_;
    FailedLogins failed_logins_;
    std::atomic<int> running_{0};
};

constexpr size_t kRemoteConnections = 16;

}  // namespace zelk::background
