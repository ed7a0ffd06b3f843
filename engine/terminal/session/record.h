#pragma once
#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/crypto/hash.h"
#include "base/error.h"
#include "base/files/folder.h"

namespace zelk::terminal {

// What a terminal's process keeps of it on disk, and what others learn of it by. Each terminal has its own
// files in the folder of the session that owns it; only the process that runs a terminal changes them.

// A place in all that a terminal has printed. Segment 0 names none.
struct RawCursor {
    uint64_t segment = 1, offset = 0;
    auto operator<=>(const RawCursor&) const = default;
};
struct CursorRange {  // without its end
    RawCursor start, end;
    bool operator==(const CursorRange&) const = default;
};

struct RawGap {  // output that isn't kept
    RawCursor missing_from, available_from;
    bool operator==(const RawGap&) const = default;
};

enum class Lifecycle { starting, running, exited, lost, closed };
inline bool is_live(Lifecycle lifecycle) { return lifecycle <= Lifecycle::running; }

enum class AttentionMode { background, agent_wait, user_takeover };
enum class LeaseHolder { none, human, agent };
struct Attention {
    AttentionMode attention{};
    LeaseHolder write_lease{};
    bool operator==(const Attention&) const = default;
};

struct Dimensions {
    uint16_t rows = 24, columns = 80;
    bool operator==(const Dimensions&) const = default;
};

struct JournalFile {  // holds exactly the bytes of its range
    uint64_t file_id{};
    CursorRange range{};
    uint64_t payload_bytes{};
    Digest checksum{};
};

enum class NoScreen {
    missing,
    corrupt,
    unsupported_schema,
    retention_evicted,
    raw_gap,
    resize_uncheckpointed
};
struct ScreenRecovery {
    std::optional<NoScreen> unavailable = NoScreen::missing;
    uint16_t engine_schema_revision{};
    RawCursor applied_cursor{};
    uint32_t payload_len{};
    Digest checksum{};
};

struct Termination {
    bool by_signal{};
    uint32_t value{};  // exit status or signal
};

struct AuthorityGeneration {  // rises when somebody else gets the terminal
    uint64_t value = 1;
    auto operator<=>(const AuthorityGeneration&) const = default;
};

struct TerminalRecord {
    std::string session_id{}, owner_session_id{};
    std::string host_identity{};     // of the process that runs it
    std::string backend_identity{};  // the same with its number: see host_token()
    std::string shell{}, cwd{}, command{};
    std::optional<uint64_t> timeout_ms{};
    std::optional<int64_t> timeout_at_ms{};
    bool timed_out{};
    std::string backend = "native";
    Lifecycle lifecycle{};
    Attention attention{};
    Dimensions dimensions{};
    std::optional<std::string> pid{}, process_token{}, takeover_owner_pid{}, takeover_owner_process_token{};
    RawCursor output_cursor{}, available_from{};
    std::optional<RawGap> raw_gap{};
    bool raw_replay_exact = true;  // from its start, the output makes the screen
    ScreenRecovery screen_recovery{};
    uint64_t checkpoint_payload_bytes{}, journal_payload_bytes{};
    std::vector<JournalFile> journal_files{};  // the oldest first
    uint64_t journal_cleanup_through{}, checkpoint_generation{};
    std::optional<uint64_t> checkpoint_cleanup_generation{};
    uint64_t next_event_id = 1, acknowledged_event_id{}, event_gap_through{}, event_cleanup_through{};
    uint16_t monitor_count{};
    AuthorityGeneration authority_generation{};
    bool authority_revoked{};
    std::optional<Termination> termination{};
    int64_t created_at_ms{}, updated_at_ms{};
};

inline constexpr uint64_t kMostOfOne = 64ull << 20;  // bytes on disk, of one terminal
inline constexpr uint64_t kJournalFile = 1 << 20;    // a full one

// Ids of terminals and of the sessions that own them, as they stand in file names.
bool is_terminal_id(std::string_view id);

// Whether its fields agree with one another: InvalidTerminalRecord. Checked before each write and after each
// reading.
Result<void> check_record(const TerminalRecord& record);

std::string record_name(std::string_view id);                         // "record-ID.json"
std::optional<std::string> id_of_record(std::string_view file_name);  // none: another file

// `sync`: also safe from a power failure when it returns. InvalidTerminalRecord, and errors of files.
Result<void> write_record(const Folder& state, const TerminalRecord& record, bool sync = true);
// TerminalRecordNotFound, TerminalRecordTooLarge, UnsupportedTerminalSchema, InvalidTerminalRecord
Result<TerminalRecord> read_record(const Folder& state, std::string_view id);

// "zelk-process-v1/NONCE/PID/IDENTITY" of this process, and whether the process that it names still runs.
// None: nobody can tell.
std::string host_token();
std::optional<bool> host_runs(std::string_view token);

}  // namespace zelk::terminal
