#pragma once
#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include "engine/conversation/choices.h"
#include "engine/tools/files/file_mark.h"

namespace zelk::tools {

struct PreparedChange;

// What files held when an agent last read or wrote them: who writes one anew from memory would undo what
// somebody has changed since. Any thread.
class SeenFiles {
public:
    void read(const std::string& path, std::string_view content);
    void forget(const std::string& path);
    // An earlier process read or wrote the file, and was done then. Nothing new where this one has.
    void recall(const std::string& path, int64_t at_ms);
    // The change was made. Who edits a file needn't have seen what else is new there.
    void wrote(const PreparedChange& change, bool edit);
    // Whether the file holds something else than the agent knows. Never of one that it hasn't seen.
    bool has_changed(const PreparedChange& change) const;

    // Hooks belong to the work, and may format what it left: ask before they run, and tell afterwards.
    Texts as_known() const;
    void take_as_left(const Texts& known_before);

private:
    std::map<std::string, FileMark> all() const;

    mutable std::mutex mutex_;
    std::map<std::string, FileMark> files_;
};

}  // namespace zelk::tools
