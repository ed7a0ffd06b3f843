/*
 * Folds the answers of an event's hooks and listeners into one HookRunResult. Each call to add
 * strips or turns down what its source may not say, then passes the rest to take, which merges it
 * into the shared result_; failed hooks and those skipped for a changed file go to notice and
 * decide directly. The order of the calls matters, since the first of equal decisions stays, as
 * does the first replacement of each kind. Call finish last, as it moves the result out.
 */
#include "engine/extensions/hooks/combine.h"

#include <algorithm>
#include <utility>

#include "base/text/display.h"
#include "base/trace/trace.h"

namespace zelk::extensions {
namespace {

using Decision = HookRunResult::Decision;
using NoticeKind = HookNotice::Kind;

// The notice in cut() spells this number out, so change both together.
constexpr size_t kMostCharacters = 10000;
// Starts with a space, as it is put right behind a name or "its hook file".
constexpr std::string_view kReview =
    " changed since you trusted this folder. Run /trust or zelk hook trust to review it.";

}  // namespace

std::string HookNotice::line() const {
    // Only a message needs its label in front: the other notices made here already begin with the
    // hook's id in their text.
    return "Hook " + (kind == NoticeKind::message ? printable(label) + ": " : "") + printable(text);
}

bool HookRunResult::by_changed_hook() const {
    // Without the check for an empty name, a result that nobody decided could match a notice with
    // an empty label.
    return !decided_by.empty() && std::ranges::any_of(notices, [&](const HookNotice& notice) {
        return notice.kind == NoticeKind::trust_changed && notice.label == decided_by;
    });
}

void HookVerdict::notice(NoticeKind kind, const std::string& label, std::string text) {
    result_.notices.push_back({kind, label, std::move(text)});
}

// The strongest word counts, and the first of its kind.
void HookVerdict::decide(Decision decision, const std::string& label, std::string reason) {
    // Compares the enum's numbers, so its order is the ranking. An equal decision changes nothing,
    // while a stronger one also replaces the reason, even with an empty one.
    if (decision <= result_.decision) return;
    result_.decision = decision;
    result_.decided_by = label;
    result_.reason = std::move(reason);
}

std::string HookVerdict::cut(const std::string& label, std::string_view what, std::string text) {
    const std::string_view kept = first_characters(text, kMostCharacters);
    // The kept part is a beginning of the text, so equal sizes mean that nothing was cut. It
    // points into `text` and is copied before that goes away.
    if (kept.size() == text.size()) return text;
    notice(NoticeKind::cut, label, label + ": the " + std::string(what) + " was cut to 10000 characters");
    return std::string(kept);
}

void HookVerdict::refuse_parts(const std::string& label, HookAnswer& answer) {
    // What the event doesn't take is removed before anything is merged, and each part removed
    // leaves a notice. The rest of the answer still counts.
    const EventRules& takes = rules_of(event_);
    auto refuse = [&](std::string_view what) {
        notice(NoticeKind::not_accepted, label,
               label + " returned " + std::string(what) + ", which " + std::string(event_name(event_)) +
                   " does not accept");
    };
    // Works for the optional strings and for the bool `retry` alike: `{}` makes the one absent and
    // the other false.
    auto check = [&](bool taken, auto& part, std::string_view what) {
        if (!part || taken) return;
        refuse(what);
        part = {};
    };
    // No decision at all fits every event.
    const bool takes_decision =
        answer.decision == Decision::none || (answer.decision == Decision::allow && takes.allow) ||
        (answer.decision == Decision::ask && takes.ask) || (answer.decision == Decision::deny && takes.deny);
    if (!takes_decision) {
        refuse(answer.decision == Decision::allow ? "allow"
               : answer.decision == Decision::ask ? "ask"
                                                  : "deny");
        answer.decision = Decision::none;
        answer.reason.reset();
    }
    check(takes.input, answer.replacement_input, "updated input");
    check(takes.context, answer.added_context, "added context");
    check(takes.go_on, answer.continue_text, "a continue request");
    check(takes.stop, answer.stop_reason, "a stop request");
    check(takes.output, answer.replacement_output, "replacement output");
    check(takes.retry, answer.retry, "a retry request");
}

void HookVerdict::take(const std::string& label, HookAnswer answer) {
    refuse_parts(label, answer);
    if (const auto& message = answer.system_message) {
        // The shortened message goes in first, so that the notice about the cut follows it.
        notice(NoticeKind::message, label, std::string(first_characters(*message, kMostCharacters)));
        (void)cut(label, "message", *message);  // for its notice
    }
    // decide() would turn a weaker answer away too, but by then cut() would have left a notice
    // about a reason that nobody sees.
    if (answer.decision > result_.decision)
        decide(answer.decision, label, cut(label, "reason", std::move(answer.reason).value_or("")));
    auto first = [&](std::optional<std::string>& kept, std::optional<std::string>& said,
                     std::string_view what) {
        // What a later hook says is dropped without a notice. An empty `what` means the text stays
        // whole, as JSON cut in the middle couldn't be parsed.
        if (!kept && said) kept = what.empty() ? std::move(*said) : cut(label, what, std::move(*said));
    };
    first(result_.replacement_input, answer.replacement_input, {});
    first(result_.replacement_output, answer.replacement_output, {});
    first(result_.continue_text, answer.continue_text, "continue text");
    first(result_.stop_reason, answer.stop_reason, "stop reason");
    if (answer.added_context) {
        // Each context is cut by itself, not their sum: two of 10000 characters make 20002 with
        // the blank line between them.
        std::string text = cut(label, "added context", std::move(*answer.added_context));
        if (result_.added_context)
            result_.added_context->append("\n\n").append(text);
        else
            result_.added_context = std::move(text);
    }
    result_.retry |= answer.retry;
}

void HookVerdict::add(const HookDefinition& hook, HookOutcome outcome, Known known) {
    ++result_.ran;
    if (outcome.kind == HookOutcome::Kind::answered) {
        HookAnswer& answer = outcome.answer;
        // Only the allow is lost. A deny, an ask, an updated input or a context from the same hook
        // still counts.
        if (known == Known::by_older_name && answer.decision == Decision::allow) {
            trace("hooks",
                  "hook {} {} matched only a name an older zelk gave the tool, so its allow counts as no "
                  "decision",
                  hook.id, event_name(event_));
            answer.decision = Decision::none;
        }
        if (known == Known::by_anothers_name) {
            trace(
                "hooks",
                "hook {} {} matched only a name that is another listed tool's alias, so only its deny, ask, "
                "or stop counts",
                hook.id, event_name(event_));
            // Built from nothing rather than cleared part by part, so a field added to HookAnswer
            // stays out until it is copied here.
            HookAnswer held;
            held.decision = answer.decision == Decision::allow ? Decision::none : answer.decision;
            held.reason = std::move(answer.reason);
            held.stop_reason = std::move(answer.stop_reason);
            answer = std::move(held);
        }
        return take(hook.id, std::move(answer));
    }
    const std::string why = outcome.description();
    // Being cancelled is no failure of the hook, so it gets no notice, but the check for blocking
    // below applies to it as well.
    if (outcome.kind == HookOutcome::Kind::cancelled)
        result_.cancelled = true;
    else
        notice(NoticeKind::failed, hook.id, hook.id + " failed: " + why);
    // A guard that can't say no mustn't let everything pass.
    if (hook.block_on_failure && rules_of(event_).deny)
        decide(Decision::deny, hook.id, hook.id + " failed and is set to block on failure: " + why);
}

void HookVerdict::add(const std::string& listener, HookRunResult said) {
    ++result_.ran;
    // Takes over what a hook could have said too. The listener's own notices and counts aren't
    // carried over, and it counts as one run.
    HookAnswer answer{.decision = said.decision,
                      .replacement_input = std::move(said.replacement_input),
                      .added_context = std::move(said.added_context),
                      .continue_text = std::move(said.continue_text),
                      .stop_reason = std::move(said.stop_reason),
                      .replacement_output = std::move(said.replacement_output),
                      .retry = said.retry};
    // An empty reason means none here, while HookAnswer tells the two apart.
    if (!said.reason.empty()) answer.reason = std::move(said.reason);
    take(listener, std::move(answer));
}

void HookVerdict::skip_changed(const HookDefinition& hook) {
    ++result_.skipped;
    // The notice's label and the name given to decide() are both the hook's id: by_changed_hook()
    // finds the hook by that match. If an earlier hook has denied already, that one stays the
    // decider.
    notice(NoticeKind::trust_changed, hook.id, hook.id + ": its hook file" + std::string(kReview));
    if (rules_of(event_).deny) decide(Decision::deny, hook.id, "hook " + hook.id + std::string(kReview));
}

HookRunResult HookVerdict::finish() {
    // Has to wait until the end, as a hook that denies may come after the one that replaced the
    // input.
    if (result_.denied()) result_.replacement_input.reset();
    return std::move(result_);
}

}  // namespace zelk::extensions
