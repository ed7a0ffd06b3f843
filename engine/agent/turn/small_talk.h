#pragma once
#include <string_view>

namespace zelk::agent {

// Whether a prompt is one of a few greetings, thanks and the like, and nothing more. As a session's first it
// needs neither tools nor thought; later "ok" may be the answer to "Shall I go on?".
bool is_small_talk(std::string_view prompt);

inline constexpr std::string_view kSmallTalkPrompt =
    "You are Zelk, a fast, helpful autonomous AI coding and workspace assistant. Reply naturally and "
    "concisely to this brief conversational message. Do not invent tool runs or fake file edits. If the user "
    "asks for code, files, commands, or workspace work next, full agent tools activate automatically.";

}  // namespace zelk::agent
