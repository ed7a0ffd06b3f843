#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sessions/store/store.h"

namespace zelk::sessions {

struct RecoveredSession {
    std::string id;
    uint64_t turns{};            // as people count them
    bool permissions_dropped{};  // newer rules may have been lost: those that are left can't be trusted
    bool live_files_copied{};    // all of what its tools kept outside its folder
    std::string damage;          // where the reading ended, of a session that can't be read behind that
    struct Loss {
        uint64_t turn{};                // during which it was, as people count them
        uint64_t lines{};               // of the log; 0: what follows
        std::string type, blob;         // the item and what it needs
        std::string_view problem = {};  // "missing", "unreadable", "not the bytes its name records"
    };
    std::vector<Loss> losses;
};

// What a session's tools keep outside its own folder, for a copy of it. False: something stayed behind.
bool copy_live_files(SessionStore& store, std::string_view from, const std::string& to);

// Copies all that can be read of a session into a new one, also what stands behind damage, and changes
// nothing of the old one. `workspace`: of a session that can't say any more where it was. NotFound, Corrupt,
// UnsupportedVersion; InvalidForkPoint when not even one turn is left.
Result<RecoveredSession> recover_session(SessionStore& store, std::string_view id,
                                         std::string_view workspace);

}  // namespace zelk::sessions
