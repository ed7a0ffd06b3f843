#include "background/remote/tunnel.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <optional>

#include "base/error_words.h"
#include "base/files/file_kind.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/process/child.h"
#include "base/process/orphans.h"
#include "base/process/program_on_path.h"
#include "base/sync/thread.h"
#include "base/text/cut.h"

namespace zelk::background {
namespace {

constexpr std::string_view kTools[] = {"cloudflared", "tailscale", "ngrok"};
constexpr std::string_view kQuickTunnels = ".trycloudflare.com", kFunnels = ".ts.net";
constexpr int64_t kPatienceMs = 8000;
constexpr size_t kLongestLine = 64 << 10;

std::string find_program(std::string_view name) {
    std::vector<std::string> folders{"/opt/homebrew/bin", "/usr/local/bin"};
    if (const std::string home = home_folder(); !home.empty()) folders.push_back(home + "/.local/bin");
    for (const std::string& folder : folders) {
        std::string path = join_path(folder, name);
        if (is_program(path)) return path;
    }
    return program_on_path(name);
}

std::vector<std::string> words_of(std::string_view tool, uint16_t port) {
    const std::string number = std::to_string(port);
    if (tool == "ngrok") return {"http", number, "--log=stdout", "--log-format=logfmt"};
    if (tool == "tailscale") return {"funnel", number};
    return {"tunnel", "--url", "http://127.0.0.1:" + number};
}

std::string end_text(const ChildEnd& end) {
    return (end.kind == ChildEnd::Kind::signaled ? "signal " : "") + std::to_string(end.value);
}

}  // namespace

std::vector<std::string> available_tunnel_tools() {
    std::vector<std::string> found;
    for (std::string_view tool : kTools)
        if (!find_program(tool).empty()) found.emplace_back(tool);
    return found;
}

std::string find_tunnel_url(std::string_view line) {
    constexpr std::string_view kAround = "\"'(),;<>[]", kScheme = "https://";
    while (!trim(line).empty()) {
        std::string_view word = trim(take_word(line), kAround);
        if (word.starts_with("url=")) word = trim(word.substr(4), kAround);
        if (!word.starts_with(kScheme)) continue;
        const std::string_view rest = word.substr(kScheme.size());
        const std::string host = lower_ascii(rest.substr(0, rest.find('/')));
        // What only looks like one of theirs leads elsewhere, as "evil.example?.ngrok".
        if (host.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-.:") != host.npos) continue;
        if (host.ends_with(kQuickTunnels) || host.ends_with(kFunnels) || host.contains(".ngrok"))
            return std::string(word.substr(0, word.find_last_not_of('/') + 1));
    }
    return {};
}

struct Tunnel::State {
    std::mutex mutex;
    std::condition_variable changed;
    std::optional<Child> child;
    uint64_t started = 0;  // how many there were: output of an older one counts no more
    std::string url;
    bool ended = false;

    void read(Fd out, uint64_t number) {
        std::string line(4096, '\0'), rest;
        for (;;) {
            const ssize_t got = ::read(out.get(), line.data(), line.size());
            if (got < 0 && errno == EINTR) continue;
            if (got <= 0) break;
            rest.append(line, 0, static_cast<size_t>(got));
            for (size_t end; (end = rest.find('\n')) != rest.npos; rest.erase(0, end + 1))
                note(find_tunnel_url(std::string_view(rest).substr(0, end)), number);
            if (rest.size() > kLongestLine) rest.clear();
        }
        const std::lock_guard lock(mutex);
        if (number != started) return;
        ended = true;
        url.clear();
        changed.notify_all();
    }
    void note(std::string found, uint64_t number) {
        const std::lock_guard lock(mutex);
        if (found.empty() || number != started || !url.empty()) return;
        url = std::move(found);
        changed.notify_all();
    }
};

Tunnel::Tunnel() : state_(std::make_shared<State>()) {}
Tunnel::~Tunnel() { stop(); }

Result<std::string> Tunnel::start(std::string_view tool, uint16_t port, const Cancel& cancel) {
    stop();
    const std::string program = find_program(tool);
    if (program.empty())
        return fail("ToolNotFound", fmt::format("Tunnel tool '{}' was not found on PATH", tool));
    if (std::ranges::find(kTools, tool) == std::end(kTools))
        return fail("UnknownTool", fmt::format("Unsupported tunnel tool: {}", tool));
    Command command{.argv = {program}};
    std::ranges::move(words_of(tool, port), std::back_inserter(command.argv));
    command.err = Command::Stream::as_stdout;
    auto child = Child::start(command);
    if (!child)
        return fail(child.error().name,
                    fmt::format("Failed to start {}: {}", tool, error_notice(child.error().name)));

    std::unique_lock lock(state_->mutex);
    const uint64_t number = ++state_->started;
    state_->ended = false;
    auto reader = Thread::start(
        "zelk-tunnel", [state = state_, number, out = std::make_shared<Fd>(std::move(child->out()))] {
            state->read(std::move(*out), number);
        });
    if (!reader)
        return fail(reader.error().name,
                    fmt::format("Failed to start {}: {}", tool, error_notice(reader.error().name)));
    reader->detach();
    guard_from_orphaning(child->pid());  // nobody from outside comes in when we are gone
    state_->child = std::move(*child);
    const auto told = wait_until(lock, state_->changed, Deadline::in_ms(kPatienceMs), cancel, [&] {
        return !state_->url.empty() || state_->ended || number != state_->started;
    });
    if (!state_->url.empty() && number == state_->started) return state_->url;
    if (!told && told.error() == "Timeout") return fail("Timeout", "Timed out waiting for tunnel URL");
    if (!told || number != state_->started || !state_->child) return fail("Cancelled");
    std::optional<Child> ended = std::move(state_->child);
    state_->child.reset();
    lock.unlock();
    const ChildEnd end = ended->stop(std::chrono::milliseconds(500));
    unguard(ended->pid());
    return fail("TunnelEnded", "Tunnel process exited early with status " + end_text(end));
}

bool Tunnel::stop() {
    constexpr std::chrono::milliseconds kGrace{1500};
    std::optional<Child> child;
    {
        const std::lock_guard lock(state_->mutex);
        child.swap(state_->child);
        ++state_->started;
        state_->url.clear();
        state_->changed.notify_all();
    }
    if (!child) return false;
    child->stop(kGrace);
    unguard(child->pid());
    return true;
}

bool Tunnel::runs() const {
    const std::lock_guard lock(state_->mutex);
    return state_->child && !state_->ended;
}

std::string Tunnel::url() const {
    const std::lock_guard lock(state_->mutex);
    return state_->url;
}

}  // namespace zelk::background
