#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/folder.h"
#include "engine/sessions/store/store.h"

namespace zelk::sessions {

Result<Folder> old_sessions(const SessionStore& store);  // where earlier versions kept theirs
bool is_old_id(std::string_view name);                   // of a folder there
// The store has it, or had it: what was deleted there doesn't come back from its old folder.
bool is_known(SessionStore& store, const std::string& id);

// Whether that folder, which the caller has locked, holds exactly what was converted, and all of it was.
bool all_has_arrived(SessionStore& store, const std::string& id, const Folder& folder);

// An old folder of which all has arrived is gone for everybody at once; what can't be removed goes the next
// time.
void retire_old_folder(const SessionStore& store, const std::string& id);

// Old folders whose process was killed before they went. One goes when it holds exactly what was converted,
// and nobody works on it.
void sweep_old_folders(SessionStore& store);

// Subagents' old folders that stay where they are: no session leads to them any more, or not all of them was
// converted.
struct KeptFolder {
    std::string id, reason;
};
// Until `stop` says so; `complete` is false then.
Result<std::vector<KeptFolder>> list_kept_folders(SessionStore& store, bool& complete,
                                                  const std::function<bool()>& stop = {});

// Old folders of converted sessions that stay because of files which weren't taken over.
size_t count_left_out_folders(SessionStore& store, const std::function<bool()>& stop);

}  // namespace zelk::sessions
