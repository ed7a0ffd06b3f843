/*
 * Plays a hosting platform over HTTP on loopback: a sandbox is a folder below a temporary one, and
 * its commands are real child processes. A request enters State::serve, which notes it, may hold
 * it, and may spend a fault on it before it answers. Requests below a session go on to
 * serve_session without the state's lock, where archives are unpacked and commands are started,
 * followed or killed. The test's calls and the server's handlers meet in State under its mutex,
 * while a Command has its own mutex for its lines and its end.
 */
#include "tests/sandbox_platform/sandbox_platform.h"

#include <fmt/format.h>
#include <poll.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <condition_variable>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <thread>

#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/files/path.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/net/http_server.h"
#include "base/net/url.h"
#include "base/process/child.h"
#include "base/text/cut.h"
#include "base/text/replace_all.h"
#include "tests/temp_folder.h"

namespace zelk::test {
namespace {

using http::Responder;
using http::ServerRequest;

constexpr std::string_view kToken = "a-real-token-of-a-person";

std::string with(std::string text, std::string_view from, std::string_view to) {
    replace_all(text, from, to);
    return text;
}

// One command, whose lines many may follow.
struct Command {
    std::string id;
    std::mutex mutex;
    std::condition_variable changed;
    std::vector<std::string> lines;
    // Set under the mutex after the last line is in, so whoever sees it true finds all the lines
    // there.
    bool over = false;
    int exit_code = 0;
    // Zero until the child has started. The kills use its negative, which means the process group
    // of that number, so children that stay in the group are hit too.
    pid_t pid = 0;
    std::thread thread;

    void add(std::string line) {
        std::lock_guard lock(mutex);
        lines.push_back(std::move(line));
        changed.notify_all();
    }
};

}  // namespace

struct SandboxPlatform::State {
    std::string repository;
    TempFolder folder;
    // Its handler holds a bare pointer to this State, so ~SandboxPlatform ends the server before
    // it lets the State go.
    std::unique_ptr<http::Server> server;

    // Guards the fields below. Where a command's mutex is needed as well, as in rests(), this one
    // is taken first; mixing the orders could deadlock.
    mutable std::mutex mutex;
    std::condition_variable changed;
    struct Sandbox {
        std::string name, session;
        int64_t created_at_ms = 0, expires_at_ms = 0;
        int gone = 0;  // its session: the status that tells so
        uint32_t vcpus = 2;
        std::string status = "running";
    };
    std::vector<Sandbox> sandboxes;
    std::map<std::string, std::shared_ptr<Command>> commands;
    std::vector<Seen> seen;
    struct Fault {
        std::string part;
        int status = 0, times = 0;  // no status: it is cut
        std::string body;
    };
    std::vector<Fault> faults;
    std::string held;
    int64_t life = 2'700'000;
    bool has_project = true;
    // Sessions and commands draw from the same count: a first sandbox gets "ses 1", and a command
    // after it "cmd_2".
    int next = 1;

    // Kills before it joins: the reader thread goes on until both pipes end, and a running child
    // keeps them open. A thread left joinable would terminate the process when its Command is
    // destroyed.
    ~State() {
        for (auto& [id, command] : commands) {
            if (command->pid > 0 && !command->over) ::kill(-command->pid, SIGKILL);
            if (command->thread.joinable()) command->thread.join();
        }
    }

    std::string root_of(const Sandbox& sandbox) const { return folder / sandbox.name; }
    // Puts the sandbox's folder before the repository's path, also inside a script. With the
    // repository /w/r and the folder /tmp/s, "cd /w/r/a" becomes "cd /tmp/s/w/r/a". run() undoes
    // this in the output.
    std::string there(const Sandbox& sandbox, const std::string& text) const {
        return with(text, repository, root_of(sandbox) + repository);
    }

    // Points into the vector, so it holds good only under the mutex and until the list changes.
    Sandbox* by_session(std::string_view session) {
        auto found = std::ranges::find(sandboxes, session, &Sandbox::session);
        return found == sandboxes.end() ? nullptr : &*found;
    }

    std::string describe(const Sandbox& sandbox) const {
        return fmt::format(R"({{"sandbox":{{"vcpus":{},"expiresAt":{}}},"session":{{"id":"{}"}}}})",
                           sandbox.vcpus, sandbox.expires_at_ms, sandbox.session);
    }

    // The old id is overwritten, so requests that still use it get 404. The space in the new one
    // cannot stand raw in a request target: it comes as ses%201, and serve() decodes it.
    void begin_session(Sandbox& sandbox) {
        sandbox.session = "ses " + std::to_string(next++);
        sandbox.expires_at_ms = wall_ms() + life;
        sandbox.gone = 0;
    }

    void serve(const ServerRequest& request, Responder& out);
    void serve_session(const ServerRequest& request, const std::string& below, Sandbox sandbox,
                       Responder& out, bool cut);
    void run(const Sandbox& sandbox, const json::Value& body, Responder& out, bool cut);
    static void follow(const std::shared_ptr<Command>& command, Responder& out, bool cut);
};

// Sends the lines from the first on, then waits for more until the command is over. It copies
// under the command's lock and writes outside it, so a slow client does not hold up the reader
// thread.
void SandboxPlatform::State::follow(const std::shared_ptr<Command>& command, Responder& out, bool cut) {
    if (!out.begin(200, {{"Content-Type", "application/x-ndjson"}})) return;
    for (size_t at = 0;;) {
        std::string text;
        bool over = false;
        {
            std::unique_lock lock(command->mutex);
            // The limit lets the loop notice a stopping server while the command is silent.
            command->changed.wait_for(lock, std::chrono::milliseconds(200),
                                      [&] { return at < command->lines.size() || command->over; });
            for (; at < command->lines.size(); ++at) text += command->lines[at] + "\n";
            // Read under the same lock as the lines, so the exit line cannot slip in unseen
            // between the two.
            over = command->over && at == command->lines.size();
        }
        if (!text.empty() && !out.write(text)) return;
        // The first line tells the command's id and has no data, so the cut comes after some real
        // output. A command that prints nothing runs to a normal finish.
        if (cut && text.contains("\"data\"")) return out.cut();
        if (over) return (void)out.finish();
        if (out.stopping().requested()) return out.cut();
    }
}

// Starts the command, hands its pipes to a thread and follows it in this request. If the client
// goes away or is cut off, just the following ends: the command goes on and can be found by its
// id.
void SandboxPlatform::State::run(const Sandbox& sandbox, const json::Value& body, Responder& out, bool cut) {
    auto command = std::make_shared<Command>();
    {
        std::lock_guard lock(mutex);
        command->id = "cmd_" + std::to_string(next++);
        commands[command->id] = command;
    }
    // The working folder and the arguments are moved into the sandbox by there(); the program's
    // name and the values of `env` are passed as they came.
    zelk::Command start{.argv = {std::string(body["command"].text())},
                        .cwd = there(sandbox, std::string(body["cwd"].text())),
                        .environment = std::vector<std::string>{
                            "PATH=/usr/bin:/bin", "HOME=" + root_of(sandbox), "LC_ALL=C.UTF-8"}};
    for (const json::Value word : body["args"].items())
        start.argv.push_back(there(sandbox, std::string(word.text())));
    for (const auto [name, value] : body["env"].members())
        start.environment->push_back(std::string(name) + "=" + std::string(value.text()));
    const auto running = fmt::format(R"({{"command":{{"id":"{}","exitCode":null}}}})", command->id);
    auto child = Child::start(start);
    if (!child) return (void)out.reply(500, {}, R"({"error":{"message":"it could not start"}})");
    command->pid = child->pid();
    // Added before the thread exists, so that it is the first line and a follower learns the id
    // before the output.
    command->add(running);
    const std::string here = root_of(sandbox) + repository;
    command->thread = std::thread(
        [command, here, repository = repository, child = std::make_shared<Child>(*std::move(child))] {
            // poll() ignores an entry whose descriptor is negative, so setting fd to -1 retires a
            // stream, and the loop ends when both are retired.
            pollfd waits[]{{child->out().get(), POLLIN, 0}, {child->err().get(), POLLIN, 0}};
            while (waits[0].fd >= 0 || waits[1].fd >= 0) {
                if (::poll(waits, 2, -1) < 0) continue;
                for (int i : {1, 0}) {
                    if (!waits[i].revents) continue;
                    // The most that one line carries: 70,000 bytes of output come as three lines
                    // or more.
                    char room[30'000];
                    const ssize_t got = ::read(waits[i].fd, room, sizeof room);
                    if (got <= 0) {
                        waits[i].fd = -1;
                        continue;
                    }
                    std::string line;
                    json::Writer(line)
                        .begin_object()
                        .member("stream", i ? "stderr" : "stdout")
                        .member("data", with({room, static_cast<size_t>(got)}, here, repository))
                        .end_object();
                    command->add(std::move(line));
                }
            }
            const auto end = child->wait();
            // An end other than an exit is told as a shell tells signals, 128 and the number: 9
            // becomes 137.
            const int code = !end ? 1 : end->kind == ChildEnd::Kind::exited ? end->value : 128 + end->value;
            command->add(fmt::format(R"({{"command":{{"id":"{}","exitCode":{}}}}})", command->id, code));
            // add() locks this same mutex, which is not recursive, so the exit line has to be in
            // before the lock is taken here.
            std::lock_guard lock(command->mutex);
            command->exit_code = code;
            command->over = true;
            command->changed.notify_all();
        });
    follow(command, out, cut);
}

void SandboxPlatform::State::serve_session(const ServerRequest& request, const std::string& below,
                                           Sandbox sandbox, Responder& out, bool cut) {
    const auto body = json::Document::parse(request.body);
    if (below == "fs/write") {
        const std::string folder = there(sandbox, std::string(request.header("x-cwd")));
        // tar needs a folder that exists, and a new sandbox has just its root, so a write to a
        // folder not yet made is answered 400 with tar's own words.
        auto unpacked =
            zelk::run({.argv = {"tar", "-xzf", "-", "-C", folder}, .in = zelk::Command::Stream::pipe}, {},
                      Cancel::never(), request.body);
        // tar has run by now: the client loses the answer, not the effect.
        if (cut) return out.cut();
        if (unpacked && unpacked->end.ok()) return (void)out.reply(200, {}, "{}");
        std::string answer = R"({"error":{"message":"tar failed","stderr":)";
        answer += json::quoted(unpacked ? unpacked->err : "?") + "}}";
        return (void)out.reply(400, {}, answer);
    }
    if (below == "extend-timeout") {
        std::lock_guard lock(mutex);
        // `sandbox` is a copy, so the entry in the list is looked up again. Half an hour is added
        // to the session's end, not to the present time.
        by_session(sandbox.session)->expires_at_ms += 1'800'000;
        return (void)out.reply(200, {}, "{}");
    }
    if (below == "cmd") return run(sandbox, body->root(), out, cut);
    const auto parts = split(below, '/');  // cmd/ID/…
    std::shared_ptr<Command> command;
    {
        std::lock_guard lock(mutex);
        const auto found = commands.find(std::string(parts[1]));
        if (found != commands.end()) command = found->second;
    }
    if (!command) return (void)out.reply(404, {}, "{}");
    // A cut is not passed on here: the logs are sent from the first line, so a client whose first
    // stream was cut can read them all.
    if (parts.size() == 3 && parts[2] == "logs") return follow(command, out, false);
    // Without a number in the body it is 15, SIGTERM.
    if (parts.size() == 3 && parts[2] == "kill") {
        ::kill(-command->pid, static_cast<int>((*body)["signal"].integer().value_or(15)));
        return (void)out.reply(200, {}, "{}");
    }
    std::unique_lock lock(command->mutex);
    while (!command->over && !out.stopping().requested())
        command->changed.wait_for(lock, std::chrono::milliseconds(100));
    (void)out.reply(200, {}, fmt::format(R"({{"command":{{"exitCode":{}}}}})", command->exit_code));
}

void SandboxPlatform::State::serve(const ServerRequest& request, Responder& out) {
    const std::string path = request.target.substr(0, request.target.find('?'));
    const std::string what = request.method + " " + path;
    bool cut = false;
    {
        std::unique_lock lock(mutex);
        // Noted before it is held or refused, so a test can see a held request arrive.
        seen.push_back({what, request.body.size(), std::string(request.header("Authorization")),
                        std::chrono::steady_clock::now()});
        changed.notify_all();
        // The wait lets go of the mutex, so other requests and the test's calls go on. A held
        // request looks again when `changed` is notified, by a new request or by release().
        changed.wait(lock,
                     [&] { return held.empty() || !what.contains(held) || out.stopping().requested(); });
        // The first fault that fits and has times left is spent, one for a request. If "cmd" is
        // refused once with 500 and then once with 429, the first such request gets 500 and the
        // second 429.
        const auto fault = std::ranges::find_if(faults, [&](const Fault& one) {
            return one.times > 0 && (what.contains(one.part) || request.body.contains(one.part));
        });
        if (fault != faults.end()) {
            --fault->times;
            if (fault->status) {
                // Copied, because refuse() may grow the vector once the lock is gone.
                const Fault now = *fault;
                lock.unlock();
                return (void)out.reply(now.status, {}, now.body);
            }
            // The request is still carried out: fs/write and cmd act on the cut, and other
            // requests are answered as usual.
            cut = true;
        }
    }
    auto reply = [&](int status, const std::string& body) { (void)out.reply(status, {}, body); };
    auto project = [&] { reply(200, R"({"id":"prj_1","name":"zelk-sandbox"})"); };
    std::unique_lock lock(mutex);
    if (path == "/v2/user") return reply(200, R"({"user":{"id":"user_1","defaultTeamId":"team_1"}})");
    if (path == "/v2/teams")
        return reply(200, R"({"teams":[{"id":"team_1","slug":"ours","name":"Our Team"},)"
                          R"({"id":"team_2","slug":"theirs","name":"Theirs"}],"pagination":{"next":17}})");
    if (path == "/v2/teams/team_1" || path == "/v2/teams/ours")
        return reply(200, R"({"id":"team_1","slug":"ours","name":"Our Team"})");
    if (path.starts_with("/v2/teams/")) return reply(404, "{}");
    if (path.starts_with("/v9/projects/")) {
        if (has_project && path.ends_with("/zelk-sandbox")) return project();
        return reply(404, "{}");
    }
    if (path == "/v11/projects") {
        has_project = true;
        return project();
    }
    if (path == "/v3/sandboxes") {
        const auto body = json::Document::parse(request.body);
        const std::string name((*body)["name"].text());
        if (std::ranges::find(sandboxes, name, &Sandbox::name) != sandboxes.end())
            return reply(409, R"({"error":{"message":"it exists"}})");
        Sandbox made{.name = name, .session = {}, .created_at_ms = wall_ms()};
        if (const auto wished = (*body)["resources"]["vcpus"].integer())
            made.vcpus = static_cast<uint32_t>(*wished);
        begin_session(made);
        ::mkdir(root_of(made).c_str(), 0700);
        sandboxes.push_back(made);
        return reply(200, describe(made));
    }
    if (path == "/v2/sandboxes") {
        // One on each page.
        const size_t at = request.target.find("cursor=");
        // Skips the 7 characters of "cursor="; strtoul stops at the first non-digit. With two
        // sandboxes, no cursor gives the first and next 1, and cursor=1 gives the second and next
        // null.
        const size_t first =
            at == std::string::npos ? 0 : std::strtoul(request.target.c_str() + at + 7, nullptr, 10);
        std::string text = R"({"sandboxes":[)";
        if (first < sandboxes.size())
            text += fmt::format(R"({{"name":"{}","createdAt":{},"status":"{}"}})", sandboxes[first].name,
                                sandboxes[first].created_at_ms, sandboxes[first].status);
        text += "],\"pagination\":{\"next\":" +
                (first + 1 < sandboxes.size() ? std::to_string(first + 1) : "null");
        return reply(200, text + "}}");
    }
    constexpr std::string_view kSessions = "/v2/sandboxes/sessions/";
    if (path.starts_with(kSessions)) {
        // Parted at the first slash before decoding, so an encoded slash cannot shift the border:
        // "ses%201/cmd/cmd_2/logs" gives "ses 1" and "cmd/cmd_2/logs".
        const std::string rest = path.substr(kSessions.size());
        const std::string session = percent_decode(rest.substr(0, rest.find('/'))).value_or("");
        const std::string below = percent_decode(rest.substr(rest.find('/') + 1)).value_or("");
        Sandbox* sandbox = by_session(session);
        if (!sandbox || sandbox->gone) return reply(sandbox ? sandbox->gone : 404, "{}");
        // The pointer may dangle after the unlock, as the list can change. The unlock is needed
        // because serve_session() locks this mutex itself and a command may last long.
        const Sandbox copy = *sandbox;
        lock.unlock();
        return serve_session(request, below, copy, out, cut);
    }
    const std::string name = percent_decode(std::string(file_name(path))).value_or("");
    const auto found = std::ranges::find(sandboxes, name, &Sandbox::name);
    if (found == sandboxes.end()) return reply(404, "{}");
    if (request.method == "DELETE") {
        sandboxes.erase(found);
        return reply(200, "{}");
    }
    if (request.method == "POST") {
        const auto body = json::Document::parse(request.body);
        // Without a number it goes back to 2, whatever it was before.
        found->vcpus = static_cast<uint32_t>((*body)["resources"]["vcpus"].integer().value_or(2));
        return reply(200, describe(*found));
    }
    // Asking for a sandbox by its name wakes it: if its session is gone or past its end, a new one
    // begins over the same folder. Requests below a session do not look at the end.
    if (found->gone || found->expires_at_ms <= wall_ms()) begin_session(*found);
    return reply(200, describe(*found));
}

// The repository is set before the server starts and then stays as it is, so handlers read it
// without the lock.
SandboxPlatform::SandboxPlatform(std::string repository, uint16_t port) : state_(std::make_shared<State>()) {
    state_->repository = std::move(repository);
    auto server = http::Server::start(
        [state = state_.get()](const ServerRequest& request, Responder& out) { state->serve(request, out); },
        port, {.limits = {.body_bytes = size_t{1} << 30}});
    if (!server) std::abort();
    state_->server = *std::move(server);
}

// Frees held requests and kills the commands first, so that handlers which wait for either can
// return when the server is ended. The reader threads are joined later, in ~State.
SandboxPlatform::~SandboxPlatform() {
    release();
    {
        std::lock_guard lock(state_->mutex);
        for (auto& [id, command] : state_->commands)
            if (command->pid > 0 && !command->over) ::kill(-command->pid, SIGKILL);
    }
    state_->server.reset();
}

std::string SandboxPlatform::url() const {
    return fmt::format("http://127.0.0.1:{}", state_->server->port());
}

std::vector<std::string> SandboxPlatform::environment() const {
    return {"ZELK_TEST_BRANTEL_API_URL=" + url(), "BRANTEL_TOKEN=" + std::string(kToken)};
}

std::string SandboxPlatform::repository() const {
    std::lock_guard lock(state_->mutex);
    return state_->sandboxes.empty() ? "" : state_->root_of(state_->sandboxes.back()) + state_->repository;
}
size_t SandboxPlatform::sandboxes() const {
    std::lock_guard lock(state_->mutex);
    return state_->sandboxes.size();
}
// This changes what the list tells: the sessions keep their end and go on serving.
void SandboxPlatform::age_sandboxes() {
    std::lock_guard lock(state_->mutex);
    for (auto& sandbox : state_->sandboxes) {
        sandbox.created_at_ms -= 7'200'000;
        sandbox.status = "stopped";
    }
}

bool SandboxPlatform::rests() const {
    // Of our port: "local:PORT remote state", with 0A for who listens and 06 for what is over.
    const std::string ours = fmt::format(":{:04X} ", state_->server->port());
    const std::string sockets = read_file("/proc/net/tcp", 16 << 20).value_or("");
    for (const std::string_view line : split(sockets, '\n')) {
        const size_t at = line.find(ours);
        // The local port's colon stands at 14 in a line and the remote one's at 28, so a match
        // beyond 20, or none at all (npos), is not our side of a connection.
        if (at > 20 || at + 23 > line.size()) continue;
        // From the colon it is 6 for the port with its colon and space, 13 for the remote address
        // and port, and 1 for a space: 20.
        const std::string_view state = line.substr(at + 20, 2);
        if (state != "0A" && state != "06") return false;
    }
    std::lock_guard lock(state_->mutex);
    return std::ranges::all_of(state_->commands, [](const auto& one) {
        std::lock_guard of_command(one.second->mutex);
        return one.second->over;
    });
}

std::vector<SandboxPlatform::Seen> SandboxPlatform::seen() const {
    std::lock_guard lock(state_->mutex);
    return state_->seen;
}
size_t SandboxPlatform::count(std::string_view part) const {
    std::lock_guard lock(state_->mutex);
    return static_cast<size_t>(
        std::ranges::count_if(state_->seen, [&](const Seen& one) { return one.what.contains(part); }));
}
void SandboxPlatform::forget_seen() {
    std::lock_guard lock(state_->mutex);
    state_->seen.clear();
}
void SandboxPlatform::refuse(std::string part, int status, int times, std::string body) {
    std::lock_guard lock(state_->mutex);
    state_->faults.push_back({std::move(part), status, times, std::move(body)});
}
// Status zero is what serve() takes as a cut.
void SandboxPlatform::cut(std::string part, int times) { refuse(std::move(part), 0, times); }
void SandboxPlatform::hold(std::string part) {
    std::lock_guard lock(state_->mutex);
    state_->held = std::move(part);
}
void SandboxPlatform::release() {
    std::lock_guard lock(state_->mutex);
    state_->held.clear();
    state_->changed.notify_all();
}
// The folders and running commands stay; the next GET of a sandbox by its name begins a new
// session.
void SandboxPlatform::end_sessions(int status) {
    std::lock_guard lock(state_->mutex);
    for (auto& sandbox : state_->sandboxes) sandbox.gone = status;
}
void SandboxPlatform::lose_sandboxes() {
    std::lock_guard lock(state_->mutex);
    for (const auto& sandbox : state_->sandboxes) std::filesystem::remove_all(state_->root_of(sandbox));
    state_->sandboxes.clear();
}
void SandboxPlatform::shorten_sessions(int64_t ms) {
    std::lock_guard lock(state_->mutex);
    state_->life = ms;
}
void SandboxPlatform::remove_project() {
    std::lock_guard lock(state_->mutex);
    state_->has_project = false;
}

// The ids, the slug and the project's name repeat what serve() answers, and have to change
// together with it.
tools::remote::RunnerOrder runner_order(const SandboxPlatform& platform, const Program& zelk,
                                        const std::string& repository) {
    std::filesystem::create_directories(zelk.home / ".zelk/sandbox/state");
    tools::remote::RunnerOrder order{.root = repository, .cwd = repository};
    order.state = zelk.home / ".zelk/sandbox/state/0123456789abcdef";
    order.team_id = "team_1", order.project_id = "prj_1", order.team_slug = "ours";
    order.project_name = "zelk-sandbox", order.user_id = "user_1";
    // The second variable without its name and equals sign, which are 14 characters.
    order.token_sha256 = sha256_hex(platform.environment()[1].substr(14));
    order.grace_ms = 2000;
    return order;
}

zelk::Command remote_command(const SandboxPlatform& platform, const Program& zelk,
                             tools::remote::RunnerOrder order, std::string command) {
    order.command = std::move(command);
    std::vector<std::string> words = tools::remote::runner_words(order, true);
    words.insert(words.begin(), std::string(tools::remote::kRunnerForm));
    return zelk.command(words, platform.environment());
}

}  // namespace zelk::test
