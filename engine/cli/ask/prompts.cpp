/*
 * Shows a prompt through AskOutput, waits for a line on standard input, and turns that line into a
 * yes or no, or into answer texts. Both entry points look for a hung-up terminal before they print
 * and read through next_line. They part where input ends: ask_approval takes that as a no,
 * ask_questions gives back an empty list. A cancel or a hang-up reaches the caller as an error
 * from either.
 */
#include "engine/cli/ask/prompts.h"

#include <poll.h>
#include <unistd.h>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/cli/console.h"
#include "engine/config/words.h"
#include "engine/policy/asked_parts.h"

namespace zelk::cli {
namespace {

// The next line of standard input, as soon as one is there. EndOfStream, TerminalHungUp, Cancelled.
Result<std::string> next_line(const Cancel& cancel) {
    // The wait takes the cancel and read_line doesn't, so waiting first is what lets a cancel end
    // a prompt that nobody answers.
    TRY(wait_for_fd(STDIN_FILENO, POLLIN, {}, cancel));
    return read_line();
}

// A number picks a label only from 1 to the count of options: with three options, "2" gives
// options[1].label, while "0", "4" or "maybe" come back trimmed, as the person's own words.
std::string answer_to(const tools::UserQuestion& question, std::string_view line) {
    line = trim(line);
    auto number = config::parse_count(line);
    if (number && *number >= 1 && *number <= question.options.size())
        return question.options[*number - 1].label;
    return std::string(line);
}

}  // namespace

Result<bool> ask_approval(AskOutput& output, const policy::ApprovalRequest& request, const Cancel& cancel) {
    if (has_hung_up(STDIN_FILENO)) return fail("TerminalHungUp");
    if (cancel.requested()) return fail("Cancelled");
    using Placement = policy::CommandAction::Placement;
    const auto* command = std::get_if<policy::CommandAction>(&request.action.detail);
    conversation::AskedParts asked = policy::asked_parts(request.action);
    // A command stands behind the colon: that it runs here, in the usual shell, goes without saying.
    if (command && command->placement == Placement::local)
        std::erase_if(asked, [](auto& part) { return part.kind == conversation::AskedPart::Kind::shell; });
    std::string text = "zelk wants to run:\n  " + conversation::text_of(asked) + "\n";
    if (!request.subagent.empty()) text += "for " + printable(request.subagent) + "\n";
    if (!request.reason.empty()) text += printable(request.reason) + "\n";
    for (const std::string& note : request.notes) text += printable(note) + "\n";
    TRY(output.prompt(text + "\nApprove? [y/N] "));
    auto line = next_line(cancel);
    if (!line) {
        (void)output.prompt("\n");
        if (line.error() == "Cancelled" || line.error() == "TerminalHungUp")
            return std::unexpected(std::move(line).error());
        // Any other failure to read, the end of input among them, counts as a refusal, so nothing
        // runs without a typed yes.
        return false;
    }
    std::string_view answer = trim(*line);
    return answer == "y" || answer == "Y";
}

Result<Texts> ask_questions(AskOutput& output, const std::vector<tools::UserQuestion>& questions,
                            const Cancel& cancel) {
    if (has_hung_up(STDIN_FILENO)) return fail("TerminalHungUp");
    Texts answers;
    for (const tools::UserQuestion& question : questions) {
        std::string text = "\n" + printable(question.question, Keep::lines) + "\n";
        for (size_t i = 0; i < question.options.size(); ++i) {
            const auto& option = question.options[i];
            text += "  " + std::to_string(i + 1) + ". " + printable(option.label);
            if (!option.description.empty()) text += " — " + printable(option.description);
            text += "\n";
        }
        text += question.options.empty() ? "Enter a value: " : "Choose a number or enter a value: ";
        TRY(output.prompt(text));
        auto line = next_line(cancel);
        // Answers given so far are dropped too, so a caller gets one for each question or none.
        if (!line && line.error() == "EndOfStream") return Texts{};
        if (!line) return std::unexpected(std::move(line).error());
        answers.push_back(answer_to(question, *line));
    }
    return answers;
}

}  // namespace zelk::cli
