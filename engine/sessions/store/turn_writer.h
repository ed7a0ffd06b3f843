#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sessions/store/durable_session.h"

namespace zelk::sessions {

inline constexpr size_t kInlineBytes = 256 << 10;  // of an item's JSON; what is longer goes into a blob

// Writes one turn after the other into a session's log: its items as they come, and records that belong
// beside them (InputDelivered). An item's long JSON becomes a blob, and `{"$blob":"…"}` stands in its place
// (fetch_item_json undoes that). What the log holds already is its caller's business (OpenSession).
class TurnWriter {
public:
    explicit TurnWriter(DurableSession& session) : session_(session) {}

    struct Opening {
        bool continues{}, extends{};        // an interrupted turn goes on; with what it had written
        unsigned crashes{};                 // how often it died so far
        std::vector<std::string> captures;  // JSON of the workspace captures
    };
    // The turn's number. One that still runs is superseded.
    Result<uint64_t> begin(const Opening& opening, std::vector<Record> records);
    Result<void> add(std::vector<Record> records);

    Result<void> commit(std::vector<Record> rest);                  // on disk when this returns
    Result<void> interrupt(bool failed, std::vector<Record> rest);  // the same

    // Readers leave the turn out from now on: another one takes its place.
    Result<void> supersede(std::string_view reason);

private:
    DurableSession& session_;
};

// Moves the items' long JSON into blobs.
Result<void> shorten_items(const PutBlob& put_blob, std::vector<Record>& records);

// Puts an item's JSON in the place of a reference to its blob.
Result<void> fetch_item_json(const ReadBlob& read_blob, Item& item);

}  // namespace zelk::sessions
