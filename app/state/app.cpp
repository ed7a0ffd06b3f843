#include "app/state/app.h"

#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <utility>

#include "app/state/backstage.h"
#include "app/state/changed_memories.h"
#include "app/state/composer.h"
#include "app/state/crash_reports.h"
#include "app/state/folder_state.h"
#include "app/state/project_list.h"
#include "app/state/projects.h"
#include "app/state/rooms.h"
#include "app/state/submit.h"
#include "app/state/threads.h"
#include "app/state/turn.h"
#include "app/state/worktrees/worktrees.h"
#include "background/notes/memories.h"
#include "background/remote/remote_settings.h"
#include "base/files/home.h"
#include "base/json/json.h"
#include "base/text/interface_language.h"
#include "base/trace/trace.h"
#include "engine/config/release_source.h"

namespace zelk::app {
namespace {

std::string first_folder(const App& app, const background::AppStore& store) {
    std::string last = store.text("last_cwd");
    struct stat status{};
    if (!last.empty() && ::stat(last.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
        !is_project_hidden(store, last))
        return last;
    return first_project_folder(app);
}

// Says so once for each crash.
bool crashed_last_time(background::AppStore& store) {
    const auto crash = newest_crash_report();
    const auto seen = json::Document::parse(store.pref("crash_seen"));
    if (!crash || crash->seconds <= (seen ? seen->root().integer().value_or(0) : 0)) return false;
    (void)store.set_pref("crash_seen", std::to_string(crash->seconds));
    return true;
}

// Of documents whose own folder was full or gone when the window closed. Says so once.
bool left_words(background::AppStore& store) {
    time_t newest = 0;
    std::error_code none;
    for (const auto& file : std::filesystem::directory_iterator(state_path("unsaved"), none))
        if (struct stat status{}; ::stat(file.path().c_str(), &status) == 0)
            newest = std::max(newest, status.st_mtim.tv_sec);
    const auto seen = json::Document::parse(store.pref("unsaved_seen"));
    if (newest <= (seen ? seen->root().integer().value_or(0) : 0)) return false;
    (void)store.set_pref("unsaved_seen", std::to_string(newest));
    return true;
}

void show_changed_store(App& app) {
    hear_of_memories(app);
    read_lists(app);
    leave_removed_worktrees(app);
    reload_projects(app);
    ++app.settings_changes;
}

}  // namespace

void start_app(App& app, background::AppStore& store, WindowHost host) {
    app.backstage = std::make_unique<Backstage>(app, store, std::move(host));
    tell_rooms(&Room::window_opens, app);
    read_lists(app);
    app.projects = last_projects(store);  // at once; the index may know more
    if (app.projects.empty())
        app.projects = read_projects(store);  // the first start decides where work begins
    app.working_folder = first_folder(app, store);
    restore_draft(app);
    take_first_words(app);
    if (!store.problem().empty())
        app.notice = translate(
            "Settings and drafts can't be kept in {file}: {reason}",
            {{"file", std::string(state_folder_label()) + "/zelk.db"}, {"reason", store.problem()}});
    else if (left_words(store))
        app.notice = translate("What could not be saved last time is in {folder}",
                               {{"folder", std::string(state_folder_label()) + "/unsaved"}});
    else if (crashed_last_time(store))
        app.notice = translate("Zelk quit unexpectedly last time. The report is in Settings, About.");
    if (!store.flag("memory_md_migrated") && store.in_database([](background::Database& database) {
            return background::take_over_old_memories(database, state_folder());
        }))
        (void)store.set_flag("memory_md_migrated", true);
    prepare_new_task(app);
    refresh_folder(app);
    reload_projects(app);
    sweep_worktrees(app);
    app.backstage->when_store_changes(show_changed_store);
    if (store.flag("auto_update") && !config::release_source().address.empty()) check_for_updates(app, true);
    app.backstage->run(
        [&store, &server = app.backstage->tides_server](const Cancel&) {
            server.ensure(store);
            return true;
        },
        [](App&, bool) {});
    app.backstage->run(
        [&store, &remote = app.backstage->remote](const Cancel&) {
            if (!store.flag("remote_control") && !background::has_remote_password()) return true;
            const auto started = remote.start(background::remote_port(store));
            if (!started) trace("app", "remote control: {}", started.error().text);
            return true;
        },
        [](App&, bool) {});
    app.backstage->run(
        [&bridge = app.backstage->cli_bridge](const Cancel&) {
            bridge.start();
            bridge.programs().warm_cli_caches();
            return true;
        },
        [](App&, bool) {});
}

void take_others_changes(App& app) {
    if (!app.backstage) return;
    refresh_folder(app);  // an editor or a terminal may have changed files, or the branch
    if (app.backstage->store.refresh())
        show_changed_store(app);
    else
        reload_projects(app);  // tasks come and go without a word in the store
}

void stop_app(App& app) {
    if (!app.backstage) return;
    for (auto& [id, thread] : app.threads) {
        if (auto prompt = take_unkept(thread)) thread.queued_prompts.push_front(*std::move(prompt));
        app.backstage->store.save_draft(unheard_draft(id), "");
        if (!thread.queued_prompts.empty()) take_back(app, id, std::exchange(thread.queued_prompts, {}));
    }
    for (auto& [id, prompts] : std::exchange(app.backstage->kept_prompts, {}))
        take_back(app, id, std::move(prompts));
    // What was written for a task that is gone now stands where the next one begins.
    for (const auto& [id, thread] : app.threads)
        if (thread.unrecorded)
            put_prompt_in_folder(app, resolve_project_root(app.worktrees.records, thread.folder),
                                 {.text = app.backstage->store.draft(thread_draft(id))});
    app.backstage->engines.stop_all();
    tell_rooms(&Room::window_closes);
}

}  // namespace zelk::app
