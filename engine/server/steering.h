#pragma once
#include <mutex>
#include <string>
#include <vector>

#include "base/net/json_rpc.h"

namespace zelk::server {

// Prompts that came while a turn ran, until the turn takes them in. Each is owed an answer at the turn's end.
class SteeringQueue {
public:
    struct Message {
        rpc::Id request;
        std::string text;
    };

    // EmptySteeringMessage, SteeringMessageTooLarge, SteeringQueueFull; SteeringNotActive: the turn takes
    // none any more.
    Result<void> add(Message message);
    bool withdraw(const rpc::Id& request);  // false: the turn has it already, or nobody knows it

    std::vector<Message> take();  // for the turn

    struct Left {
        std::vector<rpc::Id> taken_in, waiting;
    };
    Left close();  // whose requests wait for their answers; add() refuses from here on

private:
    std::mutex mutex_;
    bool open_ = true;
    std::vector<Message> waiting_;
    std::vector<rpc::Id> taken_in_;
};

}  // namespace zelk::server
