#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/json/json.h"

// What the crew and the person say to each other: crew/conversation.jsonl, to which lines are only added.
namespace zelk::background {

enum class ReactionKind : uint8_t { like, love, laugh, thanks, question };
inline constexpr std::string_view kPerson = "you";  // who reacts

struct CrewReaction {
    std::string by;
    ReactionKind kind{};
};
struct CrewMessage {
    std::string id, text;
    std::vector<std::string> files{};
    std::vector<CrewReaction> reactions{};
    std::optional<std::string> from_bot{};  // none: the person
    std::optional<std::string> forwarded_to{}, reply_to{}, about{}, task{};
    uint64_t ts_ms{};
    bool first{};
};
struct CrewConversation {
    std::vector<CrewMessage> messages;
    uint64_t last_user_activity_ms{};
    std::string problem{};  // the file can't be read, in a sentence
};

CrewMessage new_crew_message(std::optional<std::string> from_bot, std::string text);
std::string crew_message_json(const CrewMessage& message);
std::optional<CrewMessage> crew_message_from_json(json::Value value);

std::string_view reaction_word(ReactionKind kind);
// No kind: takes theirs back.
void apply_reaction(CrewConversation& conversation, std::string_view message, std::string_view by,
                    std::optional<ReactionKind> kind, uint64_t at_ms);

CrewConversation read_crew_conversation();
// The first line of all brings what earlier versions kept for each teammate.
Result<void> append_crew_message(const CrewMessage& message);
Result<void> append_crew_reaction(std::string_view message, std::string_view by,
                                  std::optional<ReactionKind> kind, uint64_t at_ms);

}  // namespace zelk::background
