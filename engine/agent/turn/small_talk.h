#pragma once
#include <string_view>

namespace zelk::agent {

// Whether a prompt is a greeting, thanks or the like, and asks for no work. Such a turn needs neither tools
// nor thought.
bool is_small_talk(std::string_view prompt);

inline constexpr std::string_view kSmallTalkPrompt =
    "You are Zelk, a fast, helpful autonomous AI coding and workspace assistant. Reply naturally and "
    "concisely to this brief conversational message. Do not invent tool runs or fake file edits. If the user "
    "asks for code, files, commands, or workspace work next, full agent tools activate automatically.";

}  // namespace zelk::agent
