#pragma once
#include <functional>
#include <optional>
#include <string>

#include "engine/agent/compaction/notes.h"
#include "engine/agent/turn/running_turn.h"

namespace zelk::agent {

// Waits for the end of trouble that time or a person mends. False: there is no use in waiting. Its errors:
// Cancelled; RouteChanged, when another model was chosen meanwhile.
using WaitForModel = std::function<Result<bool>(const providers::ModelFailure&)>;

// The session's own model, and at the gateway another that can help out, as those who write a compaction's
// notes.
class NotesModel {
public:
    // `wait`: none where the conversation can go on without notes for now.
    NotesModel(RunningTurn& turn, std::string instructions, WaitForModel wait, NotesProgress& progress)
        : turn_(turn), instructions_(std::move(instructions)), wait_(std::move(wait)), progress_(progress) {}

    Result<std::string> ask(const NotesQuestion& question);

    // What the provider itself makes of the conversation, for its own later requests. Nothing: it doesn't do
    // that, or not now.
    std::optional<ProviderCompaction> compact_conversation();

    std::optional<providers::ModelFailure> trouble;  // the last that wasn't waited for
    uint64_t asked{};

private:
    Result<providers::ModelReply> send(providers::ModelRequest request);
    std::optional<std::string> other_model();
    providers::ModelRequest request_for(const NotesQuestion& question, const std::string& model) const;
    Result<std::string> text_of(providers::ModelReply reply, const std::string& model) const;
    void record(const std::string& model, int64_t started, const providers::ModelResult& answer);

    RunningTurn& turn_;
    const std::string instructions_;
    const WaitForModel wait_;
    NotesProgress& progress_;
};

}  // namespace zelk::agent
