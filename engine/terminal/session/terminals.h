#pragma once
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "engine/terminal/session/authority.h"
#include "engine/terminal/session/disk.h"
#include "engine/terminal/session/failure.h"
#include "engine/terminal/session/journal.h"
#include "engine/terminal/session/live_terminal.h"

namespace zelk::terminal {

// What is asked of a terminal, and by whom.
struct Request {
    Operation action{};
    std::string session_id{};
    Claim claim{};

    RawCursor cursor{};  // of read
    struct Input {
        enum class Kind { text, keys, controls, paste } kind{};
        std::string bytes{};
    };
    std::optional<Input> input{};  // of write
    // Who types must hold the terminal: takes it, or has it already; or gives it back.
    enum class Lease { take, have, give_back } lease{};
    LiveTerminal::Condition until{};  // of wait
    uint64_t ceiling_ms{};
    Dimensions dimensions{};                                                  // of resize
    enum class Signal { hangup, interrupt, quit, terminate, kill } signal{};  // of signal
    bool kills{};                                                             // close: what still runs there
    std::optional<Lifecycle> only{};                                          // of list
};

struct Outcome {  // of wait
    enum class Kind { started, condition_met, safety_ceiling, cancelled, exited, signal } kind{};
    uint32_t value{};
};
struct Answer {
    TerminalRecord session{};
    uint16_t next_actions{};
    OutputPiece output{};  // of read
    std::optional<LiveTerminal::Picture> screen{};
    uint64_t accepted_bytes{};
    Outcome outcome{};
    std::vector<TerminalRecord> sessions{};  // of list
};
using Reply = std::variant<Answer, Failure>;

// The terminals of one agent's session, for both of their sides: the agent and its person. Those that this
// process started run here; of others it has the files, and refuses what needs a program. Any thread.
class Terminals {
public:
    // `owner`: the folder of the session's own, beside those of others. Errors of files.
    static Result<std::shared_ptr<Terminals>> open(const Folder& owner, Principal principal);

    struct Start {
        std::string id{}, shell{}, cwd{}, command{};
        std::optional<uint64_t> timeout_ms{};
        Dimensions dimensions{};
        bool tmux{};
    };
    // A terminal for a program that the caller runs. UnsupportedBackend, InvalidDimensions, PtyUnavailable,
    // and errors of files.
    Result<std::shared_ptr<LiveTerminal>> start(Start start);

    // What each side presents for that terminal; the person's is made when it is first asked for.
    Result<Claim> claim(std::string_view id, Actor actor);

    Reply run(const Request& request, const Cancel& cancel = Cancel::never());

    const Folder& state() const { return disk_->state(); }

private:
    Terminals(std::shared_ptr<Disk> disk, Folder proofs, Principal principal)
        : disk_(std::move(disk)), proofs_(std::move(proofs)), principal_(std::move(principal)) {}
    struct Running {
        std::weak_ptr<LiveTerminal> terminal;
        std::shared_ptr<const Authority> authority;
    };
    Running find(std::string_view id) const;
    Result<void> side_of(const Claim& claim) const;
    Result<Answer> carry_out(const Request& request, const Cancel& cancel);
    Result<Answer> use(const Request& request, LiveTerminal& live, const Cancel& cancel);
    Result<Answer> look_back(const Request& request);
    Result<Authority> authority_of(const TerminalRecord& record) const;
    Result<Answer> list(const Request& request);

    const std::shared_ptr<Disk> disk_;
    const Folder proofs_;
    const Principal principal_;
    mutable std::mutex mutex_;
    std::map<std::string, Running, std::less<>> live_;
};

// InvalidSessionId, InvalidRawCursor, InvalidWritePayload, InvalidReturnCondition, InvalidWaitCeiling,
// InvalidDimensions, MissingTerminalAuthority
Result<void> check_request(const Request& request);

}  // namespace zelk::terminal
