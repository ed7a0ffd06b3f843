/*
 * Runs a program on a pseudo-terminal and keeps a model of the screen it draws. A reader thread
 * takes what the program writes, adds it to `output`, feeds the screen and sends the terminal's
 * answers back, all under `mutex`; whoever looks at the screen takes the same mutex. Waiting
 * methods sleep on `changed`, which the reader notifies after a read. To stop the reader, a flag
 * is set under the mutex and a byte is written to a pipe that it polls along with the terminal.
 * Without arguments no process is started, and the test uses the program's end itself.
 */
#include "tests/terminal/terminal.h"

#include <fcntl.h>
#include <poll.h>
#include <pty.h>
#include <signal.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>
#include <utmp.h>

#include <algorithm>
#include <condition_variable>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <stdexcept>
#include <thread>

#include "base/files/fd.h"
#include "base/text/width.h"

namespace zelk::test {
namespace {

// The result points into `texts`, which must outlive it and stay unchanged. The null at the end is
// how exec finds the end of the list.
std::vector<char*> pointers(std::vector<std::string>& texts) {
    std::vector<char*> out;
    for (std::string& text : texts) out.push_back(text.data());
    out.push_back(nullptr);
    return out;
}

winsize size_of(int columns, int rows) {
    return {.ws_row = static_cast<unsigned short>(rows), .ws_col = static_cast<unsigned short>(columns)};
}

}  // namespace

struct Terminal::State {
    Options options;
    Fd master, slave, wake_read, wake_write;
    // Stays 0 where there is no program.
    pid_t pid = -1;
    // Below 0 until the program has been waited for. The destructor kills only then, as a pid that
    // was waited for may belong to another process by now.
    int status = -1;
    termios found{};

    // Guards the screen, the texts and the flags below, and the closing of `master` in `hang_up`.
    std::mutex mutex;
    std::condition_variable changed;
    terminal::VtScreen screen;
    std::string output, title, awaited;
    bool seen{}, closed{}, ending{};
    std::thread reader;

    State(std::vector<std::string> argv, Options wanted)
        : options(std::move(wanted)),
          screen({.columns = options.columns,
                  .rows = options.rows,
                  .scrollback = 100'000,
                  .line_feed_returns = false}) {
        // Fed before `answer` is connected, so a title or a colour question in it has no effect
        // here, and it doesn't count as output of the program.
        screen.feed(options.before);
        screen.on_other([this](std::string_view what) { answer(what); });
        std::vector<std::string> environment = options.environment;
        // Whoever sets TERM gets no XTERM_VERSION either, since the two belong together.
        if (std::ranges::none_of(environment, [](auto& each) { return each.starts_with("TERM="); })) {
            environment.push_back("TERM=xterm-256color");
            environment.push_back(
                "XTERM_VERSION=XTerm(390)");  // which cuts long rows off, as our screen does
        }
        // A busy machine answers late, which isn't the same as never.
        constexpr const char* kPatience = "ZELK_TEST_TERMINAL_PATIENCE_MS=";
        if (options.answers &&
            std::ranges::none_of(environment, [&](auto& each) { return each.starts_with(kPatience); }))
            environment.push_back(std::string(kPatience) + "60000");
        // Built before the fork: the test may have threads, and a child forked from such a process
        // could hang in the allocator on a lock that another thread held.
        auto words = pointers(argv), variables = pointers(environment);
        winsize size = size_of(options.columns, options.rows);
        int fd = -1, other = -1;
        if (::openpty(&fd, &other, nullptr, nullptr, &size) != 0)
            throw std::runtime_error("no terminal to be had");
        master.reset(fd);
        slave.reset(other);
        // openpty leaves both ends open across exec. Another program started by the test would
        // inherit them and keep this terminal from ending.
        for (int each : {fd, other}) ::fcntl(each, F_SETFD, FD_CLOEXEC);
        ::tcgetattr(fd, &found);  // while no program has changed it
        // 0 means the child after a fork, but also that there was none, so the branch for the
        // child asks for `argv` as well.
        pid = argv.empty() ? 0 : ::fork();
        if (pid < 0) throw std::runtime_error("no process to be had");
        if (pid == 0 && !argv.empty()) {
            // Makes the child the leader of a new session with this terminal as its standard
            // streams. Its pid is then also its process group, which the destructor's kill of
            // `-pid` relies on. Status 126 stands for a failed preparation, 127 for a failed exec.
            if (::login_tty(other) != 0) ::_exit(126);
            // The copy that dup2 makes is open across exec. Closing then starts at 4 to spare it,
            // or at 3 where no descriptor was given.
            if (options.third_fd >= 0) ::dup2(options.third_fd, 3);
            ::close_range(options.third_fd >= 0 ? 4 : 3, ~0u, 0);
            if (!options.cwd.empty() && ::chdir(options.cwd.c_str()) != 0) ::_exit(126);
            // exec resets signals that have a handler but keeps ignored ones ignored.
            for (int each : {SIGINT, SIGHUP})
                ::signal(each, SIG_DFL);  // which our own start may have ignored
            ::execvpe(words[0], words.data(), variables.data());
            ::_exit(127);
        }
        if (argv.empty())
            status = 0;
        else
            slave.reset();
        int ends[2];
        if (::pipe2(ends, O_CLOEXEC) != 0) throw std::runtime_error("no pipe to be had");
        wake_read.reset(ends[0]);
        wake_write.reset(ends[1]);
        // Comes last because the thread uses the descriptors and the screen at once.
        reader = std::thread([this] { read(); });
    }

    ~State() {
        {
            std::lock_guard lock(mutex);
            ending = true;
        }
        wake();
        reader.join();
        if (status < 0) {
            ::kill(-pid, SIGKILL);
            ::kill(pid, SIGKILL);
            ::waitpid(pid, nullptr, 0);
        }
    }

    // The byte is the zero that ends the empty literal. It stays in the pipe until read, so a wake
    // between the reader's look at the flags and its poll isn't lost.
    void wake() { (void)!::write(wake_write.get(), "", 1); }

    // What a real terminal tells beyond what the screen knows.
    void answer(std::string_view what) {
        // Called by the screen during `feed`, so the mutex is already held. "]0;zelk" leaves
        // "zelk". Titles are kept also where the terminal answers nothing.
        if (what.starts_with("]0;") || what.starts_with("]2;")) title = what.substr(3);
        if (!options.answers) return;
        if (what == "]11;?") {
            write(options.dark ? "\x1b]11;rgb:1e1e/1e1e/1e1e\x1b\\" : "\x1b]11;rgb:ffff/ffff/ffff\x1b\\");
        }
        if (what == "]10;?") {
            write(options.dark ? "\x1b]10;rgb:dddd/dddd/dddd\x1b\\" : "\x1b]10;rgb:0000/0000/0000\x1b\\");
        }
        if (what == "[?996n") write(options.dark ? "\x1b[?997;1n" : "\x1b[?997;2n");
    }

    // What has no room any more goes to the scrollback.
    void break_rows(int columns, int rows) {
        // Draws the screen again at the new width, as one text of pieces. `count` is the number of
        // pieces so far and `at` the piece with the cursor. With 40 columns, a cursor at column 85
        // is 85 / 40 = 2 pieces below the start of its row, at column 85 % 40 = 5 there.
        const auto cursor = screen.cursor();
        std::string text = "\x1b[m\x1b[H\x1b[2J";
        int count = 0, at = 0;
        for (int row = 0; row < screen.rows(); ++row) {
            std::string rest = screen.row_text(row);
            if (row == cursor.row) at = count + cursor.column / columns;
            // Runs at least once, so that an empty row stays a row.
            do {
                const std::string_view piece = fit_columns(rest, columns);
                text += (count++ ? "\r\n" : "") + std::string(piece);
                rest.erase(0, piece.size());
            } while (!rest.empty());
        }
        screen.resize(columns, rows);
        screen.feed(text);
        // Pieces beyond the height have scrolled off the top, and the cursor moves up with them:
        // of 30 pieces on 24 rows 6 are gone, so piece 28 is on row 22. The sequence counts from 1
        // and names row 23.
        const int row = std::clamp(at - std::max(count - rows, 0), 0, rows - 1);
        screen.feed("\x1b[" + std::to_string(row + 1) + ";" + std::to_string(cursor.column % columns + 1) +
                    "H");
    }

    void write(std::string_view bytes) {
        while (!bytes.empty()) {
            // May take only a part, so the loop goes on with the rest. On failure the rest is
            // dropped silently, as when the program has gone.
            ssize_t count = ::write(master.get(), bytes.data(), bytes.size());
            if (count <= 0) return;
            bytes.remove_prefix(count);
        }
    }

    void take(std::string_view bytes) {
        output += bytes;
        // Answers go out in the order of the questions, also where the screen doesn't know them itself.
        for (size_t at = 0; at < bytes.size();) {
            // Cuts before each escape, so a piece has at most one, at its start, and its reply is
            // sent before the next piece is fed. "a", escape "[6n", escape "[c" become three
            // pieces. Searching from `at + 1` skips the escape that the piece starts with.
            size_t next = std::min(bytes.find('\x1b', at + 1), bytes.size());
            screen.feed(bytes.substr(at, next - at));
            std::string replies = screen.take_replies();
            if (options.answers && !replies.empty()) std::this_thread::sleep_for(options.far);
            if (options.answers) write(replies);
            // Looks after each read and after each end of a synchronized update. A text that one
            // frame shows and the next frame in the same read wipes is thus still seen.
            const bool ends_frame = next == bytes.size() || bytes.substr(at).starts_with("\x1b[?2026l");
            if (ends_frame && !awaited.empty() && !seen) seen = screen.text().contains(awaited);
            at = next;
        }
    }

    void read() {
        std::unique_lock lock(mutex);
        while (!ending && !closed) {
            pollfd fds[] = {{master.get(), POLLIN, 0}, {wake_read.get(), POLLIN, 0}};
            lock.unlock();
            ::poll(fds, 2, -1);
            lock.lock();
            char buffer[65536];
            if (fds[1].revents) (void)!::read(wake_read.get(), buffer, sizeof buffer);
            // The poll ran without the lock, so `hang_up` may have closed `master` meanwhile.
            if (!fds[0].revents || !master) continue;
            ssize_t count = ::read(master.get(), buffer, sizeof buffer);
            if (count > 0)
                take({buffer, static_cast<size_t>(count)});
            else
                closed = true;
            changed.notify_all();
        }
    }
};

Terminal::Terminal(std::vector<std::string> argv, Options options) {
    // The program gets only the listed variables, not our environment. PATH lets it find programs
    // of its own, and the others keep the sanitizers set as they are for the test.
    for (const char* name : {"PATH", "ASAN_OPTIONS", "UBSAN_OPTIONS"}) {
        if (const char* value = std::getenv(name)) {
            options.environment.push_back(std::string(name) + "=" + value);
        }
    }
    state_ = std::make_unique<State>(std::move(argv), std::move(options));
}

Terminal::Terminal(const Command& command, Options options) {
    // A folder in the options wins over that of the command.
    if (options.cwd.empty()) options.cwd = command.cwd;
    if (command.environment) {
        options.environment.insert(options.environment.end(), command.environment->begin(),
                                   command.environment->end());
    }
    state_ = std::make_unique<State>(command.argv, std::move(options));
}

Terminal::Terminal(Options options)
    : state_(std::make_unique<State>(std::vector<std::string>{}, std::move(options))) {}

int Terminal::fd() const { return state_->slave.get(); }
pid_t Terminal::pid() const { return state_->pid; }

Terminal::~Terminal() = default;

void Terminal::type(std::string_view keys) { state_->write(keys); }

void Terminal::resize(int columns, int rows) {
    {
        std::lock_guard lock(state_->mutex);
        if (state_->options.breaks)
            state_->break_rows(columns, rows);
        else
            state_->screen.resize(columns, rows);
    }
    // The screen has its new size before the program hears of it: this call sends SIGWINCH, and
    // what is drawn in reply must meet the new width.
    winsize size = size_of(columns, rows);
    ::ioctl(state_->master.get(), TIOCSWINSZ, &size);
}

void Terminal::hang_up() {
    {
        std::lock_guard lock(state_->mutex);
        state_->closed = true;
        state_->master.reset();
    }
    // Closing a descriptor doesn't end a poll that already waits on it.
    state_->wake();
}

void Terminal::signal(int number) { ::kill(state_->pid, number); }

std::string Terminal::screen() {
    std::lock_guard lock(state_->mutex);
    return state_->screen.text();
}

std::string Terminal::scrollback() {
    std::lock_guard lock(state_->mutex);
    std::string out;
    for (const std::string& row : state_->screen.scrollback()) out += row + "\n";
    return out;
}

std::string Terminal::title() {
    std::lock_guard lock(state_->mutex);
    return state_->title;
}

std::string Terminal::output() {
    std::lock_guard lock(state_->mutex);
    return state_->output;
}

terminal::VtScreen::Cursor Terminal::cursor() {
    std::lock_guard lock(state_->mutex);
    return state_->screen.cursor();
}

terminal::VtCell Terminal::cell(int column, int row) {
    std::lock_guard lock(state_->mutex);
    return state_->screen.cell(column, row);
}

bool Terminal::as_before() {
    std::lock_guard lock(state_->mutex);
    termios now{};
    // On Linux the master end reports the settings that the program changes on its own end. Only
    // the input, output and local flags are compared.
    if (::tcgetattr(state_->master.get(), &now) != 0) return false;
    const termios& found = state_->found;
    return now.c_iflag == found.c_iflag && now.c_oflag == found.c_oflag && now.c_lflag == found.c_lflag &&
           state_->screen.modes() == terminal::VtScreen::Modes{} && state_->screen.cursor().visible;
}

void Terminal::look_out_for(std::string text) {
    std::lock_guard lock(state_->mutex);
    state_->awaited = std::move(text);
    // A text that is on the screen already counts as seen with the next output.
    state_->seen = false;
}

bool Terminal::has_seen_it() {
    std::lock_guard lock(state_->mutex);
    return state_->seen;
}

bool Terminal::shows(std::string_view text, std::chrono::milliseconds within) {
    return wait_for([&] { return screen().contains(text); }, within);
}

bool Terminal::wait_for(const std::function<bool()>& condition, std::chrono::milliseconds within) {
    auto end = std::chrono::steady_clock::now() + within;
    // Called without the lock, since conditions such as the one in `shows` take it themselves. It
    // is asked at least once, even when `within` is zero.
    while (!condition()) {
        size_t seen = output().size();
        std::unique_lock lock(state_->mutex);
        // What the condition looks at may change without output too (a file, the settings of the terminal).
        auto now = std::chrono::steady_clock::now();
        if (now >= end) return false;
        state_->changed.wait_until(lock, std::min(end, now + std::chrono::milliseconds(20)),
                                   [&] { return state_->output.size() != seen; });
    }
    return true;
}

int Terminal::wait_for_end() {
    // A process can be waited for only once, so later calls get the kept status. Without a program
    // it is 0 from the start.
    if (state_->status >= 0) return state_->status;
    auto end = std::chrono::steady_clock::now() + std::chrono::seconds(90);
    int status = 0;
    while (::waitpid(state_->pid, &status, WNOHANG) == 0) {
        if (std::chrono::steady_clock::now() > end) {
            ::kill(state_->pid, SIGKILL);
            ::waitpid(state_->pid, &status, 0);
            break;
        }
        ::poll(nullptr, 0, 2);
    }
    // `exit 3` gives 3; a program killed after the ninety seconds gives 128 + 9 = 137.
    state_->status = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    // Its last output is still on the way; the terminal ends when nobody has it open any more.
    std::unique_lock lock(state_->mutex);
    // Limited, because a process that the program left behind may hold the terminal open.
    state_->changed.wait_for(lock, std::chrono::seconds(10),
                             [&] { return state_->closed || state_->ending; });
    return state_->status;
}

}  // namespace zelk::test
