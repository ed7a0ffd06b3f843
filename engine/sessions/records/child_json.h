#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "engine/sessions/records/documents.h"

namespace zelk::sessions {

// What a parent's log keeps of a subagent, as the JSON of its records. By them a later process knows whom the
// session has, and what it still owes to the parent.

enum class ChildStarter { user, parent };
enum class ChildReportRule { final, every_turn, never };
struct RootRequests {    // what the person asked of the agent that all began with; no other words are theirs
    std::string intent;  // short, as a reviewer of calls reads it
    std::optional<Texts> messages{};
    bool complete{};  // these are all there were
};
struct ChildSpawn {                                    // of a piece of work, and who does it
    std::string agent, fingerprint, profile, purpose;  // fingerprint: 64 hexadecimal digits, of the request
    std::string replaces{};  // a piece of work that it goes on with: nobody hears of that one's end
    std::string call{};      // by which its parent gave it that work; empty: a person did
    ChildReportRule report{};
    ChildStarter by = ChildStarter::parent;
    std::optional<PermissionMode> permission_mode{};  // of its parent then; none: the next isn't known either
    RootRequests root{};
    std::optional<ProfileSnapshot> started_with{};  // of one with a profile
};
// At most 4,096 bytes: the messages go first, then all else that the person asked.
std::string child_spawn_json(const ChildSpawn& spawn);
// InvalidState: whatever of it is missing or wrong. One name is told even then, if it can be read.
Result<ChildSpawn> read_child_spawn(std::string_view json, std::string* agent = nullptr);

enum class ChildStop { user_stop, zelk_quit, user_close };
struct ChildFinish {
    std::string failure;                     // at most 256 bytes are kept
    bool report = true;                      // the parent is to hear of it
    ChildStarter by = ChildStarter::parent;  // who ended it
    std::optional<ChildStop> cause{};
    uint64_t unrun{};  // messages that were dropped
    bool closed{};     // it is gone for good
};
std::string child_finish_json(const ChildFinish& finish);
ChildFinish read_child_finish(std::string_view json);  // what can't be read is as it usually is
std::string_view word(ChildStop cause);

}  // namespace zelk::sessions
