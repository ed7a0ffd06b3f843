#pragma once
#include <functional>
#include <optional>
#include <string>

#include "engine/agent/turn/running_turn.h"

namespace zelk::agent {

// What hooks have to say around a turn. Those around its calls are in calls/call_hooks.h.

// Ahead of each step: looks whether hook files have changed, and tells the person what waits for them, or is
// broken and guards nothing any more.
void look_at_hooks(const AgentSession& session, TurnHost& host);

// Ahead of each turn: the same, and begins the session when this is its first one.
void meet_hooks(const AgentSession& session, TurnHost& host, const Cancel& cancel,
                const UserContent* prompt = nullptr);

// What they say to a person's words, which they may replace; also to those that come while a turn runs.
struct WordsHeard {
    std::string refusal;  // a sentence for people: the model never reads the words
    std::optional<UserMessage> context;
    bool cut_short{};  // they might have refused
};
WordsHeard hear_words(const AgentSession& session, TurnHost& host, UserContent& prompt, const Cancel& cancel);

// They may replace the prompt, add to it, or refuse it: then this is the turn's end.
std::optional<Ending> hear_prompt_hooks(RunningTurn& turn, PromptBegun& begun);

// What the model is to go on with in place of ending its turn with that answer; at most three times.
std::optional<UserMessage> hear_stop_hooks(RunningTurn& turn, std::string_view answer);

// For the search for rules files: whether one may be read. Empty: no hook wants to know.
std::function<bool(const std::string& path, bool nested, uint64_t stamp)> instructions_by_hooks(
    const AgentSession& session, const Cancel& cancel);

// All that end with the process share this time, from the first one on.
Deadline hooks_end_by();

// The session is over: its SessionEnd hooks run, once. Whatever else of its hooks runs then is ended, too.
void end_hooks(const AgentSession& session, std::string_view reason, Deadline until);

}  // namespace zelk::agent
