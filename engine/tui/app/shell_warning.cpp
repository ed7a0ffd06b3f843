/*
 * Each time it is asked to follow, asks the login shell of the tab on show for its warning and
 * puts one that isn't empty into that tab. A tab in the background isn't asked until it is shown.
 */
#include "engine/tui/app/shell_warning.h"

#include <string>

#include "engine/tools/shell/login_shell.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"

namespace zelk::tui {

std::unique_ptr<Feature> watch_login_shell(Face& face) {
    struct Watch : Feature {
        explicit Watch(Face& face) : face(face) {}
        void follow() override {
            AgentTab& tab = face.agents.shown();
            if (!tab.is_open() || !tab.workshop().login) return;  // a subagent's view has none
            const std::string warning = tab.workshop().login->take_warning();
            if (!warning.empty()) say(tab, Notice::Tone::warning, "shell", warning);
        }
        Face& face;
    };
    return std::make_unique<Watch>(face);
}

}  // namespace zelk::tui
