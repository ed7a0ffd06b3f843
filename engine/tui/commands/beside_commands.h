#pragma once
#include <deque>
#include <functional>
#include <string>
#include <string_view>

#include "base/sync/cancel.h"
#include "engine/tui/app/agents.h"

namespace zelk::tui {

struct Face;

// Commands that run beside the conversation, one after the other in the order in which they were asked for.
// What they print is told where that was.
class BesideCommands {
public:
    struct Output {
        std::string out, err;
    };
    using Work = std::function<Output(const Cancel&)>;

    explicit BesideCommands(Face& face) : face_(face) {}
    void run(std::string about, Work work, bool quiet = false);  // quiet: only errors are told

private:
    struct Waiting {
        AgentId agent{};
        std::string about;
        Work work;
        bool quiet{};
    };
    void run_next();
    void tell(const Waiting& command, const Output& output) const;

    Face& face_;
    std::deque<Waiting> waiting_;  // the first one runs
};

}  // namespace zelk::tui
