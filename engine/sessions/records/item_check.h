#pragma once
#include <string_view>

#include "base/error.h"
#include "engine/sessions/records/item_json.h"

namespace zelk::sessions {

// The bounds that readers of a stored conversation rely on: identifiers of 1 to 256 bytes, texts of at most
// 64 MiB, paths of 1 to 4096 bytes, everything UTF-8, and a few rules of single kinds. The failure is
// InvalidConversationEvent; the trace names the rule.
Result<void> check_item(const UserContent& item);
Result<void> check_item(const AssistantMessage& item);
Result<void> check_item(const ToolCall& item);
Result<void> check_item(const ToolResult& item);
Result<void> check_item(const SteeringEntry& item);
Result<void> check_item(const TurnEndItem& item);
Result<void> check_item(const InterruptionItem& item);
Result<void> check_item(const ContextNote& item);
Result<void> check_item(const RuntimeContextItem& item);
Result<void> check_item(const ToolboxMenuItem& item);
Result<void> check_item(const ModelCallRecord& item);
Result<void> check_item(const FileReviewItem& item);
Result<void> check_item(const DisplayOutputItem& item);
Result<void> check_item(const CallItem& item);
Result<void> check_item(const CancelledWaitItem& item);
Result<void> check_item(const OpenedRecordItem& item);
Result<void> check_item(const McpBridgeCall& item);
inline Result<void> check_item(const auto&) { return {}; }  // what has no rules

// Review lines stand alone; a handle stands for the content.
bool content_source_holds(const CommittedFilePresentation& file);

// 1 to `limit` bytes of UTF-8 without control characters: what may stand on one line.
bool is_label(std::string_view text, size_t limit = 1024);

}  // namespace zelk::sessions
