#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "engine/tui/activity/tool_card.h"

namespace zelk::tui {

// "ran commands", "read a file": what calls of one kind did, in a header. `count`: of the different things.
std::string deed(CallKind kind, std::span<const ToolCard* const> calls, size_t count);

std::string web_search_words(const ToolCard& card);  // "Searched GitHub for parsers"
std::string page_label(std::string_view url);        // its last part, without secrets
std::string page_host(std::string_view url);
std::string_view terminal_verb(const ToolCard& card);  // "Waiting for", before the command

std::string ordinal(uint64_t number);  // "2nd"

}  // namespace zelk::tui
