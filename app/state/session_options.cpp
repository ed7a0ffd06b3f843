/*
 * Changes a task's options, such as model, mode and effort, through the engine. The thread's
 * config_options are the source, and show_options copies them to the app for the task on show. A
 * model shows at once and is taken back if the engine refuses; most other options wait for the
 * reply. ask_for sends both kinds, with take_reply or take_model_reply to finish the work. Replies
 * come later, when another task may be open or another model chosen, so they look the option up
 * anew.
 */
#include "app/state/session_options.h"

#include <fmt/format.h>

#include <algorithm>

#include "app/state/backstage.h"
#include "app/state/composer.h"
#include "app/state/engine_events.h"
#include "app/state/option_values.h"
#include "app/state/sent_message.h"
#include "app/state/threads.h"
#include "app/state/transcript.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "engine/config/write_settings.h"

namespace zelk::app {
namespace {

// The pointer ends with the list it leads into: after take_options it has to be looked up again.
ConfigOption* option_with_id(ThreadState& thread, std::string_view id) {
    auto found = std::ranges::find(thread.config_options, id, &ConfigOption::id);
    return found == thread.config_options.end() ? nullptr : &*found;
}

void show_options(App& app, const ThreadState& thread) {
    if (thread.id == app.current_thread_id) app.config_options = thread.config_options;
}

void tell(App& app, const ThreadState& thread, const Error& error) {
    // A failure in a task that is no longer on show stays silent, so that it isn't read as one of
    // the open task.
    if (thread.id != app.current_thread_id) return;
    app.notice = error == "EngineDisconnected" ? translate("Session disconnected") : error.text;
}

void take_options(ThreadState& thread, const json::Document& reply) {
    auto options = read_config_options(reply["result"]["configOptions"]);
    if (!options.empty()) thread.config_options = std::move(options);
}

// New sessions everywhere begin with it, those of the command line too.
void remember_model(App& app, const std::string& value) {
    (void)app.backstage->store.set_text("last_model", value);
    // Only the first slash divides: "a/b/c" is the provider "a" with the model "b/c". A value
    // without one is kept in the store but not written to the settings.
    const size_t slash = value.find('/');
    if (slash == value.npos) return;
    config::UserChange user;
    user.set("provider", value.substr(0, slash));
    user.model = config::SavedModel{value.substr(0, slash), value.substr(slash + 1)};
    app.backstage->run([user = std::move(user)](const Cancel&) { return config::write_settings(user); },
                       [](App&, Result<config::SettingsWritten>) {});  // it holds for this task in any case
}

struct Change {
    std::string option_id, value;
    std::string before;      // of a model, which shows at once
    bool is_default = true;  // the window begins new sessions with it
};

void take_reply(App& app, ThreadState& thread, const Change& made,
                background::EngineConnection::Reply reply) {
    if (!reply) return tell(app, thread, reply.error());
    // The chosen value is set first, for a reply that brings no options. If it does bring some,
    // the engine's list replaces this one and has the last word.
    if (ConfigOption* option = option_with_id(thread, made.option_id)) option->current_value = made.value;
    take_options(thread, *reply);
    show_options(app, thread);
    // Looked up again because take_options may have replaced the list, and the new one may lack
    // this option. What gets saved is the value the engine reports, which can differ from the one
    // asked for.
    const ConfigOption* option = option_with_id(thread, made.option_id);
    if (!made.is_default || !option) return;
    auto saved = app.backstage->store.set_text("last_cfg_" + made.option_id, option->current_value);
    if (!saved) tell(app, thread, saved.error());
}

void take_model_reply(App& app, ThreadState& thread, const Change& made,
                      background::EngineConnection::Reply reply) {
    ConfigOption* option = option_with_id(thread, made.option_id);
    // With A chosen and then B, the reply for A finds B in place and is ignored. Otherwise it
    // would put A's options over B, or on failure go back to the model before A.
    if (!option || option->current_value != made.value) return;  // another one was chosen since
    if (reply) {
        take_options(thread, *reply);
        remember_model(app, made.value);
    } else {
        option->current_value = made.before;
        tell(app, thread, reply.error());
    }
    show_options(app, thread);
}

void ask_for(App& app, const ThreadState& thread, Change change, decltype(take_reply)* take) {
    // Built before the call, because the change is moved into the callback there.
    std::string params = set_option_params(thread.id, change.option_id, change.value);
    ask_engine(app, thread, "session/set_config_option", params,
               [change = std::move(change), take](App& state, ThreadState& asked,
                                                  background::EngineConnection::Reply reply) {
                   take(state, asked, change, std::move(reply));
               });
}

}  // namespace

void set_session_option(App& app, std::string_view option_id, std::string value) {
    ThreadState* thread = current_thread(app);
    ConfigOption* option = thread ? option_with_id(*thread, option_id) : nullptr;
    if (!option || !thread->connection) return;
    // Models go their own way, since they need the earlier value to return to.
    if (option->category == "model") return select_model(app, std::move(value));
    // An effort shows at once; the rest waits for the engine.
    const bool is_effort = option->category == "thought_level";
    if (is_effort) option->current_value = value;
    // Neither an effort nor an option that engines keep themselves is saved as the start value for
    // new sessions.
    const bool is_default = !is_effort && !is_kept_by_engines(*option);
    ask_for(app, *thread, {option->id, std::move(value), {}, is_default}, take_reply);
}

void select_model(App& app, std::string value) {
    ThreadState* thread = current_thread(app);
    if (!thread || !thread->connection) return;
    auto option = std::ranges::find(thread->config_options, "model", &ConfigOption::category);
    if (option == thread->config_options.end()) return;
    // The fields are filled in order: the exchange puts the new value in place and hands the old
    // one to `before`, which a refusal restores.
    Change change{option->id, value, std::exchange(option->current_value, value)};
    show_options(app, *thread);
    ask_for(app, *thread, std::move(change), take_model_reply);
}

void retry_with_model(App& app, std::string value) {
    ThreadState* thread = current_thread(app);
    const UserMessage* last = thread ? last_user_message(*thread) : nullptr;
    if (!last || thread->running) {
        app.toast = translate(last ? "Wait for this reply to finish, or stop it first."_t
                                   : "Send a message first, then try it with another model."_t);
        return;
    }
    if (!has_engine(*thread)) {
        // The retry isn't queued: after the reconnect the person has to ask for it again.
        app.notice = reconnecting_notice();
        return reconnect(app);
    }
    const ConfigOption* option = find_option(thread->config_options, "model");
    if (!option) return;
    // Nothing is shown or sent until the engine agrees, so a refusal leaves the task as it was.
    // The message is copied into the callback, because `last` points into a transcript that can
    // change meanwhile.
    ask_engine(
        app, *thread, "session/set_config_option", set_option_params(thread->id, option->id, value),
        [message = last->text](App& state, ThreadState& asked, background::EngineConnection::Reply reply) {
            if (!reply) {
                state.toast = translate_if_known(reply.error().text);
                return;
            }
            take_options(asked, *reply);
            show_options(state, asked);
            // send_again works through the composer of the open task, so after a switch to another
            // task the message would go to the wrong one.
            if (asked.id == state.current_thread_id) send_again(state, message);
        });
}

// True means that the text was dealt with, even if no value matched; false leaves it to the
// caller. In "/effort high" the blank is at 7, which gives the word "effort" and the wish "high".
// A command without a blank, such as "/model", isn't handled here.
bool run_settings_command(App& app, std::string_view text) {
    const size_t blank = text.find(' ');
    if (blank == text.npos || !text.starts_with('/')) return false;
    std::string_view word = text.substr(1, blank - 1), wish = trim(text.substr(blank));
    const bool is_mode = word == "mode" || word == "permissions";
    const ConfigOption* option = is_mode            ? find_option(shown_options(app), "mode")
                                 : word == "model"  ? find_option(shown_options(app), "model")
                                 : word == "effort" ? find_option(shown_options(app), "thought_level")
                                 : word == "fast"   ? find_fast_option(shown_options(app))
                                                    : nullptr;
    if (!option) return false;
    // Modes and permissions need the exact value, so that a near match can't grant more than was
    // asked for.
    std::string value = is_mode ? match_exactly(*option, wish) : match_loosely(*option, wish);
    if (value.empty()) {  // what was written stays: it may be more than a slip
        app.notice = translate("No {setting} matches \"{value}\"",
                               {{"setting", lower_letters(option->name)}, {"value", cut_end(wish, 80, "…")}});
        return true;
    }
    // The id is copied because `option` points into a list that the calls below may change.
    const std::string id = option->id;
    set_composer_text(app, "");
    set_session_option(app, id, std::move(value));
    return true;
}

}  // namespace zelk::app
