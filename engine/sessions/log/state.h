#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/sessions/log/record.h"

namespace zelk::sessions {

struct ChildState {
    std::string id, work_id;
    std::optional<std::string> spawn_json, finish_json;
    std::optional<ChildOutcome> outcome;  // of the last time it finished
    uint64_t seq{};                       // of the last record about it
    bool open{};
};
struct OpenInput {                   // accepted, neither delivered nor withdrawn
    uint64_t id{}, seq{}, offset{};  // of its record
};

// What a log's records add up to: the answer to "where does this session stand?" without its conversation.
// Snapshots in the log carry it, so that a reader needs only what comes after the last one.
struct SessionState {
    std::optional<uint64_t> open_turn;
    bool cancelling{}, continues{};  // of the open turn; continues: it goes on with an earlier one
    uint64_t last_turn{}, committed{}, interrupted{}, continued{};
    std::optional<std::pair<uint64_t, InterruptReason>> last_interrupted;
    std::array<std::optional<std::string>, kSettingCount> settings;  // JSON, by SessionSettingKey
    std::vector<ChildState> children;
    std::optional<uint64_t> last_compaction_seq, compaction_offset;
    struct Inputs {
        uint64_t last_id{};
        std::vector<OpenInput> open;  // at most 256
    };
    std::optional<Inputs> inputs = Inputs{};  // none: not known any more
    std::optional<std::pair<uint64_t, uint64_t>> reports_from;

    uint64_t last_seq{};  // these two are not in snapshots
    bool closed{};

    const std::optional<std::string>& setting(SessionSettingKey key) const {
        return settings[static_cast<size_t>(key)];
    }
    // An item of that type makes its turn a continuation, or shows that somebody is at work here.
    static bool continues_turn(std::string_view item_type) { return item_type == "turn_continued"; }
    static bool shows_activity(std::string_view item_type) {
        return item_type == "user" || item_type == "assistant" || item_type == "steering";
    }

    uint64_t ended_turns() const;  // as people count them: a continued turn is one with its beginning
};

// Takes in the record with that number, whose line begins at `offset`. Children that a fork took over
// (`fork_seq` and before) stay with the session they belong to.
void apply(SessionState& state, const Record& record, uint64_t seq, uint64_t offset, uint64_t fork_seq = 0);

std::string state_json(const SessionState& state);

struct StoredState {
    SessionState state;
    bool counts_continued{};    // `continued` was there
    bool inputs_given_up{};     // they were unknown to its writer as well
    bool unreadable_reports{};  // reports_from had another shape
};
Result<StoredState> read_state(std::string_view json);  // BadBody

}  // namespace zelk::sessions
