#include "app/state/submit.h"

#include "app/memory/changed_memories.h"
#include "app/sidebar/thread_title.h"
#include "app/state/backstage.h"
#include "app/state/composer.h"
#include "app/state/page.h"
#include "app/state/project_list.h"
#include "app/state/prompt_content.h"
#include "app/state/session_options.h"
#include "app/state/threads.h"
#include "app/state/turn.h"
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
    app.follow_transcript = true;
    if (was_fresh) prepare_new_task(app);
}

}  // namespace

void submit_composer_message(App& app, std::string_view given) {
    const std::string text(trim(given));  // the composer's own text may be what was given
    if (text.empty() && app.composer.attached_paths.empty()) return;
    if (app.provider_missing && app.current_thread_id.empty()) {
        app.notice.clear();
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
    if (!thread->running && !(thread->connection && thread->connection->alive())) {
        app.notice = reconnecting_notice();
        return reconnect(app);
    }
    if (!thread->loaded) {
        app.notice = translate("Reopen this task to retry loading before sending.");
        return;
    }
    auto prompt = prompt_content(text, app.composer);
    if (!prompt) {
        app.notice = prompt.error().text;
        return;
    }
    const bool needs_engine = !thread->running && must_hear_memories(app, *thread);
    if (needs_engine && thread->fresh) {
        app.backstage->first_message.emplace(thread->folder, text);
        return renew_new_task(app);
    }
    clear_composer(app);
    if (needs_engine)
        renew_engine(app, std::string(thread->id), *std::move(prompt));
    else if (thread->running)
        thread->queued_prompts.push_back(*std::move(prompt));
    else
        begin_first_or_next_turn(app, *thread, text, *std::move(prompt));
}

}  // namespace zelk::app
