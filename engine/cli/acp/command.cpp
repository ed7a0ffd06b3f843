/*
 * Carries out `zelk acp`: it reads the flags, sets up the trace log if one was asked for, then
 * hands standard input and output to the server until the session ends. Bad flags end it with
 * status 2 before anything is started. Complaints go to standard error, because standard output
 * belongs to the session.
 */
#include "engine/cli/acp/command.h"

#include <unistd.h>

#include <cstdlib>

#include "base/error_words.h"
#include "base/files/file.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/cli/console.h"
#include "engine/cli/help.h"
#include "engine/cli/interrupt.h"
#include "engine/cli/usage_error.h"
#include "engine/server/server.h"

namespace zelk::cli {
namespace {

struct AcpOptions {
    config::LaunchFlags flags;
    std::string log_file;
};

// Starts from the flags given before the command and applies each run flag on top, in order. Plain
// words are refused, as the command takes none.
Result<AcpOptions> read_options(const Invocation& invocation) {
    const CommandSpec& command = invocation.command;
    const std::span<const std::string> words = invocation.words;
    AcpOptions options{.flags = invocation.flags, .log_file = {}};
    FlagReader reader(command.flags, words);
    while (auto item = reader.next()) {
        if (item->flag == "--log-file") {
            options.log_file = item->value;
        } else if (!item->flag.empty()) {
            auto taken = config::apply_run_flag(options.flags.overrides, item->flag, item->value);
            if (!taken) return fail("InvalidAcpArgs", taken.error().text);
        } else {
            return fail("InvalidAcpArgs", flag_complaint(command, words));
        }
    }
    // The loop ends both after the last word and at a word that can't be read, so the reader has
    // to be asked which it was.
    if (reader.problem()) return fail("InvalidAcpArgs", flag_complaint(command, words));
    return options;
}

}  // namespace

Result<int> run_acp(const Invocation& invocation) {
    auto options = read_options(invocation);
    if (!options) {
        const std::string& why = options.error().text;
        // An error without text leaves out the "zelk acp:" line and prints just the usage line.
        TRY(write_err((why.empty() ? "" : "zelk acp: " + why + "\n") + usage_line(invocation.command)));
        return 2;
    }
    if (!options->log_file.empty()) {
        // Opened just to learn whether it can be written; the handle is gone when this statement
        // ends. The variable is set before start_trace, and the 1 replaces a value inherited from
        // the environment.
        if (auto log = open_for_append(options->log_file, false); !log)
            return fail(log.error().name, "can't write the log to " + printable(options->log_file) + ": " +
                                              error_notice(log.error()));
        ::setenv("ZELK_TRACE_LOG", options->log_file.c_str(), 1);
        start_trace();
    }
    // True only for a command that is in the table and has a run function.
    auto has = [](std::string_view name) {
        const CommandSpec* command = find_command(name);
        return command && command->run;
    };
    // A signal ends the session as its client's leaving does, with its hooks, and what was done is stored.
    constexpr int64_t kLeaveMs = 2000;
    const auto interrupts = TRY(InterruptGuard::install(kLeaveMs));
    auto status = server::serve(options->flags, has, STDIN_FILENO, STDOUT_FILENO, interrupts->cancel());
    // Asked after serve has returned, so the session is over before the interrupt decides how the
    // process ends.
    if (interrupts->interrupted()) interrupts->end_interrupted();
    return status;
}

}  // namespace zelk::cli
