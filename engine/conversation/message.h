#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "engine/conversation/choices.h"

namespace zelk::conversation {

// Values compare by what they hold; what a shared pointer holds is equal only to itself.

struct ImageAttachment {
    uint64_t id{};                               // unique, not 0
    std::string path, source_ref, media_type;    // png, jpeg, gif, webp: proven by the bytes
    std::string snapshot_path, snapshot_sha256;  // a copy; digest without path and bytes: dropped
    Shared bytes;                                // at most 20 MiB; when set, no file is read
    bool operator==(const ImageAttachment&) const = default;
};
struct UserContent {
    std::string text, work_id;
    std::vector<ImageAttachment> images;
    uint64_t input_id{};  // the accepted input it delivers
    enum class By { user, parent, child } by{};
    bool operator==(const UserContent&) const = default;
};
struct ToolCall {
    std::string id, name;               // 1..256 bytes once admitted
    std::string provisional_id;         // the id it streamed under, if another: its card's key
    std::string arguments_json = "{}";  // the model's bytes: their SHA-256 binds approvals
    enum class Arguments { valid, malformed_json, non_object_json } argument_integrity{};
    enum class Identity { valid, absent, empty, wrong_type } final_identity{};
    bool provider_executed{};  // never run, never renamed here
    std::optional<std::string> provider_result;
    bool operator==(const ToolCall&) const = default;
};
struct DiffLine {
    std::string text;
    std::optional<uint32_t> old_line, new_line;
    enum class Kind { context, addition, deletion, elision, notice } kind{};
    bool operator==(const DiffLine&) const = default;
};
struct CommittedFilePresentation {  // a file change as people see it
    std::string path, content_handle;
    bool added{}, truncated{};  // not added: edited
    std::vector<DiffLine> lines;
    uint64_t additions{}, deletions{}, turn_id{};                // turn_id, call id: its lifecycle id
    std::optional<std::string> previous_content, after_content;  // none beside a handle or review lines
    std::optional<std::vector<DiffLine>> review_lines;
    bool operator==(const CommittedFilePresentation&) const = default;
};
enum class TerminalActionFailureCode : int;
struct ActionEnd {  // of a command or a terminal action
    enum class Kind {
        exit_code,
        signal,
        timed_out,
        output_capture_failed,
        started,
        condition_met,
        safety_ceiling,
        cancelled,
        exited,
        failed
    } kind{};
    int64_t value{};
    TerminalActionFailureCode code{};
    bool operator==(const ActionEnd&) const = default;
};
struct ReplayFile {
    std::string handle;
    uint64_t framed_bytes{};
    bool unavailable{};
    bool operator==(const ReplayFile&) const = default;
};  // a command's output
struct ToolImage {
    std::string media_type, blob, source_ref;
    Shared base64;
    bool operator==(const ToolImage&) const = default;
};  // blob: its digest
struct ToolResult {  // a call's answer for model, user and store
    std::string call_id, tool_name;
    bool failed{}, provider_native{}, review_feedback{}, subagent_started{};
    std::string output;                       // what the model reads, cut to its limit
    std::string preview, display_output;      // at most 4096 bytes; shown instead
    std::string output_handle, image_handle;  // saved whole output, images
    uint64_t output_bytes{}, stored_bytes{};
    enum class Completeness { complete, partial, unknown } completeness{};
    int64_t created_at_ms{};
    std::vector<ToolImage> images;  // at most 8
    Texts permission_feedback;      // user messages after the result
    std::shared_ptr<const CommittedFilePresentation> file;
    std::optional<ActionEnd> process, terminal_action;
    ReplayFile command_replay;
    std::string opened_kind, opened_target;
    // Not stored:
    bool whole_file_seen{};  // by a read
    Texts changed_files;     // by agents that a client's tool started: the turn's record names them
    std::string question_answer, command_result, web_search, web_fetch;  // all but the first JSON
    bool operator==(const ToolResult&) const = default;
};
struct ProviderReplay {
    ProviderRef provider;
    std::string model, parts_json;
    bool operator==(const ProviderReplay&) const = default;
};  // for its own route
struct ContextSource {
    std::string path;
    uint64_t stamp{};
    bool operator==(const ContextSource&) const = default;
};
struct SystemMessage {
    std::string text;
    bool in_place{}, cache_breakpoint{};  // in_place: a context note
    std::vector<ContextSource> sources;
    bool operator==(const SystemMessage&) const = default;
};
enum class SteeringSource { user, parent_agent, mailbox, plain };  // chooses the frame
struct UserMessage {
    UserContent content;
    enum class Kind { prompt, steering, recovery, permission_feedback, hook_context, note } kind{};
    SteeringSource source{};
    std::string call_id;           // of permission feedback
    std::optional<Effort> effort;  // changed from here on
    bool cache_breakpoint{};
    bool operator==(const UserMessage&) const = default;
};
struct AssistantMessage {
    std::string text;
    std::vector<ToolCall> tool_calls;
    std::optional<ProviderReplay> replay;  // gone once text or calls change
    std::string replacement_text;          // a user message where the replay can't go
    bool standalone{};                     // a step even without calls
    bool operator==(const AssistantMessage&) const = default;
};
using ModelMessage = std::variant<SystemMessage, UserMessage, AssistantMessage, ToolResult>;
struct ToolDefinition {
    std::string name, description, parameters;
    bool operator==(const ToolDefinition&) const = default;
};  // JSON Schema

}  // namespace zelk::conversation
