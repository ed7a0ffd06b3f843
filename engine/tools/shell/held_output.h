#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/sessions/open_session.h"

namespace zelk::tools::shell {

// All that a command printed, byte for byte and in the order in which it came, small in memory and in a file
// of the session from some size on.
class Replay {
public:
    explicit Replay(std::optional<sessions::BlobWriter> file = {}) : file_(std::move(file)) {}
    static Replay in(sessions::OpenSession* session);  // null: it isn't kept

    void add(bool to_stderr, std::string_view bytes);
    void lose();  // a part that was kept elsewhere is no longer there
    // What a reader of the output must know: not all of it is kept. Empty: it is.
    std::string_view loss() const { return loss_; }

    // Keeps it with the session. No handle when that can't be done.
    conversation::ReplayFile save(sessions::OpenSession& session);

private:
    void append(std::string_view bytes);

    std::optional<sessions::BlobWriter> file_;  // none: nobody could read it later
    std::string memory_;
    uint64_t size_ = 0;
    uint64_t looked_at_ = 0;  // the disk: as much was written then
    std::string_view loss_;   // nothing more is added
};

// What a command printed and nobody has read: its start and its end, however much there is between them.
class HeldOutput {
public:
    void add(std::string_view bytes);

    struct Text {
        std::string text;
        bool truncated{};
    };
    Text take();

private:
    std::string head_, tail_;  // the tail is cut when it has twice its size
    uint64_t total_ = 0;
};

}  // namespace zelk::tools::shell
