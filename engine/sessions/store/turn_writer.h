#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sessions/store/durable_session.h"

namespace zelk::sessions {

inline constexpr size_t kInlineBytes = 256 << 10;  // of an item's JSON; what is longer goes into a blob

// Writes one turn after the other into a session's log, items as they come. Items are ready JSON; big ones
// become blobs, and `{"$blob":"…"}` stands in their place (read_item_json undoes that).
class TurnWriter {
public:
    explicit TurnWriter(DurableSession& session) : session_(session) {}

    struct Opening {
        bool continues{}, extends{};        // an interrupted turn goes on; with what it had written
        unsigned crashes{};                 // how often it died so far
        std::vector<std::string> captures;  // JSON of the workspace captures
    };
    // The turn's number. One that still runs is superseded.
    Result<uint64_t> begin(const Opening& opening, std::vector<Item> items);

    // How many of the turn's steps are in the log already. A step's key is a hash of what doesn't change once
    // it is there (call ids and times). A step that was written and is now another one supersedes the turn:
    // then the same turn begins again and the answer is 0.
    Result<size_t> recorded(std::span<const uint64_t> step_keys);
    // Adds items, and notes that the steps with those keys are written with them.
    Result<void> add(std::vector<Item> items, std::span<const uint64_t> step_keys = {});

    Result<void> cancelling();                                    // the user asked for the end
    Result<void> commit(std::vector<Item> rest);                  // on disk when this returns
    Result<void> interrupt(bool failed, std::vector<Item> rest);  // the same

    struct Cut {  // what a compaction in the middle of a turn keeps of it
        std::optional<uint64_t> turn;
        uint64_t tool_steps{}, steering{};
    };
    Result<void> supersede(std::string_view reason, const std::optional<Cut>& cut = {});

private:
    DurableSession& session_;
    Opening opening_;
    std::vector<uint64_t> steps_;
};

// An item's JSON, fetched from its blob when it stands there.
Result<std::string> read_item_json(const DurableSession& session, const Item& item);

}  // namespace zelk::sessions
