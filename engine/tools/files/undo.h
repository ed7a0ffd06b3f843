#pragma once
#include <deque>
#include <mutex>
#include <optional>
#include <string>

#include "base/crypto/hash.h"
#include "base/error.h"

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
        enum class Kind { nothing, restored, deleted, failed } kind{};
        std::string path;
    };
    // Only over what the tool left: a file that somebody has changed since stays, and can be tried again.
    Undone undo(sessions::OpenSession* session);

private:
    struct Entry {
        std::string path;
        Digest left{};  // by the tool
        bool created{};
        std::string old, blob;  // one of them: a large text lies with the session
    };
    std::mutex mutex_;
    std::deque<Entry> entries_;
};

}  // namespace zelk::tools
