#pragma once
#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "background/crew/roles.h"
#include "background/engine/unattended_run.h"
#include "base/error.h"
#include "base/files/file.h"
#include "base/json/json.h"

// One goal that goes from hand to hand: a value, and its file. What runs it stands in relay_leg.h.
namespace zelk::background {

struct RelayMate {  // as they were when the relay began
    std::string id, name;
    RoleKind kind{};
    std::string role, extra;  // a person's words on them
    std::optional<std::string> model;
};
enum class RelayPass : uint8_t { forward, fix, recheck };
struct RelayStep {
    size_t mate{};
    RelayPass pass{};
    bool operator==(const RelayStep&) const = default;
};
enum class LegVerdict : uint8_t { passed, no_verdict, blocked, failed, stopped };
struct RelayLeg {
    size_t mate{};
    RelayPass pass{};
    LegVerdict state{};
    uint64_t ms{};
    std::string note, problem, result;
    std::vector<std::string> files;
    std::vector<RunToolStep> tools;
    uint64_t tokens_in{}, tokens_out{};
};
struct RelayHandoff {  // the baton
    std::string from;
    RelayPass pass{};
    std::string note, problem;
    std::vector<std::string> files, trail;
};
struct CrewRelay {
    std::string id, goal, cwd;
    std::vector<std::string> attached;
    uint64_t created_ms{};
    std::vector<RelayMate> mates;
    std::vector<RelayLeg> legs;
    enum class State : uint8_t { running, done, stopped } state{};
    std::string reason;             // of a stopped one
    std::optional<RelayStep> step;  // that is run, or is to be run again
    std::deque<RelayStep> ahead;
    std::optional<RelayHandoff> handoff;
    bool interrupted{};  // its file said that it was running
};

// Takes the leg and goes on: to the next step, back to the maker, or to its end. `leg` is of `relay.step`.
void apply_leg(CrewRelay& relay, RelayLeg leg);

std::vector<const RelayLeg*> last_legs(const CrewRelay& relay);  // each mate's

// Of those whose roles change files, each once.
std::vector<std::string> relay_changed_files(const CrewRelay& relay);

std::string relay_json(const CrewRelay& relay);
std::optional<CrewRelay> relay_from_json(json::Value value);

struct RelaySummary {
    std::string id, title, label;
    uint64_t created_ms{};
};
RelaySummary relay_summary(const CrewRelay& relay);

// A leg of it runs as long as this lives: other windows see that, and don't take the relay for one that was
// cut off.
class RunningRelay {
public:
    explicit RunningRelay(const std::string& id);
    ~RunningRelay();
    RunningRelay(const RunningRelay&) = delete;
    RunningRelay& operator=(const RunningRelay&) = delete;
    bool elsewhere() const { return !lock_ && lock_.error() == "LockBusy"; }

private:
    Folder folder_;
    std::string name_;
    Result<FileLock> lock_ = fail("");
};

// Their files, in the crew's folder. Errors carry a sentence for people.
Result<void> save_relay(const CrewRelay& relay);
// Nothing: it is missing, damaged, or another's file. One that runs in another window is `running`.
std::optional<CrewRelay> load_relay(std::string_view id);
std::vector<CrewRelay> load_relays();  // the newest 200, the newest first

}  // namespace zelk::background
