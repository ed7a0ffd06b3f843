/*
 * Runs `zelk ask` from its words to an exit status. The request is read and checked first, then
 * carried out under an interrupt guard, and a failure in either step goes through report, which
 * picks the form and the status. Programs that asked for JSON get a result line on standard output
 * in both cases; people get errors on standard error.
 */
#include "engine/cli/ask/command.h"

#include <unistd.h>

#include "base/files/file.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "engine/cli/ask/run.h"
#include "engine/cli/console.h"
#include "engine/cli/help.h"
#include "engine/config/environment.h"

namespace zelk::cli {
namespace {

// 8 << 20 is 8,388,608 bytes, or 8 MiB.
constexpr size_t kMostPromptBytes = 8 << 20;

// Used when the words hold no prompt. A terminal as input counts as a missing prompt, so the
// command doesn't sit waiting for typing.
Result<std::string> prompt_from_input() {
    auto missing = [] { return fail("MissingPrompt", "missing prompt"); };
    if (is_terminal(STDIN_FILENO)) return missing();
    auto text = read_all(STDIN_FILENO, kMostPromptBytes);
    if (!text && text.error() == "StreamTooLong")
        return fail("PromptResourceLimitExceeded", "prompt exceeds the local input safety limit");
    // Comes before the general read failure so that a lost terminal is told apart from it. Text
    // that did arrive before the hang-up is still used.
    if (has_hung_up(STDIN_FILENO) && (!text || text->empty())) return fail("TerminalHungUp");
    if (!text) return fail("PromptInputReadFailed", "failed to read prompt from stdin");
    std::string_view prompt = trim(*text);
    if (prompt.empty()) return missing();
    return std::string(prompt);
}

Result<AskOptions> read_request(const Invocation& invocation) {
    auto system = config::take_system_text();
    auto options = TRY(read_ask_arguments(invocation.command, invocation.words));
    // A system text from the flag wins over the one taken from the environment.
    if (!options.system) options.system = std::move(system);
    if (options.prompt.empty()) options.prompt = TRY(prompt_from_input());
    // Checked after both sources have had their turn, so typed and piped prompts meet the same
    // rule.
    if (!is_utf8(options.prompt) || options.prompt.find('\0') != std::string::npos)
        return fail("InvalidPromptText", "prompt must be valid UTF-8 and contain no NUL bytes");
    if (options.no_save && options.resume)
        return fail("InvalidAskArgs", "--no-save cannot be used with --resume");
    return options;
}

// Tells people or programs why there is no answer, and returns the exit status.
Result<int> report(const Invocation& invocation, AskMode mode, const Error& error) {
    // These errors go up to the caller unreported, since the reader or terminal that a message
    // would be meant for is gone.
    for (std::string_view lost : {"OutputReaderGone", "TerminalHungUp", "TerminalInputClosed"})
        if (error == lost) return std::unexpected(error);
    bool usage = error == "InvalidAskArgs" || error == "MissingPrompt";
    // Status 2 covers a little more than the usage line does: an unavailable reasoning effort gets
    // 2 but no usage line.
    int status = usage || error == "UnavailableReasoningEffort" ? 2 : 1;
    if (is_json(mode)) {
        AskResult result{.exit_code = status, .error = std::string(error.name)};
        result.notices.push_back({"system", ask_error_text(error), true});
        TRY(write_out(result_line(result, mode == AskMode::events)));
    } else {
        std::string lines = "zelk ask: " + ask_error_text(error) + "\n";
        if (usage) lines += usage_line(invocation.command);
        TRY(write_err(lines));
    }
    return status;
}

}  // namespace

Result<int> run_ask(const Invocation& invocation) {
    auto options = read_request(invocation);
    if (!options)
        return report(invocation, wanted_mode(invocation.command, invocation.words), options.error());

    auto guard = TRY(InterruptGuard::install());
    auto result = carry_out(*options, invocation.flags, *guard);
    // Asked before the result is looked at, so an interrupted run isn't reported as an ordinary
    // error.
    if (guard->interrupted()) guard->end_interrupted();
    if (!result) return report(invocation, options->mode, result.error());
    if (is_json(options->mode)) TRY(write_out(result_line(*result, options->mode == AskMode::events)));
    return result->exit_code;
}

}  // namespace zelk::cli
