#pragma once
#include <cstdint>
#include <string>

#include "base/error.h"

namespace zelk::background {

// One operation on the stored teammates by its words, as shells give it. What is empty counts as not given.
struct CrewRequest {
    std::string op;  // list, create, remove, pin, history, send
    std::string target{}, name{}, role{}, personality{}, workspace{}, model{}, message{};
    uint32_t avatar{};  // 0 to 3
    bool pinned{};
};
// Its answer as JSON. `send` keeps the message and answers with what a turn of that mate begins with: it
// starts none. Errors carry a sentence for people.
Result<std::string> run_crew_operation(const CrewRequest& request, int64_t now_ms);

}  // namespace zelk::background
