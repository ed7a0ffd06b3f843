#include "background/tides/scheduler.h"

#include <unistd.h>

#include <algorithm>
#include <list>
#include <memory>

#include "background/engine/launch.h"
#include "background/tides/run.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/sync/thread.h"
#include "base/trace/trace.h"

namespace zelk::background {
namespace {

constexpr int64_t kLookMs = 20'000;

// Another window's scheduler ends with that window, so ours waits for its place. The service doesn't: systemd
// starts it again.
Result<FileLock> become_scheduler(bool with_window, const Cancel& stop) {
    const Folder state = TRY(open_state_folder(StateUse::write));
    for (int64_t wait = 250;; wait = std::min(2 * wait, kLookMs)) {
        auto lock = FileLock::take(state, "tides.lock", Deadline::in_ms(0), stop);
        if (lock || !with_window || lock.error() != "LockBusy") return lock;
        stop.wait(Deadline::in_ms(wait));
    }
}

// Nobody reads it where a window or systemd started us.
void tell_person(std::string_view line) {
    if (::isatty(STDERR_FILENO)) (void)write_all(STDERR_FILENO, std::string(line) + "\n");
}

// The runs that go on, each on a thread of its own. All are ended and waited for when this goes.
class Runs {
public:
    explicit Runs(AppStore& store, const Cancel& stop) : store_(store), stop_(stop) {}

    void begin(TideRun run) {
        std::erase_if(going_on_, [](const GoingOn& one) { return one.ended->requested(); });
        const std::string id = run.tide.id;
        if (backoff_.holds(id, wall_ms())) {
            (void)finish_tide(run.tide, "", false);
            return;
        }
        for (const GoingOn& one : going_on_)
            if (one.id == id) one.due_again.request();
        // Runs may overlap. But those that never end must not pile up: the oldest gives way.
        constexpr long kMostOfOne = 3;
        if (std::ranges::count(going_on_, id, &GoingOn::id) >= kMostOfOne)
            std::ranges::find(going_on_, id, &GoingOn::id)->stop.request();
        const Cancel stop = stop_.child();
        const Cancel due_again;
        run.due_again = due_again;
        auto shared = std::make_shared<TideRun>(std::move(run));
        auto ended = std::make_shared<Cancel>();
        auto thread = Thread::start("tide", [this, id, shared, ended, stop] {
            (void)store_.refresh();  // the window may be open, and people change their minds there
            const auto said = run_tide(std::move(*shared), store_, stop);
            backoff_.note(id, said ? Result<void>() : std::unexpected(said.error()), wall_ms());
            ended->request();
        });
        if (thread)
            going_on_.push_back({id, stop, due_again, *std::move(thread), std::move(ended)});
        else
            (void)finish_tide(shared->tide, "", false);
    }

private:
    struct GoingOn {
        std::string id;
        Cancel stop, due_again;
        Thread thread;
        std::shared_ptr<Cancel> ended;
    };
    AppStore& store_;
    const Cancel stop_;
    TideBackoff backoff_;
    std::list<GoingOn> going_on_;  // last: joined first
};

}  // namespace

void serve_tides(AppStore& store, bool with_window, const Cancel& stop) {
    const auto lock = become_scheduler(with_window, stop);
    if (!lock) {
        trace("tides", "no scheduler here: {}", lock.error().name);
        tell_person(lock.error() == "LockBusy" ? "Another Zelk runs the Tides already."
                                               : error_notice(lock.error()));
        return;
    }
    tell_person("Running Tides when they are due, until ctrl+c");
    Runs runs(store, stop);
    while (!stop.requested()) {
        int64_t wait = kLookMs;
        if (auto due = take_due_tides(wall_ms())) {
            for (const Tide& tide : due->killed) tell_tide_end(tide, false, "", store);
            for (TideRun& run : due->runs) runs.begin(std::move(run));
            wait = std::clamp<int64_t>(due->next_ms - wall_ms(), 0, kLookMs);
        } else {
            trace("tides", "can't look: {}", due.error().text);
        }
        stop.wait(Deadline::in_ms(wait));
    }
}

void TidesServer::ensure(const AppStore& store) {
    const auto tides = list_tides();
    if (!tides || tides->empty()) return;
    std::lock_guard lock(mutex_);
    if (child_ && !child_->wait(Deadline::in_ms(0))) return;  // it goes on
    Command command = helper_command(store, {"tides", "serve", "--with-app"});
    command.out = command.err = Command::Stream::null;
    auto started = Child::start(std::move(command));
    child_.reset();
    if (started) child_ = *std::move(started);
}

}  // namespace zelk::background
