#pragma once
#include <string>
#include <string_view>

#include "app/state/thread_state.h"

namespace zelk::app {

// How a tool call is named and pictured.
std::string_view tool_call_icon(const ToolCallItem& call);
std::string tool_call_label(const ToolCallItem& call);
bool is_live(const ToolCallItem& call);  // it runs, or waits to

// Of a call that wasn't allowed to run: why, as its engine says it. Empty: it was.
std::string refusal_of(const ToolCallItem& call);

// A call that hands work to another agent, and what it said about that.
struct Delegation {
    std::string agent, role, model, message;
    bool has_message = false;
};
bool is_agent_tool_call(const ToolCallItem& call);
Delegation read_delegation(const ToolCallItem& call);
bool agent_works(const ToolCallItem& call);  // work that was handed on goes on after the call has ended
std::string agent_result(const ToolCallItem& call);

std::string truncate_with_dots(std::string_view text, size_t characters);
std::string path_tail_for_display(std::string_view text);  // patterns and sentences stay whole
std::string duration_text(uint64_t seconds);               // "45s", "2m", "2m 5s"

}  // namespace zelk::app
