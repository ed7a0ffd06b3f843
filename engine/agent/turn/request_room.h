#pragma once
#include <optional>
#include <string_view>

#include "engine/agent/context/window_accounting.h"
#include "engine/agent/turn/model_wait.h"
#include "engine/agent/turn/step_memory.h"

namespace zelk::agent {

// Writes the requests of a step so that there is room for them: their provider takes only so many bytes, and
// the model reads only so many tokens.
class RequestRoom {
public:
    RequestRoom(RunningTurn& turn, StepMemory& memory, RequestCredential& credential, ModelWait& wait)
        : turn_(turn), memory_(memory), credential_(credential), wait_(wait) {}

    // Writes the draft, and compacts the conversation before it outgrows the window: the draft is then to be
    // made anew. None, too, when the turn is over.
    enum class Room { enough, compacted, none };
    Result<Room> make();
    void take_note_back();  // the draft holds only the conversation again

    bool over_input_limit();                           // of the turn, with this request
    Error too_long() const;                            // nothing more can be taken out
    const RequestSize& size() const { return size_; }  // of the last request; without bytes: not known

    std::optional<providers::ModelFailure> overflow;  // the provider found it too long

private:
    void write();
    Result<Room> compact(const WindowAccounting& accounting, bool too_long);
    Result<bool> wait_for_notes(const providers::ModelFailure& failure);

    RunningTurn& turn_;
    StepMemory& memory_;
    RequestCredential& credential_;
    ModelWait& wait_;
    size_t own_{};  // of the request's messages: a note may follow them
    RequestSize size_;
    unsigned troubled_notes_{};
    std::optional<uint64_t> compacted_;  // the tokens that it had before
};

}  // namespace zelk::agent
