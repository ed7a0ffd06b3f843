#pragma once
#include <optional>
#include <span>
#include <string_view>

#include "base/json/json.h"
#include "engine/providers/provider.h"

// A provider's own record of an answer, which goes back to it in later requests so that the model finds its
// reasoning again. What was stored is checked before it becomes part of a body.
namespace zelk::providers::wire {

constexpr size_t kMaxReplay = 4 << 20;

// Messages: a list of thinking blocks. ReplayTooLarge, JsonTooDeep, InvalidProviderState.
Result<json::Document> read_thinking(std::string_view replay);

// Gemini: a list of thoughts with their signatures. The same errors.
Result<json::Document> read_thoughts(std::string_view replay);

// Chat Completions: the reasoning fields, and `_tool_call_ids` of the calls that they led to.
Result<json::Document> read_reasoning_fields(std::string_view replay);
bool belongs_to(json::Value reasoning_fields, std::span<const ToolCall> calls);

// What remains of an answer whose record is asked for.
struct Kept {
    std::span<const ToolCall> calls;
    bool text{}, reasoning{};
};
// The record, or that part of it, which may still go back with what was kept of its answer.
using Replay = Result<std::optional<ProviderReplay>>;
Replay keep_thinking(const ProviderReplay& stored, const Kept& kept);          // Messages
Replay keep_thoughts(const ProviderReplay& stored, const Kept& kept);          // Gemini
Replay keep_reasoning_fields(const ProviderReplay& stored, const Kept& kept);  // Chat Completions
Replay keep_output_items(const ProviderReplay& stored, const Kept& kept);      // Responses
Replay keep_content_parts(const ProviderReplay& stored, const Kept& kept);     // the gateway

// Whether a gateway record is nothing but the mark of a compaction that the provider did itself.
bool is_compaction(std::string_view replay);

}  // namespace zelk::providers::wire
