/*
 * Runs MCP servers for several engines in one background process. One thread accepts connections
 * and each engine's pipe parses what it reads on a thread of its own; both post to the inbox, so
 * the board, the registry and the table of engines are touched on a single thread. There a message
 * goes into the board, settle() carries out the steps that follow, on the registry or back to
 * engines, and the registry's events enter the board in turn. The lock decides who the owner is,
 * so it is taken before the socket is touched.
 */
#include "engine/extensions/mcp/owner/owner_process.h"

#include <fcntl.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <functional>
#include <map>
#include <optional>

#include "base/error.h"
#include "base/files/file.h"
#include "base/files/path.h"
#include "base/net/unix_socket.h"
#include "base/process/live_children.h"
#include "base/trace/trace.h"
#include "engine/extensions/mcp/owner/find_owner.h"
#include "engine/extensions/mcp/owner/frame_pipe.h"
#include "engine/extensions/mcp/owner/switchboard.h"
#include "engine/extensions/mcp/runtime/inbox.h"
#include "engine/extensions/mcp/runtime/registry.h"

namespace zelk::extensions::mcp {
namespace {

constexpr int64_t kAloneMs = 500, kLastWordsMs = 3500;

// All but the accepting runs on one thread.
class Owner {
public:
    Result<void> run(const std::string& state_folder, const std::function<void()>& listens) {
        std::optional<Folder> folder =
            TRY(Folder::open(join_path(state_folder, "run"), Folder::Mode::repair_private, true));
        // The deadline of 0 means no waiting. If the lock is busy, another owner serves this
        // folder, and the empty result counts as success: listens() isn't called and the process
        // exits with 0.
        auto lock = FileLock::take(*folder, owner_names().lock, Deadline::in_ms(0));
        if (!lock && lock.error() == "LockBusy") return {};
        if (!lock) return std::unexpected(std::move(lock).error());
        std::optional<FileLock> held = *std::move(lock);
        // Only the lock's holder may do this: a leftover socket file would make the bind fail, but
        // without the lock it could be that of a living owner.
        const auto removed = folder->remove_file(owner_names().socket);  // of one that was killed
        if (!removed && removed.error() != "FileNotFound") return removed;
        Fd listener = TRY(listen_unix(join_path(join_path(state_folder, "run"), owner_names().socket)));
        Cancel stop;
        Thread door = TRY(Thread::start("mcp-accept", [&] { accept(listener, stop); }));
        listens();

        while (!is_over()) {
            // With the last engine gone at 10000 the loop wakes at 10500 at the latest, or earlier
            // if the registry has something due. While an engine is here, the registry alone sets
            // the time.
            const int64_t due =
                std::min(registry_.due(), engines_.empty() ? alone_since_ + kAloneMs : kNever);
            work(due);
        }
        // Whoever comes now finds nobody, and starts the next one.
        (void)folder->remove_file(owner_names().socket);
        stop.request();
        door.join();
        listener.reset();
        // Given up before the servers are closed, so that the next owner needn't wait out the up
        // to 3500 ms below.
        held.reset();
        registry_.close();
        for (const int64_t end = monotonic_ms() + kLastWordsMs; registry_.running() && monotonic_ms() < end;)
            work(std::min(registry_.due(), end));
        return {};
    }

private:
    bool is_over() const { return engines_.empty() && monotonic_ms() >= alone_since_ + kAloneMs; }

    void work(int64_t due) {
        inbox_.run(due == kNever ? Deadline() : Deadline::in_ms(std::max<int64_t>(due - monotonic_ms(), 0)));
        registry_.tick();
        settle();
    }

    void accept(const Fd& listener, const Cancel& stop) {
        while (!stop.requested()) {
            auto connection = accept_unix(listener, {}, stop);
            if (!connection) {
                if (connection.error() == "Cancelled") return;
                // No descriptor is left, say: no event tells when one is.
                trace("mcp", "an engine can't come in: {}", connection.error().name);
                stop.wait(Deadline::in_ms(100));
                continue;
            }
            const auto uid = peer_uid(*connection);
            if (!uid || *uid != ::getuid()) continue;
            inbox_.post([this, peer = std::make_shared<Connection>(*std::move(connection))] {
                take_in(std::move(*peer));
            });
        }
    }

    void take_in(Connection connection) {
        if (engines_.size() >= Switchboard::kMostEngines) return trace("mcp", "too many engines are here");
        const uint32_t engine = ++last_engine_;
        // Both callbacks just post, since engines_ and the board belong to the owner's thread.
        // What they post runs after take_in() has returned, so even an early first frame finds its
        // engine in the table.
        auto pipe =
            FramePipe::start(std::move(connection),
                             {.frame = [this, engine](std::string text) { read(engine, std::move(text)); },
                              .ended = [this, engine] { inbox_.post([this, engine] { leave(engine); }); }});
        if (!pipe) return trace("mcp", "an engine can't come in: {}", pipe.error().name);
        (*pipe)->send(write_message(OwnerMessage(Welcome{static_cast<uint32_t>(::getpid())})));
        engines_.emplace(engine, *std::move(pipe));
    }

    // On the engine's own thread.
    void read(uint32_t engine, std::string text) {
        auto message = read_engine_message(std::move(text));
        inbox_.post([this, engine, message = std::move(message)]() mutable {
            if (!message) {
                trace("mcp", "an engine says what is no message: {}", message.error().name);
                return leave(engine);
            }
            // Messages may still be queued when their engine has left. A Hold heard after gone()
            // would keep a server running for nobody.
            if (engines_.contains(engine)) board_.hear(engine, *std::move(message));
        });
    }

    void leave(uint32_t engine) {
        // Nonsense and the pipe's end can both lead here for one engine; the second time must not
        // move alone_since_.
        if (!engines_.erase(engine)) return;
        board_.gone(engine);
        alone_since_ = monotonic_ms();
    }

    // What the board wants may make the registry say more.
    void settle() {
        for (auto steps = board_.take(); !steps.empty(); steps = board_.take())
            for (Switchboard::Step& step : steps) {
                if (auto* tell = std::get_if<Switchboard::Tell>(&step)) {
                    this->tell(*tell);
                } else if (std::holds_alternative<Switchboard::ServersChanged>(step)) {
                    registry_.set_servers(board_.launches());
                } else if (auto* want = std::get_if<WantTools>(&step)) {
                    registry_.want_tools(want->server);
                } else if (auto* call = std::get_if<StartCall>(&step)) {
                    registry_.call(call->id, call->server, std::move(call->tool), std::move(call->arguments));
                } else if (auto* cancel = std::get_if<CancelCall>(&step)) {
                    registry_.cancel(cancel->id);
                } else if (auto* answer = std::get_if<AnswerQuestion>(&step)) {
                    registry_.answer(answer->question, answer->action, answer->content);
                }
            }
    }

    void tell(const Switchboard::Tell& tell) {
        auto engine = engines_.find(tell.engine);
        if (engine == engines_.end()) return;
        std::string text = write_message(tell.message);
        const auto* ended = std::get_if<CallEnded>(&tell.message);
        if (text.size() > kMostFrameBytes && ended) {  // its turn must not wait for ever
            // Whatever isn't a failure is an answer, so the tool counts as possibly run; a failure
            // keeps what it said itself. The short replacement bears the same call number.
            const bool ran = ended->outcome.kind != CallOutcome::Kind::failure || ended->outcome.may_have_run;
            text = write_message(OwnerMessage(CallEnded{
                ended->call,
                {.why = CallOutcome::Why::malformed_answer, .may_have_run = ran, .too_large = true}}));
        }
        engine->second->send(std::move(text));
    }

    // Destroyed from the bottom up: the pipes go first, then the registry, and the board and inbox
    // that their callbacks use go last.
    Inbox inbox_;
    Switchboard board_;
    Registry registry_{{},
                       [this](Inbox::Task task) { inbox_.post(std::move(task)); },
                       [this](RegistryEvent event) { board_.hear(std::move(event)); }};
    std::map<uint32_t, std::unique_ptr<FramePipe>> engines_;
    uint32_t last_engine_ = 0;
    int64_t alone_since_ = monotonic_ms();
};

// `listens` is called once the owner can be found.
Result<void> own_servers(const std::string& state_folder, const std::function<void()>& listens) {
    return Owner().run(state_folder, listens);
}

}  // namespace

void run_owner_process(const std::string& state_folder) {
    if (::fork() > 0) ::_exit(0);  // whoever started us has nobody to wait for
    ::setsid();
    // From here on a relative state_folder would start at the root, so it has to be absolute.
    if (::chdir("/") != 0) ::_exit(1);
    ::signal(SIGPIPE, SIG_IGN);
    ::signal(SIGCHLD, SIG_DFL);
    // Ignoring SIGPIPE turns a write to an engine that went away into an error. SIGCHLD is reset
    // because an ignored one is inherited through exec, and then no child's exit status could be
    // waited for.
    end_children_on_signals();
    start_trace();
    const auto ended = own_servers(state_folder, [] {
        (void)!::write(STDOUT_FILENO, &kListens, 1);
        if (const int null = ::open("/dev/null", O_WRONLY | O_CLOEXEC); null >= 0)
            ::dup2(null, STDOUT_FILENO);  // the one who waits for that byte needn't wait for us
    });
    // Each failure of run() comes before listens(), so stdout still leads to the one who waits,
    // and nobody gets both bytes.
    if (!ended) {
        trace("mcp", "the owner ended: {}", ended.error().name);
        (void)!::write(STDOUT_FILENO, &kCannotListen, 1);
    }
    end_live_children();
    stop_trace();
    ::_exit(ended ? 0 : 1);
}

}  // namespace zelk::extensions::mcp
