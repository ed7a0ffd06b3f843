#pragma once
#include <cstdint>
#include <optional>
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
    // Another log's line as it is, but for its number. `record`: what it says; none: only later versions
    // know.
    Result<void> copy(const LogLine& line, const Record* record = nullptr);
};

// For lines that are put together again behind missing ones.
std::optional<uint64_t> turn_of(const Record& record);  // that must be open for it; none: any or none
bool is_of_lost_input(const SessionState& state, const Record& record);

}  // namespace zelk::sessions
