/*
 * Turns the messages of a turn into its record, and a record back into messages. Recorder makes
 * one step of an answer and its tool results, and keeps notes and steering aside with the number
 * of steps that came before them; by that number append_messages weaves them in again. The files
 * that the calls touched are listed along the way, and ids that hold secrets are masked. The way
 * back isn't exact: calls without a result are gone, and a note from among the results comes after
 * them.
 */
#include "engine/agent/conversation/tool_steps.h"

#include <algorithm>

#include "base/contains.h"
#include "base/crypto/hash.h"
#include "base/json/values.h"
#include "base/text/redaction/secrets.h"
#include "base/trace/trace.h"
#include "engine/agent/conversation/injected_frames.h"
#include "engine/conversation/tool_facts.h"
#include "engine/tools/toolbox/request.h"

namespace zelk::agent {
namespace {

using Messages = std::span<const ModelMessage>;
using Action = TurnFileEntry::Action;

// A system message that isn't in place is no note, and ends the results of a step.
bool is_note(const ModelMessage& message) {
    auto* system = std::get_if<SystemMessage>(&message);
    return system && system->in_place;
}

// An empty id finds nothing, even if a call has an empty id, too. The pointer leads into the
// answer and holds only as long as its calls stay unchanged.
const ToolCall* find_call(const AssistantMessage& assistant, std::string_view id) {
    auto found = std::ranges::find(assistant.tool_calls, id, &ToolCall::id);
    return id.empty() || found == assistant.tool_calls.end() ? nullptr : &*found;
}

// An id that comes from outside may hold a secret, and a record stays: then another stands for it, the same
// each time, so that calls and results still find each other. Whether it was so.
bool mask_secret_id(std::string& id) {
    if (!next_secret(id)) return false;
    // The hash is of the whole id, not just of the secret in it. The new id always has 33
    // characters: 9 of prefix and 24 hex digits.
    id = "redacted-" + sha256_hex(id).substr(0, 24);
    return true;
}

void add_file(TurnRecord& record, const ToolCall& written, const ToolResult& result) {
    // A call made through the toolbox counts as the call inside it, so the name, arguments and id
    // below are those of the inner one.
    const auto inner = tools::call_in_toolbox(written);
    const ToolCall& call = inner ? *inner : written;
    const ToolFacts* tool = facts_of(call.name);
    const Action action = tool ? tool->file : Action::unknown;
    if (action == Action::unknown) return;
    auto arguments = json::Document::parse(call.arguments_json);
    if (!arguments || !arguments->root().is(json::Kind::object)) return;
    std::string_view target = (*arguments)["path"].text();
    // A search may do without a path: the directory, the query and at last "." stand in for it.
    // Any other action without a path leaves no entry.
    if (action == Action::search) {
        if (target.empty()) target = (*arguments)["directory"].text();
        if (target.empty()) target = (*arguments)["query"].text();
        if (target.empty()) target = ".";
    }
    if (target.empty()) return;
    TurnFileEntry entry{.path = std::string(target),
                        .tool_call_id = call.id,
                        .tool_name = call.name,
                        .action = action,
                        .failed = result.failed};
    mask_secret_id(entry.tool_call_id);
    if (action == Action::read)
        entry.model_view_covers_full_file = !result.failed && result.whole_file_seen &&
                                            result.completeness == ToolResult::Completeness::complete;
    // Only a change that succeeded makes earlier reads stale. A later read adds an entry of its
    // own, which is fresh again. Paths are compared as they were written.
    if (!result.failed && (action == Action::write || action == Action::edit))
        for (TurnFileEntry& earlier : record.files)
            if (earlier.action == Action::read && earlier.path == entry.path) earlier.stale = true;
    record.files.push_back(std::move(entry));
}

// What was done with them nobody knows: the model hasn't seen them.
void add_changed_files(TurnRecord& record, const ToolResult& result) {
    for (const std::string& path : result.changed_files) {
        TurnFileEntry entry{.path = path,
                            .tool_call_id = result.call_id,
                            .tool_name = result.tool_name,
                            .action = Action::unknown};
        mask_secret_id(entry.tool_call_id);
        record.files.push_back(std::move(entry));
    }
}

class Recorder {
public:
    explicit Recorder(TurnRecord& record) : record_(record) {}

    // Goes through the messages once. `i` is already past the answer when add_step looks ahead,
    // and the results that it took are passed over here, while notes among them are still
    // recorded. On an error, what was added up to there stays in the record.
    Result<void> add(Messages messages) {
        for (size_t i = 0; i < messages.size();) {
            const ModelMessage& message = messages[i++];
            if (auto* assistant = std::get_if<AssistantMessage>(&message)) {
                bool stepped = TRY(add_step(*assistant, messages.subspan(i)));
                before_ = stepped ? "" : assistant->text;
            } else if (is_note(message)) {
                add_note(std::get<SystemMessage>(message));
            } else if (auto* user = std::get_if<UserMessage>(&message); user && !user->content.text.empty()) {
                add_steering(*user);
            }
        }
        return {};
    }

private:
    void add_note(const SystemMessage& note) {
        // A note after two steps gets the number 2, and so comes back just before the third.
        record_.context_notes.push_back({note.text, record_.tool_steps.size(), note.sources});
    }

    void add_steering(const UserMessage& message) {
        auto text = stored_steering(message);
        if (text)
            record_.steering.push_back({.text = std::move(*text),
                                        .assistant_prefix = before_,
                                        .after_tool_step_count = record_.tool_steps.size(),
                                        .input_id = message.content.input_id});
        // Only the first steering after an answer carries its text; a second one would otherwise
        // bring the answer back twice.
        before_.clear();
    }

    // Whether the message is a step.
    Result<bool> add_step(const AssistantMessage& assistant, Messages after) {
        ToolStep step;
        size_t i = 0;
        for (; i < after.size(); ++i) {
            auto* result = std::get_if<ToolResult>(&after[i]);
            if (!result && !is_note(after[i])) break;
            if (!result || !find_call(assistant, result->call_id)) continue;
            step.tool_results.push_back(*result);
        }
        bool calls = !assistant.tool_calls.empty();
        if (calls) TRY(add_feedback(step, after.subspan(i)));
        // An answer that calls tools is a step only if at least one result came. One without calls
        // must be standalone or have a replay; otherwise its text is left to the steering that
        // follows.
        if (calls ? step.tool_results.empty() : !assistant.standalone && !assistant.replay) return false;

        for (ToolResult& result : step.tool_results) {
            // Never null, as only results whose call was found were taken above.
            const ToolCall& call = *find_call(assistant, result.call_id);
            if (result.tool_name.empty()) result.tool_name = call.name;
            add_file(record_, call, result);
            add_changed_files(record_, result);
        }
        step.assistant = assistant;
        // Of three calls with two results, two are kept. The provider's record would still name
        // all three, so it goes as well.
        std::erase_if(step.assistant.tool_calls, [&](const ToolCall& call) {
            return !contains(step.tool_results, call.id, &ToolResult::call_id);
        });
        size_t all = assistant.tool_calls.size(), kept = step.assistant.tool_calls.size();
        if (kept < all && step.assistant.replay) {
            trace("agent", "an answer loses its provider's record: {} of {} calls are kept", kept, all);
            step.assistant.replay.reset();
        }
        // The ids are masked last, as all matching above goes by the ids as they came. A call and
        // its result get the same new id and still belong together.
        mask_secret_ids(step.assistant);
        for (ToolResult& result : step.tool_results) mask_secret_id(result.call_id);
        record_.tool_steps.push_back(std::move(step));
        return true;
    }

    // What the user said about a call stands with its result.
    static Result<void> add_feedback(ToolStep& step, Messages after) {
        for (const ModelMessage& message : after) {
            if (is_note(message)) continue;
            auto* user = std::get_if<UserMessage>(&message);
            if (!user) break;
            if (user->kind != UserMessage::Kind::permission_feedback) continue;
            if (user->content.text.empty()) return fail("MissingPermissionFeedbackContent");
            // Without a call id the text goes to the last result: of results a and b, to b. An id
            // that no result has is passed over without an error, but an empty text, or no result
            // to hold the text, fails.
            bool to_last = user->call_id.empty();
            if (to_last && step.tool_results.empty()) return fail("PermissionFeedbackWithoutResult");
            auto result = to_last ? step.tool_results.end() - 1
                                  : std::ranges::find(step.tool_results, user->call_id, &ToolResult::call_id);
            if (result != step.tool_results.end()) result->permission_feedback.push_back(user->content.text);
        }
        return {};
    }

    TurnRecord& record_;
    std::string before_;  // an answer's text that is no step, for steering that follows it
};

}  // namespace

void mask_secret_ids(AssistantMessage& message) {
    bool masked = false;
    // A single bar, so that both ids are masked: with || a masked first id would leave the second
    // as it was.
    for (ToolCall& call : message.tool_calls)
        masked |= mask_secret_id(call.id) | mask_secret_id(call.provisional_id);
    if (masked) message.replay.reset();  // it names them, too
}

Result<void> add_to_record(TurnRecord& record, Messages messages) { return Recorder(record).add(messages); }

// Relies on notes and steering standing in the record by rising step number, as Recorder adds
// them, since each list is walked just once.
void append_messages(std::vector<ModelMessage>& messages, const TurnRecord& record) {
    auto note = record.context_notes.begin();
    auto steering = record.steering.begin();
    // Everything that came before the step of that number.
    auto append_before = [&](uint64_t step) {
        // At the same number notes go before steering, which keeps steering the last thing that
        // the model reads.
        for (; note != record.context_notes.end() && note->after_tool_step_count <= step; ++note)
            messages.push_back(SystemMessage{.text = note->text, .in_place = true, .sources = note->sources});
        for (; steering != record.steering.end() && steering->after_tool_step_count <= step; ++steering) {
            if (!steering->assistant_prefix.empty())
                messages.push_back(AssistantMessage{.text = steering->assistant_prefix});
            messages.push_back(steering_message(*steering));
        }
    };
    for (size_t i = 0; i < record.tool_steps.size(); ++i) {
        append_before(i);
        const ToolStep& step = record.tool_steps[i];
        const AssistantMessage& assistant = step.assistant;
        if (assistant.text.empty() && assistant.tool_calls.empty() && !assistant.replay) continue;
        messages.push_back(assistant);
        // Marks an answer without calls as a step, so that it becomes one again if these messages
        // are recorded once more.
        std::get<AssistantMessage>(messages.back()).standalone = assistant.tool_calls.empty();
        for (const ToolResult& result : step.tool_results) {
            messages.push_back(result);
            // The feedback goes out as messages of its own, behind all results of the step.
            // Between them it would cut the step short, as add_step stops at the first message
            // that is neither result nor note.
            std::get<ToolResult>(messages.back()).permission_feedback.clear();
        }
        for (const ToolResult& result : step.tool_results)
            for (const std::string& text : result.permission_feedback)
                messages.push_back(UserMessage{.content = {.text = text},
                                               .kind = UserMessage::Kind::permission_feedback,
                                               .call_id = result.call_id});
    }
    // No step has so high a number: this brings out all that came after the last one.
    append_before(UINT64_MAX);
}

}  // namespace zelk::agent
