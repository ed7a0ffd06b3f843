#pragma once
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "background/cli_bridge/agent_programs.h"
#include "background/cli_bridge/run_agent_cli.h"

namespace zelk::background {

// Serves the agent programs of this machine as models, for engines, on an address with a secret in it. All
// windows share the secret; each has a port of its own. Any thread.
class CliBridge {
public:
    struct Setup {
        // The first that is free; 0: any. With the same one each time, engines needn't look for it.
        std::vector<uint16_t> ports = {11437, 11438, 11439, 11440, 11441, 11442, 11443, 11444, 0};
        CliPatience patience = {};
    };
    CliBridge();
    explicit CliBridge(Setup setup);
    ~CliBridge();  // ends the programs that run

    // Once; blocks for a moment. The settings' connections to a bridge that is gone lead here from then on.
    void start();

    // The connection of a program leads to a window that was closed since: this one answers there, too.
    // Costs nothing where it leads here.
    void take_over(std::string_view provider);

    uint16_t port() const;                     // 0: it doesn't run
    std::string base_url(CliKind kind) const;  // empty: it doesn't run

    AgentPrograms& programs() { return programs_; }

private:
    struct State;
    std::unique_ptr<http::Server> listen(uint16_t port);
    void refresh_bridge_provider_urls();
    bool admits(const http::ServerRequest& head, http::Responder& out) const;
    void answer(const http::ServerRequest& request, http::Responder& out);
    bool is_served(const std::string& base_url) const;

    const Setup setup_;
    AgentPrograms programs_;
    mutable std::mutex mutex_;
    std::string secret_;
    std::vector<std::unique_ptr<http::Server>> servers_;  // the first is ours, the others were taken over
};

// The program behind a provider's id; null: it is no agent program.
const CliKind* cli_kind_of(std::string_view provider);

}  // namespace zelk::background
