/*
 * Starts a Chromium as a child process and exchanges JSON messages with it, each ended by a zero
 * byte. Outgoing bytes go from send through put to a socket, and what doesn't fit waits in unsent_
 * for write; mutex_ guards that queue alone. Incoming bytes gather in message_ until their zero
 * byte comes, then go parsed to the callback of read. The browser's error output is kept apart in
 * words_, from which last_words takes the final line.
 */
#include "app/browser/chromium.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>

#include "base/files/path.h"
#include "base/process/program_on_path.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/trace/trace.h"

namespace zelk::app {
namespace {

constexpr size_t kLongestMessage = 64 << 20, kMostUnsent = 16 << 20;

std::vector<std::string> arguments(const std::string& program, const std::string& profile, float scale,
                                   bool closed_off) {
    std::vector<std::string> all{
        program,
        "--headless=new",
        "--remote-debugging-pipe",
        "--user-data-dir=" + profile,
        fmt::format("--force-device-scale-factor={:.3f}", scale),
        "--no-startup-window",
        "--no-first-run",
        "--no-default-browser-check",
        "--disable-background-networking",
        "--disable-component-update",
        "--disable-sync",
        "--disable-breakpad",
        "--password-store=basic",
        // Else a page that is to reach nothing still sends packets by WebRTC, past every proxy.
        "--webrtc-ip-handling-policy=disable_non_proxied_udp",
        "--force-webrtc-ip-handling-policy=disable_non_proxied_udp",
        // Else its maker hears which forms a page has, and where one goes.
        "--disable-features=AutofillServerCommunication,OptimizationHints",
    };
    if (runs_without_sandbox()) all.emplace_back("--no-sandbox");
    // WebRTC looks for its servers past every proxy. Of numbers only whole ones: "127.*" may be a name.
    if (closed_off)
        all.emplace_back(
            "--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE localhost, EXCLUDE *.localhost, "
            "EXCLUDE 127.0.0.1, EXCLUDE [::1]");
    return all;
}

}  // namespace

std::string find_chromium() {
    for (const char* name : {"chromium", "chromium-headless-shell"})
        if (std::string path = program_on_path(name); !path.empty()) return path;
    return {};
}

bool has_pdf_viewer(std::string_view program) {
    return !program.empty() && !file_name(program).ends_with("-shell");
}

bool runs_without_sandbox() { return ::geteuid() == 0; }

Result<std::unique_ptr<Chromium>> Chromium::start(const std::string& program, const std::string& profile,
                                                  float scale, bool closed_off) {
    int to[2], from[2];
    // A socket, to which one can write though nobody reads any more.
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, to) != 0) return fail_errno(errno);
    // Owned from here on, so that a failure further down leaves no descriptor open.
    Fd ours(to[0]), its_input(to[1]);
    if (::pipe2(from, O_CLOEXEC) != 0) return fail_errno(errno);
    Fd its_output(from[1]), answers(from[0]);
    ::fcntl(answers.get(), F_SETPIPE_SZ, 1 << 20);  // a picture at once
    ::fcntl(answers.get(), F_SETFL, O_NONBLOCK);
    // With --remote-debugging-pipe Chromium reads commands from descriptor 3 and writes answers to
    // 4, so these numbers are fixed.
    Child child = TRY(Child::start({.argv = arguments(program, profile, scale, closed_off),
                                    .out = Command::Stream::null,
                                    .extra_fds = {{its_input.get(), 3}, {its_output.get(), 4}}}));
    ::fcntl(child.err().get(), F_SETFL, O_NONBLOCK);
    return std::unique_ptr<Chromium>(new Chromium(std::move(child), std::move(ours), std::move(answers)));
}

Chromium::~Chromium() { child_.stop(std::chrono::milliseconds(0)); }

// Gives 0 for a full socket and for a failed one alike; a browser that is gone shows in read.
// Without MSG_NOSIGNAL, writing to it would end this process by SIGPIPE. Callers hold mutex_.
size_t Chromium::put(std::string_view bytes) const {
    const ssize_t sent = ::send(to_.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
    return sent > 0 ? static_cast<size_t>(sent) : 0;
}

bool Chromium::send(std::string_view message) {
    std::lock_guard lock(mutex_);
    // While older bytes wait, new ones must queue behind them, or two messages would mix. If the
    // socket takes 100 of 300 bytes, the other 200 wait.
    const size_t sent = unsent_.empty() ? put(message) : 0;
    unsent_.append(message.substr(sent));
    return unsent_.size() <= kMostUnsent;
}

bool Chromium::has_more_to_write() const {
    std::lock_guard lock(mutex_);
    return !unsent_.empty();
}

void Chromium::write() {
    std::lock_guard lock(mutex_);
    unsent_.erase(0, put(unsent_));
}

void Chromium::read_words() {
    constexpr size_t kMostWords = 8 << 10;
    char bytes[kMostWords];
    const ssize_t got = ::read(words_from_.get(), bytes, sizeof bytes);
    // At the end of the stream the descriptor is given up, as a poller would otherwise be woken by
    // it again and again.
    if (got == 0) words_from_ = {};
    if (got <= 0) return;
    words_.append(bytes, static_cast<size_t>(got));
    // Only the newest 8 KiB stay: with 8292 bytes the first 100 go.
    if (words_.size() > kMostWords) words_.erase(0, words_.size() - kMostWords);
}

std::string Chromium::last_words() {
    // Eight reads of 8 KiB make 64 KiB, the usual size of a pipe on Linux.
    for (int i = 0; i < 8; ++i) read_words();  // no pipe holds more
    // Trimmed first, or a closing newline would make the last line an empty one.
    std::string_view line = trim(words_);
    line = line.substr(line.rfind('\n') + 1);
    // "[pid:thread:time:ERROR:file.cc:130] " comes first.
    if (const size_t end = line.find("] "); line.starts_with('[') && end != line.npos)
        line.remove_prefix(end + 2);
    return one_line(line, 300);
}

// Reads once per call, at most 256 KiB, and the rest waits for the next call. A message may come
// in pieces: after "{}", a zero byte and "{", the first is handed out and "{" stays in message_.
bool Chromium::read(const std::function<void(json::Document)>& take) {
    char bytes[256 << 10];
    const ssize_t got = ::read(from_.get(), bytes, sizeof bytes);
    if (got < 0) return errno == EINTR || errno == EAGAIN;
    if (got == 0) return false;
    std::string_view fresh(bytes, static_cast<size_t>(got));
    for (size_t end; (end = fresh.find('\0')) != std::string_view::npos; fresh.remove_prefix(end + 1)) {
        message_.append(fresh.substr(0, end));
        std::string whole = std::exchange(message_, {});
        // This zero byte ends the message that was too long: its tail is dropped, and the next one
        // counts again.
        if (std::exchange(skipping_, false)) continue;
        if (auto document = json::Document::parse(std::move(whole)))
            take(std::move(*document));
        else
            trace("browser", "no JSON: {}", document.error().text);
    }
    if (!skipping_) message_.append(fresh);
    // From here to the next zero byte nothing is stored, so one endless message can't fill the
    // memory.
    if (message_.size() > kLongestMessage) skipping_ = true, message_ = {};
    return true;
}

}  // namespace zelk::app
