#pragma once
#include <cstdint>
#include <map>
#include <mutex>
#include <string>

#include "engine/agent/moments.h"
#include "engine/server/client.h"

namespace zelk::server {

// Tells a client that asked for it all that an agent does, as `libzelk/hook` notifications: turns, steps,
// requests, calls, and whom they wait for. Any thread; records leave in the order of their times.
class EventRecords {
public:
    struct Whose {
        std::string session_id, root_id, parent_id;  // the last one: of a subagent
    };
    EventRecords(Client& client, Whose whose, bool with_content)
        : client_(client), whose_(std::move(whose)), with_content_(with_content) {}

    void hear(const agent::Moment& moment);

private:
    struct Record;
    void begin_turn(std::string_view work);
    void write(const Record& record, const agent::Moment& moment);
    uint64_t begin_wait(const void* what);

    Client& client_;
    const Whose whose_;
    const bool with_content_;

    std::mutex mutex_;  // also around what is sent
    std::string execution_id_, work_id_;
    uint64_t step_ = 0, operations_ = 0;
    bool admitted_ = false, begun_ = false;   // the request that runs, and its answer
    std::map<const void*, uint64_t> waits_;   // by what is asked
    std::map<std::string, uint64_t> leaves_;  // by the call
    std::map<uint64_t, uint64_t> server_calls_;
};

}  // namespace zelk::server
