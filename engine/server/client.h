#pragma once
#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include "base/net/json_rpc.h"

namespace zelk::server {

// The program at the other end, as far as we speak to it. Any thread may call; lines never mix.
class Client {
public:
    explicit Client(int output) : output_(output) {}

    Result<void> reply(const rpc::Id& id, std::string_view result);
    Result<void> refuse(const rpc::Id& id, const rpc::ErrorBody& error);
    Result<void> update(std::string_view session_id, std::string_view update);  // a session/update
    Result<void> write(std::string_view lines);                                 // finished ones

    // Sends a request and waits for its answer. When `cancel` or the deadline comes first, the client is told
    // to forget the request: Cancelled, Timeout. TooManyRequests while 32 are open. The parameters may speak
    // of the request's number. `late` hears what the client answers all the same, on the reader's thread.
    using Params = std::function<std::string(int64_t number)>;
    using Late = std::function<void(const rpc::Frame&)>;
    Result<rpc::Frame> ask(std::string_view method, const Params& params, const Cancel& cancel,
                           Deadline until = {}, Late late = {});
    Result<rpc::Frame> ask(std::string_view method, std::string_view params, const Cancel& cancel,
                           Late late) {
        return ask(method, [&](int64_t) { return std::string(params); }, cancel, {}, std::move(late));
    }
    void deliver(rpc::Frame answer);
    void fail_request(const rpc::Id& id, const rpc::ErrorBody& why);  // of ours, whose answer can't be read

    // Nothing more comes from the client: it may still read for a while, but nobody waits for that long.
    void input_ended() { input_ended_.request(); }
    const Cancel& left() const { return input_ended_; }  // requested then
    const Cancel& gone() const { return gone_; }         // requested once nothing can be written any more

private:
    Cancel input_ended_, gone_;
    const int output_;
    std::mutex writing_;
    rpc::PendingCalls calls_;
    std::atomic<int> open_{0};
    std::mutex late_mutex_;
    std::map<int64_t, Late> late_;  // by the request's number
};

// For work that is of use to nobody once the client has left: requested then, or with `cancel`.
class UntilLeft {
public:
    UntilLeft(const Client& client, const Cancel& cancel)
        : stop(cancel.child()), on_left_(client.left(), [work = stop] { work.request(); }) {}
    const Cancel stop;

private:
    const Cancel::Callback on_left_;
};

std::string update_params(std::string_view session_id, std::string_view update);

}  // namespace zelk::server
