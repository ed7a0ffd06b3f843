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

// Beside the other things that can be made again.
Result<std::string> write_script(std::string_view script) {
    const std::string name(file_name(script));
    const std::string_view carried = asset(script);
    const StateFolder state = TRY(open_state_folder(StateUse::write));
    const Folder cache = TRY(state.folder.folder("cache", Folder::Mode::any, true));
    if (const auto written = read_file(cache, name, carried.size()); !written || *written != carried)
        TRY(replace_file(cache, name, carried, {.sync = false}));
    return join_path(TRY(cache.path()), name);
}

}  // namespace

ScriptWorker::ScriptWorker(std::string script, std::vector<std::string> python)
    : script_(std::move(script)), python_(std::move(python)) {}

Result<std::shared_ptr<JsonLinesChild>> ScriptWorker::start() {
    const std::lock_guard lock(mutex_);
    if (child_ && !*ended_) return child_;
    child_.reset();
    const auto path = write_script(script_);
    if (!path)
        return fail(path.error().name,
                    fmt::format("The script can't be kept: {}", error_notice(path.error().name)));
    Command command;
    for (const std::string& python : python_)
        if (command.argv.empty() && (!python.starts_with('/') || ::access(python.c_str(), X_OK) == 0))
            command.argv = {python, "-I", *path};
    ended_ = std::make_shared<std::atomic<bool>>(false);
    auto child =
        JsonLinesChild::start(std::move(command),
                              {.message = {},
                               .error_line = [](std::string_view line) { trace("desktop", "{}", line); },
                               .ended = [ended = ended_](ChildEnd, std::string) { *ended = true; }},
                              {});
    if (!child)
        return fail(child.error().name, fmt::format("Failed to start Linux computer-use daemon: {}",
                                                    error_notice(child.error().name)));
    child_ = *std::move(child);
    return child_;
}

Result<json::Document> ScriptWorker::ask(std::string_view members, milliseconds time, const Cancel& cancel) {
    {
        std::unique_lock lock(mutex_);
        TRY(wait_until(lock, free_, {}, cancel, [&] { return !busy_; }));
        busy_ = true;
    }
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
    auto answer = child->ask(id, fmt::format(R"({{"id":{},{}}})", id, members), Deadline::in(time), cancel);
    if (answer) return answer;
    stop();  // nobody knows what it is doing
    if (answer.error() == "Cancelled") return answer;
    return fail(answer.error().name, answer.error() == "Timeout"
                                         ? "The desktop didn't answer in time."
                                         : "Linux computer-use daemon exited unexpectedly");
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
