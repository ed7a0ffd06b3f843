#pragma once
#include <deque>
#include <map>
#include <set>
#include <utility>

#include "engine/agent/context/project_instructions.h"
#include "engine/agent/context/window.h"
#include "engine/agent/host.h"

namespace zelk::agent {

// An image that a model without eyes knows by its number.
struct ListedImage {
    ImageAttachment image;  // a person's, or a tool's that is saved nowhere
    std::string handle;     // else the tool's images are saved by that
};
// Which images providers took or refused, by what identifies them.
struct ImageMemory {
    std::map<uint64_t, ListedImage> listed;
    std::deque<uint64_t> refused;    // at most 64, the oldest first
    std::vector<uint64_t> answered;  // of the last request that was answered…
    std::string answered_by;         // …by this model
};

// What a provider took no request beyond, by "provider\0model".
using RequestLimits = std::map<std::string, uint64_t, std::less<>>;

// The last request that a provider counted, and the model that it was for (model_key).
struct CountedRequest {
    std::string model;
    Calibration size;
};

// What the context keeps of a session from turn to turn, so that nothing is read or told twice.
struct ContextMemory {
    Instructions instructions;                // as last read
    bool instructions_told{};                 // as rules_found
    std::vector<ContextSource> scoped_rules;  // found while tools worked, as they were then
    bool rules_recalled{};                    // those of earlier turns are among them
    Texts visited_folders;
    ImageMemory images;
    RequestLimits request_limits;  // in bytes
    CountedRequest counted;
    // In that turn (by its start) notes were waited for in vain, for trouble of that kind: once is enough.
    std::pair<int64_t, TurnFailureKind> notes_given_up{};
    uint64_t compact_from{};  // tokens: since a compaction failed below that, the next waits for as many
    // Requests of so many tokens were refused as too long, whatever the list says of the model (model_key).
    std::map<std::string, uint64_t, std::less<>> refused_windows;
    std::set<std::string, std::less<>> without_cache_marks;  // connections whose servers don't take them
    bool refuses_compaction{};                               // by the provider itself: it isn't asked again
    std::vector<std::pair<std::string, std::string>> unsaved_records;  // of compactions: the disk was full

    bool first_time(const std::string& notice) { return told_.insert(notice).second; }

    bool files_recalled{};    // to the tools: those of earlier processes
    bool shells_checked{};    // whether commands of an earlier process are gone
    bool answers_recalled{};  // which models answered in place of others, in earlier turns

private:
    std::set<std::string> told_;
};
inline ContextMemory& context_memory(AgentSession& session) {
    if (!session.dialogue.memory) session.dialogue.memory = std::make_shared<ContextMemory>();
    return *session.dialogue.memory;
}

}  // namespace zelk::agent
