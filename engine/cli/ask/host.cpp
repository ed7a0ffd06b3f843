/*
 * Turns what the turns of a run report into output, running totals and answers to requests. An
 * event first updates the totals, then is offered to the view; one that the view declines is
 * printed, handed to calls or recorded in the public members. Approvals and questions reach a
 * person if can_ask_ is set; otherwise they fail, or get a default answer where the safety review
 * failed. asking_ is held for a whole question, mutex_ for short updates.
 */
#include "engine/cli/ask/host.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>

#include "base/contains.h"
#include "base/text/display.h"
#include "base/text/redaction/secrets.h"
#include "engine/agent/moments.h"
#include "engine/agent/retry/turn_state.h"
#include "engine/cli/ask/prompts.h"
#include "engine/cli/console.h"
#include "engine/conversation/usage.h"
#include "engine/policy/each_time.h"

namespace zelk::cli {
namespace {

// The bytes before a character that the end of the text cuts off.
size_t whole_characters(std::string_view text) {
    // A UTF-8 character has at most four bytes, so an unfinished one begins within the last three.
    // Continuation bytes are stepped over until a lead byte tells the size. For "a\xe2\x82", back
    // is 2 at 0xe2, size 3 is more than that, and the result is 1: the "a" alone. Three
    // continuation bytes in a row end the loop, and the text counts as whole.
    for (size_t back = 1; back <= std::min<size_t>(3, text.size()); ++back) {
        unsigned char c = text[text.size() - back];
        if ((c & 0xc0) == 0x80) continue;
        size_t size = c >= 0xf0 ? 4 : c >= 0xe0 ? 3 : c >= 0xc0 ? 2 : 1;
        return size > back ? text.size() - back : text.size();
    }
    return text.size();
}

}  // namespace

void AskHost::report(const agent::SessionEvent& event) {
    if (auto* ended = std::get_if<agent::TurnEnd>(&event)) {
        // Reports of subagents begin more turns: the last one answers, and all are paid for.
        UsageRecord usage = end.usage;
        // The sums are built in copies because *ended then overwrites the whole of end. With 3
        // steps so far and 2 in this turn, end.steps becomes 2, then 5.
        conversation::add_usage(usage, ended->usage);
        const uint64_t steps = end.steps;
        end = *ended;
        end.usage = usage;
        end.steps += steps;
    }
    if (auto* begun = std::get_if<agent::PromptBegun>(&event); begun && prompt.empty())
        prompt = begun->prompt.text;
    // What the view takes is finished here. Command output has to be passed on before the lock
    // below: its take() locks mutex_ itself, and one thread can't lock a std::mutex twice.
    if (output_.show(event)) return;
    if (auto* text = std::get_if<agent::SessionText>(&event)) return take(*text);
    if (auto* output = std::get_if<agent::CommandOutput>(&event)) return take(*output);
    if (auto* activity = std::get_if<agent::ToolActivity>(&event)) return calls.report(*activity);
    std::lock_guard lock(mutex_);
    if (auto* state = std::get_if<agent::TurnState>(&event)) {
        take(*state);
    } else if (auto* call = std::get_if<ModelCallRecord>(&event); call && call->showed_text) {
        if (!call->served_model.empty()) served_model = call->served_model;
        if (!call->served_by.empty()) provider = call->served_by;
    } else if (auto* source = std::get_if<CredentialSource>(&event)) {
        credential = *source;
    }
}

void AskHost::hear(const agent::Moment& moment) {
    using Kind = agent::Moment::Kind;
    // Of an answer that is nothing but calls some protocols tell only the end.
    const bool answers =
        moment.kind == Kind::request_admitted || (moment.kind == Kind::request_ended && moment.reply);
    // Both moments may come for one request, so the callback can run more than once. An empty
    // std::function would throw.
    if (answers && answered) answered();
}

void AskHost::take(const agent::SessionText& text) {
    using Kind = agent::SessionText::Kind;
    switch (text.kind) {
        case Kind::answer_started: return output_.begin_message();
        case Kind::answer_continued: return output_.continue_message();
        case Kind::answer: return output_.answer(text.text);
        case Kind::answer_withdrawn: return output_.withdraw_message();
        case Kind::answer_ended: return output_.separate();
        case Kind::notice:
        case Kind::aside:
        case Kind::attention:
            return output_.notice(text.label.empty() ? "system" : text.label, text.text,
                                  text.kind == Kind::attention);
        case Kind::error: return;  // what ended the run is told once, at its end
        default: break;            // for faces that show more
    }
}

void AskHost::take(const agent::TurnState& state) {
    using State = agent::TurnState::State;
    if (state.state == State::cleared) {
        recovery.reset();
        return;
    }
    // Nobody is there to help, so a turn that needs somebody fails next.
    const bool is_news = agent::begins_to_wait(recovery, state) && output_.mode() != AskMode::quiet;
    // begins_to_wait compares the new state with the last one, so recovery may change only after
    // is_news is set. An interruption is told even in quiet mode.
    recovery = state;
    if (!state.message.empty() && (is_news || state.state == State::interrupted))
        output_.notice("system", state.message);
}

// One piece of news as well.
void AskHost::child_waits(const std::string& name, const agent::TurnState& state) {
    std::lock_guard lock(mutex_);
    // A name stays in the list while its subagent waits, so repeated states of one wait give a
    // single notice. The end of the wait removes it, and a later wait is told again.
    if (!agent::waits_for_model(state)) return void(std::erase(waiting_children_, name));
    if (contains(waiting_children_, name)) return;
    waiting_children_.push_back(name);
    if (output_.mode() != AskMode::quiet) output_.notice("system", name + ": " + state.message);
}

void AskHost::take(const agent::CommandOutput& output) {
    // A file takes the bytes as they are; a terminal would obey them.
    if (!is_terminal(STDERR_FILENO)) return output_.command_output(output.bytes);
    std::lock_guard lock(mutex_);
    std::string text = std::exchange(unfinished_, {}) + output.bytes;
    // Escaping half a character would spoil it, so its first bytes wait in unfinished_ for the
    // next chunk. The last chunk goes out whole, since nothing can complete it.
    size_t whole = output.complete ? text.size() : whole_characters(text);
    unfinished_ = text.substr(whole);
    output_.command_output(printable(std::string_view(text).substr(0, whole), Keep::lines_and_tabs));
}

Result<policy::ApprovalAnswer> AskHost::approve(const policy::ApprovalRequest& request,
                                                const Cancel& cancel) {
    // A command whole, as it will run.
    const auto* command = std::get_if<policy::CommandAction>(&request.action.detail);
    const std::string& title = command ? command->command.text() : request.title;
    // The last sentence speaks to somebody who could answer.
    if (const std::string_view why = request.reason;
        !can_ask_ && why.starts_with("Safety review unavailable"))
        output_.line("zelk ask: " + printable(why.substr(0, why.rfind(". ") + 1)));
    // The caller gets an answer with the default choice here, not an error, and neither calls nor
    // blocked records the action.
    if (!can_ask_ && request.review_failed) {
        output_.line("zelk ask: held action: " + printable(redact_secrets(title)));
        return policy::ApprovalAnswer{};
    }
    if (!can_ask_) {
        calls.blocked(request.action);
        tell_blocked(request, title);
        return fail("NonInteractivePermissionRequired");
    }
    // Held until the answer is in, so two questions can't mix their prompts.
    std::lock_guard lock(asking_);
    auto answer = ask_approval(output_, request, cancel);
    output_.end_question();
    // An error is passed on only after end_question(), or the view would stay hidden. A yes
    // becomes Choice::once, a no Choice::deny.
    bool approved = TRY(std::move(answer));
    using Choice = policy::ApprovalAnswer::Choice;
    return policy::ApprovalAnswer{.choice = approved ? Choice::once : Choice::deny};
}

// A rule that asks decides the wording before auto mode does. An action that reaches own files
// then replaces the advice of either, while the reason stays.
void AskHost::tell_blocked(const policy::ApprovalRequest& request, std::string_view title) {
    const auto permissions = session_.access->now();
    std::string_view why = "this action needs your approval, and zelk ask can't ask you";
    std::string_view help =
        "rerun with --auto to let the safety review check this exact action, or approve it in an interactive "
        "zelk session";
    if (request.asked_by_rule) {
        why = "a permission rule asks before this action, and zelk ask can't ask you";
        help =
            "to allow it, approve it in an interactive zelk session, or add a narrow permission rule that "
            "allows it";
    } else if (permissions->mode == PermissionMode::auto_) {
        help =
            "the safety review needs a person to approve this action; approve it in an interactive zelk "
            "session, or add a narrow permission rule that allows it";
    }
    if (policy::reaches_own_files(request.action, *permissions, policy::Places(*permissions)))
        help = "only you can allow it, each time; approve it in an interactive zelk session";
    // Secrets are masked before the text goes to standard error and into blocked, which outlives
    // this call.
    const std::string action = printable(redact_secrets(title));
    output_.line(fmt::format("zelk ask: {}", why));
    output_.line("zelk ask: blocked action: " + action);
    output_.line(fmt::format("zelk ask: {}", help));
    std::lock_guard lock(mutex_);
    blocked = fmt::format("{}: {}", why, action);
}

Result<Texts> AskHost::ask(const std::vector<tools::UserQuestion>& questions, const Cancel& cancel) {
    if (!can_ask_) return fail("NobodyToAsk");
    std::lock_guard lock(asking_);
    auto answers = ask_questions(output_, questions, cancel);
    output_.end_question();
    return answers;
}

}  // namespace zelk::cli
