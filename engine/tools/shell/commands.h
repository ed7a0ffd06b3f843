#pragma once
#include <memory>
#include <optional>
#include <string>

#include "engine/policy/action.h"
#include "engine/tools/remote/places.h"
#include "engine/tools/shell/jobs.h"

namespace zelk::terminal {
class LiveTerminal;
}

namespace zelk::tools {
class CommandBridge;
struct ToolContext;
struct Workshop;
}  // namespace zelk::tools

namespace zelk::tools::shell {

class LoginShell;

// A command as it was judged, and all that it needs to run: once, or again and again.
struct Order {
    policy::CommandAction action;
    // Of the start-up files that the approval was given for; none: nobody was asked.
    std::optional<uint64_t> approved_generation{};
    std::string session_id{}, parent_id{}, agent_name{};  // the last two: as the call's context has them
    std::string call_id{};                                // of the agent's
    std::optional<uint64_t> limit_ms{};
    std::shared_ptr<terminal::LiveTerminal> terminal{};
    uint64_t turn{};
    Job::Listener sink{};          // gets all that it prints, in place of calls
    std::function<void()> over{};  // told once it has ended, on its thread
    std::optional<remote::PlacedCommand> elsewhere{};

    void name_agent(const ToolContext& context);
};

// What runs an agent's commands.
struct Commands {
    std::shared_ptr<LoginShell> login;
    std::shared_ptr<Jobs> jobs;
    std::shared_ptr<CommandBridge> bridge;  // null: none can call servers
    std::shared_ptr<remote::Places> places;
    std::shared_ptr<const config::ActiveSettings> settings;

    explicit Commands(const Workshop& workshop);

    // Where the rules send the command, which its action then says. A text: they can't be used.
    struct Wish {
        std::optional<policy::CommandAction::Placement> place;
        std::string outweighed_by;  // the rule, as a note for the model
    };
    std::optional<DualText> place(policy::CommandAction& action, Wish& wish,
                                  const std::string& workspace_root) const;
    bool may_leave() const;  // any of them
    // Whether the rules would send the command where it was sent when somebody said yes to it.
    bool is_still_there(const policy::CommandAction& action, const std::string& workspace_root) const;
    // After a yes, before start(): it goes where the yes was for, or a text says why it doesn't run.
    // Cancelled, TerminalHungUp.
    Result<std::optional<DualText>> get_there(Order& order, const Wish& wish,
                                              const ToolContext& context) const;

    // ExecutionCapacityExceeded. `session`: keeps what it prints.
    Result<std::shared_ptr<Job>> start(Order order, sessions::OpenSession* session) const;
    // The version of the start-up files that a command in this shell would get now.
    uint64_t generation(const policy::CommandAction& action) const;
};

}  // namespace zelk::tools::shell
