#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "background/crew/conversation.h"
#include "background/crew/relay.h"
#include "background/crew/teammates.h"

// The crew's chat: who answers, what they know when they do, and when somebody may speak unasked.
namespace zelk::background {

// Something to tell unasked, by its teller. `about`: what is told only once.
struct CrewNotice {
    std::string teammate, text, about;
};

// What the last of them says about a relay that ended; nothing where a person stopped it.
std::optional<CrewNotice> relay_ending(const CrewRelay& relay);
std::string changed_files_words(size_t count);  // "2 files changed."
std::string leg_report(const RelayLeg& leg);    // what its mate says in the chat; may be empty

struct TalkJob {
    CrewConversation conversation;
    std::vector<CrewTeammate> teammates;
    CrewTeammate speaker;
    std::string folder;  // empty: none
    std::optional<CrewRelay> running;
    std::optional<CrewNotice> notice;    // to tell in their own words…
    std::optional<CrewMessage> message;  // …else this is answered
    std::string model;
};
// One answer, by a teammate who may only read. Blocks.
RunEnd run_crew_talk(const TalkJob& job, const AppStore& store, const Cancel& stop,
                     const std::function<void(const ToolActivity&)>& on_activity);

// An answer as messages: three at most.
struct ChatAnswer {
    std::vector<std::string> bubbles;
    std::optional<ReactionKind> reaction;
    std::optional<std::string> task;  // that they offer to begin
};
ChatAnswer read_chat_answer(std::string_view text, std::string_view name);

// Whom a message is for: who is named, who is replied to, who fits its words, who spoke last. Four at most.
std::vector<std::string> pick_responders(std::string_view text, const std::vector<CrewTeammate>& teammates,
                                         const std::vector<std::string>& lineup,
                                         const CrewMessage* replied_to,
                                         const std::vector<CrewMessage>& messages, int64_t now_ms);

// Three times a day at most, and never twice without a word from the person.
bool may_talk_first(const CrewConversation& conversation, int64_t now_ms);
bool has_first_message_about(const std::vector<CrewMessage>& messages, std::string_view about);

// A relay that was cut off, and edits that nobody committed for hours. Looks at files and git.
std::vector<CrewNotice> first_words(const std::string& running_relay, const std::string& project,
                                    std::string_view project_name, const Cancel& stop);

// What stands before the name in a message that an agent wrote for the person.
inline constexpr std::string_view kDelegated = "[Delegated by Zelk] ";
bool is_delegated(const CrewMessage& message);
std::string_view shown_text(const CrewMessage& message);

}  // namespace zelk::background
