#pragma once
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <variant>

#include "base/sync/thread.h"
#include "engine/server/client.h"

namespace zelk::server {

// An id as a parameter names it: an integer, a text or null; absent for anything else.
rpc::Id request_id(json::Value value);

// What the client sends, in its order. A thread of its own reads ahead: answers to our requests reach those
// who wait for them, and a request that takes long can be taken back, while the requests' thread is busy.
class RequestQueue {
public:
    RequestQueue(int input, Client& client) : input_(input), client_(client) {}
    ~RequestQueue();
    Result<void> start();

    struct Incoming {
        rpc::Frame frame;  // a request or a notification
        Cancel cancel;     // requested when the client takes the request back
    };
    // The next one, or nothing after the end. The last one counts as done with this call. What can't be read
    // is answered on the way, and work that was posted is done.
    std::optional<Incoming> next();
    // The request that next() answered last goes on beside those that follow: the client can take it back as
    // long as its session has no other one like it.
    void keep();

    // Nothing more is read, and what waits isn't begun any more; any thread.
    void end();

    void post(std::function<void()> work);  // for the thread that calls next()

private:
    using Item = std::variant<rpc::Frame, std::string, std::function<void()>>;  // the text: an answer
    void read();
    void push(Item item, size_t bytes);
    void take_back(const rpc::Frame& notification);

    const int input_;
    Client& client_;
    Cancel stop_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<std::pair<Item, size_t>> items_;
    size_t bytes_ = 0;  // of the lines that wait
    bool ended_ = false;
    struct Handled {
        rpc::Id id;
        std::string session_id;  // of those that session/cancel can end
        std::optional<Cancel> cancel;
    } handled_;
    std::map<std::string, Handled> kept_;  // by session
    Thread reader_;
};

}  // namespace zelk::server
