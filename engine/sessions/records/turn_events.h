#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sessions/records/turn_json.h"
#include "engine/sessions/records/turn_route.h"

namespace zelk::sessions {

// What changes in a session, told to a program that keeps its record. Each event has a number, and stands in
// a batch: {"sessionId":…,"events":[{"v":1,"seq":7,"turn":2,"type":…,"data":…}],"barrier":true}. With a
// barrier the session waits until the program has confirmed everything up to there.

struct TurnEvent {
    std::string_view type;
    unsigned version = 1;
    std::string data;  // JSON; empty: none
    std::string more;  // members behind it, each with its comma
    bool barrier{};
};
struct EventCursor {  // the next event's number, and the turn that it belongs to
    uint64_t seq = 1, turn = 1;
};
std::string event_batch(std::string_view session_id, const EventCursor& cursor, const TurnEvent& event);

// A turn that is still open: all that another process needs to go on with it.
struct TurnProgress {
    enum class Cause {  // why it stands still, or would if the process died now
        network_interrupted,
        connectivity_lost,
        response_interrupted,
        provider_stream_timeout,
        provider_unavailable,
        rate_limited,
        authentication,
        request_limit_reached,
        compaction_prepared
    } cause = Cause::response_interrupted;
    enum class Action {  // what goes on next
        retrying_request,
        continuing_response,
        regenerating_tool,
        continuing_after_tool,
        reconciling_tool,
        waiting_for_connectivity,
        checking_liveness,
        paused,
        delivering_response
    } action{};
    enum class Calls { none, proven_unexecuted, confirmed, uncertain } calls{};

    uint64_t number{};
    const UserContent* user = nullptr;
    std::string_view answer;  // its start
    const TurnRecord* record = nullptr;
    TurnRoute route;
    uint64_t most_tries{}, tries{};  // requests to the model; 0: no limit
    bool trying{};                   // one of them is on its way

    // Goes on from an event that had that much of the turn.
    struct After {
        uint64_t seq{};
        TurnPart had;
    };
    std::optional<After> after;
    uint64_t steps{};  // of the whole turn
    Texts inputs;      // accepted ones that it has read
};

using KnownPictures = std::set<std::string, std::less<>>;

// InvalidSessionFormat; InvalidDurableField: it goes on from what isn't there; JournalTooLarge: a history of
// more than 1024 entries.
Result<TurnEvent> progress_event(const TurnProgress& progress, const EventCursor& cursor,
                                 const KnownPictures& known);
Result<TurnEvent> committed_event(const HistoryEntry& entry, const KnownPictures& known);
Result<TurnEvent> history_event(const History& history, const KnownPictures& known);
Result<TurnEvent> calls_event(const std::vector<ToolCall>& calls, bool barrier);
Result<TurnEvent> result_event(const ToolResult& result, const KnownPictures& known);
TurnEvent input_event(uint64_t id, std::string_view text, bool follow_up);
TurnEvent withdrawn_event(uint64_t id);
TurnEvent resumed_event(unsigned crashes);

}  // namespace zelk::sessions
