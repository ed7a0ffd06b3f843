#pragma once
#include <expected>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "background/cli_bridge/cli_failure.h"

// The agent programs that are installed here.
namespace zelk::background {

// Where a program lies: in PATH, or where such programs and the managers of their languages usually go,
// which an interactive shell alone may know. Empty: nowhere.
std::string find_agent_cli(std::string_view name);

// "v18.2.0" is {18, 2, 0}: the larger one is the newer.
std::vector<uint32_t> version_key_of_name(std::string_view path);

// Our environment, with the program's own folder first in PATH: what it is written in often lies there.
std::vector<std::string> agent_cli_environment(std::string_view program);

struct AgentModel {
    std::string id, name;
};

// What was found out about them, so that no request has to wait for it twice. Any thread; copies share it.
class AgentPrograms {
public:
    AgentPrograms();

    std::string resolve_cli_path(std::string_view name);  // as find_agent_cli, which it asks every minute

    // In the program's order. Antigravity is asked for its own, the first time while the caller waits, later
    // beside it; empty when it doesn't answer.
    std::vector<AgentModel> models(CliKind kind);

    // The bridge's answer about them, of one program or of all that are installed.
    std::string models_list(const CliKind* only);

    // Whether this `agy` can go without a server of its own; a failure when it can't be spoken with.
    std::expected<bool, CliFailure> probe_agy_help(const std::string& program);

    void warm_cli_caches();  // so that the first request finds them filled; doesn't wait for that

private:
    struct State;
    std::shared_ptr<State> state_;
};

}  // namespace zelk::background
