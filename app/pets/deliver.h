#pragma once
#include <string>

#include "app/state/submit.h"

namespace zelk::app {

// What became of a message that was typed to a pet.
struct Delivery {
    enum class Kind : uint8_t { not_ready, sent, refused } kind{};
    std::string thread{};  // where it was sent
    bool queued = false;   // behind the turn that runs there
    std::string words{};   // why it was refused, for the person
};
// To that thread, or to a new task, which doesn't show itself. `not_ready`: an engine is on its way. `first`:
// of several tries with the same message.
Delivery deliver_to_agent(App& app, const std::string& thread, const Message& message, bool first);

}  // namespace zelk::app
