#pragma once
#include <atomic>
#include <deque>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "app/state/app.h"
#include "app/state/engine_link/engines.h"
#include "background/attention/attention.h"
#include "background/cli_bridge/cli_bridge.h"
#include "background/remote/remote_server.h"
#include "background/tides/scheduler.h"
#include "base/files/home.h"
#include "base/sync/cancel.h"
#include "base/sync/thread.h"

namespace zelk::app {

// The way from other threads to the state. What is pushed runs on the UI thread, in that order, or not at all
// once the state is gone.
class StageDoor : public std::enable_shared_from_this<StageDoor> {
public:
    using Act = std::move_only_function<void(App&)>;

    StageDoor(App& app, const WindowHost& host) : app_(&app), post_(host.post), redraw_(host.redraw) {}
    void push(Act act);
    // On the UI thread. What waits or still comes is let go: it may hold an engine, and
    // that engine this door.
    void close();

private:
    void run_some();

    App* app_;  // of the UI thread
    const std::function<void(std::function<void()>)> post_;
    const std::function<void()> redraw_;
    std::mutex mutex_;
    std::deque<Act> waiting_;
    bool posted_ = false, closed_ = false;
};

// What the state's functions use and no view sees.
struct Backstage {
    Backstage(App& app, background::AppStore& store, WindowHost host);
    ~Backstage();

    background::AppStore& store;
    const WindowHost host;
    const std::shared_ptr<StageDoor> door;
    Engines engines;

    std::unordered_map<uint64_t, std::string> connection_threads;  // whose thread a connection serves
    // What engines said before their session had a thread here.
    std::unordered_map<uint64_t, std::vector<background::EngineEvent>> early_events;
    // What waited behind a turn whose engine died, by thread, until another engine has opened it.
    std::unordered_map<std::string, std::deque<QueuedPrompt>> kept_prompts;
    // Chips and files beside drafts that don't show now. A window that is closed forgets them.
    std::unordered_map<std::string, DraftParts> draft_parts;
    // Calls of the window's own tools that run, by connection and request.
    std::map<std::pair<uint64_t, std::string>, Cancel> client_calls;
    std::set<std::string> untold_threads;  // open when a person last changed what is remembered
    uint64_t memory_changes = 0, memory_edits = 0;
    // What the next new task in that folder begins with: it was sent when none was ready.
    std::optional<std::pair<std::string, std::string>> first_message;
    std::string pending_new_task_folder;  // an engine is being started for a new task there
    std::string start_failure;            // why none could be; the notice goes with the reason
    const std::shared_ptr<std::atomic<uint64_t>> folder_look = std::make_shared<std::atomic<uint64_t>>();
    // What waits behind the job that runs in a folder (app/state/checkpoints/turn_checkpoints.cpp).
    std::map<std::string, std::deque<std::move_only_function<StageDoor::Act(const Cancel&)>>> folder_jobs;
    std::set<std::string> prepared_folders;  // whose files were saved once since the window opened
    bool navigating = false;                 // back or forward: such moves are not remembered
    std::string settings_page = "general";   // the one shown last
    background::Attention attention{state_folder()};
    background::TidesServer tides_server;    // runs what is due, as long as the window is open
    background::CliBridge cli_bridge;        // agent programs answer as models, for as long
    background::RemoteServer remote{store};  // a phone drives this computer, where the person allows it
    std::optional<Child> awake;              // keeps the machine from sleeping while turns run

    // For Engines::start: what that engine says comes to the state.
    background::EngineConnection::Events events() const;

    // Blocking work on a thread of its own; `done` gets its result on the UI thread. Work that waits takes
    // the token: it is asked to stop when the window goes.
    template <typename Work, typename Done>
    void run(Work work, Done done) {
        start([door = door, stop = stop_, work = std::move(work), done = std::move(done)]() mutable {
            door->push([done = std::move(done), result = work(stop)](App& app) mutable {
                done(app, std::move(result));
            });
        });
    }

    // Each time that another process has written to the store, and the copy here knows it; also when the
    // settings that engines read, or the keys, have changed. The first Tide from a shell gets its scheduler.
    void when_store_changes(void (*show)(App&));

private:
    void start(std::move_only_function<void()> job);

    struct Job {
        std::atomic<bool> over = false;
        Thread thread;
    };
    const Cancel stop_;
    std::list<Job> jobs_;  // of the UI thread
    Thread store_watch_;
};

}  // namespace zelk::app
