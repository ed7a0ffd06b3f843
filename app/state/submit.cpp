#include "app/state/submit.h"

#include "app/state/backstage.h"
#include "app/state/changed_memories.h"
#include "app/state/composer.h"
#include "app/state/engine_events.h"
#include "app/state/page.h"
#include "app/state/project_list.h"
#include "app/state/prompt_content.h"
#include "app/state/session_options.h"
#include "app/state/thread_title.h"
#include "app/state/threads.h"
#include "app/state/transcript.h"
#include "app/state/turn.h"
#include "app/state/worktrees/start_task.h"
#include "app/state/worktrees/worktrees.h"
#include "background/notes/secret_text.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"

namespace zelk::app {
namespace {

void clear_composer(App& app) {
    Composer& composer = app.composer;
    composer.chips.clear();
    composer.attached_paths.clear();
    set_composer_text(app, "");
}

void begin_first_or_next_turn(App& app, ThreadState& thread, std::string_view text, QueuedPrompt prompt) {
    const bool was_fresh = std::exchange(thread.fresh, false);
    if (is_generic_title(thread.title)) {
        thread.title =
            background::looks_like_secret(text) ? translate("Private task") : title_from_message(text);
        if (!was_fresh) show_title(app, thread);
    }
    if (was_fresh)
        add_to_projects(app, thread);
    else
        show_activity(app, thread.id);
    begin_turn(app, thread, std::move(prompt));
    use_thread(app, thread.id);
    if (thread.id == app.current_thread_id) app.follow_transcript = true;
    // One that began in a worktree used up no engine of the project's.
    if (was_fresh && !find_worktree(app.worktrees.records, thread.folder)) prepare_new_task(app);
}

bool can_hear(App& app, const ThreadState& thread) {
    if (!thread.loaded) app.notice = translate("Reopen this task to retry loading before sending.");
    return thread.loaded;
}

void queue(App& app, ThreadState& thread, QueuedPrompt prompt) {
    thread.queued_prompts.push_back(std::move(prompt));
    note_queue(app, thread.id);
}

void say(App& app, ThreadState& thread, std::string_view text, QueuedPrompt prompt) {
    if (thread.running)
        queue(app, thread, std::move(prompt));
    else
        begin_first_or_next_turn(app, thread, text, std::move(prompt));
}

// In a new task's composer stands what belongs to none yet.
bool shows_new_task(const App& app, const std::string& folder) {
    const ThreadState* thread = current_thread(app);
    return app.working_folder == folder && (app.current_thread_id.empty() || (thread && thread->fresh));
}

}  // namespace

void submit_composer_message(App& app, std::string_view given) {
    const std::string text(trim(given));  // the composer's own text may be what was given
    if (text.empty() && app.composer.attached_paths.empty()) return;
    if (app.provider_missing && app.current_thread_id.empty()) {
        app.notice.clear();
        app.toast = translate("Connect a provider in Settings first.");
        show_page(app, {Page::Kind::settings, std::string(kProvidersPage)});
        return prepare_new_task(app);  // it may have come from elsewhere meanwhile
    }
    ThreadState* thread = current_thread(app);
    if (!thread) {
        if (app.notice.empty()) app.notice = preparing_notice();
        if (app.current_thread_id.empty())
            prepare_new_task(app);
        else if (app.opening_thread_id.empty())
            select_thread(app, std::string(app.current_thread_id));  // its engine could not be started
        return;
    }
    if (text.starts_with('/') && run_settings_command(app, text)) return;
    if (!prepare_worktree_for_message(app, thread->folder)) return;
    const bool in_worktree = thread->fresh && !has_messages(*thread) &&
                             thread->folder == app.working_folder && wants_new_worktree(app);
    if (!in_worktree && !thread->running && !has_engine(*thread)) {
        app.notice = reconnecting_notice();
        return reconnect(app);
    }
    if (!can_hear(app, *thread)) return;
    auto prompt = prompt_content(text, app.composer);
    if (!prompt) {
        app.notice = prompt.error().text;
        return;
    }
    if (in_worktree) {
        Message message{text, app.composer.chips, app.composer.attached_paths};
        clear_composer(app);
        return open_task_in_new_worktree(app, *thread, std::move(message));
    }
    if (thread->fresh && must_hear_memories(app, *thread)) {
        app.backstage->first_message.emplace(thread->folder, text);
        return renew_new_task(app);
    }
    clear_composer(app);
    if (!thread->running && effective_task_folder(app.worktrees.records, thread->folder) != thread->folder) {
        // Somebody has thrown its worktree away: it goes on in the project, with this.
        queue(app, *thread, *std::move(prompt));
        return select_thread(app, std::string(thread->id));
    }
    say(app, *thread, text, *std::move(prompt));
}

bool send_message_to_thread(App& app, const std::string& id, const Message& message, bool stay) {
    const auto found = app.threads.find(id);
    if (found == app.threads.end()) return false;
    ThreadState& thread = found->second;
    if (!prepare_worktree_for_message(app, thread.folder)) return false;
    if (!thread.running && !has_engine(thread)) {
        app.notice = reconnecting_notice();
        if (id == app.current_thread_id) reconnect(app);
        return false;
    }
    if (!can_hear(app, thread)) return false;
    const std::string text(trim(message.text));
    auto prompt = prompt_content(text, {message.chips, message.attached_paths});
    if (!prompt) {
        app.notice = prompt.error().text;
        return false;
    }
    if (!stay && id != app.current_thread_id) show_thread(app, id, thread.folder);
    say(app, thread, text, *std::move(prompt));
    return true;
}

void put_prompt_in_folder(App& app, const std::string& folder, const Message& message) {
    const bool shown = shows_new_task(app, folder);
    std::string text = message.text;
    const std::string typed = shown ? app.composer.text : app.backstage->store.draft(folder);
    // A window that was killed right after the message was sent left it there as well.
    if (!text.empty() && typed.starts_with(text))
        text = typed;
    else if (!trim(typed).empty())
        text.append(text.empty() ? "" : "\n\n").append(typed);
    add_to_draft(app, folder, {message.chips, message.attached_paths});
    if (!shown) return app.backstage->store.save_draft(folder, std::move(text));
    set_composer_text(app, std::move(text));
}

}  // namespace zelk::app
