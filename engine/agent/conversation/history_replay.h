#pragma once
#include <string_view>
#include <vector>

#include "engine/conversation/turn.h"

namespace zelk::agent {

// The prompt of a turn that goes on with one that the end of its process cut off. It is stored like this;
// what the model reads instead depends on how far that turn had come.
inline constexpr std::string_view kUnfinishedTurn =
    "<session_resumed>\n"
    "zelk stopped before the previous turn finished, because it crashed or its window was closed. A "
    "tool that was running may have partly run. Check what finished, rerun only what is safe to "
    "repeat, and continue the previous request.\n"
    "</session_resumed>";

// The session's earlier turns as messages for the model: what it said and did, with a note where a turn was
// cut off, and a summary in place of what a compaction took. `goes_on`: the new turn continues the last one,
// which then gets no note that it was aborted.
std::vector<ModelMessage> replay_history(const History& history, bool goes_on);

// What the model reads in place of kUnfinishedTurn when that comes after these turns.
std::string_view resume_notice(const History& history);

// The turn's answer as the model reads it, with a word on what cut it short.
std::string last_reply(const conversation::Turn& turn);

}  // namespace zelk::agent
