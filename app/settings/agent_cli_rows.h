#pragma once
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "background/cli_bridge/cli_status.h"
#include "ui/element.h"
#include "ui/state/cx.h"

// Other vendors' agent programs, as people connect them: on the providers' page and at the first start.
namespace zelk::app {

struct MainWindow;
using Cx = ui::Cx<MainWindow>;

struct AgentCliMemory {
    // What each installed program says of itself, by its name. Asked for once, and when somebody comes back
    // from signing in.
    std::map<std::string, background::AgentCliStatus, std::less<>> status;
    bool asked = false, signs_in = false, was_active = true;
    ui::Task asking, connecting;
};

void look_for_agent_clis(MainWindow& window, Cx& cx);

// Rows of the section "Connect" for what the search left.
void add_agent_cli_rows(MainWindow& window, Cx& cx, std::string_view query, std::vector<ui::Element>& rows);

// Its models become those of a provider, served by this window.
void connect_agent_cli(MainWindow& window, Cx& cx, std::string_view program);

}  // namespace zelk::app
