#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/json/json.h"
#include "engine/conversation/turn.h"

namespace zelk::sessions {

// A turn's entries in the log that have no type of their own in a conversation.
struct TurnEndItem {
    std::vector<TurnFileEntry> files;
    std::optional<TurnSummary> summary;
};
struct InterruptionItem {  // of `how`, what cancelled the turn and its command; the rest are side items
    Interruption how;
    std::string partial_text;
    std::vector<TurnFileEntry> files;
    TurnSummary summary;
};
struct RuntimeContextItem {
    Texts messages;
};
struct ToolboxMenuItem {
    std::string text;
    uint64_t entries_hash{};
};
struct ToolboxNotedItem {
    uint64_t entries_hash{}, compaction_count{};
};
struct TurnEffortItem {
    Effort effort;
    std::optional<Effort> update;
};

// Side items: what becomes known of a call or a turn beside its own item. Readers skip what they can't use.
struct FileReviewItem {
    std::string call_id, lifecycle_call_id;
    uint64_t turn_id{};
    std::vector<DiffLine> rows;
};
struct DisplayOutputItem {
    std::string call_id, display_output;
};
struct CallItem {  // cancelled_command, subagent_started
    std::string call_id;
};
struct CancelledWaitItem {
    std::string call_id, subagents;
};
struct OpenedRecordItem {
    std::string call_id, kind, target;
};
struct CancelQuestionItem {
    bool asks{};
};
struct AuthorItem {
    std::string by;
};
struct FailureItem {  // why the turn failed, as the person was told
    std::string text;
};
struct ChildReportItem {
    std::string child, work_id;
};
struct TurnContinuedItem {
    bool extends{};
    uint32_t crashes{};
};
struct OwnResendItem {
    uint32_t try_number{};
    std::string cause;
};

// One item's JSON, and back. Besides the types above a body is a UserContent ("user"), AssistantMessage
// ("assistant", "assistant_running"), ToolCall ("tool_call", "tool_running"), ToolResult ("tool_result"),
// SteeringEntry ("steering"), ContextNote, ModelCallRecord or McpBridgeCall. Members that belong to another
// item (a result's output, a note's place) stay out and are empty when read.
//
// Fails for what breaks the bounds of item_check.h; reading also for members that are missing, there twice or
// (but for side items) unknown.
template <typename Body>
Result<std::string> write_item(const Body& body);
template <typename Body>
Result<Body> read_item(std::string_view json, json::Document& memory);  // which the next one may use again
template <typename Body>
Result<Body> read_item(json::Value stored);

// Images with bytes and a digest are written as a reference to the blob of that name, which the caller has
// put there; when read, their bytes are there and empty until the caller fetches them. Nothing: not so.
std::string_view blob_to_fetch(const ImageAttachment& image);

}  // namespace zelk::sessions
