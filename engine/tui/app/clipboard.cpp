/*
 * Copies and reads the clipboard through other programs, xclip on a local desktop and tmux inside
 * a tmux session. Copying pipes the text into the program and tries tmux where xclip isn't usable
 * or fails. Reading goes through xclip alone and keeps "nothing of this kind" (an empty string)
 * apart from errors.
 */
#include "engine/tui/app/clipboard.h"

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <cerrno>

#include "base/files/image_type.h"
#include "base/process/child.h"
#include "base/process/environment.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"

namespace zelk::tui {
namespace {

// A variable that is set but empty counts as not set.
bool is_set(const char* name) { return !environment_variable(name).empty(); }

bool give_to(std::vector<std::string> program, std::string_view text, const Cancel& cancel) {
    // One deadline covers the writing and the wait for the end, so a slow reader can't stretch it
    // piece by piece.
    const Deadline deadline = Deadline::in_ms(2000);
    zelk::Command command;
    command.argv = std::move(program);
    command.in = zelk::Command::Stream::pipe;
    command.out = command.err = zelk::Command::Stream::null;
    // What xclip leaves behind holds the text until something else is copied: the group isn't ended here.
    auto child = Child::start(command);
    if (!child) return false;
    // Without O_NONBLOCK a write to a full pipe would block past the deadline and past `cancel`.
    // So EAGAIN leads to a wait that heeds both.
    const int pipe = child->in().get();
    ::fcntl(pipe, F_SETFL, ::fcntl(pipe, F_GETFL) | O_NONBLOCK);
    while (!text.empty()) {
        ssize_t size = ::write(pipe, text.data(), text.size());
        if (size > 0)
            text.remove_prefix(static_cast<size_t>(size));
        else if (errno != EINTR && (errno != EAGAIN || !wait_for_fd(pipe, POLLOUT, deadline, cancel)))
            return false;
    }
    // The program reads until its input ends; with the pipe still open, the wait below would last
    // until the deadline.
    child->in() = Fd();
    auto end = child->wait(deadline, cancel);
    return end && end->ok();
}

}  // namespace

bool has_desktop_clipboard() { return is_set("DISPLAY") && !is_set("SSH_CONNECTION") && !is_set("SSH_TTY"); }

bool has_copying_program() { return has_desktop_clipboard() || is_set("TMUX"); }

bool copy_by_program(std::string_view text, const Cancel& cancel) {
    return (has_desktop_clipboard() && give_to({"xclip", "-selection", "clipboard"}, text, cancel)) ||
           (is_set("TMUX") && give_to({"tmux", "load-buffer", "-w", "-"}, text, cancel));
}

Result<std::string> read_desktop_clipboard(ClipboardKind kind, const Cancel& cancel) {
    const bool image = kind == ClipboardKind::image;
    zelk::Command command{.argv = {"xclip", "-selection", "clipboard", "-o"}};
    if (image) command.argv.insert(command.argv.end(), {"-t", "image/png"});
    // At most 64 MiB for an image and 16 MiB (16777216 bytes) for text. Reading stops at the
    // limit, and the cut result is refused as a whole.
    auto read = zelk::run(std::move(command),
                          {.deadline = Deadline::in_ms(2000),
                           .out_bytes = size_t{image ? 64u : 16u} << 20,
                           .stop_at_limit = true,
                           .grace = std::chrono::milliseconds(0)},
                          cancel);
    if (!read) {
        trace("clipboard", "xclip: {}", read.error().name);
        return fail("ReadFailed");
    }
    if (read->out_cut) return fail("ReadTooLarge");
    if (read->stop == RunResult::Stop::timeout) return fail("ReadTimedOut");
    // Where xclip itself holds a text, it gives that as an image, too.
    if (read->end.ok() && image && image_type(read->out).empty()) return std::string();
    if (read->end.ok()) return std::move(read->out);
    const std::string_view said = trim(read->err);
    // xclip ends with 1 for a missing kind as well as for real failures, so only its message tells
    // them apart.
    if (read->end.value == 1 && said.starts_with("Error: target ") && said.ends_with(" not available"))
        return std::string();
    trace("clipboard", "xclip ended with {}: {}", read->end.value, said);
    return fail("ReadFailed");
}

}  // namespace zelk::tui
