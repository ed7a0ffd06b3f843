/*
 * Checks conversation items against fixed limits, with one `check_item` for each item type. Each
 * builds a `Check`, runs its rules in order and returns it, which turns it into a Result: nothing,
 * or InvalidConversationEvent with the name of the first rule broken. The order of the rules
 * therefore decides which name a caller sees. The two bool functions at the top hold rules about
 * file content and labels that the item checks use.
 */
#include "engine/sessions/records/item_check.h"

#include <algorithm>

#include "base/text/utf8.h"
#include "base/trace/trace.h"

namespace zelk::sessions {
namespace {

// Limits on text are in bytes, not characters: 64 MiB for text and 4 MiB for a replay.
// `kMaxImages` is a count.
constexpr size_t kMaxText = 64 << 20, kMaxReplay = 4 << 20, kMaxIdentity = 256, kMaxPath = 4096,
                 kMaxPreview = 4096, kMaxImages = 128, kMaxModel = 1024;

// Notes the first rule that is broken; what comes after it isn't looked at.
class Check {
public:
    // Keeps a view of the name, so pass a literal or something that outlives the check. The
    // condition is worked out before the call even if a rule is already broken, so it must be
    // valid to evaluate in any case.
    Check& rule(bool holds, std::string_view name) {
        if (!holds && broken_.empty()) broken_ = name;
        return *this;
    }
    Check& sized(std::string_view text, size_t least, size_t most, std::string_view name) {
        // Once a rule is broken, the first test skips the UTF-8 scan of what may be a very long
        // text. The false that this hands to `rule` does no harm, as the first name stays.
        return rule(broken_.empty() && text.size() >= least && text.size() <= most && is_utf8(text), name);
    }
    Check& text(std::string_view text) { return sized(text, 0, kMaxText, "text-field"); }
    // Empty text gets a name of its own, ahead of the "text-field" for too long or not UTF-8.
    Check& words(std::string_view words) { return rule(!words.empty(), "text-empty").text(words); }
    Check& identity(std::string_view id, size_t limit = kMaxIdentity) {
        return sized(id, 1, limit, "identity");
    }
    Check& identity_or_none(std::string_view id) { return id.empty() ? *this : identity(id); }
    Check& path(std::string_view path) { return sized(path, 1, kMaxPath, "file-path"); }
    Check& lines(const std::vector<DiffLine>& lines) {
        for (const DiffLine& line : lines) text(line.text);
        return *this;
    }
    // The new path may be empty, but the call's id and the tool's name are required for each file.
    Check& files(const std::vector<TurnFileEntry>& files) {
        for (const TurnFileEntry& file : files) {
            path(file.path);
            if (!file.new_path.empty()) path(file.new_path);
            identity(file.tool_call_id).identity(file.tool_name);
        }
        return *this;
    }

    // Lets a check_item return a Check, or a whole chain of rules, as its result. A broken rule is
    // also traced.
    operator Result<void>() const {
        if (broken_.empty()) return {};
        trace("session", "conversation item refused: {}", broken_);
        return fail("InvalidConversationEvent", std::string(broken_));
    }

private:
    std::string_view broken_;
};

}  // namespace

// A change shows its content in one way: review lines, a handle, or the contents before and after.
// Review lines rule out the other two, and a handle rules out the contents: "diff-7.json" with an
// `after_content` fails. Having none of them is fine.
bool content_source_holds(const CommittedFilePresentation& file) {
    bool content = file.previous_content || file.after_content;
    if (file.review_lines) return !content && file.content_handle.empty();
    if (file.content_handle.empty()) return true;
    return !content && file.content_handle.starts_with("diff-") && file.content_handle.ends_with(".json");
}

bool is_label(std::string_view text, size_t limit) {
    return !text.empty() && text.size() <= limit && std::none_of(text.begin(), text.end(), [](char c) {
        // The cast matters where char is signed: bytes of 128 and up, as in any non-ASCII UTF-8,
        // would be negative and count as control characters.
        return static_cast<unsigned char>(c) < 32 || c == 127;
    }) && is_utf8(text);
}

Result<void> check_item(const UserContent& item) {
    Check check;
    check.words(item.text).rule(item.images.size() <= kMaxImages, "user-images-count");
    for (const ImageAttachment& image : item.images) {
        check.sized(image.path, 1, kMaxPath, "user-image-field");
        check.sized(image.media_type, 1, kMaxIdentity, "user-image-field");
        if (!image.source_ref.empty()) check.rule(is_label(image.source_ref, 512), "user-image-source");
    }
    return check.identity_or_none(item.work_id);
}

// The text may be empty. A replay needs a model's name and parts that aren't empty, of which only
// size and UTF-8 are checked here.
Result<void> check_item(const AssistantMessage& item) {
    Check check;
    check.text(item.text);
    if (item.replay)
        check.identity(item.replay->model, kMaxModel)
            .sized(item.replay->parts_json, 1, kMaxReplay, "assistant-replay-parts");
    return check;
}

Result<void> check_item(const ToolCall& item) {
    Check check;
    check.identity(item.id).identity(item.name);
    // At least one byte, so a call without arguments still needs some text here. Whether it is
    // JSON isn't checked.
    check.sized(item.arguments_json, 1, kMaxText, "tool-call-arguments");
    check.identity_or_none(item.provisional_id);
    if (item.provider_result) check.sized(*item.provider_result, 0, kMaxText, "tool-call-provider-result");
    return check;
}

Result<void> check_item(const ToolResult& item) {
    Check check;
    // Review feedback goes only with a failed result that isn't the provider's own.
    check.rule(!item.review_feedback || (item.failed && !item.provider_native),
               "tool-result-review-feedback");
    check.identity(item.call_id).identity(item.tool_name);
    check.sized(item.output_handle, 1, kMaxIdentity, "tool-result-artifact-ref");
    check.sized(item.preview, 0, kMaxPreview, "tool-result-preview").identity_or_none(item.image_handle);
    check.rule(item.created_at_ms >= 0, "tool-result-created-at");
    for (const std::string& feedback : item.permission_feedback) check.text(feedback);
    if (item.file) {
        const CommittedFilePresentation& file = *item.file;
        // Comes before the paths and lines, so a clash of content sources is what gets reported
        // first.
        check.rule(content_source_holds(file), "tool-result-file-presentation-source");
        check.path(file.path).lines(file.lines);
        if (file.previous_content) check.text(*file.previous_content);
        if (file.after_content) check.text(*file.after_content);
        check.identity_or_none(file.content_handle);
        if (file.review_lines) check.lines(*file.review_lines);
    }
    return check.identity_or_none(item.command_replay.handle);
}

Result<void> check_item(const SteeringEntry& item) { return Check().words(item.text); }

Result<void> check_item(const TurnEndItem& item) { return Check().files(item.files); }

// The partial text may be empty, and so may the command's handle and artifact.
Result<void> check_item(const InterruptionItem& item) {
    return Check()
        .text(item.partial_text)
        .identity_or_none(item.how.command_replay.handle)
        .identity_or_none(item.how.command_artifact)
        .files(item.files);
}

Result<void> check_item(const ContextNote& item) {
    Check check;
    check.words(item.text);
    // A source's path only has to be there; kMaxPath isn't applied to it.
    for (const ContextSource& source : item.sources) check.rule(!source.path.empty(), "context-note-source");
    return check;
}

// Needs at least one message, and none of them may be empty.
Result<void> check_item(const RuntimeContextItem& item) {
    Check check;
    check.rule(!item.messages.empty(), "runtime-context-empty");
    for (const std::string& message : item.messages) check.words(message);
    return check;
}

Result<void> check_item(const ToolboxMenuItem& item) { return Check().text(item.text); }

Result<void> check_item(const ModelCallRecord& item) {
    // 1048576, and that count itself still passes.
    constexpr uint64_t kMaxSteps = 1 << 20;
    Check check;
    check.rule(item.at_ms >= 0, "model-call-time");
    check.rule(item.after_tool_step_count <= kMaxSteps && item.after_steering_count <= kMaxSteps,
               "model-call-step");
    check.rule(is_label(item.provider, kMaxIdentity), "model-call-identity");
    check.rule(is_label(item.model, kMaxModel), "model-call-model");
    // Each of these may be empty; one that isn't must be a label of at most 256 bytes, without
    // control characters.
    for (const std::string* text : {&item.served_by, &item.served_model, &item.generation_id, &item.finish,
                                    &item.failure, &item.retry_cause, &item.resent_cause})
        check.rule(text->empty() || is_label(*text, kMaxIdentity), "model-call-text");
    return check;
}

Result<void> check_item(const FileReviewItem& item) {
    return Check().identity(item.call_id).identity(item.lifecycle_call_id).lines(item.rows);
}

Result<void> check_item(const DisplayOutputItem& item) {
    return Check().identity(item.call_id).words(item.display_output);
}

Result<void> check_item(const CallItem& item) { return Check().identity(item.call_id); }

Result<void> check_item(const CancelledWaitItem& item) {
    // The subagents' text may be empty, unlike the call's id.
    return Check().identity(item.call_id).sized(item.subagents, 0, 1024, "text-field");
}

Result<void> check_item(const OpenedRecordItem& item) {
    // A new kind of record has to be added here, or its items are refused as "opened-kind".
    constexpr std::string_view kKinds[] = {"read", "search", "run", "fetch", "edit", "write", "mcp"};
    return Check()
        .identity(item.call_id)
        .rule(std::find(std::begin(kKinds), std::end(kKinds), item.kind) != std::end(kKinds), "opened-kind")
        .sized(item.target, 1, 1024, "text-field");
}

// The outcome is compared exactly, case included, with the three words allowed.
Result<void> check_item(const McpBridgeCall& item) {
    return Check()
        .identity(item.call_id)
        .identity(item.request_id)
        .identity(item.tool)
        .rule(item.outcome == "completed" || item.outcome == "failed" || item.outcome == "cancelled",
              "mcp-outcome");
}

}  // namespace zelk::sessions
