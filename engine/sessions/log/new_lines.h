#pragma once
#include <cstdint>
#include <string>

#include "engine/sessions/log/line.h"
#include "engine/sessions/log/state.h"

namespace zelk::sessions {

// Lines for a log, numbered from where `state` stands and added up to it.
struct NewLines {
    SessionState state;
    uint64_t offset{};    // of the text in its file
    uint64_t fork_seq{};  // as apply() takes it
    std::string text;

    Result<void> add(const Record& record, uint64_t ts, uint32_t version = 1);
    Result<void> copy(const LogLine& line);  // of a kind that only later versions know
};

}  // namespace zelk::sessions
