#pragma once
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/sync/deadline.h"
#include "engine/agent/calls/cards.h"
#include "engine/agent/calls/memory.h"
#include "engine/agent/calls/reviews.h"
#include "engine/agent/context/runtime_context.h"
#include "engine/agent/context/toolbox_menu.h"
#include "engine/agent/host.h"
#include "engine/agent/moments.h"

namespace zelk::sessions {
class BusyFolder;
}

namespace zelk::agent {

class TurnCaptures;

// What the request's images and the model's eyes make of the tool `vision`. Required: images wait that only
// it can describe.
enum class VisionTool { unavailable, optional, required };

struct TurnOrder {  // what the turn was begun with
    UserContent prompt;
    // The last turn, when this one goes on with it: it is no longer in the history, but
    // its messages are read.
    std::shared_ptr<const HistoryEntry> resumed;
    bool small_talk{};  // asked without tools, in a few words
    bool begun{};       // the prompt is stored: from here on the turn belongs to the history
    uint64_t number{};  // the turn's, in the store
};
struct TurnModel {  // who answers now
    std::shared_ptr<providers::Provider> provider;
    providers::ResolvedCredential credential;
    providers::ModelInfo info;
    std::optional<Effort> effort;  // in force for this turn
};
struct Draft {  // of the next request, and what it is made of
    // What the model reads. Kept from step to step, so that a step prepares only what is new: its messages
    // are the replayed history and then the first `in_request` of the turn's own.
    providers::ModelRequest request;
    size_t in_request{};

    ToldContext told;                      // what the model knows of its surroundings
    ToldToolbox toolbox;                   // and of what it can reach through that tool
    bool team_told{};                      // once for a turn: a note that changes costs the provider's cache
    size_t files_followed{};               // of the record's, up to the folders' own rules
    Texts unread_rules;                    // folders whose rules come only with the next request
    std::vector<uint64_t> refused_images;  // taken out of this step's request after a refusal
    bool vision_asked{};                   // whether the model sees was looked up
    VisionTool vision = VisionTool::optional;  // in the last request
    size_t replayed{};                         // of its messages, those of earlier turns
    bool past_settled{};                       // those agree with how this model gets images
    bool unseen_images{};                      // came with this turn, and nobody has described them yet
};
struct TurnLog {  // what was said and done
    // The turn's own messages, as they are stored. They begin with those that go ahead of the prompt.
    std::vector<ModelMessage> messages;
    std::vector<ModelMessage> queued;  // joins them at the head of the next step: hook context, new rules
    size_t prompt_at{};                // the prompt's place in `messages`

    conversation::Turn record;        // as stored so far; kept up by record_step
    size_t recorded{};                // how many of `messages` it has
    std::optional<Error> save_error;  // why the store doesn't have all of it
    std::string final_text;           // what the user read last of the model
};
struct TurnCounts {
    TurnSummary summary;
    int64_t began_ms = monotonic_ms();  // the wall's clock may be set meanwhile
    UsageRecord usage;
    uint64_t steps{}, requests{};   // with the one that runs
    unsigned retries_by_hooks{};    // of calls that the safety review had held
    unsigned continued_by_hooks{};  // when the model was done
};

// One prompt's turn while it runs: what its steps share. It lives on the turn's own thread; a tool that runs
// beside others gets what it needs handed over and touches none of this.
struct RunningTurn {
    AgentSession& session;
    TurnHost& host;
    const Cancel& cancel;

    TurnOrder order;
    TurnModel model;
    Draft draft;
    TurnLog log;
    TurnCounts counts;
    tools::ToolSet tools;  // of this step, and of its calls
    CallCards cards{host, session, tools};
    CallMemory memory;
    std::shared_ptr<TurnCaptures> captures;                             // null: nothing is kept
    std::vector<std::shared_ptr<const sessions::BusyFolder>> works_in;  // none: it may only read
    std::shared_ptr<TurnReviews> reviews = std::make_shared<TurnReviews>();

    extensions::HookRunResult tell(const Moment& moment) const {
        return agent::tell(session, host, moment, cancel, order.number);
    }
};

// What a part of a step says about the rest of the turn. Errors travel as Result.
struct Ending {
    TurnEnd::Outcome outcome{};
    bool delivered{};           // as in TurnEnd
    std::string finish_reason;  // "assistant", "interrupted", "step_limit"…
    std::string notice;         // for the user; of a turn that was cut short also below what it had said
    // Of a failed turn:
    std::optional<Error> error;
    std::optional<providers::ModelFailure> model_failure;
};

}  // namespace zelk::agent
