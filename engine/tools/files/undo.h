#pragma once
#include <deque>
#include <mutex>
#include <optional>
#include <string>

#include "base/error.h"
#include "engine/conversation/choices.h"
#include "engine/tools/files/file_mark.h"

namespace zelk::sessions {
class OpenSession;
}

namespace zelk::tools {

struct PreparedChange;

// What an agent's file tools have changed, so that its person can take it back, the last one first. Any
// thread.
class FileChanges {
public:
    // What the file holds now, before that change; empty where it is new. Kept with it once it was made.
    using Old = std::optional<std::string>;
    static Old read_old(const PreparedChange& change);
    void note(const PreparedChange& made, Old old, sessions::OpenSession* session);

    struct Undone {
        enum class Kind { nothing, restored, deleted, changed, failed } kind{};
        std::string path;
    };
    // Only over what the tool left: a file that somebody has changed since stays. The next time it is the
    // change before, however this one went.
    Undone undo(sessions::OpenSession* session);

    // What hooks make of a file belongs to the change: ask before they run, and tell afterwards.
    Texts as_left() const;
    void take_as_left(const Texts& left_before);

private:
    struct Entry {
        std::string path;
        FileMark left;  // by the tool
        bool created{};
        std::optional<mode_t> rights{};
        std::string old, blob;  // one of them: a large text lies with the session
    };
    mutable std::mutex mutex_;
    std::deque<Entry> entries_;
};

}  // namespace zelk::tools
