/*
 * Turns what a hook's process left behind, its exit code and two outputs, into one HookOutcome.
 * read_hook_output makes the texts valid UTF-8, trims them and picks the way: exit code 2 goes to
 * read_block, text in braces to AnswerReader, and other text becomes context for some events.
 * AnswerReader collects into answer_ while why_ keeps the first fault, and read() chooses between
 * the two at the end. In both ways the event decides what a block comes to.
 */
#include "engine/extensions/hooks/answer.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/json/values.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"

namespace zelk::extensions {
namespace {

using Decision = HookRunResult::Decision;
using OutcomeKind = HookOutcome::Kind;
using enum HookEvent;

// Below the 1024 that the parser takes, so that a replacement between the two is refused with its
// own reason instead of as broken JSON.
constexpr size_t kDeepest = 256;
constexpr std::string_view kStopped = "A hook stopped the turn.";
constexpr std::string_view kGoOn = "A Stop hook asked zelk to keep going.";

// For these events the turn is about to end, so a block means the opposite of stopping: the agent
// goes on.
bool is_stop(HookEvent event) { return event == stop || event == subagent_stop; }

// Reads one answer. The first thing that is wrong ends it, and nothing of it counts.
class AnswerReader {
public:
    AnswerReader(HookEvent event, json::Value root) : event_(event), root_(root) {}

    // The order counts: hookSpecificOutput comes last and may replace what `decision` set, so
    // "block" with a permissionDecision of "allow" ends as allow. Reading goes on after a fault,
    // but then the whole answer is dropped. The results are moved out, so this is called once.
    HookOutcome read() {
        if (!root_.is(json::Kind::object)) refuse("stdout must be one JSON object");
        answer_.system_message = text(root_, "systemMessage");
        read_continue();
        read_decision();
        if (const json::Value more = member(root_, "hookSpecificOutput", json::Kind::object,
                                            "hookSpecificOutput must be an object"))
            read_specific(more);
        if (!why_.empty()) return {.kind = OutcomeKind::invalid_output, .message = std::move(why_)};
        return {.answer = std::move(answer_)};
    }

private:
    void refuse(std::string why) {
        if (why_.empty()) why_ = std::move(why);
    }
    // An absent key is no fault and gives an empty value; one of the wrong kind gives the same,
    // but refuses the answer.
    json::Value member(json::Value from, std::string_view key, json::Kind kind, std::string_view rule) {
        const json::Value value = from[key];
        if (value && !value.is(kind)) refuse(std::string(rule));
        return value.is(kind) ? value : json::Value();
    }
    std::optional<std::string> text(json::Value from, std::string_view key, std::string_view called = {}) {
        const json::Value value = member(from, key, json::Kind::string,
                                         std::string(called.empty() ? key : called) + " must be a string");
        return value ? std::optional<std::string>(value.text()) : std::nullopt;
    }

    void read_continue() {
        const json::Value go_on =
            member(root_, "continue", json::Kind::boolean, "continue must be a boolean");
        // Only a plain false counts; absent or of the wrong kind, it is taken as true. stopReason
        // is looked at only after that, so elsewhere its kind isn't checked.
        if (go_on.boolean().value_or(true) || is_stop(event_)) return;
        answer_.stop_reason = text(root_, "stopReason").value_or(std::string(kStopped));
    }

    void read_decision() {
        const auto word = text(root_, "decision");
        if (!word) return;
        // Read before the event is looked at, so that a reason of the wrong kind is refused for
        // permission_request too, whose decision comes from read_behavior.
        const auto reason = text(root_, "reason");
        if (event_ == permission_request) return;
        if (*word == "approve") {
            answer_.decision = Decision::allow;
            answer_.reason = reason;
        }
        if (*word != "block") return;
        // The tool has run by now and can't be denied, so the reason is added as context.
        if (event_ == post_tool_use || event_ == post_tool_use_failure) {
            answer_.added_context = reason;
        } else if (event_ == post_tool_batch) {
            answer_.stop_reason = reason.value_or(std::string(kStopped));
        } else if (is_stop(event_)) {
            answer_.continue_text = reason.value_or(std::string(kGoOn));
        } else {
            answer_.decision = Decision::deny;
            answer_.reason = reason;
        }
    }

    void read_specific(json::Value more) {
        // The name may be left out, but a wrong one refuses the whole answer, its top level
        // included.
        if (auto name = text(more, "hookEventName"); name && *name != event_name(event_))
            return refuse("hookEventName is \"" + *name + "\", not \"" + std::string(event_name(event_)) +
                          "\"");
        switch (event_) {
            case user_prompt_submit:
                answer_.added_context = text(more, "additionalContext");
                answer_.replacement_input = text(more, "updatedPrompt");
                break;
            case pre_tool_use:
                read_permission(more);
                read_input(more);
                answer_.added_context = text(more, "additionalContext");
                break;
            case pre_model_switch: read_permission(more); break;
            case permission_request: read_behavior(more); break;
            case permission_denied:
                answer_.retry = member(more, "retry", json::Kind::boolean, "retry must be a boolean")
                                    .boolean()
                                    .value_or(false);
                break;
            case post_tool_use:
                // Only when it is there: otherwise the reason that "block" left in added_context
                // would be lost.
                if (auto context = text(more, "additionalContext")) answer_.added_context = context;
                read_output(more);
                break;
            case stop:
            case subagent_stop:
                // The reason of a "block" goes before this; without one, the context alone keeps
                // the agent going.
                if (!answer_.continue_text) answer_.continue_text = text(more, "additionalContext");
                break;
            case session_start:
            case post_tool_use_failure:
            case post_tool_batch:
            case subagent_start:
            case pre_compact:
            case post_model_switch:
                if (auto context = text(more, "additionalContext")) answer_.added_context = context;
                break;
            default: break;
        }
    }

    void read_permission(json::Value more) {
        // "defer" takes back what the top-level decision set; without this key, that decision
        // stays.
        if (auto word = text(more, "permissionDecision")) {
            if (*word == "allow")
                answer_.decision = Decision::allow;
            else if (*word == "ask")
                answer_.decision = Decision::ask;
            else if (*word == "deny")
                answer_.decision = Decision::deny;
            else if (*word == "defer")
                answer_.decision = Decision::none;
            else
                refuse("permissionDecision must be allow, deny, ask, or defer");
        }
        if (auto reason = text(more, "permissionDecisionReason")) answer_.reason = reason;
    }
    void read_input(json::Value more) {
        const json::Value input =
            member(more, "updatedInput", json::Kind::object, "updatedInput must be an object");
        if (!input) return;
        if (json::deeper_than(input.raw(), kDeepest)) return refuse("updatedInput nests too deeply");
        answer_.replacement_input = json::compact(input);
    }
    void read_behavior(json::Value more) {
        const json::Value decision =
            member(more, "decision", json::Kind::object, "decision must be an object");
        if (!decision) return;
        // Unlike the other fields, the behavior must be there once a decision is: an absent one is
        // refused as well.
        const std::string_view behavior = decision["behavior"].text();
        if (behavior != "allow" && behavior != "deny")
            return refuse("decision.behavior must be allow or deny");
        answer_.decision = behavior == "allow" ? Decision::allow : Decision::deny;
        answer_.reason = text(decision, "message", "decision.message");
    }
    void read_output(json::Value more) {
        // The second key counts only if the first is absent.
        json::Value output = more["updatedToolOutput"];
        if (!output) output = more["updatedMCPToolOutput"];
        if (!output) return;
        if (json::deeper_than(output.raw(), kDeepest)) return refuse("updatedToolOutput nests too deeply");
        // A string is kept without its quotes, anything else as JSON: "done" becomes done, {"a":
        // 1} stays an object.
        answer_.replacement_output = output.string() ? std::string(output.text()) : json::compact(output);
    }

    const HookEvent event_;
    const json::Value root_;
    HookAnswer answer_;
    std::string why_;
};

HookOutcome read_json(HookEvent event, std::string_view out) {
    auto document = json::Document::parse(std::string(out), {.max_depth = 1024});
    if (!document) return {.kind = OutcomeKind::invalid_output, .message = "stdout is not valid JSON"};
    return AnswerReader(event, document->root()).read();
}

// Exit status 2: no, with what it wrote to stderr as the reason.
HookOutcome read_block(HookEvent event, std::string_view out, std::string_view err) {
    HookOutcome outcome;
    HookAnswer& answer = outcome.answer;
    auto said = [&](std::string_view otherwise) { return std::string(err.empty() ? otherwise : err); };
    const auto if_any = err.empty() ? std::nullopt : std::optional(std::string(err));
    if (rules_of(event).deny) {
        answer.decision = Decision::deny;
        answer.reason = said("blocked by a hook");
    } else if (event == post_tool_use || event == post_tool_use_failure) {
        answer.added_context = if_any;
    } else if (event == post_tool_batch) {
        answer.stop_reason = said(kStopped);
    } else if (is_stop(event)) {
        // The shell's words for a script that is gone: it would keep the agent at work for nothing.
        if (out.empty() && (err.contains("No such file") || err.contains("Can't open")))
            return {.kind = OutcomeKind::exit_code, .value = 2};
        answer.continue_text = said(kGoOn);
    } else {
        // For the events left, a 2 blocks nothing; what was written to stderr is only passed on as
        // a message.
        answer.system_message = if_any;
    }
    return outcome;
}

}  // namespace

HookOutcome read_hook_output(HookEvent event, int exit_code, std::string_view out, std::string_view err,
                             bool blocks) {
    // What a script prints need not be UTF-8; conversations are.
    const std::string clean_out = is_utf8(out) ? "" : to_valid_utf8(out);
    const std::string clean_err = is_utf8(err) ? "" : to_valid_utf8(err);
    // `out` and `err` may now point into the clean copies, which therefore have to live to the end
    // of this function. An empty copy stands for a text that was valid as it came.
    out = trim(clean_out.empty() ? out : clean_out);
    err = trim(clean_err.empty() ? err : clean_err);
    // Braces at both ends are enough to be read as JSON: "{oops}" is then invalid output, not
    // plain text.
    const bool is_json = out.size() >= 2 && out.front() == '{' && out.back() == '}';
    // Comes before the JSON: with this code, an object on stdout isn't read.
    if (exit_code == 2) return read_block(event, out, err);
    if (exit_code != 0) {
        // A failed script may still have answered: with exit code 1, a valid object counts if
        // `blocks` is false. A broken one is reported as the exit code, not as invalid output.
        if (is_json && !blocks)
            if (HookOutcome read = read_json(event, out); read.kind == OutcomeKind::answered) return read;
        return {.kind = OutcomeKind::exit_code, .value = exit_code};
    }
    if (is_json) return read_json(event, out);
    // For other events plain text is dropped, and the outcome is an empty answer.
    const bool takes_text = event == session_start || event == user_prompt_submit || event == pre_compact ||
                            event == post_model_switch;
    HookOutcome outcome;
    if (takes_text && !out.empty()) outcome.answer.added_context = out;
    return outcome;
}

// Steps by whole UTF-8 characters, so the cut doesn't fall inside one: the first three of "naïve"
// are "naï", four bytes.
std::string_view first_characters(std::string_view text, size_t most) {
    size_t at = 0;
    while (most-- > 0 && at < text.size()) at += utf8_step(text, at).size;
    return text.substr(0, at);
}

std::string_view HookOutcome::word() const {
    switch (kind) {
        case OutcomeKind::answered: return "answered";
        case OutcomeKind::spawn_failed: return "spawn_failed";
        case OutcomeKind::timed_out: return "timed_out";
        case OutcomeKind::cancelled: return "cancelled";
        case OutcomeKind::exit_code: return "exit_code";
        case OutcomeKind::signaled: return "signaled";
        case OutcomeKind::invalid_output: return "invalid_output";
        // Breaks out instead of having a default, so that a compiler can warn when a new kind has
        // no case.
        case OutcomeKind::output_too_large: break;
    }
    return "output_too_large";
}

std::string HookOutcome::description() const {
    constexpr size_t kMostCharacters = 1000;
    // A message can be long, as it may quote a hookEventName just as the hook wrote it.
    const std::string why(first_characters(message, kMostCharacters));
    switch (kind) {
        case OutcomeKind::answered: return "answered";
        case OutcomeKind::spawn_failed: return "could not start: " + why;
        case OutcomeKind::timed_out: return "timed out";
        case OutcomeKind::cancelled: return "was cancelled";
        case OutcomeKind::exit_code: return "exited with code " + std::to_string(value);
        case OutcomeKind::signaled: return "was stopped by signal " + std::to_string(value);
        case OutcomeKind::invalid_output: return "returned output zelk could not read: " + why;
        case OutcomeKind::output_too_large: break;
    }
    return "wrote more output than zelk reads";
}

}  // namespace zelk::extensions
