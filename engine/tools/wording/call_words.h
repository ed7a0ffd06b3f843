#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "engine/policy/action.h"
#include "engine/tools/wording/call_subject.h"

namespace zelk::tools {

// A call as people see it at some moment.
struct ShownCall {
    const ToolCall& call;
    const CallSubject& subject;
    bool ended{}, ran{};  // ran: a command that is over
    bool started{};       // a subagent
    policy::CommandAction::Placement placement{};
};

// "ran commands", "read a file": what calls of one kind did, in a header. `count`: of the different things.
std::string deed(CallKind kind, std::span<const ShownCall> calls, size_t count);

bool placed_together(std::span<const ShownCall> calls);  // all in the same place, and not here

std::string web_search_words(const ShownCall& call);    // "Searched GitHub for parsers"
std::string web_search_summary(json::Value arguments);  // "parsers | allowed: github.com"
std::string page_label(std::string_view url);           // its last part, without secrets
std::string page_host(std::string_view url);
std::string_view terminal_verb(const ShownCall& call);  // "Waiting for", before the command

std::string ordinal(uint64_t number);  // "2nd"

}  // namespace zelk::tools
