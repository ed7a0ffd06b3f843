#pragma once
#include <string>

#include "engine/agent/context/window.h"
#include "engine/agent/turn/running_turn.h"

namespace zelk::agent {

// How a turn's next request stands to its model's window.
struct WindowAccounting {
    WindowBudget window;
    RequestSize size;         // without bytes: not known
    uint64_t tokens{};        // as its provider would count them
    uint64_t always_there{};  // of those: system texts and tools
    bool calibrated{};        // by an earlier count of the same provider and model

    bool fits() const { return !window.usable || tokens <= *window.usable; }
};

// The window as the model's list has it, or smaller where the provider has refused requests that fit.
WindowBudget window_of(const RunningTurn& turn);

// Of the draft, whose body is written.
Result<WindowAccounting> account_for_request(const RunningTurn& turn);
bool has_images(const providers::ModelRequest& request);

// What the provider counted puts the next estimate right.
void learn_count(const RunningTurn& turn, const RequestSize& size, const UsageRecord& usage);
// It found the request too long.
void learn_refusal(const RunningTurn& turn, const WindowAccounting& accounting);

// "decision=compact overflow=false request_bytes=…"
std::string accounting_line(const RunningTurn& turn, const WindowAccounting& accounting, bool compacts,
                            bool overflow);

}  // namespace zelk::agent
