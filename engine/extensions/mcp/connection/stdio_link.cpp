/*
 * Runs a server as a child process and exchanges JSON-RPC lines with it. start_stdio_link builds
 * the command and the callbacks and hands both to JsonLinesChild; StdioLink then owns the child,
 * sends to it and stops it. What the child reports is charged to a byte budget, posted to the
 * owner's thread and delivered there to the LinkHooks, as long as the link still holds them. Lines
 * from standard error take a shorter way: they go straight into a small tail under a mutex, from
 * which stderr_tail reads.
 */
#include <algorithm>
#include <deque>
#include <mutex>

#include "base/process/json_lines_child.h"
#include "base/process/orphans.h"
#include "base/sync/thread.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "engine/config/mods/installed.h"
#include "engine/extensions/mcp/connection/byte_budget.h"
#include "engine/extensions/mcp/connection/link.h"

namespace zelk::extensions::mcp {
namespace {

constexpr size_t kTailLines = 3, kTailBytes = 240;

// What the child's own thread shares with ours.
struct Shared {
    ByteBudget budget;
    std::mutex mutex;
    std::deque<std::string> tail;  // its last lines on standard error

    void add(std::string_view line) {
        // Cut to size before the lock is taken, so that the mutex is held for the queue alone.
        std::string kept = excerpt(trim(line), kTailBytes);
        std::lock_guard lock(mutex);
        if (tail.size() == kTailLines) tail.pop_front();
        tail.push_back(std::move(kept));
    }
};

struct Guarded {  // many servers don't end with their input
    explicit Guarded(pid_t leader) : leader(leader) { guard_from_orphaning(leader); }
    // A copy would call unguard for the same process a second time, while the first one still
    // counts on the guard.
    Guarded(const Guarded&) = delete;
    ~Guarded() { unguard(leader); }
    const pid_t leader;
};

class StdioLink : public Link {
public:
    StdioLink(std::unique_ptr<JsonLinesChild> child, std::shared_ptr<Shared> shared,
              std::shared_ptr<LinkHooks> hooks, std::optional<FileLock> files)
        : files_(std::move(files)),
          guarded_(child->pid()),
          child_(std::move(child)),
          shared_(std::move(shared)),
          hooks_(std::move(hooks)) {}
    ~StdioLink() override {
        // Posted calls hold these hooks weakly, so dropping them here turns calls that run later
        // into no-ops. Both steps happen before the members go, while the child still exists.
        hooks_.reset();  // what still comes finds nobody
        shared_->budget.close();
    }

    // A failed send is reported for requests alone, since only they have an id that someone waits
    // on; other kinds are dropped silently.
    void send(Outgoing message) override {
        // A child that doesn't read is stopped by its owner's limits; here it only costs this request.
        if (!child_->send(message.text) && message.kind == Outgoing::Kind::request) {
            const uint64_t id = message.id;
            hooks_->unanswered(id, Unanswered::not_sent, 0);
        }
    }
    void forget(uint64_t) override {}
    void close() override {
        // A second call while the first is still stopping the child does nothing. The stop has a
        // thread of its own so that the caller needn't wait; if none can be started, it runs right
        // here and the caller does wait.
        if (closer_.running()) return;
        auto closer = Thread::start("mcp-close", [child = child_.get()] { child->stop(); });
        if (closer)
            closer_ = *std::move(closer);
        else
            child_->stop();
    }
    std::string stderr_tail() const override {
        std::lock_guard lock(shared_->mutex);
        std::string all;
        // Three lines of 100 bytes make 306 with their two separators, so the joined text can pass
        // the limit again. It is then cut from the front, which keeps the newest output.
        for (const std::string& line : shared_->tail) all.append(all.empty() ? "" : " / ").append(line);
        return all.size() <= kTailBytes ? all : std::string(utf8_suffix(all, kTailBytes));
    }

private:
    std::optional<FileLock> files_;  // of the mod that it runs from
    // Has to stand before child_: members are initialised in this order, and the pid is read
    // before the pointer is moved away. On destruction the child goes first, then the guard, then
    // the lock on the files.
    Guarded guarded_;
    std::unique_ptr<JsonLinesChild> child_;
    std::shared_ptr<Shared> shared_;
    std::shared_ptr<LinkHooks> hooks_;
    Thread closer_;  // last: it uses the child
};

}  // namespace

Result<std::unique_ptr<Link>> start_stdio_link(const Launch& launch, Post post, LinkHooks its_hooks) {
    // The environment gets an empty list at once, because the loop below writes through the
    // optional.
    Command command{.argv = launch.command, .cwd = launch.folder, .environment = std::vector<std::string>()};
    for (const auto& [name, value] : launch.environment) command.environment->push_back(name + "=" + value);

    auto hooks = std::make_shared<LinkHooks>(std::move(its_hooks));
    auto shared = std::make_shared<Shared>();
    // To the owner's thread, unless the link is gone by then.
    auto tell = [post, weak = std::weak_ptr(hooks), shared](size_t bytes, auto what) {
        shared->budget.take(bytes);
        post([weak, shared, bytes, what = std::move(what)]() mutable {
            // Comes before the look at the weak pointer, so that the bytes return to the budget
            // even when the link is gone.
            shared->budget.give_back(bytes);
            if (auto alive = weak.lock()) what(*alive);
        });
    };
    JsonLinesChild::Hooks child_hooks{
        .message =
            [tell](json::Document document) {
                // Measured before the document moves into the closure.
                const size_t bytes = document.text().size();
                tell(bytes, [document = std::move(document)](LinkHooks& to) mutable {
                    auto message = read_message(std::move(document));
                    if (message)
                        to.message(*std::move(message), {}, 200);
                    else
                        to.unreadable(document.text(), message.error(), {});
                });
            },
        .error_line = [shared](std::string_view line) { shared->add(line); },
        .other_line =
            [tell](std::string line) {
                const size_t bytes = line.size();
                tell(bytes, [line = std::move(line)](LinkHooks& to) {
                    to.unreadable(line, "it isn't valid JSON-RPC", {});
                });
            },
        .ended =
            [tell](ChildEnd end, std::string reason) {
                LinkEnd link_end{.label = "process", .too_large = reason == JsonLinesChild::kLineTooLong};
                if (end.kind == ChildEnd::Kind::exited) link_end.exit_code = end.value;
                if (end.kind == ChildEnd::Kind::signaled) link_end.exit_signal = end.value;
                // The end costs no budget.
                tell(0, [link_end](LinkHooks& to) { to.end(link_end); });
            },
    };
    // Taken before the child starts, so that it never runs without the lock. If the start fails,
    // the lock is released on return.
    auto files = launch.mod.empty() ? std::nullopt : config::mods::hold_version(launch.folder);
    auto child = TRY(JsonLinesChild::start(std::move(command), std::move(child_hooks), {}));
    // From here on the link has the only strong reference to the hooks; another one kept elsewhere
    // would let calls through after its end.
    return std::make_unique<StdioLink>(std::move(child), std::move(shared), std::move(hooks),
                                       std::move(files));
}

}  // namespace zelk::extensions::mcp
