/*
 * Takes a thread through its turns: a prompt goes in, the engine is asked, the reply settles the
 * thread, and the next queued prompt follows. begin_turn marks the thread as running and sends the
 * prompt through a chain of callbacks that ends in end_turn. The prompt stays in thread.unheard
 * for as long as the turn is open; end_turn does nothing without it, so a turn ends once. Stopping
 * a task and answering its permission requests work on the same thread state, and prompts that no
 * session has go back to the person.
 */
#include "app/state/turn.h"

#include <fmt/format.h>

#include <algorithm>
#include <deque>
#include <utility>

#include "app/state/backstage.h"
#include "app/state/changed_memories.h"
#include "app/state/checkpoints/turn_checkpoints.h"
#include "app/state/composer.h"
#include "app/state/desktop.h"
#include "app/state/engine_events.h"
#include "app/state/folder_state.h"
#include "app/state/open_session.h"
#include "app/state/project_list.h"
#include "app/state/reroute.h"
#include "app/state/rooms.h"
#include "app/state/thread_title.h"
#include "app/state/transcript.h"
#include "app/state/worktrees/start_task.h"
#include "background/desktop/notification.h"
#include "background/notes/secret_text.h"
#include "base/contains.h"
#include "base/files/resolve_path.h"
#include "base/json/edit.h"
#include "base/json/writer.h"
#include "base/sync/deadline.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/take_start.h"
#include "engine/conversation/asked_sentences.h"
#include "engine/conversation/limit_answers.h"
#include "engine/sessions/working_folders.h"

namespace zelk::app {
namespace {

constexpr uint64_t kLongTurnSecs = 120;  // people look elsewhere meanwhile
constexpr int64_t kPatienceMs = 5000;    // who asks again after that wants an engine ended that doesn't hear

// Sent both when a task is stopped and when a request is answered without an option.
constexpr std::string_view kNoChoice = R"({"outcome":{"outcome":"cancelled"}})";

void answer(const PermissionRequest& request, std::string_view result) {
    if (request.connection) request.connection->answer(request.request_id, result);
}

// For the next time that the thread is opened: its turns by their number, with their seconds, and those whose
// answer was there when the person stopped what its subagents still did: no session tells of that.
void record_end(background::AppStore& store, const ThreadState& thread, uint64_t secs, bool stopped_late) {
    const std::string key = turn_times_pref(thread.id);
    // The turn's own prompt isn't counted, so the first turn has the number 0.
    const std::string turn = std::to_string(count_user_messages(thread, thread.turn_start_index));
    (void)store.change([&](background::StoreEdit& edit) {
        const std::string known = edit.pref(key);
        // A pref that is unset or no object starts again as an empty one. A second turn of 40
        // seconds that was stopped late adds "1":40 and "stopped":{"1":true}.
        auto turns = json::Editor::open(known.starts_with('{') ? known : "{}");
        // If the text can't be opened or changed, the pref stays as it was. Otherwise the late
        // stop is set or removed each time, so no old mark stays under a number that is used
        // again.
        if (!turns || !turns->set({turn}, std::to_string(secs))) return;
        (void)(stopped_late ? turns->set({"stopped", turn}, "true") : turns->remove({"stopped", turn}));
        edit.set_pref(key, turns->text());
    });
}

template <typename Message>
std::string first_text(const ThreadState& thread) {
    // Blank messages are passed over, but the one found is returned untrimmed.
    for (const TranscriptItem& item : thread.items)
        if (auto* message = std::get_if<Message>(&item); message && !trim(message->text).empty())
            return message->text;
    return {};
}

// A better name, now that there is an answer to look at.
void improve_title(App& app, ThreadState& thread) {
    // A title that says something and has at least five characters is kept.
    if (!is_generic_title(thread.title) && count_characters(thread.title) >= 5) return;
    const std::string asked = first_text<UserMessage>(thread);
    // A title shows up outside the thread, in notifications too, so none is made from words that
    // look like a secret.
    if (asked.empty() || background::looks_like_secret(asked)) return;
    std::string title = title_from_exchange(asked, first_text<AgentMessage>(thread));
    if (is_placeholder_title(title) || title == thread.title) return;
    thread.title = std::move(title);
    show_title(app, thread);
}

void tell_the_person(App& app, const ThreadState& thread, bool completed, uint64_t secs) {
    const Backstage& backstage = *app.backstage;
    const bool is_watching = backstage.host.is_active();
    // Read at once only if this thread is the open one and the window is active. A turn of 130
    // seconds in such a window still gets a notification, as it passed kLongTurnSecs, but isn't
    // marked unread.
    if (thread.id != app.current_thread_id || !is_watching) app.unread_threads.insert(thread.id);
    if ((!is_watching || secs >= kLongTurnSecs) && backstage.store.flag("notifications"))
        background::show_notification(translate(completed ? "Task finished"_t : "Task stopped"_t),
                                      thread.title.empty() ? translate("Task") : thread.title);
    if (completed && backstage.store.flag("sound")) play_completion_sound();
}

// The content is JSON already and goes in unquoted. What is in more must be empty or begin with a
// comma, as it follows the last member.
std::string prompt_params(const ThreadState& thread, const QueuedPrompt& prompt, std::string_view more) {
    return fmt::format(R"({{"sessionId":{},"prompt":{}{}}})", json::quoted(thread.id), prompt.content, more);
}

// Whether the turn came as far as an answer, a thought or a call.
bool has_output(const ThreadState& thread) {
    return std::any_of(thread.items.begin() + static_cast<ptrdiff_t>(thread.turn_start_index),
                       thread.items.end(), [](const TranscriptItem& item) {
                           return std::holds_alternative<AgentMessage>(item) ||
                                  std::holds_alternative<Thought>(item) ||
                                  std::holds_alternative<ToolCallItem>(item);
                       });
}

// Whether the session has the prompt of the turn that runs, as hooks may have rewritten it.
bool is_kept(const ThreadState& thread) {
    // Without output this reads thread.unheard, so callers have to make sure that it is set. The
    // times compare because sent_ms comes from the wall clock.
    return has_output(thread) || last_message_ms(thread.id) > thread.unheard->sent_ms;
}

// Set when the first prompt of a thread is lost, and held while further ones are lost too. One
// turn that is kept clears it, and a loss after that doesn't set it again, as there are earlier
// messages by then.
void note_lost(ThreadState& thread, bool lost) {
    thread.unrecorded =
        lost && (thread.unrecorded || count_user_messages(thread, thread.turn_start_index) == 0);
}

// The window that served its model may have been closed since.
void serve_agent_program(App& app, const ThreadState& thread) {
    const ConfigOption* model = find_option(thread.config_options, "model");
    if (!model) return;
    // The part before the first slash: "x/1" gives "x". Without a slash it is the whole value.
    const std::string provider = model->current_value.substr(0, model->current_value.find('/'));
    if (!background::cli_kind_of(provider)) return;
    app.backstage->run(
        [&bridge = app.backstage->cli_bridge, provider](const Cancel&) {
            bridge.take_over(provider);
            return true;
        },
        [](App&, bool) {});
}

// Of what the engine says, those with a name in them.
std::string in_persons_language(std::string_view words, std::span<const Phrase> sentences) {
    // Each phrase needs one name in braces; the first that fits wins. With "Allow {tool} now?" and
    // the words "Allow shell now?", the start "Allow " is taken off, the end " now?" has 17 - 11 -
    // 1 = 5 characters and goes too, and "shell" is put into the translation as tool.
    for (const Phrase sentence : sentences) {
        const std::string_view text = sentence.english;
        const size_t open = text.find('{'), close = text.find('}');
        std::string_view name = words;
        if (take_start(name, text.substr(0, open)) && name.ends_with(text.substr(close + 1))) {
            name.remove_suffix(text.size() - close - 1);
            return translate(sentence, {{text.substr(open + 1, close - open - 1), name}});
        }
    }
    return std::string(words);
}

// Sentences with a name in them are tried first, then the result is looked up as a whole. Words
// that fit neither stay as they are.
std::string in_persons_language(std::string_view words) {
    return translate_if_known(in_persons_language(words, conversation::kAskedSentences));
}

}  // namespace

bool is_task_running_in(const App& app, const std::string& folder) {
    const std::string real = real_path(folder).value_or(folder);
    // Paths are compared in their real form, so a link to a folder counts as that folder. A thread
    // that doesn't run gets a failure in place of a path, which skips it without a look at the
    // disk.
    for (const auto& [id, thread] : app.threads)
        if (const auto other = thread.running ? real_path(thread.folder) : fail("");
            other && sessions::reaches(*other, real))
            return true;
    return sessions::is_any_task_running_in(real);  // where no window tells of it
}

// One keeper serves all threads, so this has to be called after a thread's running changes. It
// also lets go when the setting is off. If the keeper can't be started, the next call tries again.
void update_keep_awake(App& app) {
    Backstage& backstage = *app.backstage;
    const bool busy =
        std::ranges::any_of(app.threads, [](const auto& entry) { return entry.second.running; });
    if (!busy || !backstage.store.flag("keep_awake")) {
        backstage.awake.reset();
    } else if (!backstage.awake) {
        if (auto child = keep_awake()) backstage.awake = *std::move(child);
    }
}

void begin_turn(App& app, ThreadState& thread, QueuedPrompt prompt) {
    finish_thoughts(thread);
    // Has to come before turn_start_index is set, which takes the last item to be this prompt.
    add_item(thread, UserMessage{.text = prompt.text});
    thread.running = true;
    thread.busy_folder = std::make_shared<sessions::BusyFolder>(thread.folder, thread.id);
    thread.rerouted = false;
    thread.stopped_ms = 0;
    // Set before the copies are made: unheard and the draft both need the time. is_kept compares
    // it with the session's last message.
    prompt.sent_ms = wall_ms();
    thread.unheard = prompt;
    // The time on the first line, the typed words after it. end_turn empties the draft again.
    app.backstage->store.save_draft(unheard_draft(thread.id),
                                    fmt::format("{}\n{}", prompt.sent_ms, prompt.typed));
    note_queue(app, thread.id);  // it may have waited there
    thread.turn_start_index = thread.items.size() - 1;
    // The length of the turn is measured with the monotonic clock, so a change of the wall clock
    // doesn't distort it.
    thread.turn_started_ms = monotonic_ms();
    update_keep_awake(app);
    serve_agent_program(app, thread);
    // The prompt is captured by value because the local one is gone when a later callback runs.
    // Each step is handed the app and the thread again instead of holding on to references.
    send_after_snapshot(app, thread, prompt, [prompt](App& now, ThreadState& ready) {
        QueuedPrompt sent = prompt;
        sent.content = with_restored_files(ready, prompt.content);
        // The engine needn't give up then where only a person could help.
        const std::string_view helps =
            has_other_model(now, ready) ? R"(,"_meta":{"zelk":{"hasOtherModel":true}})" : "";
        tell_memories(now, ready,
                      [params = prompt_params(ready, sent, helps)](App& told, ThreadState& hears) {
                          ask_engine(told, hears, "session/prompt", params, end_turn);
                      });
    });
}

// The queue must not be empty. The prompt leaves it before begin_turn calls note_queue, so what is
// noted there no longer has it.
void begin_queued_turn(App& app, ThreadState& thread) {
    QueuedPrompt next = std::move(thread.queued_prompts.front());
    thread.queued_prompts.pop_front();
    begin_turn(app, thread, std::move(next));
}

void end_turn(App& app, ThreadState& thread, Result<json::Document> reply) {
    if (!thread.unheard) return;  // its engine's end was the turn's, or the window has closed
    // A failed reply gives an empty value: no stop reason, and nothing about delivery or commands.
    const json::Value result = reply ? (*reply)["result"] : json::Value();
    const std::string_view reason = result["stopReason"].text();
    // A limit or a guard may have cut it short. Who stopped it themselves knows.
    const json::Value about = result["_meta"]["zelk"];
    const bool stopped = reason == "cancelled";
    // Cut short only if the engine says outright that nothing was delivered; a missing value
    // doesn't count as false.
    const bool cut = !stopped && about["delivered"].boolean() == false;
    if (about) thread.commands_run = about["commandsRun"].boolean().value_or(false);
    const bool completed = reply && reason != "refusal" && reason != "refused" && !cut;
    // Whole seconds, rounded down: 59900 ms give 59. What is shown and recorded below is at least
    // 1.
    const auto secs =
        static_cast<uint64_t>(std::max<int64_t>(monotonic_ms() - thread.turn_started_ms, 0)) / 1000;

    tell_rooms(&Room::turn_ends);
    // A turn that isn't pending counts as sent. One stopped while it still waited to be sent is
    // always lost; other stopped ones are if the engine says that they weren't recorded.
    const bool was_sent = !thread.pending_turn || thread.pending_turn->sent;
    if (reply && was_sent) note_first_turn(app, thread);
    // Stopped, or failed, before its turn began: no session has it.
    const bool is_lost = reply ? stopped && (!was_sent || about["recorded"].boolean() == false)
                               : reply.error() == "PromptNotRecorded" ||
                                     (reply.error() != "EngineRefused" && !is_kept(thread));
    std::deque<QueuedPrompt> lost;
    // With a in unheard and b and c in the queue, this gives a, b, c in the order they were
    // written. The queue is empty afterwards, so nothing of it is started below.
    if (is_lost) {  // what waits behind it was written to follow it
        lost = std::exchange(thread.queued_prompts, {});
        lost.push_front(*thread.unheard);
    }
    note_lost(thread, is_lost);
    // Not before is_lost is known, since is_kept reads it, and the lost prompt is copied from it.
    thread.unheard.reset();
    app.backstage->store.save_draft(unheard_draft(thread.id), "");
    finish_turn_checkpoint(app, thread, reply || has_output(thread));
    thread.running = false;
    // A stopped turn counts as completed above, so stopped is asked after failed.
    thread.last_turn = !completed ? LastTurn::failed : stopped ? LastTurn::stopped : LastTurn::completed;
    thread.busy_folder = nullptr;
    thread.recovery_message.clear();
    thread.permissions.clear();  // nobody waits for an answer any more
    finish_thoughts(thread);
    thread.turn_durations[thread.turn_start_index] = std::max<uint64_t>(secs, 1);
    record_end(app.backstage->store, thread, std::max<uint64_t>(secs, 1),
               stopped && about["delivered"].boolean() == true);
    improve_title(app, thread);
    if (!reply) {
        // The engine may have said the same a moment ago, in passing.
        const auto* said = thread.items.empty() ? nullptr : std::get_if<Notice>(&thread.items.back());
        // A notice whose title is part of the error gives way to it, so the same isn't said twice.
        // An empty title is part of any text and has to be left out.
        if (said && !said->title.empty() && reply.error().text.contains(said->title))
            thread.items.back() = ErrorNotice{reply.error().text};
        else
            add_item(thread, ErrorNotice{reply.error().text});
    } else if (stopped) {
        add_item(thread, stopped_notice());
    }
    if (!lost.empty()) take_back(app, thread.id, std::move(lost));
    tell_the_person(app, thread, completed, secs);
    if (thread.id == app.current_thread_id) refresh_folder(app);

    // What waits for an engine that is gone stays, and goes with the next message.
    if (!thread.queued_prompts.empty() && has_engine(thread)) begin_queued_turn(app, thread);
    // Comes after the next turn has begun: asked between the two, it would let the computer sleep
    // and then start a new keeper.
    update_keep_awake(app);
    restart_when_idle(app);
}

// Hands the open prompt over if no session has it, and leaves unheard empty, so that a later
// end_turn does nothing. A prompt that was kept stays where it is, and the turn stays open.
std::optional<QueuedPrompt> take_unkept(ThreadState& thread) {
    if (!thread.unheard) return std::nullopt;
    const bool lost = !is_kept(thread);
    note_lost(thread, lost);
    return lost ? std::exchange(thread.unheard, std::nullopt) : std::nullopt;
}

std::string turn_times_pref(std::string_view id) { return "turns:" + std::string(id); }

std::string session_params(std::string_view id) {
    return fmt::format(R"({{"sessionId":{}}})", json::quoted(id));
}

void stop_current_task(App& app) {
    ThreadState* thread = current_thread(app);
    if (!thread || !thread->connection) return;
    tell_rooms(&Room::turn_ends);
    ++thread->stops;
    // The queue goes back first, or end_turn would begin its next prompt right after the stop.
    take_back(app, thread->id, std::exchange(thread->queued_prompts, {}));
    // The engine hasn't been asked yet and would send no reply, so one that says cancelled is made
    // here. It takes the usual way through end_turn, which gives the prompt back as lost.
    if (thread->running && thread->pending_turn && !thread->pending_turn->sent)
        return end_turn(app, *thread, json::Document::parse(R"({"result":{"stopReason":"cancelled"}})"));
    // Patience counts from the first stop. After one at 1000 ms, another at 4000 sends the cancel
    // again, and one at 6500 is 5500 later and shuts the engine down.
    if (thread->running && thread->stopped_ms > 0 && monotonic_ms() - thread->stopped_ms > kPatienceMs)
        return app.backstage->run(
            [engine = thread->connection](const Cancel&) { return engine->shut_down(), true; },
            [](App&, bool) {});
    if (thread->stopped_ms == 0) thread->stopped_ms = monotonic_ms();
    thread->connection->notify("session/cancel", session_params(thread->id));
    // The list is emptied before the answers go out, and each open request is told that nothing
    // was chosen.
    for (const PermissionRequest& request : std::exchange(thread->permissions, {}))
        answer(request, kNoChoice);
}

void remove_queued_prompt(App& app) {
    ThreadState* thread = current_thread(app);
    if (!thread || thread->queued_prompts.empty()) return;
    // Takes the prompt that would have gone next, not the newest.
    thread->queued_prompts.pop_front();
    note_queue(app, thread->id);
}

void answer_permission(App& app, std::string_view option_id) {
    const ThreadState* thread = current_thread(app);
    // The id is copied because answer_request moves the request out of the list that it lives in.
    if (const PermissionRequest* request = thread ? thread->pending_permission() : nullptr)
        answer_request(app, thread->id, std::string(request->request_id), option_id);
}

bool answer_request(App& app, const std::string& id, std::string_view request_id,
                    std::string_view option_id) {
    const auto thread = app.threads.find(id);
    // Only the request whose turn it is can be answered. An answer that comes late, for one
    // already gone, returns false and leaves the next one alone. The pending request has to be the
    // front of the list, which is what is taken below.
    if (thread == app.threads.end() || !thread->second.pending_permission() ||
        thread->second.pending_permission()->request_id != request_id)
        return false;
    auto& permissions = thread->second.permissions;
    const PermissionRequest request = std::move(permissions.front());
    permissions.pop_front();
    // No option means that nothing was chosen. The id is quoted since it may hold words that a
    // person typed.
    answer(request, option_id.empty() ? std::string(kNoChoice)
                                      : fmt::format(R"({{"outcome":{{"outcome":"selected","optionId":{}}}}})",
                                                    json::quoted(option_id)));
    return true;
}

void answer_question_text(App& app, std::string_view text) {
    text = trim(text);
    // The prefix marks the person's own words where an option's id is expected. Blank text is not
    // sent, and the question stays open.
    if (!text.empty()) answer_permission(app, "__text__:" + std::string(text));
}

bool takes_own_words(const PermissionRequest& request) {
    // A question that offers to cancel the turn is the engine's own and takes one of its options,
    // no free text.
    return request.is_question &&
           !contains(request.options, conversation::kCancelTurn, &PermissionOption::name);
}

bool leads_to_models(const PermissionRequest& request, std::string_view option_id) {
    // An id that isn't among the options gives false; the name is read only after that check. It
    // is compared with the engine's English wording, so the request must hold the names
    // untranslated.
    const auto option = std::ranges::find(request.options, option_id, &PermissionOption::option_id);
    return request.is_question && !takes_own_words(request) && option != request.options.end() &&
           option->name == conversation::kSwitchModel;
}

std::string shown_words(const PermissionRequest& request, const std::string& words) {
    // A question that takes free text is shown word for word. Everything else is looked up among
    // the engine's sentences.
    return takes_own_words(request) ? words : in_persons_language(words);
}

conversation::AskedParts shown_parts(const PermissionRequest& request) {
    using Part = conversation::AskedPart::Kind;
    // Works on a copy, so the request keeps the engine's words. Parts of other kinds than the
    // three below are left as they came.
    conversation::AskedParts parts = request.asked;
    for (auto& [kind, text] : parts)
        if (kind == Part::shell || kind == Part::subject || kind == Part::remark)
            text = in_persons_language(text, conversation::kAskedRemarks);
    return parts;
}

std::string shown_notes(const PermissionRequest& request) {
    std::string shown;
    // Each line is a note of its own and is translated alone, as the phrases are matched against
    // whole sentences. The line breaks are put back between them.
    for (std::string_view note : split(request.notes, '\n'))
        shown.append(shown.empty() ? "" : "\n").append(in_persons_language(note));
    return shown;
}

}  // namespace zelk::app
