#pragma once
#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/files/folder.h"
#include "base/sync/deadline.h"
#include "engine/tui/control/control_key.h"

namespace zelk::tui {

// What another program wants of a session. Whose wait it answers is optional where the Op says so.
struct ControlCommand {
    enum class Op { answer_question, answer_approval, answer_recovery, send_prompt, quit } op{};
    enum class Decision { allow_once, allow_session, deny };
    std::string id;
    std::optional<std::string> wait_id{};
    std::optional<uint64_t> request_id{};  // of an approval
    bool with_call_id{};                   // never one of ours
    bool cancel{};                         // a question
    std::vector<std::string> answers{};    // one for each question
    Decision decision{};
    std::string text{};  // a prompt, or what is chosen about trouble with the model
    bool if_idle{};      // a prompt
    bool now{};          // to quit, whatever runs
};

// What came of it; no reason: it is done.
struct ControlOutcome {
    enum class Status { applied, rejected, busy } status{};
    std::string_view reason{};
};

// The folder by which other programs drive a session, ROOT/SESSION. They read there in wait.json what it
// waits for, put signed commands into inbox/ and find each one's answer in acks/. What wasn't done lies in
// rejected/.
class ControlFolder {
public:
    ControlFolder(std::string root, ControlKey key) : root_(std::move(root)), key_(std::move(key)) {}
    ~ControlFolder() { close(); }

    // Another session has a folder of its own. ControlDirUnsafe where others may write, errors of the system.
    Result<void> open(const std::string& session);
    void close();                                            // nobody waits any more
    const std::string& session() const { return session_; }  // empty: not open
    std::string inbox() const { return root_ + "/" + session_ + "/inbox"; }

    // Never twice the same, nor to be guessed: "3-5f0c2b9a71d4e683". A yes that was signed for another run
    // with the same key fits no wait of this one.
    std::string new_wait_id();
    uint64_t new_request_id() { return key_.next_request++; }
    // An object in JSON, which gets a signature as its last member; empty: it waits for nothing.
    void publish(std::string_view wait);

    void look();  // at the commands that have come, a few at a time
    // The next of them, by name; each once. One that can't be used is answered here, as soon as nobody writes
    // at it any more.
    std::optional<ControlCommand> next();
    void answer(const ControlCommand& command, ControlOutcome outcome);
    // When to look again: at once while there are more, later while somebody still writes, or a wait can't be
    // told, as on a full disk.
    Deadline next_look() const;
    static constexpr int64_t kRestMs = 200;

    const ControlKey& key() const { return key_; }

private:
    using Read = std::variant<std::monostate, std::string_view, ControlCommand>;  // gone, a fault, or that
    Read read(const std::string& file) const;
    bool rests(const std::string& file);
    enum class Seen { never, before, too_many };
    Seen see(const std::string& id);
    void acknowledge(std::string_view id, std::string_view op, ControlOutcome outcome) const;
    void put_away(const std::string& file, std::string_view reason) const;

    const std::string root_;
    ControlKey key_;
    std::string session_;
    Folder folder_, inbox_, acks_, rejected_;
    bool published_ = false;
    std::string untold_;  // a wait
    std::deque<std::string> found_;
    int left_{};          // of them, before others have their turn
    bool interrupted_{};  // more may have come since they were found
    struct State {
        int64_t size{}, changed_ns{}, since_ms{};
    };
    std::map<std::string, State> unfinished_;
};

// Of a session's folder: answers that nobody has fetched for a day, and what was rejected then.
void tidy_control_folder(const std::string& path);

// The folder as a flag names it, absolute. ControlDirUnsafe, NameTooLong.
Result<std::string> control_root(std::string_view named, const std::string& here);

}  // namespace zelk::tui
