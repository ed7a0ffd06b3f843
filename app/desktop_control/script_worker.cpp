/*
 * Keeps a carried Python script on disk, runs it as a child and passes it JSON requests one at a
 * time. A request waits for its turn in ask, gets a running child from start, and gives the turn
 * back when it returns. The mutex guards the child and the busy mark but isn't held while the
 * script answers, so stop can act from another thread meanwhile. When a failed request leaves the
 * script in an unknown state, the child is stopped and the next request starts another.
 */
#include "app/desktop_control/script_worker.h"

#include <fmt/format.h>
#include <unistd.h>

#include "app/assets/assets.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/trace/trace.h"

namespace zelk::app {
namespace {

using std::chrono::milliseconds;

Result<std::string> write_script(const Script& script) {
    const std::string_view carried = asset(script.carried);
    const Folder state = TRY(open_state_folder(StateUse::write));
    const Folder folder = TRY(state.folder(script.folder, Folder::Mode::any, true));
    if (const auto written = read_file(folder, script.name, carried.size()); !written || *written != carried)
        TRY(replace_file(folder, script.name, carried, {.sync = false}));
    return join_path(TRY(folder.path()), script.name);
}

}  // namespace

Result<std::shared_ptr<JsonLinesChild>> ScriptWorker::start() {
    const std::lock_guard lock(mutex_);
    // The flag is set before the child is, so it can be read whenever there is a child.
    if (child_ && !*ended_) return child_;
    child_.reset();
    const auto path = write_script(script_);
    if (!path)
        return fail(path.error().name,
                    fmt::format("The script can't be kept: {}", error_notice(path.error().name)));
    Command command;
    for (const std::string& name : script_.python) {
        // A relative path with a slash is looked up in the state folder and must be executable; a
        // bare name such as python3 is taken unchecked and left to PATH. The first that fits wins,
        // so nothing after a bare name is used.
        const std::string python = name.contains('/') && name[0] != '/' ? state_path(name) : name;
        if (command.argv.empty() && (!python.contains('/') || ::access(python.c_str(), X_OK) == 0))
            command.argv = {python, "-I", *path};
    }
    // Each child gets a flag of its own, so the late end of an old child can't mark its successor
    // as ended.
    ended_ = std::make_shared<std::atomic<bool>>(false);
    auto child =
        JsonLinesChild::start(std::move(command),
                              {.message = {},
                               .error_line = [](std::string_view line) { trace("script", "{}", line); },
                               .ended = [ended = ended_](ChildEnd, std::string) { *ended = true; }},
                              {});
    if (!child)
        return fail(child.error().name,
                    fmt::format("Failed to start {}: {}", script_.title, error_notice(child.error().name)));
    child_ = *std::move(child);
    return child_;
}

Result<json::Document> ScriptWorker::ask(std::string_view members, milliseconds time, const Cancel& cancel) {
    {
        std::unique_lock lock(mutex_);
        TRY(wait_until(lock, free_, {}, cancel, [&] { return !busy_; }));
        busy_ = true;
    }
    // Gives the turn back on every way out, the early return of TRY included; otherwise later
    // requests would go on waiting.
    struct Turn {
        ScriptWorker& worker;
        ~Turn() {
            const std::lock_guard lock(worker.mutex_);
            worker.busy_ = false;
            worker.free_.notify_one();
        }
    } turn{*this};
    const std::shared_ptr<JsonLinesChild> child = TRY(start());
    const uint64_t id = child->next_id();
    // The members are pasted in behind the id: 7 and "action":"move" give
    // {"id":7,"action":"move"}. They can't be empty, as the comma before them would then break the
    // JSON.
    auto answer = child->ask(id, fmt::format(R"({{"id":{},{}}})", id, members), Deadline::in(time), cancel);
    if (answer || (script_.outlives_cancel && answer.error() == "Cancelled")) return answer;
    stop();  // nobody knows what it is doing
    if (answer.error() == "Cancelled") return answer;
    return fail(answer.error().name,
                answer.error() == "Timeout" ? script_.silent : script_.title + " exited unexpectedly");
}

void ScriptWorker::stop() {
    std::shared_ptr<JsonLinesChild> child;
    {
        const std::lock_guard lock(mutex_);
        child.swap(child_);
    }
    constexpr milliseconds kAtOnce{0}, kGrace{300};  // it lets go of the buttons that it holds
    if (child) child->stop(kAtOnce, kGrace);
}

}  // namespace zelk::app
