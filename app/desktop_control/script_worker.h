#pragma once
#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"
#include "base/process/json_lines_child.h"
#include "base/sync/cancel.h"

namespace zelk::app {

// A carried script in Python that answers requests.
struct Script {
    std::string carried;  // "scripts/desktop_worker.py"
    // The first of them that is there runs it: "folder/python" in Zelk's own folder, "python3" in PATH.
    std::vector<std::string> python{"/usr/bin/python3", "python3"};
    // Where it is written to, in Zelk's folder.
    std::string folder = "cache", name = "desktop_worker.py";
    // How people know it.
    std::string title = "Linux computer-use daemon", silent = "The desktop didn't answer in time.";
    bool outlives_cancel = false;  // what it was asked has no effect that must end; it costs much to start
};

// Runs it from the first request on. It has one at a time; each waits for its turn. Any thread may call.
class ScriptWorker {
public:
    explicit ScriptWorker(Script script) : script_(std::move(script)) {}

    // `members` of the request's object, as `"action":"move"`. The time counts from when its turn has come;
    // who is silent so long is ended, and the next request starts another. Errors carry a sentence for
    // people.
    Result<json::Document> ask(std::string_view members, std::chrono::milliseconds time,
                               const Cancel& cancel);
    void stop();  // it ends; what it was being asked fails

private:
    Result<std::shared_ptr<JsonLinesChild>> start();

    const Script script_;
    std::mutex mutex_;
    std::condition_variable free_;
    bool busy_ = false;  // it has a request
    std::shared_ptr<JsonLinesChild> child_;
    std::shared_ptr<std::atomic<bool>> ended_;
};

}  // namespace zelk::app
