#pragma once
#include <functional>
#include <string>

#include "engine/sessions/store/store.h"

namespace zelk::sessions {

struct CheckupOptions {
    bool deep{};                      // reads every blob, too
    std::function<bool()> stop = {};  // asked again and again
};
struct Checkup {
    bool reads{};         // its log, to the end, as a resume does
    bool cut_short{};     // by `stop`: nothing was wrong until there
    size_t lost_parts{};  // pictures and long texts that it names and that aren't there
};
Checkup check_session(SessionStore& store, const std::string& id, const CheckupOptions& options);

// Whether sessions can be saved now: it writes a small file beside them. Where there are none yet, nothing is
// made, and nothing is wrong.
Result<void> try_to_save(SessionStore& store);

// What tools of a session kept outside its own folder (SessionStore::live_folder), and which stayed when the
// session went. What is younger than a day stays, and so does all of which it isn't sure.
struct OrphanFolders {
    size_t removable{}, removed{}, not_removed{};
};
// With `remove` they go, until `stop`. The error is that of the folder that holds them.
Result<OrphanFolders> look_for_orphans(SessionStore& store, int64_t now_ms, bool remove,
                                       const std::function<bool()>& stop);

}  // namespace zelk::sessions
