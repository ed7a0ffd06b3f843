#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/sessions/open_session.h"
#include "engine/tui/app/agents.h"

namespace zelk::tui {

struct Face;
struct LeftAgent;

struct AgentToOpen {
    std::optional<sessions::SessionSelector> saved{};  // none: a new one
    AgentId replaces{};                          // with its draft and mode; none: it stands beside the others
    bool keeps_commands{};                       // the new one goes on with those that run there
    bool behind{};                               // of those that stand beside: another one goes on showing
    std::string notice{};                        // below the conversation
    std::optional<std::string> forked{};         // it is a new fork; of that session, when it takes its place
    std::optional<UserContent> draft{};          // to be written on, behind what the composer has
    std::optional<std::string> profile{};        // that it works in; none: that of the one it replaces
    bool chosen{};                               // in a menu, which closes once it is open
    const LeftAgent* left{};                     // that it goes on as; for as long as the program runs
    std::function<void(const Error&)> failed{};  // in place of a notice
};
// Makes a session ready beside the loop. What shows stays until then, and when it fails.
void open_agent(Face& face, AgentToOpen wanted);
sessions::SessionSelector saved_session(std::string id);
std::string stopped_subagents_text(size_t count);  // of a session whose place another one takes

void show_agent(Face& face, AgentId id);

// It leaves the list at once, and ends beside the loop. False: it is the last one.
bool close_agent(Face& face, AgentId id);

// The same for one that has ended by itself.
void forget_agent(Face& face, AgentId id);

// The one that shows; null while its session is still opening, which is said.
AgentTab* ready_agent(Face& face);

// The program, in another folder, to go on with a session there.
void start_again(Face& face, std::string folder, std::string session);

// As the version that is installed by now, with all that is open here. `commit`: of that one, if known.
void start_again_updated(Face& face, std::string_view commit);

}  // namespace zelk::tui
