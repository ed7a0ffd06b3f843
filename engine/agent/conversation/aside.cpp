/*
 * Frees a resting session's history once the disk is seen to hold as many entries, and reads it
 * back on demand; on_disk tells which state holds.
 */
#include "engine/agent/conversation/aside.h"

#include <utility>

#include "base/trace/trace.h"

namespace zelk::agent {

void put_history_aside(AgentSession& session) {
    Dialogue& dialogue = session.dialogue;
    if (dialogue.history.empty() || !session.files()) return;
    {
        const auto stored =
            session.files()->read_history();  // or else it would be missing at the next prompt
        if (!stored || stored->size() != dialogue.history.size())
            return trace("agent", "the conversation stays in memory: {}",
                         stored ? "it is another one on disk" : stored.error().name);
    }
    // Swapping with an empty one also gives back the memory, which clearing may keep.
    History().swap(dialogue.history);
    dialogue.on_disk = true;
}

Result<void> take_up_history(AgentSession& session) {
    Dialogue& dialogue = session.dialogue;
    if (!dialogue.on_disk) return {};
    dialogue.history = TRY(session.store->read_history());
    // Reached only after a successful read, so a failed one can be tried again.
    dialogue.on_disk = false;
    return {};
}

}  // namespace zelk::agent
