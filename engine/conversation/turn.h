/*
 * Holds what is remembered of a conversation, turn by turn, as plain values. A Turn joins the
 * user's content, the assistant's answer, the record of the steps on the way and, if it was cut
 * short, the interruption. The history is a list of such turns and of summaries of compacted ones.
 * Its entries are shared and constant, so copying a history copies pointers, and comparing two
 * histories compares pointers too.
 */
#pragma once
#include "engine/conversation/message.h"

namespace zelk::conversation {

struct ToolStep {  // finished: every call has its result
    AssistantMessage assistant;
    std::vector<ToolResult> tool_results;
    // Compares all fields, the results in their order, so a new field joins by itself.
    bool operator==(const ToolStep&) const = default;
};
struct TurnFileEntry {
    std::string path, new_path, tool_call_id, tool_name;
    // Left unset it is read, the first one, and not unknown.
    enum class Action { read, write, edit, delete_, rename, copy, search, list, unknown } action{};
    bool failed{}, model_view_covers_full_file{}, stale{};  // stale: changed after this read
    bool operator==(const TurnFileEntry&) const = default;
};
struct SteeringEntry {
    std::string text, assistant_prefix;
    // The anchor counts finished steps: 2 places the text after the second step and before the
    // third.
    uint64_t after_tool_step_count{}, input_id{};
    bool operator==(const SteeringEntry&) const = default;
};
struct ContextNote {
    std::string text;
    uint64_t after_tool_step_count{};
    std::vector<ContextSource> sources;
    bool operator==(const ContextNote&) const = default;
};
struct ModelCallRecord {
    int64_t at_ms{};
    uint64_t elapsed_ms{}, after_tool_step_count{}, after_steering_count{};
    bool for_compaction{}, showed_text{};
    // Starts as completed, so a call that failed or was cancelled has to be marked.
    enum class Outcome { completed, failed, cancelled } outcome{};
    std::string provider, model, served_by, served_model, generation_id, finish, failure;
    std::string retry_cause, resent_cause, request_estimate;  // the last: JSON
    // Absent is not the same as 0: a wait of 0 seconds is a value, an absent one is none.
    std::optional<uint32_t> retry_after_s, next_try, recovered_on_try, resent_as_try;
    std::optional<uint64_t> input_tokens, output_tokens;
    bool operator==(const ModelCallRecord&) const = default;
};
struct McpBridgeCall {
    std::string call_id, request_id, tool, outcome;
    bool operator==(const McpBridgeCall&) const = default;
};
struct TokenProgress {
    uint64_t input_tokens{}, output_tokens{};
    // Exact unless marked otherwise: whoever puts in an estimate has to clear the flag beside it.
    bool input_exact = true, output_exact = true;
    bool operator==(const TokenProgress&) const = default;
};
struct TurnSummary {
    int64_t started_at_ms{}, completed_at_ms{};
    uint64_t thinking_duration_ms{}, turn_duration_ms{};
    TokenProgress token_progress;
    bool operator==(const TurnSummary&) const = default;
};
struct TurnRecord {  // anchors rise and never pass the last step
    std::vector<ToolStep> tool_steps;
    std::vector<TurnFileEntry> files;
    std::vector<SteeringEntry> steering;
    std::vector<ContextNote> context_notes;
    Texts runtime_context;
    std::string toolbox_menu;
    // An absent hash differs from one that happens to be 0, which a plain number couldn't tell.
    std::optional<uint64_t> toolbox_menu_hash, toolbox_noted_hash, toolbox_noted_compactions;
    std::optional<Effort> turn_effort, effort_update;
    std::vector<ModelCallRecord> model_calls;
    std::vector<McpBridgeCall> mcp_bridge_calls;
    std::optional<TurnSummary> turn_summary;
    bool operator==(const TurnRecord&) const = default;
};
struct Interruption {
    bool failed{}, by_compaction{}, question_cancelled{};  // not failed: cancelled
    std::optional<ToolCall> tool_call;                     // open when it ended
    Texts completed_tools;
    ReplayFile command_replay;
    std::string command_artifact, cancelled_command, cancelled_wait, awaited_subagents;
    std::string why;  // it failed, as the person was told
    bool operator==(const Interruption&) const = default;
};
struct Turn {
    UserContent user;
    AssistantMessage assistant;  // the answer, or its start
    TurnRecord execution;
    std::optional<Interruption> interruption;
    bool operator==(const Turn&) const = default;
};
struct CompactedSummary {
    std::string summary;
    uint64_t removed_turns{}, compaction_count{};
    Texts root_user_messages, permission_feedback;
    // False until set, so a list that nobody vouched for doesn't pass for the whole.
    bool root_user_messages_complete{}, permission_feedback_complete{};
    bool operator==(const CompactedSummary&) const = default;
};
using HistoryEntry = std::variant<CompactedSummary, Turn>;
using History = std::vector<std::shared_ptr<const HistoryEntry>>;

}  // namespace zelk::conversation
