/*
 * Judges a reply that was cut at its output limit and words the outcome. read_output_cut() picks a
 * recovery from the calls, the text and the token figures; the caller may then add a raised limit
 * or lower effort before cut_notice() tells the user. cut_message() tells the model instead.
 * Recent cuts are kept for the whole process, and two more functions word the messages for calls
 * that couldn't be read or were too large.
 */
#include "engine/agent/turn/output_limit.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/sync/ring.h"
#include "base/text/counted.h"
#include "base/text/enum_words.h"

namespace zelk::agent {
namespace {

using Recovery = OutputCut::Recovery;

std::string limit_words(const OutputCut& cut) {
    return cut.limit ? fmt::format("the output limit of {} tokens", *cut.limit) : "its output limit";
}
// Brings its own leading space, so "call{}" becomes "call to shell", or plain "call" when the name
// isn't known.
std::string to_tool(std::string_view name) {
    return name.empty() ? std::string() : fmt::format(" to {}", name);
}

// A call of which nothing arrived still shows in the figures: the tokens went somewhere.
bool lost_a_call(const providers::ModelReply& reply) {
    const auto& [output, reasoning] = std::pair(reply.usage.output, reply.usage.reasoning);
    // The first comparison keeps the unsigned subtraction from wrapping. With 8192 output tokens,
    // 2000 of them reasoning, and a text of size 500, 6192 is at least 1524, so a call was lost.
    // With 3000 and 2500 the 500 left over are too few. If either figure is missing, none is
    // assumed.
    return output && reasoning && *output > *reasoning &&
           *output - *reasoning >= 1024 + reply.message.text.size();
}

}  // namespace

OutputCut read_output_cut(const providers::ModelReply& reply, std::optional<uint32_t> limit,
                          unsigned in_a_row, bool steps_left) {
    OutputCut cut{.limit = limit, .in_a_row = in_a_row};
    const auto& calls = reply.message.tool_calls;
    for (const ToolCall& call : calls) {
        if (call.argument_integrity == ToolCall::Arguments::valid) {
            ++cut.complete_calls;
        } else {
            cut.cut_call = true;
            // With several incomplete calls the last one's name stays.
            cut.cut_name = call.name;
        }
    }
    // The token figures are asked only when no call arrived at all; otherwise the calls themselves
    // tell.
    if (calls.empty()) cut.cut_call = lost_a_call(reply);

    // The order matters. The count includes this cut, so the first two may recover and the third
    // stops the turn. Complete calls come before a cut one: two valid calls and a broken one give
    // run_complete_calls, with cut_call set so that the model hears of the third. Without any sign
    // of a call, text is continued, and an empty reply gives act_now.
    if (in_a_row >= 3 || std::ranges::any_of(calls, &ToolCall::provider_executed) || !steps_left)
        cut.recovery = Recovery::stop;
    else if (cut.complete_calls > 0)
        cut.recovery = Recovery::run_complete_calls;
    else if (cut.cut_call)
        cut.recovery = Recovery::ask_smaller_steps;
    else
        cut.recovery = reply.message.text.empty() ? Recovery::act_now : Recovery::continue_text;
    return cut;
}

std::string_view recovery_word(Recovery recovery) {
    static constexpr auto kWords = enum_words<Recovery>({{Recovery::run_complete_calls, "run_complete_calls"},
                                                         {Recovery::ask_smaller_steps, "ask_smaller_steps"},
                                                         {Recovery::continue_text, "continue_text"},
                                                         {Recovery::act_now, "act_now"},
                                                         {Recovery::stop, "stop"}});
    return kWords[recovery];
}

// Empty for `stop`, which has no recovery message. It speaks of the limit that the cut request
// carried, not of a raised one.
std::string cut_message(const OutputCut& cut) {
    constexpr std::string_view kSmaller =
        "Continue the task in smaller steps: at most one or two edits per reply, and split a large file or "
        "change across several calls.";
    const std::string reached =
        fmt::format("Your last reply reached {}{}", limit_words(cut), cut.in_a_row > 1 ? " again" : "");
    switch (cut.recovery) {
        case Recovery::run_complete_calls: {
            std::string rest = cut.cut_call ? fmt::format(
                                                  "The call{} after them was cut off, and zelk did not "
                                                  "run it.",
                                                  to_tool(cut.cut_name))
                                            : "Anything the reply had after them is lost.";
            return fmt::format("{} and was cut off. zelk ran its {}, and the results are above. {} {}",
                               reached, counted(cut.complete_calls, "complete tool call"), rest, kSmaller);
        }
        case Recovery::ask_smaller_steps:
            return fmt::format("{} before its tool call{} was complete, so zelk did not run it. {}", reached,
                               to_tool(cut.cut_name), kSmaller);
        case Recovery::continue_text:
            return reached +
                   " and was cut off. Its text is above. Continue exactly where it stopped, without "
                   "repeating it. If you planned to use tools, call them now, one small step at a time.";
        case Recovery::act_now:
            return reached +
                   " before any text or tool call, likely while thinking. Think less and take one "
                   "small step now: one or two tool calls, or a short answer.";
        case Recovery::stop: break;
    }
    return {};
}

// raised_to and low_effort must be set by now, or the notice leaves them out.
std::string cut_notice(const OutputCut& cut) {
    const std::string reached = "The reply reached " + limit_words(cut);
    const std::string_view effort = cut.low_effort ? ", at low effort" : "";
    const std::string raised = cut.raised_to
                                   ? fmt::format(" The next requests allow {} output tokens.", *cut.raised_to)
                                   : std::string();
    switch (cut.recovery) {
        case Recovery::run_complete_calls:
            return fmt::format(
                "{} and was cut off. zelk ran its {} and asked the model to continue "
                "in smaller steps.{}",
                reached, counted(cut.complete_calls, "complete tool call"), raised);
        case Recovery::ask_smaller_steps:
            return fmt::format(
                "{} before its tool call was complete. Asking the model to do it in smaller steps{}.{}",
                reached, effort, raised);
        case Recovery::continue_text:
            return fmt::format("{} and was cut off. Asking the model to continue from where it stopped.{}",
                               reached, raised);
        case Recovery::act_now:
            return fmt::format(
                "{} before any text or tool call. Asking the model to take a smaller step{}.{}", reached,
                effort, raised);
        case Recovery::stop: break;
    }
    // Left for `stop`. A third cut at 8192 tokens without calls reads: "The reply reached the
    // output limit of 8192 tokens 3 times in a row before it was complete, so zelk stopped the
    // turn." The hint about a follow-up prompt comes after that.
    const bool had_calls = cut.complete_calls > 0 || cut.cut_call;
    return fmt::format("{}{} {}Continue with a follow-up prompt if needed.", reached,
                       cut.in_a_row > 1 ? fmt::format(" {} times in a row", cut.in_a_row) : std::string(),
                       had_calls ? "before its tool calls were complete, so zelk did not run them. "
                                 : "before it was complete, so zelk stopped the turn. ");
}

static Ring<NotedCut>& noted_cuts() {
    constexpr size_t kKept = 16;
    // Built once at the first use, even when several threads get here together, and never
    // destroyed.
    static auto& cuts = *new Ring<NotedCut>(kKept);  // turns may outlive main()
    return cuts;
}
void note_output_cut(NotedCut cut) { noted_cuts().add(std::move(cut)); }
std::vector<NotedCut> output_cuts() { return noted_cuts().read().entries; }

std::optional<uint32_t> raised_output_limit(const providers::ModelInfo& model,
                                            std::optional<uint32_t> limit) {
    // A model whose own maximum is known keeps the limit it has.
    if (model.max_output_tokens) return {};
    // An eighth of the context window, at most 65536. A window of 200000 gives 25000, which
    // replaces a limit of 8192 but not one of 25000 or more. An unknown window gives 65536, and
    // one below 8 tokens gives 0, which means no raise.
    const uint32_t target = std::min<uint32_t>(65536, model.context_window.value_or(UINT32_MAX) / 8);
    if (target == 0 || (limit && *limit >= target)) return {};
    return target;
}

std::string unreadable_call_message(unsigned in_a_row, std::string_view tool) {
    // From the second time on the advice changes from valid JSON to smaller calls, as repeating
    // the first hint didn't help.
    if (in_a_row <= 1)
        return fmt::format(
            "Your last tool call{} could not be read: the provider reported "
            "MALFORMED_FUNCTION_CALL, and zelk did not run it. Call the tool again with arguments "
            "that are valid JSON and match its schema, or answer in text.",
            to_tool(tool));
    return fmt::format(
        "Your tool call{} could not be read again (MALFORMED_FUNCTION_CALL), and zelk did not run "
        "it. Long or deeply nested arguments often cause this: make smaller calls with short "
        "arguments, such as writing a large file in several steps, or answer in text.",
        to_tool(tool));
}

// Picks two phrases by the error's name: `what` carries on "Your last answer", and `instead`
// starts the next sentence. A name that fits no case gives an empty string, by which the caller
// knows that the answer failed for another reason.
std::string oversized_calls_message(std::string_view error_name) {
    std::string_view what, instead;
    // Some names are matched by their ending, so whatever stands before it makes no difference;
    // the others must match whole.
    if (error_name == "TooManyTools" || error_name.ends_with("ToolCallLimitExceeded")) {
        what = "held more tool calls than one answer may";
        instead = "Make the first few of them, and the others once you have their results";
    } else if (error_name == "JsonTooDeep") {
        what = "held a tool call whose arguments are nested too deeply (64 levels at most)";
        instead = "Call the tool again with flatter arguments";
    } else if (error_name.ends_with("ArgumentsTooLarge")) {
        what = "held a tool call whose arguments are too long";
        instead = "Make smaller calls, such as writing a large file in several steps";
    } else {
        return {};
    }
    return fmt::format("Your last answer {}, and zelk ran none of it. {}, or answer in text.", what, instead);
}

}  // namespace zelk::agent
