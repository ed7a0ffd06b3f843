#include "engine/tui/app/clipboard.h"

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

#include "base/process/child.h"

namespace zelk::tui {
namespace {

bool is_set(const char* name) {
    const char* value = std::getenv(name);
    return value && *value;
}

}  // namespace

bool has_desktop_clipboard() { return is_set("DISPLAY") && !is_set("SSH_CONNECTION") && !is_set("SSH_TTY"); }

bool copy_to_desktop(std::string_view text, const Cancel& cancel) {
    const Deadline deadline = Deadline::in_ms(2000);
    Command command;
    command.argv = {"xclip", "-selection", "clipboard"};
    command.in = Command::Stream::pipe;
    command.out = command.err = Command::Stream::null;
    // What xclip leaves behind holds the text until something else is copied: the group isn't ended here.
    auto child = Child::start(command);
    if (!child) return false;
    const int pipe = child->in().get();
    ::fcntl(pipe, F_SETFL, ::fcntl(pipe, F_GETFL) | O_NONBLOCK);
    while (!text.empty()) {
        ssize_t size = ::write(pipe, text.data(), text.size());
        if (size > 0)
            text.remove_prefix(static_cast<size_t>(size));
        else if (errno != EINTR && (errno != EAGAIN || !wait_for_fd(pipe, POLLOUT, deadline, cancel)))
            return false;
    }
    child->in() = Fd();
    auto end = child->wait(deadline, cancel);
    return end && end->ok();
}

}  // namespace zelk::tui
