#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "app/state/thread_state.h"

namespace zelk::app {

// The first address of a server on this machine that the text tells of, whole: "http://localhost:5173/docs".
std::string find_server_address(std::string_view text);

// What a task's commands and answers say of servers at work here. Only what is new is read.
class LocalServers {
public:
    void look(const ThreadState* thread);

    // "http://localhost:3000", the one that was spoken of last first.
    const std::vector<std::string>& offered() const { return offered_; }
    const std::string& latest() const { return latest_; }  // as find_server_address has it

private:
    struct Mention {
        size_t item;
        std::vector<std::string> servers;
        std::string address;
    };
    struct Open {  // may still grow
        size_t item, size;
    };
    void read(const ThreadState& thread, size_t item);
    void sum_up();

    std::string thread_;
    size_t seen_ = 0;
    std::vector<Open> open_;
    std::vector<Mention> mentions_;  // by their items
    std::vector<std::string> offered_;
    std::string latest_;
};

}  // namespace zelk::app
