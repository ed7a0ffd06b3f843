#pragma once
#include <functional>
#include <set>
#include <string>
#include <vector>

#include "base/error.h"
#include "base/json/json.h"
#include "engine/conversation/turn.h"

namespace zelk::sessions {

// Conversations as JSON, for other programs. (A session's log has turns as single items: item_json.h.)
//
// A turn record has grown over the years: `schema_version` says which members it has. It is written in the
// lowest schema that holds all of it, 10 to 14, or for `zelk session ID --json` in the one of the first
// versions' session files, 3: a turn's steps, files and steering messages only.

// Where the bytes of pictures go: not again to who has them (`known`, by digest), else into `beside`, else
// into the JSON.
struct PictureBytes {
    const std::set<std::string, std::less<>>* known = nullptr;
    std::vector<Shared>* beside = nullptr;
};
// Where a reader finds what doesn't stand in the JSON.
struct PictureSource {
    std::function<Result<std::string>(std::string_view digest)>
        read;  // NotFound: the picture has a digest only
    const std::vector<Shared>* beside = nullptr;
    size_t next = 0;  // of those beside
};
// How much of a turn the other side has already: the rest of each list is written, all else whole.
struct TurnPart {
    size_t steps{}, files{}, steering{};
    bool operator==(const TurnPart&) const = default;
};

// InvalidSessionFormat: the value breaks a rule that its readers rely on.
Result<std::string> turn_json(const TurnRecord& turn, const PictureBytes& pictures = {},
                              const TurnPart& had = {});
Result<std::string> first_schema_turn_json(const TurnRecord& turn);
Result<std::string> user_json(const UserContent& user, const PictureBytes& pictures = {});
Result<std::string> tool_calls_json(const std::vector<ToolCall>& calls);
Result<std::string> history_entry_json(const HistoryEntry& entry, const PictureBytes& pictures = {});

unsigned schema_of(const TurnRecord& turn);

// Back from there. Turns of every schema, 1 to 14, each with exactly its members. `first_schemas`: as session
// files of the first versions have them, 1 to 3, whose members may be missing or unknown.
//
// InvalidSessionFormat, with what is wrong as its text.
Result<TurnRecord> read_turn(json::Value stored, PictureSource& pictures, bool first_schemas = false,
                             const TurnPart& had = {});
Result<UserContent> read_user(json::Value stored, PictureSource& pictures, bool first_schemas = false);
Result<HistoryEntry> read_history_entry(json::Value stored, PictureSource& pictures,
                                        bool first_schemas = false);

}  // namespace zelk::sessions
