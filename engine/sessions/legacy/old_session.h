#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "base/files/folder.h"
#include "base/json/json.h"
#include "engine/conversation/turn.h"

namespace zelk::sessions {

// A session of an earlier version, in its folder sessions/<id>. Nothing writes these any more.
struct OldSession {
    std::string id, origin_workspace, workspace, language = "und", title;
    std::optional<ModelChoice> model;
    int64_t created_ms{}, updated_ms{};
    std::optional<uint64_t> turns;  // where its facts say that
    bool child{};                   // a subagent's
    enum class Layout { events, event_log_v1, single_file } layout{};
};

struct OldCompaction {
    CompactedSummary summary;
    std::optional<size_t> keep_turn;  // among the session's turns; none: only what came after it
    size_t keep_steps{}, keep_steering{};
};
struct OldRules {  // the session's permissions, where they stand in its log
    std::string json;
};
struct OldEntry {
    std::variant<Turn, OldCompaction, OldRules> what;
    int64_t at_ms{};
    bool open{};  // its process ended first: it may be gone on with
};

// "session.json can't be read in any format this zelk knows (…)"
std::unexpected<Error> no_format(std::string_view why);

// What stands in `session.json`. NotFound: the folder holds no session.
// InvalidSessionFormat comes with a sentence for people: "session.json names another session".
Result<OldSession> read_old_session(const Folder& folder, const std::string& id);

// What lists showed of it, where its facts hold no title.
struct OldDisplay {
    std::string title, preview;
};
std::optional<OldDisplay> read_old_display(const Folder& folder);

// Nobody but its owner may have written what a session is made from: else InvalidSessionFormat, with the
// command that mends it. `member`: it is a subagent's of the session that people know.
Result<void> check_only_owner_writes(const Folder& folder, std::string_view id, bool member = false);

// Why a session's permission rules can't be used, for people. `logged`: they stand in its log.
std::string unusable_rules(const Result<std::string>& rules, bool logged = false);

// Its conversation in order; a compaction comes behind the turn in which it was made. Results have their
// preview as output, and the handle of the file that has all of it. When something is wrong, all before it
// was received.
Result<void> read_old_turns(const Folder& folder, const OldSession& session,
                            const std::function<Result<void>(OldEntry)>& receive);

// What a turn had when it was cut off, of a stored recovery checkpoint.
Result<Turn> read_checkpoint_turn(json::Value checkpoint);

}  // namespace zelk::sessions
