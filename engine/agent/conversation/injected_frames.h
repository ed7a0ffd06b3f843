#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/conversation/turn.h"

namespace zelk::agent {

// What others than the user put on the user's side of a conversation stands in frames that tell the model
// whose words they are.

// Reports and messages of subagents, and events of monitors: nobody's instructions.
bool is_untrusted_output(std::string_view text);

// What the person typed of a prompt. Editors put files into it, each below a line with its name, and say
// nowhere where those end: all from there on may be somebody else's.
std::string_view typed_words(std::string_view prompt);

// A message that came while a turn ran, as the model reads it.
std::string framed_steering(const UserMessage& message);

// What a subagent tells its parent while it works, and its report when that ended: its words, quoted, with
// what zelk knows of them. Both are cut to `most` bytes of the subagent's text.
struct SubagentMessage {
    std::string agent, child_id, text;
    std::string user_typed;  // on the subagent's own screen, in the turn that sends this
    bool started_by_user{};  // its work
};
std::string framed(const SubagentMessage& message, uint64_t most);
struct SubagentReport {
    std::string agent, child_id, work_id, output;
    std::string_view outcome;  // completed, failed, cancelled, interrupted, lost
    std::string_view cause{};  // of its end: user_stop, zelk_quit, user_close
    uint64_t dropped{};        // messages that it never read
    bool started_by_user{}, keeps_conversation{};
};
std::string framed(const SubagentReport& report, uint64_t most);

// What people are shown of it, or of what a monitor has to say. Nothing: it is neither.
struct SubagentWords {
    std::string agent, outcome, text;  // outcome: of a report
};
std::optional<SubagentWords> subagent_words(std::string_view frame);

// The words in such a frame; untrusted output whole. Nothing for an ordinary message.
std::optional<std::string_view> injected_text(std::string_view text);

// What a hook has for the model. `tool`: the one whose call it is about.
UserMessage hook_context(std::string_view event, std::string_view text, std::string_view tool = {});

// Tells the model that it goes on with an answer that was cut off.
UserMessage resuming_message();

// How steering, recovery prompts and hook context are stored, and back. Nothing: it isn't stored.
std::optional<std::string> stored_steering(const UserMessage& message);
UserMessage steering_message(const SteeringEntry& stored);

}  // namespace zelk::agent
