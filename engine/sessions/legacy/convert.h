#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/sync/deadline.h"
#include "engine/sessions/store/recover.h"
#include "engine/sessions/store/store.h"

namespace zelk::sessions {

// What stays behind in the old folder, which is kept then.
struct LeftOutFile {
    enum class Cause { too_large, not_regular, unreadable, too_deep, unavailable } cause{};
    std::string file;  // its path in the folder
    uint64_t bytes{};
    std::string member;  // whose folder: the session, or a subagent of its
};
std::string left_out_reason(const LeftOutFile& file);  // "it can't be read"
// For who has just opened the session.
std::string left_out_notice(const std::string& id, const LeftOutFile& file);

struct ConvertedSession {
    bool already_there{};
    uint64_t turns{}, files{};
    std::vector<LeftOutFile> left_out;
};

// Whether a session's permission rules can be used.
using CheckRules = std::function<bool(std::string_view json)>;

// Makes a session of an earlier version one of today, with its subagents' sessions. Old folders go when all
// of them has arrived. Until the new session is whole and on disk nobody sees it, and the old one is
// untouched.
//
// SessionNotFound; SessionBusy: an earlier version works on it; InvalidSessionFormat, with a sentence for
// people; what the store fails with. `tell`: when it takes a while, a person may read that, once.
Result<ConvertedSession> convert_previous_layout_session(
    SessionStore& store, const std::string& id, const CheckRules& check_rules, Deadline lock_wait,
    const std::function<void(std::string_view)>& tell = {});

// Copies what can be read of a damaged one into a new session, as recover_session does, and changes nothing
// of the old one.
Result<RecoveredSession> recover_previous_layout_session(SessionStore& store, const std::string& id,
                                                         const CheckRules& check_rules);

}  // namespace zelk::sessions
