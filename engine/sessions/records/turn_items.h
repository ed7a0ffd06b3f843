#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "base/error.h"
#include "engine/conversation/turn.h"
#include "engine/sessions/log/record.h"

namespace zelk::sessions {

// How much of a turn the log has. Its lists only grow, so counts say it all; a step has a key as well, a hash
// of what doesn't change once it is there.
struct WrittenTurn {
    std::vector<uint64_t> steps;
    std::vector<uint64_t> context_notes, model_calls;  // after how many steps each stands
    size_t steering{}, mcp_bridge_calls{};
    bool effort{}, runtime_context{}, toolbox_menu{}, toolbox_noted{};
    std::string running;  // the calls that were noted as running, or the text
};
WrittenTurn all_of(const Turn& turn);
bool goes_on_from(const Turn& turn, const WrittenTurn& written);
// The same turn without its first steps and steering messages, as a compaction leaves it.
WrittenTurn without_start(const WrittenTurn& written, size_t steps, size_t steering);

// Puts what a result holds in full into the session's blobs and fills in its handles and its preview.
using SaveResult = std::function<Result<void>(ToolResult&)>;

// The records for a turn's prompt, for what it has and `written` hasn't (which is then up to date), and for
// its end. An item that can't be stored is InvalidConversationEvent, and nothing counts as written.
Result<std::vector<Record>> prompt_records(const UserContent& prompt);
Result<std::vector<Record>> new_records(const Turn& turn, WrittenTurn& written, const SaveResult& save);
Result<std::vector<Record>> ending_records(const Turn& turn, WrittenTurn& written, const SaveResult& save);

}  // namespace zelk::sessions
