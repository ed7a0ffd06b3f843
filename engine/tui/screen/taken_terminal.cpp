#include "engine/tui/screen/taken_terminal.h"

#include <poll.h>
#include <signal.h>
#include <termios.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string_view>

namespace zelk::tui {
namespace {

// All that the way back needs, where a signal handler finds it.
constinit std::atomic<bool> is_taken{false}, alternate{false}, titled{false}, coloured{false},
    state_told{false}, progress_told{false};
constinit std::atomic<int> end_row{-1};
int input = -1, output = -1;
bool in_tmux = false;
termios found{}, raw{};

constexpr int kSignals[] = {SIGQUIT, SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT};
struct sigaction before[std::size(kSignals)];

void write_now(std::string_view text) {
    while (!text.empty()) {
        ssize_t count = ::write(output, text.data(), text.size());
        if (count > 0) {
            text.remove_prefix(count);
        } else if (errno == EAGAIN) {
            pollfd ready{output, POLLOUT, 0};
            if (::poll(&ready, 1, 200) <= 0) return;  // a stopped terminal must not keep us alive
        } else if (errno != EINTR) {
            return;
        }
    }
}

void on_signal(int signal) {
    int code = errno;
    TakenTerminal::release();
    for (size_t i = 0; i < std::size(kSignals); ++i) {
        if (kSignals[i] == signal) ::sigaction(signal, &before[i], nullptr);
    }
    ::raise(signal);  // comes when this handler returns, and finds whoever was there before us
    errno = code;
}

}  // namespace

Result<void> TakenTerminal::take(int in, int out) {
    if (::tcgetattr(in, &found) != 0) return fail_errno(errno);
    input = in;
    output = out;
    in_tmux = std::getenv("TMUX") != nullptr;
    raw = found;
    raw.c_iflag &= ~(BRKINT | ICRNL | INLCR | IGNCR | INPCK | ISTRIP | IXON);
    raw.c_oflag &= ~OPOST;
    raw.c_cflag |= CS8;
    raw.c_lflag &= ~(ECHO | ICANON | IEXTEN | ISIG);
    raw.c_cc[VMIN] = 1;
    raw.c_cc[VTIME] = 0;
    alternate = titled = coloured = state_told = progress_told = false;
    end_row = -1;
    is_taken = true;
    for (size_t i = 0; i < std::size(kSignals); ++i) {
        ::sigaction(kSignals[i], nullptr, &before[i]);
        if (before[i].sa_handler == SIG_IGN) continue;
        struct sigaction action{};
        action.sa_handler = on_signal;
        action.sa_flags = SA_ONSTACK;
        ::sigaction(kSignals[i], &action, nullptr);
    }
    if (::tcsetattr(in, TCSANOW, &raw) != 0) {
        int code = errno;
        release();
        return fail_errno(code);
    }
    return {};
}

bool TakenTerminal::taken() { return is_taken; }
void TakenTerminal::take_again() { ::tcsetattr(input, TCSANOW, &raw); }
void TakenTerminal::set_end(int row) { end_row = row; }
void TakenTerminal::set_alternate(bool shown) { alternate = shown; }
void TakenTerminal::set_titled() { titled = true; }
void TakenTerminal::set_coloured(bool own) { coloured = own; }
void TakenTerminal::set_state_told(bool with_progress) {
    state_told = true;
    if (with_progress) progress_told = true;
}

std::string_view TakenTerminal::modes() {
    // Keys with modifiers can be told apart, pastes have marks, the end of a row doesn't wrap, and a change
    // between dark and light is reported. A paste may be told of with all that it offers, pictures too.
    return in_tmux ? "\x1b[>4;2m\x1b[?2004h\x1b[?7l\x1b[?2031h"
                   : "\x1b[>4;2m\x1b[>1u\x1b[?2004h\x1b[?5522h\x1b[?7l\x1b[?2031h";
}

std::string_view TakenTerminal::paste_modes(bool with_offers) {
    return in_tmux || !with_offers ? "\x1b[?2004h" : "\x1b[?2004h\x1b[?5522h";
}

void TakenTerminal::release() {
    if (!is_taken.exchange(false)) return;
    char text[256] = "\x18\x1b[?2026l";  // first breaks off what may be half written
    auto add = [&](const char* more) { std::strncat(text, more, sizeof text - std::strlen(text) - 1); };
    if (alternate) add("\x1b[?1000l\x1b[?1006l\x1b[?1049l");
    add("\x1b]8;;\x1b\\\x1b[m");
    if (int row = end_row; row >= 0) {
        char digits[12] = {};
        int at = 10;
        for (++row; row > 0; row /= 10) digits[at--] = static_cast<char>('0' + row % 10);
        add("\x1b[");
        add(digits + at + 1);
        add(";1H\x1b[J");
    }
    add("\x1b[?7h\x1b[?2031l\x1b[?2004l");
    if (titled) add("\x1b]0;\x1b\\");
    if (coloured) add("\x1b]110\x1b\\\x1b]111\x1b\\");
    if (state_told) add("\x1b]7501;state=clear\x1b\\");
    if (progress_told) add("\x1b]9;4;0;0\x1b\\");
    if (!in_tmux) add("\x1b[?5522l\x1b[<u");
    add("\x1b[>4;0m\x1b[?25h");
    write_now(text);
    sigset_t stop, mask;  // which changing the terminal brings to a process in the background
    sigemptyset(&stop);
    sigaddset(&stop, SIGTTOU);
    ::pthread_sigmask(SIG_BLOCK, &stop, &mask);
    ::tcsetattr(input, TCSANOW, &found);
    ::pthread_sigmask(SIG_SETMASK, &mask, nullptr);
    for (size_t i = 0; i < std::size(kSignals); ++i) {
        struct sigaction now{};
        ::sigaction(kSignals[i], nullptr, &now);
        if (now.sa_handler == on_signal) ::sigaction(kSignals[i], &before[i], nullptr);
    }
}

}  // namespace zelk::tui
