/*
 * Moves the window between tasks and ties each open thread to an engine connection. Slow work,
 * such as starting engines or reading stored messages, is handed to backstage.run, whose second
 * callback gets the App back and changes its state. The person may have moved on by then, so such
 * callbacks first compare the opening thread, the working folder or the connection id with what
 * they were started for. A stored thread goes from select_thread through start_loading and
 * load_thread to finish_loading. A new one goes from prepare_new_task to take_new_session, and
 * waits in app.threads if another thread is shown.
 */
#include "app/state/threads.h"

#include <sys/stat.h>

#include <algorithm>
#include <deque>
#include <utility>

#include "app/state/backstage.h"
#include "app/state/changed_memories.h"
#include "app/state/checkpoints/turn_checkpoints.h"
#include "app/state/composer.h"
#include "app/state/engine_events.h"
#include "app/state/folder_state.h"
#include "app/state/open_session.h"
#include "app/state/page.h"
#include "app/state/project_list.h"
#include "app/state/projects.h"
#include "app/state/rooms.h"
#include "app/state/submit.h"
#include "app/state/transcript.h"
#include "app/state/turn.h"
#include "background/engine/launch.h"
#include "background/notes/relevant_memories.h"
#include "background/providers/providers.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/resolve_path.h"
#include "base/json/json.h"
#include "base/process/child.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "base/text/number.h"
#include "base/text/take_start.h"

namespace zelk::app {
namespace {

// How many of the last used threads use_thread leaves alone before it looks for idle ones to
// close.
constexpr size_t kKeptThreads = 4;

// has_messages does not count a Notice, so a thread may hold notices from its engine and still be
// unused.
bool is_unused(const ThreadState& thread) { return thread.fresh && !has_messages(thread) && !thread.running; }

// Erases the unused threads, and with them the current one if it is unused. Callers then have to
// cope with an empty current_thread_id and with iterators into app.threads that no longer hold.
void discard_unused(App& app) {
    for (auto thread = app.threads.begin(); thread != app.threads.end();) {
        if (!is_unused(thread->second)) {
            ++thread;
            continue;
        }
        // Compared before the erase, as the key goes with the entry. The current id must not name
        // a thread that is gone.
        if (thread->first == app.current_thread_id) app.current_thread_id.clear();
        thread = app.threads.erase(thread);
    }
}

// Runs when the start begun by prepare_new_task has ended, well or badly. The steps depend on
// their order: the pending mark goes first, then a session for a folder that was left is dropped,
// and only then is anything shown.
void take_new_session(App& app, const std::string& folder, Result<OpenedSession> session) {
    std::string& pending = app.backstage->pending_new_task_folder;
    // Cleared only if it still names this folder. After a change of folder it stands for another
    // start, and clearing it would let prepare_new_task begin that one twice.
    if (pending == folder) pending.clear();
    if (folder != app.working_folder) return;
    // Taken out whether the start worked or not, so that a message which waited for this session
    // can't be sent by a later one.
    const auto first = std::exchange(app.backstage->first_message, std::nullopt);
    if (!session) {
        const Error& error = session.error();
        // A failed start is told only while no thread is shown. Behind an open thread it would
        // disturb for nothing, and a cancelled one is no news.
        if (!app.current_thread_id.empty() || error == "Cancelled") return;
        app.provider_missing = !background::has_provider() || error.text.contains("SORVANE_API_KEY");
        // Both get the same words, so that a later success can tell whether the notice is still
        // this one and clear it without wiping another.
        if (!app.provider_missing) app.notice = app.backstage->start_failure = translated_notice(error);
        return;
    }
    // Copied here, since the options are moved into the thread below.
    if (app.current_thread_id.empty()) app.config_options = session->options;
    // Must come before the new thread is added, which is fresh and empty itself and would be
    // thrown away too. If the shown thread was unused, its id is cleared here and the new thread
    // takes its place further down.
    discard_unused(app);
    ThreadState& thread = app.threads[session->id];
    thread.id = session->id;
    thread.folder = folder;
    thread.config_options = std::move(session->options);
    // A session made just now has nothing to replay, so it counts as loaded at once.
    thread.loaded = thread.fresh = true;
    bind_engine(app, thread, std::move(session->engine));
    app.provider_missing = false;
    // Another thread is shown: this one stays in app.threads until open_new_task finds it.
    if (!app.current_thread_id.empty()) return;
    app.current_thread_id = thread.id;
    if (app.notice == preparing_notice() || app.notice == app.backstage->start_failure) app.notice.clear();
    // Comes last, when the new thread is already the current one. A message written for another
    // folder is dropped.
    if (first && first->first == folder) submit_composer_message(app, first->second);
}

// The words that a window had sent when it was killed, if the session lacks them, and what waited behind.
void take_left_words(App& app, const std::string& id) {
    background::AppStore& store = app.backstage->store;
    const std::string sent = store.draft(unheard_draft(id));
    std::string waited = store.draft(queue_draft(id));
    // Emptied as soon as it is read, so that the next load doesn't bring the same words again.
    store.save_draft(unheard_draft(id), "");
    std::deque<QueuedPrompt> left;
    std::string_view typed = sent;
    // The draft holds a time, a line break and the words: "1700000000000\nfix it" gives that time
    // and "fix it". If the session's last message is later than the time, the words count as heard
    // and are not taken back. A draft without a number counts as time 0.
    const int64_t sent_ms = take_number<int64_t>(typed).value_or(0);
    if (take_start(typed, "\n") && !typed.empty() && last_message_ms(id) <= sent_ms)
        left.push_back({.typed = std::string(typed)});
    // Goes behind the words that were sent, which keeps the order they were written in.
    if (!waited.empty()) left.push_back({.typed = std::move(waited)});
    if (!left.empty()) take_back(app, id, std::move(left));
}

// The end of both ways to open a stored thread. With a reply the engine has replayed the session;
// without one the thread is left readable, from the stored messages if need be, with an error as
// its last item.
void finish_loading(App& app, ThreadState& thread, background::EngineConnection::Reply reply,
                    std::vector<TranscriptItem> stored) {
    finish_thoughts(thread);
    // During a replay a stop is put in when the next prompt arrives. The last turn has no next
    // prompt, so its stop is added here.
    if (reply) add_late_stop(thread);
    thread.opening = false;
    thread.loaded = reply.has_value();
    if (app.notice == reconnecting_notice()) app.notice.clear();
    // If the engine got as far as replaying something, the stored messages would show it twice.
    if (!reply && thread.items.empty())
        for (TranscriptItem& item : stored) add_item(thread, std::move(item));
    if (!reply) {
        const Error& error = reply.error();
        // Must stay the last item: must_reload knows a failed load by loaded being false and an
        // ErrorNotice at the end.
        add_item(thread, ErrorNotice{(error == "SessionBusy" ? translate("This task is open elsewhere")
                                                             : translate_if_known(error.text)) +
                                     " · " + translate("Read only. Reopen the task to retry.")});
        return;
    }
    if (auto options = read_config_options((*reply)["result"]["configOptions"]); !options.empty())
        thread.config_options = std::move(options);
    // Opening this thread may have used up the engine that waited for the next new task, so
    // another is started now.
    prepare_new_task(app);
    // How long its turns took, as the end of each noted it.
    auto turns = json::Document::parse(app.backstage->store.pref(turn_times_pref(thread.id)));
    // Turns are counted by user messages from 0, while durations are kept by the place in items.
    // With a user, an agent and a user item, a stored {"1": 12} sets turn_durations[2] to 12. The
    // count goes on also for turns without a stored time.
    for (size_t i = 0, turn = 0; turns && i < thread.items.size(); ++i)
        if (std::holds_alternative<UserMessage>(thread.items[i]))
            if (auto secs = turns->root()[std::to_string(turn++)].unsigned_())
                thread.turn_durations[i] = *secs;
    // Prompts that were kept in memory go before the stored drafts, which are looked at only when
    // none were kept.
    if (thread.queued_prompts.empty()) return take_left_words(app, thread.id);
    // What waited when the last engine died goes on now.
    if (!thread.running) begin_queued_turn(app, thread);
}

// Creates the entry if there is none, so callers check first that the thread isn't open already.
// The folder comes from the worktree records and may differ from that of the row.
ThreadState& thread_for(App& app, const SidebarThread& row) {
    ThreadState& thread = app.threads[row.id];
    thread.id = row.id;
    thread.folder = effective_task_folder(app.worktrees.records, row.folder);
    thread.title = row.title;
    return thread;
}

// What is stored can be read all the same.
void show_without_engine(App& app, const SidebarThread& row, Error error) {
    if (error.text.empty()) error.text = error_notice(error.name);
    // opening_thread_id stays set while the messages are read; by it the callback sees whether
    // this thread is still wanted.
    app.backstage->run([id = row.id](const Cancel&) { return read_last_messages(id); },
                       [row, error](App& state, std::vector<TranscriptItem> stored) {
                           if (state.opening_thread_id != row.id || state.threads.contains(row.id)) return;
                           state.opening_thread_id.clear();
                           // The unexpected error sends finish_loading down its read-only branch.
                           // The thread has no engine, so choosing it again makes must_reload try
                           // once more.
                           finish_loading(state, thread_for(state, row), std::unexpected(error),
                                          std::move(stored));
                           if (row.id == state.current_thread_id) state.follow_transcript = true;
                       });
}

// Takes the engine that start_loading got and asks it to load the session. What the thread needs
// during the replay, its late stops and its binding, is set before the request goes out.
void load_thread(App& app, const SidebarThread& row,
                 Result<std::shared_ptr<background::EngineConnection>> engine) {
    if (app.opening_thread_id != row.id || app.threads.contains(row.id)) return;  // the person moved on
    if (!engine) return show_without_engine(app, row, std::move(engine).error());
    app.opening_thread_id.clear();
    ThreadState& thread = thread_for(app, row);
    thread.opening = true;
    // Read before the request, since the replay uses these turn numbers up one by one.
    if (auto turns = json::Document::parse(app.backstage->store.pref(turn_times_pref(row.id))))
        for (auto [turn, stopped] : turns->root()["stopped"].members())
            thread.late_stops.insert(read_number<size_t>(turn).value_or(0));
    // Brings back what select_thread set aside when it threw the old thread away; extract makes
    // sure that this happens once.
    if (auto kept = app.backstage->kept_prompts.extract(row.id))
        thread.queued_prompts = std::move(kept.mapped());
    bind_engine(app, thread, *engine);
    app.unread_threads.erase(row.id);
    use_thread(app, row.id);
    if (row.id == app.current_thread_id && thread.folder != app.working_folder) refresh_folder(app);
    (*engine)->request(
        "session/load", load_session_params(row.id, thread.folder),
        [door = app.backstage->door, id = row.id,
         connection = (*engine)->id()](background::EngineConnection::Reply reply) {
            // On the connection's thread: what is read here holds up nobody.
            auto stored = reply ? std::vector<TranscriptItem>() : read_last_messages(id);
            door->push([=, reply = std::move(reply), stored = std::move(stored)](App& state) mutable {
                auto found = state.threads.find(id);
                // The thread may have been closed, or opened again with another engine, before the
                // reply came. The connection id keeps a late reply from ending the newer load.
                if (found == state.threads.end() || found->second.connection->id() != connection) return;
                finish_loading(state, found->second, std::move(reply), std::move(stored));
                load_checkpoints(state, id);
                if (id == state.current_thread_id) state.follow_transcript = true;
            });
        });
}

// The engine that waits for the next new task can open a stored thread as well, and is there already.
std::shared_ptr<background::EngineConnection> take_waiting_engine(App& app, const std::string& folder) {
    for (auto thread = app.threads.begin(); thread != app.threads.end(); ++thread) {
        if (!is_unused(thread->second) || !has_engine(thread->second)) continue;
        // The engine must have the same memories that the store gives for this folder now;
        // otherwise the thread would go on with those of another folder or an earlier time.
        if (thread->second.connection->memories() != background::memory_prompt(app.backstage->store, folder))
            continue;
        // Moved out first, so that erasing the entry doesn't let go of the engine. The erased
        // thread is not the shown one, as select_thread has made the chosen row current before.
        auto engine = std::move(thread->second.connection);
        app.threads.erase(thread);
        return engine;
    }
    return nullptr;
}

// Choosing the same row again while it opens does nothing. Choosing another overwrites
// opening_thread_id, and load_thread then drops the earlier result.
void start_loading(App& app, const SidebarThread& row) {
    if (app.opening_thread_id == row.id) return;
    app.opening_thread_id = row.id;
    Backstage& backstage = *app.backstage;
    // take_waiting_engine runs while the captures are made, here and not in the job, because it
    // changes app.threads.
    backstage.run(
        [&backstage, waiting = take_waiting_engine(app, row.folder),
         folder = row.folder](const Cancel& stop) -> Result<std::shared_ptr<background::EngineConnection>> {
            backstage.engines.wait_for_endings(stop);  // one of them may still hold this session
            if (waiting) return waiting;
            return backstage.engines.start(backstage.store, folder, backstage.events(), stop);
        },
        [row](App& state, Result<std::shared_ptr<background::EngineConnection>> engine) {
            load_thread(state, row, std::move(engine));
        });
}

// What a dead or refused one can't show any more is worth a new engine.
bool must_reload(const App& app, const ThreadState& thread) {
    if (thread.running) return false;
    // The worktree records now point to another folder than the one this thread was opened in.
    if (effective_task_folder(app.worktrees.records, thread.folder) != thread.folder) return true;
    if (!has_engine(thread)) return true;
    // A load that failed. One that is still under way has no ErrorNotice at its end and is left to
    // finish.
    return !thread.loaded && !thread.items.empty() &&
           std::holds_alternative<ErrorNotice>(thread.items.back());
}

}  // namespace

void open_new_task(App& app) {
    // Has to run while current_thread_id still names the page that is left.
    note_page_left(app);
    app.page_over = {};
    auto ready = std::ranges::find_if(app.threads, [&](const auto& entry) {
        return is_unused(entry.second) && entry.second.folder == app.working_folder &&
               has_engine(entry.second);
    });
    if (ready != app.threads.end() && !ready->second.items.empty() && ready->first != app.current_thread_id) {
        // What its engine noted, as of a server that waits for approval, may be settled by now.
        discard_unused(app);
        // discard_unused has erased the entry, so the iterator must not be used any more.
        ready = app.threads.end();
    }
    app.opening_thread_id.clear();
    app.commit_status = {};
    // An empty id means that no session is ready. The page stands without one until
    // take_new_session fills it in.
    app.current_thread_id = ready == app.threads.end() ? "" : ready->first;
    prepare_new_task(app);
    // After the id is set, as the draft belongs to the page now shown.
    restore_draft(app);
    refresh_folder(app);
    app.focus_composer = true;
}

void show_thread(App& app, const std::string& id, const std::string& folder) {
    note_page_left(app);
    app.unread_threads.erase(id);
    app.page_over = {};
    // A thread may run in a worktree, but the window's working folder is the project that the
    // worktree belongs to.
    app.working_folder = resolve_project_root(app.worktrees.records, folder);
    // Compared before the id is overwritten below. The |= keeps a wish for focus that was there
    // already.
    app.focus_composer |= app.current_thread_id != id;  // what is typed next is for its agent
    app.current_thread_id = id;
    app.commit_status = {};
    restore_draft(app);
    app.follow_transcript = true;
    refresh_folder(app);
}

void take_first_words(App& app) {
    background::AppStore& store = app.backstage->store;
    for (const SidebarProject& project : app.projects) {
        // Under a project's path the draft is a list of session ids, one on each line; under an id
        // it is the words themselves.
        const std::string begun = store.draft(unheard_draft(project.path));
        for (const std::string_view each : split(begun, '\n')) {
            const std::string id(each);
            // Nothing is left of this one, or its session has messages and can be opened from the
            // stored ones.
            if (store.draft(unheard_draft(id)).empty() || last_message_ms(id) > 0) continue;
            if (is_task_running_in(app, project.path)) continue;  // another window may have sent them
            take_left_words(app, id);
            // The words go from the thread's own draft to the prompt of the folder, where the next
            // new task finds them. Emptying the old draft keeps them from standing in two places.
            put_prompt_in_folder(app, project.path, {.text = store.draft(thread_draft(id))});
            store.save_draft(thread_draft(id), "");
        }
    }
}

// Shows the row at once and then either uses the open thread or replaces it by one that is loaded
// anew. The page is switched first, so that the later steps see this thread as the current one.
void select_thread(App& app, const SidebarThread& chosen) {
    const SidebarThread row = chosen;  // it may lie in a list that changes here
    show_thread(app, row.id, row.folder);
    auto open = app.threads.find(row.id);
    if (open != app.threads.end() && !must_reload(app, open->second)) {
        // A load of another thread may be under way; without this its result would still be taken.
        app.opening_thread_id.clear();
        return use_thread(app, row.id);
    }
    if (open != app.threads.end()) {
        // These would go with the erased thread. load_thread puts them into the new one.
        if (auto& queued = open->second.queued_prompts; !queued.empty())
            app.backstage->kept_prompts[row.id] = std::move(queued);
        // Needed before loading: load_thread gives up when the thread is still in the map.
        app.threads.erase(open);
    }
    start_loading(app, row);
}

void select_thread(App& app, std::string_view id) {
    if (const SidebarThread* thread = find_sidebar_thread(app, id)) select_thread(app, *thread);
}

// These words are also compared with app.notice, which is cleared only while it still says exactly
// this.
std::string preparing_notice() { return translate("Getting your workspace ready. Send again in a moment."); }
std::string reconnecting_notice() { return translate("Reconnecting. Send again in a moment."); }

void reconnect(App& app) {
    ThreadState* thread = current_thread(app);
    if (!thread) return;
    // Without messages there is no conversation to bring back, and a new engine will do.
    if (is_unused(*thread)) return renew_new_task(app);
    if (thread->unrecorded) {  // its engine had it alone: what was written begins another one
        put_prompt_in_folder(app, app.working_folder,
                             {app.composer.text, app.composer.chips, app.composer.attached_paths});
        close_thread(app, thread->id);
        reload_projects(app);
        return open_new_task(app);
    }
    // select_thread looks the id up in the sidebar and does nothing if it isn't there.
    if (!find_sidebar_thread(app, thread->id)) add_to_projects(app, *thread);
    select_thread(app, thread->id);
}

// The copy is made by the engine's command line in a job, which also reads the projects anew. The
// callback takes that list before it looks for the copy, as the old one can't have its row.
void fork_thread(App& app, std::string id) {
    struct Forked {
        std::string id, problem;
        std::vector<SidebarProject> projects;
    };
    app.backstage->run(
        [&store = app.backstage->store, id = std::move(id)](const Cancel& stop) {
            // The command takes along the helpers' sessions, and what tools and captures keep beside them.
            const auto done =
                run(background::engine_command(store, {"session", "fork", id, "--json"}), {}, stop);
            const auto said = done ? json::Document::parse(done->out) : json::Document();
            Forked forked;
            if (said)
                forked = {std::string((*said)["fork_id"].text()), std::string((*said)["error"].text()), {}};
            if (forked.id.empty()) return forked;
            tell_rooms(&Room::task_copied, id, forked.id);
            forked.projects = read_projects(store);
            return forked;
        },
        [](App& state, Forked forked) {
            if (!forked.id.empty()) take_projects(state, std::move(forked.projects));
            // Without a row nothing can be selected, so the notice gives the command's own problem
            // or, if it named none, a general one.
            if (find_sidebar_thread(state, forked.id)) return select_thread(state, forked.id);
            state.notice =
                forked.problem.empty() ? translate("Could not fork this chat") : printable(forked.problem);
        });
}

void open_project_folder(App& app, std::string folder) {
    folder = real_path(folder).value_or(folder);  // as sessions keep it
    background::AppStore& store = app.backstage->store;
    show_project(store, folder);
    remember_project(store, folder);
    const std::string key = project_key(folder);
    // Compared by key and not by path, so that paths with the same key don't become two projects.
    auto known = std::ranges::find_if(
        app.projects, [&](const SidebarProject& project) { return project_key(project.path) == key; });
    if (known == app.projects.end())
        app.projects.insert(app.projects.begin(), {folder, project_display_name(store, folder), {}});
    // Moved from last, as the store and the list above still need the path.
    app.working_folder = std::move(folder);
    open_new_task(app);
}

void create_project_folder(App& app, std::string folder) {
    // Makes only what lies above the given path, so "/x" is added: for "/home/new" it gets
    // "/home/new/x" and creates "/home/new", but no "x".
    make_folders_above(folder + "/x", 0777);
    struct stat status{};
    // What counts is whether the folder is there in the end, so one that existed before is opened
    // as well.
    if (::stat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode))
        return open_project_folder(app, std::move(folder));
    app.notice = translated_notice(error_from_errno(errno ? errno : ENOTDIR));
}

// Does nothing if the shown thread is a usable new one or a start for this folder is pending.
// Otherwise the session is made in a job and handed to take_new_session.
void prepare_new_task(App& app) {
    const ThreadState* thread = current_thread(app);
    const std::string folder = app.working_folder;
    if (thread && is_unused(*thread) && thread->folder == folder && has_engine(*thread)) return;
    Backstage& backstage = *app.backstage;
    if (folder.empty() || backstage.pending_new_task_folder == folder) return;
    backstage.pending_new_task_folder = folder;
    // Counted before the start and compared after it: a change in between means that the engine
    // may have read the memories too early.
    const uint64_t changes = backstage.memory_changes;
    backstage.run(
        [&backstage, folder](const Cancel& stop) -> Result<OpenedSession> {
            auto engine = TRY(backstage.engines.start(backstage.store, folder, backstage.events(), stop));
            return open_new_session(std::move(engine), backstage.store, folder, stop);
        },
        [folder, changes](App& state, Result<OpenedSession> session) {
            take_new_session(state, folder, std::move(session));
            // What was noted while its engine started may have come too late for it.
            if (state.backstage->memory_changes != changes) renew_untold_tasks(state);
        });
}

void renew_new_task(App& app) {
    discard_unused(app);
    // Without this prepare_new_task would take a start that is still under way, with the old
    // settings, for the one it needs.
    app.backstage->pending_new_task_folder.clear();
    prepare_new_task(app);
}

// Keeps the ids in the order of use, the latest at the end and none twice. Of six ids the first
// two are looked at, and closed if they are idle.
void use_thread(App& app, const std::string& id) {
    std::vector<std::string>& recent = app.recent_threads;
    std::erase(recent, id);
    recent.push_back(id);
    if (recent.size() <= kKeptThreads) return;
    // A copy, because close_thread erases from the same list during the loop.
    std::vector<std::string> old(recent.begin(), recent.end() - kKeptThreads);
    for (const std::string& each : old) {
        auto thread = app.threads.find(each);
        if (thread == app.threads.end() || each == app.current_thread_id) continue;
        const ThreadState& state = thread->second;
        // Spared is what closing would cut off or lose: a turn or command at work, an open
        // question, waiting prompts, or a session that isn't stored yet. Such a thread is looked
        // at again at the next use.
        if (!state.running && !state.commands_run && !state.fresh && !state.unrecorded &&
            state.permissions.empty() && state.queued_prompts.empty())
            close_thread(app, each);
    }
}

void close_thread(App& app, const std::string& id) {
    const std::string gone = id;  // it may be the map's own
    app.threads.erase(gone);
    std::erase(app.recent_threads, gone);
}

}  // namespace zelk::app
