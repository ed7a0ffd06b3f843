#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/error.h"

namespace zelk::sessions {

// What a session's log says, one record a line. The words of the enumerations, in this order, are what the
// file holds.
enum class SessionRole { root, child };
enum class SessionHost { app, ask, acp, sdk, child };
enum class InterruptReason { cancel, failed, closed, crash };
enum class ChildOutcome { ok, failed, cancelled, interrupted, lost };
enum class SessionSettingKey : int {
    prefs,
    title,
    permissions,
    usage,
    workspace,
    language,
    client_prompt,
    tool_identities,
    moved_files,
    compaction_records,
    v1_source
};
inline constexpr size_t kSettingCount = 11;

std::string_view word(SessionRole role);
std::string_view word(SessionHost host);
std::string_view word(InterruptReason reason);
std::string_view word(ChildOutcome outcome);
std::string_view word(SessionSettingKey key);

// The payloads. A `json` is one finished JSON value and is copied as it is; `blobs` are the digests of the
// blobs that the record needs. A `turn` is filled in when the record is appended: leave it alone.
struct ForkOrigin {
    std::string id;
    uint64_t seq{};  // in that session's log: everything up to here was taken over
};
struct SessionCreated {
    std::string id, workspace;
    SessionRole role{};
    SessionHost host{};
    std::optional<std::string> parent;
    std::optional<ForkOrigin> forked_from;
};
struct TurnStarted {
    uint64_t turn{};
};
struct Item {
    std::string type;  // 1 to 32 of a-z 0-9 _
    std::string json;
    std::vector<std::string> blobs;
    uint64_t turn{};
};
struct Compacted {
    std::string json;
    std::optional<uint64_t> turn;
};
struct TurnCommitted {
    uint64_t turn{};
};
struct TurnInterrupted {
    InterruptReason reason{};
    uint64_t turn{};
};
struct SettingChanged {
    SessionSettingKey key{};
    std::string json;
    std::vector<std::string> blobs;
};
struct ChildSpawned {
    std::string child, work_id;
    std::optional<std::string> json;
};
struct ChildFinished {
    std::string child, work_id;
    ChildOutcome outcome{};
    std::optional<std::string> json;
};
struct Snapshot {
    uint64_t covers_seq{};
    std::string state_json;
    std::optional<uint64_t> compaction_offset;
};
struct Closed {};
struct InputImage {
    uint64_t id{};
    std::string path, media_type, snapshot_path, snapshot_sha256;
};
struct InputAccepted {
    uint64_t id{};
    std::string text;
    std::vector<std::string> blobs;
    std::vector<InputImage> images;
};
struct InputDelivered {
    uint64_t id{};
};
struct InputWithdrawn {
    uint64_t id{};
};
struct TurnCancelling {
    uint64_t turn{};
};

using Record = std::variant<SessionCreated, TurnStarted, Item, Compacted, TurnCommitted, TurnInterrupted,
                            SettingChanged, ChildSpawned, ChildFinished, Snapshot, Closed, InputAccepted,
                            InputDelivered, InputWithdrawn, TurnCancelling>;

std::string_view kind_word(const Record& record);  // "session_created"…
std::span<const std::string> blobs_of(const Record& record);

// The record of a line: its kind and its members as they stand after the header (log/line.h). A kind from a
// later version answers nothing; members that don't fit are BadBody.
Result<std::optional<Record>> read_record(std::string_view kind, std::string_view members);

// Appends the members, each with a comma before it.
void write_members(std::string& out, const Record& record);

}  // namespace zelk::sessions
