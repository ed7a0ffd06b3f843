/*
 * Runs the program itself as a child process with a command's words, and shows what it prints as
 * notices. A command that runs at once has its two output streams collected and shown when it is
 * over, while a second job tells the person if that takes long. Others have both streams read as
 * one, and handed on whenever the output pauses. The jobs only gather text; the functions that
 * they return or tell do the showing on the loop.
 */
#include "engine/tui/app/own_command.h"

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <utility>

#include "base/error_words.h"
#include "base/process/child.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/jobs.h"

namespace zelk::tui {
namespace {

using Tone = Notice::Tone;

constexpr int64_t kQuietMs = 300;      // after which people see what there is so far
constexpr int64_t kPatienceMs = 1500;  // after which people wonder whether it runs at all
// 64 << 10 is 65,536 bytes. When output is read in pieces, the limit holds for each piece, and the
// last read may pass it by up to 4,095 bytes.
constexpr size_t kMostBytes = 64 << 10;
constexpr std::chrono::milliseconds kGrace{800};

// It ends soon after this process, and ends its own children then: a killed one would leave them.
Command own(const OwnCommand& wanted, const std::string& folder) {
    // The link leads to the executable that runs now, so neither the search path nor the folder
    // matters. Separate errors are wanted just for a command that runs at once.
    Command command{.argv = {"/proc/self/exe"},
                    .cwd = folder,
                    .environment = wanted.environment,
                    .err = wanted.at_once ? Command::Stream::pipe : Command::Stream::as_stdout,
                    .at_exit = AtExit::leave,
                    .extra_fds = {}};
    command.argv.insert(command.argv.end(), wanted.words.begin(), wanted.words.end());
    for (char** entry = environ; entry && *entry; ++entry) command.environment->emplace_back(*entry);
    command.environment->push_back("ZELK_PARENT_PID=" + std::to_string(::getpid()));
    if (!wanted.in_session.empty()) command.environment->push_back(wanted.in_session + "=1");
    return command;
}

// Splits the output into a first line for the title and the rest below it. Output of nothing but
// line breaks shows no notice.
void show(Face& face, const std::string& about, bool ok, std::string_view text) {
    text = trim(text, "\r\n");
    if (text.empty()) return;
    std::string_view first = text.substr(0, text.find('\n'));
    // With the first line emptied, the rest is the whole text, so a table keeps its first row
    // above the others.
    if (first.contains("  ")) first = {};  // columns stand under each other only below the title
    std::string_view rest = text.substr(first.size());
    if (rest.starts_with('\n')) rest.remove_prefix(1);
    // The title names the command already, and here it is typed with a slash.
    const std::string command = "zelk " + about, usage = "usage: " + command;
    // For "update", both "zelk update: done" and "/update: done" become "done"; the 3 stands for
    // the slash, the colon and the space.
    if (first.starts_with(command + ": ") || first.starts_with(command + " "))
        first = trim(first.substr(command.size()), ": ");
    else if (first.starts_with("/" + about + ": "))
        first.remove_prefix(about.size() + 3);
    // "usage: zelk update" turns into "usage: /update", but just at the very start of this part.
    std::string below = printable(rest, Keep::lines);
    if (below.starts_with(usage)) below.replace(0, usage.size(), "usage: /" + about);
    say(face.agents.shown(), ok ? Tone::info : Tone::error, about, printable(first), below);
}

void run_at_once(Face& face, Jobs& jobs, OwnCommand command) {
    // Both jobs share it, and it is read and written just in the functions that run on the loop,
    // so it needs no lock.
    const auto is_over = std::make_shared<bool>(false);  // of the loop's thread
    auto work = [&face, folder = face.workspace, command,
                 is_over](const Jobs::Running& running) -> Jobs::Done {
        auto result = run(own(command, folder), {.deadline = {}, .out_bytes = kMostBytes}, running);
        return [&face, command, is_over, result = std::move(result)] {
            *is_over = true;
            if (!result)
                show(face, command.about, false,
                     "zelk can't start itself: " + error_notice(result.error().name));
            // The two streams become separate notices, and errors are shown as such even if the
            // command succeeded. Success itself is judged by how the process ended.
            if (result) show(face, command.about, true, result->out);
            if (result) show(face, command.about, false, result->err);
            if (command.ended) command.ended(result && result->end.ok());
        };
    };
    if (!jobs.start("own-command", std::move(work)))
        return say(face.agents.shown(), Tone::error, command.about, "zelk can't start another thread now");
    (void)jobs.start("own-command-wait", [&face, command, is_over](const Cancel& stop) -> Jobs::Done {
        // The wait ends early when the job is stopped. Whether the command is over is asked
        // afterwards on the loop, so a quick one draws no notice.
        stop.wait(Deadline::in_ms(kPatienceMs));
        return [&face, command, is_over] {
            if (*is_over) return;
            say(face.agents.shown(), Tone::info, command.about,
                printable("/" + command.about + " " + (command.words.size() > 1 ? command.words[1] : "") +
                          " is still running"));
        };
    });
}

}  // namespace

void run_own_command(Face& face, Jobs& jobs, OwnCommand command) {
    if (command.at_once) return run_at_once(face, jobs, std::move(command));
    auto work = [&face, folder = face.workspace, command](const Jobs::Running& running) -> Jobs::Done {
        // Builds the function for the loop that shows the last text and then reports the end, for
        // a failed start as well as a finished run.
        auto done = [&face, command](bool ok, std::string text) -> Jobs::Done {
            return [&face, command, ok, text = std::move(text)] {
                show(face, command.about, ok, text);
                if (command.ended) command.ended(ok);
            };
        };
        auto child = Child::start(own(command, folder));
        if (!child) return done(false, "zelk can't start itself: " + error_notice(child.error().name));
        std::string text;
        for (;;) {
            // With nothing read yet it waits without a limit; once there is text, 300 ms of
            // silence count as a pause. So a timeout has text to hand on, and the exchange empties
            // it for the next piece.
            auto ready = wait_for_fd(child->out().get(), POLLIN,
                                     text.empty() ? Deadline() : Deadline::in_ms(kQuietMs), running);
            if (!ready && ready.error() == "Timeout") {
                running.tell([&face, command, so_far = std::exchange(text, {})] {
                    show(face, command.about, true, so_far);
                    if (command.said) command.said(so_far);
                });
                continue;
            }
            char buffer[4096];
            // A wait that failed for another reason, such as a stop, counts as the end of the
            // output and leaves the loop.
            const ssize_t got = ready ? ::read(child->out().get(), buffer, sizeof buffer) : 0;
            if (got < 0 && (errno == EINTR || errno == EAGAIN)) continue;
            if (got <= 0) break;
            // Text past the limit is read and dropped, since a child whose pipe is full would
            // stand still.
            if (text.size() < kMostBytes) text.append(buffer, static_cast<size_t>(got));
        }
        // If the wait is broken off, the child is still there and is asked to stop, with 800 ms to
        // do so.
        const auto end = child->wait({}, running);
        if (!end) child->stop(kGrace);  // it has children of its own to end
        return done(end && end->ok(), std::move(text));
    };
    if (!jobs.start("own-command", std::move(work)))
        say(face.agents.shown(), Tone::error, command.about, "zelk can't start another thread now");
}

}  // namespace zelk::tui
