/*
 * Runs the conversation with the crew: a person's message is saved, shown and turned into one ask
 * for each teammate who should respond. answer_next takes the asks one at a time and starts a
 * background run; its result comes back through take_answer, which posts it, keeps a failure for
 * another try, or falls back to a notice's own text. The state is shared in CrewMemory, where a
 * new answer begins only when nobody is answering and no bubble waits in written. Notices, which
 * let a teammate speak first, wait until all of that is quiet.
 */
#include "app/crew/crew_chat.h"

#include <algorithm>
#include <iterator>
#include <memory>

#include "app/crew/crew_files.h"
#include "app/crew/relay_run.h"
#include "app/state/page.h"
#include "app/state/projects.h"
#include "background/crew/baton.h"
#include "base/contains.h"
#include "base/files/file.h"
#include "base/sync/deadline.h"
#include "base/text/characters.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"

namespace zelk::app {
namespace {

using background::CrewMessage, background::CrewNotice, background::kPerson, background::TalkJob;
using std::chrono::milliseconds;

// Characters, not bytes: 6000 still go through, 6001 are refused as 1 too many.
constexpr size_t kMostCharacters = 6000;

// The relay view lies on the same page as the chat, so the kind of page alone doesn't tell.
bool chat_shows(const MainWindow& window) {
    return window.app.page_over.kind == Page::Kind::crew && !window.memory.of<CrewMemory>().relay_view;
}

uint64_t now_ms() { return static_cast<uint64_t>(wall_ms()); }

// Changes only what is in memory; saving is up to append. A person's message also makes the feed
// follow the end again, a teammate's leaves it where it is.
void show_message(CrewMemory& crew, CrewMessage message) {
    if (!message.from_bot) {
        crew.follows = true;
        uint64_t& last = crew.conversation.last_user_activity_ms;
        // The time only moves forward, even if a message with an older time is shown later.
        last = std::max(last, message.ts_ms);
    }
    crew.conversation.messages.push_back(std::move(message));
}

// The saving function holds its own copy of the message, so the caller may move the original away
// right after this.
void append(MainWindow& window, Cx& cx, const CrewMessage& message) {
    save_crew(
        window, cx, [message] { return background::append_crew_message(message); },
        "This message could not be saved: {error}"_t);
}

// Writes only if there is a first message newer than the last look: with seen at 1000, one from
// 1500 moves it to now, one from 900 changes nothing and costs no write.
void mark_seen(MainWindow& window, Cx& cx) {
    CrewMemory& crew = crew_of(window);
    uint64_t& seen = crew.files.choices.seen_ms;
    if (std::ranges::none_of(crew.conversation.messages,
                             [&](const CrewMessage& one) { return one.first && one.ts_ms > seen; }))
        return;
    seen = now_ms();
    crew.queue.add(cx, [json = std::to_string(seen)]() -> CrewFileQueue::Then {
        (void)background::save_crew_choice("seen_ms", json);  // at worst they count as new once more
        return {};
    });
}

// No kind takes the reaction back. The file and the memory get the same time, so the two agree
// about when it happened.
void react(MainWindow& window, Cx& cx, const std::string& message, const std::string& by,
           std::optional<background::ReactionKind> kind) {
    const uint64_t at = now_ms();
    save_crew(
        window, cx, [=] { return background::append_crew_reaction(message, by, kind, at); },
        "This reaction could not be saved: {error}"_t);
    apply_reaction(crew_of(window).conversation, message, by, kind, at);
}

// Puts out at once what was still waiting for its pause. These messages went to append when the
// answer came, so they are only shown here, not saved again.
void show_written(CrewMemory& crew) {
    crew.showing.cancel();
    while (!crew.written.empty()) {
        show_message(crew, std::move(crew.written.front()));
        crew.written.pop_front();
    }
}

// The further messages of an answer come as if they were being typed.
void show_next_written(MainWindow& window, Cx& cx) {
    CrewMemory& crew = crew_of(window);
    if (crew.written.empty()) return;
    const size_t length = count_characters(crew.written.front().text);
    // 6 ms for a character on top of 300 ms: 50 characters wait 600 ms, and from 134 characters on
    // the limit of 1100 ms holds.
    const milliseconds pause{std::min<size_t>(6 * length + 300, 1100)};
    crew.showing = cx.after(pause, [](MainWindow& in, Cx& now) {
        CrewMemory& then = crew_of(in);
        // The queue may have been emptied since the timer was set, so it is looked at again.
        if (!then.written.empty()) {
            show_message(then, std::move(then.written.front()));
            then.written.pop_front();
        }
        // The next bubble gets its timer first. While any are left, answer_next does nothing, so
        // the next teammate begins only after the last bubble is shown.
        show_next_written(in, now);
        answer_next(in, now);
        now.notify();
    });
}

// Answers

// Who answers reads the end of the conversation, and what the message replies to.
background::CrewConversation recent(const background::CrewConversation& all, const CrewMessage* answered) {
    // Of 250 messages the last 100 go in whole, 150 to 249. From 0 to 149 come only the answered
    // message and the one it replies to, added first so that the order in time is kept. For a
    // notice answered is null, and only the last 100 go in.
    constexpr size_t kMost = 100;
    const auto& messages = all.messages;
    size_t first = messages.size() > kMost ? messages.size() - kMost : 0;
    background::CrewConversation part{.last_user_activity_ms = all.last_user_activity_ms};
    for (size_t i = 0; i < first; ++i)
        if (answered && (messages[i].id == answered->id || messages[i].id == answered->reply_to))
            part.messages.push_back(messages[i]);
    part.messages.insert(part.messages.end(), messages.begin() + static_cast<ptrdiff_t>(first),
                         messages.end());
    return part;
}

// Being marked as first is what makes mark_seen count the message as new, and about ties it to its
// notice, so that the same thing isn't told twice.
void tell(MainWindow& window, Cx& cx, const CrewNotice& notice, std::string text) {
    CrewMessage message = background::new_crew_message(notice.teammate, std::move(text));
    message.first = true;
    message.about = notice.about;
    record_crew_message(window, cx, std::move(message));
}

// The first bubble is shown at once and the others wait in written, but all are handed over for
// saving now. Of three bubbles, the first may carry the reply and the last carries the task.
void post_answer(MainWindow& window, Cx& cx, const CrewAsk& ask, background::ChatAnswer answer) {
    CrewMemory& crew = crew_of(window);
    if (answer.reaction) react(window, cx, ask.message, ask.teammate, answer.reaction);
    // The task travels on the last bubble, so without any bubble it would be lost.
    if (answer.bubbles.empty() && answer.task) answer.bubbles.push_back(translate("I can start on this:"));
    const auto& messages = crew.conversation.messages;
    // Worked out before the loop, because the first bubble itself becomes the last message. The
    // answer names its question only if something was written in between.
    const bool others_wrote = !messages.empty() && messages.back().id != ask.message;
    for (size_t i = 0; i < answer.bubbles.size(); ++i) {
        CrewMessage message = background::new_crew_message(ask.teammate, std::move(answer.bubbles[i]));
        if (i == 0 && others_wrote) message.reply_to = ask.message;
        if (i + 1 == answer.bubbles.size()) message.task = answer.task;
        if (i == 0) {
            record_crew_message(window, cx, std::move(message));
        } else {
            append(window, cx, message);
            crew.written.push_back(std::move(message));
        }
    }
    show_next_written(window, cx);
}

// Without a current answer the result is dropped. The ask is moved out and the answer cleared
// before anything is posted, since answer_next starts nobody while one is set.
void take_answer(MainWindow& window, Cx& cx, const background::RunEnd& run) {
    CrewMemory& crew = crew_of(window);
    if (!crew.answer) return;
    const CrewAsk ask = std::move(crew.answer->ask);
    crew.answer.reset();
    const background::CrewTeammate* teammate = crew.teammate(ask.teammate);
    background::ChatAnswer answer =
        background::read_chat_answer(run.last, teammate ? teammate->name : std::string());
    const std::string problem = background::problem_of(run, true);
    // A notice never ends as a failure: after a problem, or without any text, its prepared words
    // are used. Several bubbles become one message with blank lines between them.
    if (ask.notice) {
        std::string text;
        for (const std::string& bubble : answer.bubbles) text += (text.empty() ? "" : "\n\n") + bubble;
        tell(window, cx, *ask.notice, problem.empty() && !text.empty() ? std::move(text) : ask.notice->text);
    } else if (!problem.empty()) {
        // The ask is kept with the problem, so that try_answer_again can put it back in the queue.
        crew.failure = {ask, problem};
    } else if (answer.bubbles.empty() && !answer.reaction && !answer.task) {
        crew.failure = {ask, translate("The answer was empty.")};
    } else {
        post_answer(window, cx, ask, std::move(answer));
    }
    answer_next(window, cx);
    cx.notify();
}

// The answer is set before the run starts, because the progress function copies its ask and the
// handle of the run is stored in it. Clearing crew.answer therefore drops the handle too.
void begin_answer(MainWindow& window, Cx& cx, CrewAsk ask, TalkJob job) {
    CrewMemory& crew = crew_of(window);
    crew.failure.reset();
    crew.answer.emplace(std::move(ask));
    auto show = [self = cx.weak(), who = crew.answer->ask](const background::ToolActivity& activity) {
        // Progress is posted to the interface and may arrive after the answer has been replaced.
        // Teammate and message must both match, or a late step would appear under somebody else's
        // answer.
        ui::post([self, who, activity] {
            self.update([&](MainWindow& in, Cx& now) {
                auto& answer = crew_of(in).answer;
                if (!answer || answer->ask.teammate != who.teammate || answer->ask.message != who.message)
                    return;
                // An activity that ended leaves no step behind; one still going replaces the step
                // before it.
                answer->step.reset();
                if (!activity.ended) answer->step = {activity.call_id, activity.name, activity.target};
                now.notify();
            });
        });
    };
    crew.answer->work = cx.run([job = std::move(job), show, store = window.store](
                                   const Cancel& stop) { return run_crew_talk(job, *store, stop, show); },
                               take_answer);
    cx.notify();
}

// What was said while the file was read isn't in it yet.
void show_conversation(CrewMemory& crew, background::CrewConversation& read) {
    // Limits the walk back from the end, where each step searches the messages that were read.
    // With a, b, c, d shown and a, b in the file, it passes d and c, stops at b, and adds c and d
    // to what was read.
    constexpr size_t kMostSaidMeanwhile = 100;
    auto& shown = crew.conversation.messages;
    size_t known = shown.size();
    while (known > 0 && shown.size() - known < kMostSaidMeanwhile &&
           !contains(read.messages, shown[known - 1].id, &CrewMessage::id))
        --known;
    std::move(shown.begin() + static_cast<ptrdiff_t>(known), shown.end(), std::back_inserter(read.messages));
    // The file may know less than the window about when a person last wrote, so the later time
    // wins.
    read.last_user_activity_ms =
        std::max(read.last_user_activity_ms, crew.conversation.last_user_activity_ms);
    crew.replace_conversation(read);
    if (!crew.conversation.problem.empty()) crew.error = crew.conversation.problem;
}

// One whose answer ended with the window can be asked again.
void find_unanswered_question(CrewMemory& crew) {
    // Only the last message counts, and only while nothing is being answered, waiting or marked as
    // failed.
    if (crew.answer || crew.failure || !crew.asks.empty() || crew.conversation.messages.empty()) return;
    const CrewMessage& last = crew.conversation.messages.back();
    // A question the person stopped on purpose isn't offered again; send_from_crew_composer
    // remembers its id.
    if (last.from_bot || last.id == crew.stopped) return;
    // forwarded_to is set only when a single teammate was picked. A reaction counts as an answer,
    // and a teammate no longer on the roster can't be asked.
    if (last.forwarded_to && last.reactions.empty() && crew.teammate(*last.forwarded_to))
        crew.failure = {{*last.forwarded_to, last.id}, translate("Task stopped")};
}

bool crew_is_off(const MainWindow& window) { return !window.store->flag("beta_crew"); }

// Looks for something to tell in the background, and also loads the crew's files if that hasn't
// happened yet. Notices still waiting are used up first.
void look_around(MainWindow& window, Cx& cx) {
    CrewMemory& crew = crew_of(window);
    if (!crew.notices.empty() || crew_is_off(window)) return;
    // Carries the results back to the window; conversation is set only if this run had to read the
    // files.
    struct Found {
        std::vector<CrewNotice> notices;
        background::CrewFiles files;
        std::optional<background::CrewConversation> conversation;
    };
    // The work gets copies of what it needs, so it doesn't touch the crew's memory while the
    // window goes on changing it.
    crew.looking_around = cx.run(
        [loaded = crew.loaded, project = crew.files.choices.project,
         running = crew.running ? crew.running->id : "", store = window.store](const Cancel& stop) {
            Found found;
            if (!loaded) {
                found.files = background::read_crew();
                found.conversation = background::read_crew_conversation();
            }
            std::string folder = loaded ? project : found.files.choices.project;
            // A project folder that is gone counts as none.
            if (!is_folder(folder)) folder.clear();
            // With loaded files, both callers have checked talks_first already. Otherwise the
            // choice is known only now, after the read.
            if (loaded || found.files.choices.talks_first)
                found.notices =
                    background::first_words(running, folder, project_display_name(*store, folder), stop);
            return found;
        },
        [](MainWindow& in, Cx& now, Found found) {
            CrewMemory& then = crew_of(in);
            // If the files were loaded by other means during the run, what was read here is thrown
            // away and doesn't replace newer state.
            if (found.conversation && !std::exchange(then.loaded, true)) {
                then.files = std::move(found.files);
                then.replace_conversation(*found.conversation);
                turn_stage(then, false);
            }
            if (then.notices.empty())
                for (CrewNotice& notice : found.notices)
                    if (!background::has_first_message_about(then.conversation.messages, notice.about))
                        then.notices.push_back(std::move(notice));
            tell_next_notice(in, now);
        });
}

// A text that is too long returns before anything is cleared, so the input, the attachments and
// the reply stay for another try.
void post_message(MainWindow& window, Cx& cx, std::string_view text) {
    CrewMemory& crew = crew_of(window);
    if (const size_t length = count_characters(text); length > kMostCharacters) {
        crew.error =
            translate("This message is {n} characters too long. Put the details in a file and attach it.",
                      {{"n", std::to_string(length - kMostCharacters)}});
        return;
    }
    crew.error.clear();
    // The rest of an earlier answer is put out first, so it stands above the new message and not
    // below it.
    show_written(crew);
    CrewMessage message = background::new_crew_message(std::nullopt, std::string(text));
    message.files = std::exchange(crew.attached, {});
    // Points into the messages, so it has to be used before record_crew_message adds to them,
    // which can move them in memory.
    const CrewMessage* replied_to = crew.message(crew.reply_to);
    const std::vector<std::string> who = background::pick_responders(
        text, crew.files.roster, crew.files.lineup, replied_to, crew.conversation.messages, wall_ms());
    if (std::string reply_to = std::exchange(crew.reply_to, {}); !reply_to.empty())
        message.reply_to = std::move(reply_to);
    if (who.size() == 1) message.forwarded_to = who[0];
    // Copied now, because the message is moved away on the next line and the asks still need its
    // id.
    const std::string id = message.id;
    record_crew_message(window, cx, std::move(message));
    crew.input.cell().value.set_text("");

    crew.failure.reset();
    crew.reacting_to.clear();
    crew.notices.clear();
    // A teammate asked again drops the older question, running or queued, and answers only the new
    // one. If A is answering, B is queued and the message is for B, A goes on and B's ask is
    // replaced. An answer to a notice gives way in any case.
    if (crew.answer && (crew.answer->ask.notice || contains(who, crew.answer->ask.teammate)))
        crew.answer.reset();
    std::erase_if(crew.asks, [&](const CrewAsk& ask) { return contains(who, ask.teammate); });
    for (const std::string& teammate : who) crew.asks.push_back({teammate, id});
    answer_next(window, cx);
}

}  // namespace

void open_crew_chat(MainWindow& window, Cx& cx) {
    CrewMemory& crew = crew_of(window);
    crew.relay_view = false;
    window.app.focus_composer = crew.follows = true;
    crew.queue.add(cx, []() -> CrewFileQueue::Then {
        // Shared, so that the function returned below can be copied without copying the whole
        // conversation.
        auto read = std::make_shared<background::CrewConversation>(background::read_crew_conversation());
        return [read](MainWindow& in, Cx& now) {
            CrewMemory& then = crew_of(in);
            // Waiting bubbles have already been given to append, so the file may hold them; taking
            // it over now would show them twice.
            if (then.written.empty()) show_conversation(then, *read);
            // Comes after the conversation is replaced, so that it judges the last message of the
            // file too. The same goes for mark_seen.
            find_unanswered_question(then);
            mark_seen(in, now);
            refresh_focused_teammate(in);
            if (then.files.choices.talks_first) look_around(in, now);
            now.notify();
        };
    });
    refresh_focused_teammate(window);
    cx.notify();
}

// Saves and shows a message, whoever wrote it. With the chat out of sight a first message stays
// new until the chat is opened.
void record_crew_message(MainWindow& window, Cx& cx, CrewMessage message) {
    append(window, cx, message);
    show_message(crew_of(window), std::move(message));
    if (chat_shows(window)) mark_seen(window, cx);
}

void toggle_my_reaction(MainWindow& window, Cx& cx, const std::string& id, background::ReactionKind kind) {
    CrewMemory& crew = crew_of(window);
    const CrewMessage* message = crew.message(id);
    // Read before react changes the reactions: choosing the kind that is already set takes it
    // back.
    const bool mine = message && std::ranges::any_of(message->reactions, [&](const auto& reaction) {
                          return reaction.by == kPerson && reaction.kind == kind;
                      });
    react(window, cx, id, std::string(kPerson), mine ? std::nullopt : std::optional(kind));
    crew.reacting_to.clear();
    cx.notify();
}

// The relay gets the files attached to the message, or none if the message isn't found.
void start_relay_from_message(MainWindow& window, Cx& cx, std::string_view goal, const std::string& id) {
    CrewMemory& crew = crew_of(window);
    crew.error.clear();
    goal = trim_white_space(goal);
    if (goal.empty()) return;
    const CrewMessage* message = crew.message(id);
    if (crew.running)
        crew.error = translate("Another relay is running");
    else
        start_relay(window, cx, goal, message ? message->files : std::vector<std::string>(), id);
    cx.notify();
}

void send_from_crew_composer(MainWindow& window, Cx& cx) {
    CrewMemory& crew = crew_of(window);
    const std::string text(trim_white_space(crew.input->text()));
    if (!crew.relay_view) {
        if (!text.empty() || !crew.attached.empty()) {
            post_message(window, cx, text);
        } else {
            // Noted before the answer is cleared, or the id would be gone. It keeps
            // find_unanswered_question from offering this question again.
            if (crew.answer) crew.stopped = crew.answer->ask.message;
            crew.asks.clear();
            crew.answer.reset();
            show_written(crew);
        }
    } else if (text.empty()) {
        // Attached files mean that a goal is being prepared, so an empty text then doesn't stop
        // the relay.
        if (crew.attached.empty() && !crew.open) stop_relay(window, cx);
    } else if (crew.running) {
        crew.error = translate("Another relay is running");
    } else if (start_relay(window, cx, text, crew.attached)) {
        crew.attached.clear();
        crew.input.cell().value.set_text("");
        show_relay_view(window, cx);
    }
    cx.notify();
}

void reply_to_message(MainWindow& window, Cx& cx, const std::string& message) {
    CrewMemory& crew = crew_of(window);
    crew.reply_to = message;
    crew.reacting_to.clear();
    window.app.focus_composer = true;
    refresh_focused_teammate(window);
    cx.notify();
}

void forget_reply(MainWindow& window, Cx& cx) {
    crew_of(window).reply_to.clear();
    refresh_focused_teammate(window);
    cx.notify();
}

void jump_to_message(MainWindow& window, Cx& cx, const std::string& id) {
    CrewMemory& crew = crew_of(window);
    const CrewMessage* message = crew.message(id);
    if (!message) return;
    const auto& all = crew.conversation.messages;
    // Counts the message itself: number 100 of 250, counted from 0, gives 150, so at least 152 are
    // shown. That has to be settled before the feed is sent to the element.
    const size_t from_end = all.size() - static_cast<size_t>(message - all.data());
    crew.shown_messages = std::max(crew.shown_messages, from_end + 2);
    // Otherwise the feed would keep to the end instead of staying at the message.
    crew.follows = false;
    crew.feed.to_element("say-" + id);
    crew.jumped_to = id;
    crew.jump_ends = cx.after(milliseconds(1400), [](MainWindow& in, Cx& now) {
        crew_of(in).jumped_to.clear();
        now.notify();
    });
    cx.notify();
}

// Takes asks until one can start; begin_answer then sets crew.answer, which ends the loop.
void answer_next(MainWindow& window, Cx& cx) {
    CrewMemory& crew = crew_of(window);
    refresh_focused_teammate(window);
    while (!crew.answer && crew.written.empty() && !crew.asks.empty()) {
        CrewAsk ask = std::move(crew.asks.front());
        crew.asks.pop_front();
        const background::CrewTeammate* teammate = crew.teammate(ask.teammate);
        const CrewMessage* message = crew.message(ask.message);
        // An ask whose teammate or message has gone is skipped without a word. A notice has no
        // message and needs only its teammate.
        if (!teammate || (!message && !ask.notice)) continue;
        const std::string& project = crew.files.choices.project;
        TalkJob job{.conversation = recent(crew.conversation, message),
                    .teammates = crew.files.roster,
                    .speaker = *teammate,
                    .folder = is_folder(project) ? project : "",
                    .running = crew.running,
                    .notice = ask.notice,
                    .message = message ? std::optional(*message) : std::nullopt,
                    .model = teammate->model ? *teammate->model : usual_model(window)};
        begin_answer(window, cx, std::move(ask), std::move(job));
    }
}

// Goes to the front, so it comes before the teammates who are still waiting.
void try_answer_again(MainWindow& window, Cx& cx) {
    CrewMemory& crew = crew_of(window);
    if (!crew.failure) return;
    crew.asks.push_front(std::exchange(crew.failure, std::nullopt)->ask);
    answer_next(window, cx);
    cx.notify();
}

// While the crew is busy the notices stay for a later tick; if the crew may not speak first, all
// are dropped.
void tell_next_notice(MainWindow& window, Cx& cx) {
    CrewMemory& crew = crew_of(window);
    if (crew.notices.empty() || crew.answer || !crew.written.empty() || !crew.asks.empty()) return;
    if (!crew.files.choices.talks_first || crew_is_off(window)) return crew.notices.clear();
    // Somebody is typing or a relay is running: a bad moment, so the notice is kept.
    if (!crew.input->text().empty() || !window.app.composer.text.empty() || crew.running) return;
    CrewNotice notice = std::move(crew.notices.front());
    crew.notices.pop_front();
    // The notice is already out of the queue here, so one that is refused is not put back.
    if (!may_talk_first(crew.conversation, wall_ms()) ||
        background::has_first_message_about(crew.conversation.messages, notice.about))
        return;
    if (crew.files.choices.own_words) {
        // The teammate is copied before the notice is moved, because the fields are filled in the
        // order written.
        crew.asks.push_back({.teammate = notice.teammate, .notice = std::move(notice)});
        answer_next(window, cx);
    } else {
        std::string text = notice.text;
        tell(window, cx, notice, std::move(text));
        cx.notify();
    }
}

void begin_crew_ticks(MainWindow& window, Cx& cx) {
    crew_of(window).tick = cx.every(std::chrono::seconds(30), [](MainWindow& in, Cx& now) {
        CrewMemory& crew = crew_of(in);
        tell_next_notice(in, now);
        constexpr uint32_t kBetweenLooks = 20;
        // The count starts at 0, so the first tick looks around after 30 seconds, and then every
        // twentieth does, 10 minutes apart. It goes on counting while talks_first is off.
        if (crew.ticks++ % kBetweenLooks == 0 && crew.files.choices.talks_first) look_around(in, now);
    });
}

}  // namespace zelk::app
