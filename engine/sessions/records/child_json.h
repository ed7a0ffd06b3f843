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
struct ChildSpawn {                                    // of a piece of work, and who does it
    std::string agent, fingerprint, profile, purpose;  // fingerprint: 64 hexadecimal digits, of the request
    std::string replaces{};  // a piece of work that it goes on with: nobody hears of that one's end
    ChildReportRule report{};
    ChildStarter by = ChildStarter::parent;
    PermissionMode permission_mode{};
    std::optional<ProfileSnapshot> started_with{};
};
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
