/*
 * Carries on a conversation with a model that can see the screen and use the desktop. A typed or
 * heard question becomes a turn, the turn yields an Outcome, and end_turn makes of it a feed entry
 * and perhaps speech or an error. The state is the window's Glide, whose tasks ear, watch, turn
 * and voice tell what is going on; emptying one ends it. One turn runs at a time, and words heard
 * during a turn or speech wait in unanswered until both are over. The work of a turn gets the
 * store and a copied question, not the window.
 */
#include "app/glide/glide.h"

#include <algorithm>
#include <optional>

#include "app/chat/dictation.h"
#include "app/desktop_control/computer_use.h"
#include "app/desktop_control/overlay.h"
#include "app/state/app.h"
#include "app/state/desktop_actions.h"
#include "app/voice/spoken_text.h"
#include "app/voice/voice.h"
#include "base/json/writer.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"

namespace zelk::app {
namespace {

using std::chrono::milliseconds;

// Counted from the arrival of a frame, so from picture to picture it is this plus the time that
// taking one needs.
constexpr milliseconds kBetweenFrames{1800};

struct Outcome {
    std::string say;
    std::optional<std::string> error;
    bool points = false;  // at something on the screen, which is to stay for a moment
};

// An action that can't be parsed, or whose op isn't known, counts as not pointing.
bool is_pointing(const std::string& action) {
    const auto read = json::Document::parse(action);
    const DesktopAction* known = read ? desktop_action((*read)["op"].text()) : nullptr;
    return known && known->kind == DesktopAction::Kind::shows;
}

// One step on the desktop; nothing where it went well.
std::optional<std::string> do_step(const std::string& action, const Cancel& cancel) {
    const auto read = json::Document::parse(action);
    constexpr Phrase kFailed = "Linux action failed"_t;
    if (!read) return std::string(kFailed.english);
    std::string request;
    json::Writer out(request);
    out.begin_object().member("action", (*read)["op"].text());
    // The op goes out as action and the rest is copied as it stands: {"op":"wait","ms":10} becomes
    // {"action":"wait","op":"wait","ms":10}. A member already called action is left out, or that
    // key would be there twice.
    for (const json::Member& each : read->root().members())
        if (each.key != "action") out.key(each.key).raw(each.value.raw());
    out.end_object();
    const auto answer = json::Document::parse(use_desktop(json::Document::parse(request)->root(), cancel));
    // A missing ok counts as a failure, just as false does.
    if (answer && (*answer)["ok"].boolean() == true) return std::nullopt;
    return std::string(answer ? (*answer)["error"].string().value_or(kFailed.english) : kFailed.english);
}

// Asks the model, then carries out its steps in order up to the first that fails. Steps beyond
// kMostDesktopSteps are dropped without a word. The permission is read anew before each step, so
// taking it back midway ends the rest.
Outcome answer_question(const background::AppStore& store, const GlideQuestion& question,
                        const Cancel& cancel) {
    constexpr int64_t kBetweenMs = 60;
    const GlideReply reply = ask_glide(store, question, cancel);
    Outcome outcome{.say = reply.say, .error = {}};
    const size_t steps = std::min(reply.actions.size(), kMostDesktopSteps);
    for (size_t i = 0; i < steps && !outcome.error; ++i) {
        // The first step goes at once, later ones after 60 ms; a cancel during that pause ends the
        // loop before the next step.
        if (i > 0 ? cancel.wait(Deadline::in_ms(kBetweenMs)) : cancel.requested()) break;
        outcome.points |= is_pointing(reply.actions[i]);
        if (glide_may_act(store))
            outcome.error = do_step(reply.actions[i], cancel);
        else if (store.pref("computer_use") == "false")
            outcome.error = translate("Computer use is disabled in Settings → Agent & Runtime.");
        else
            outcome.error = translate("Allow Glide to control your desktop first.");
    }
    return outcome;
}

// Takes all waiting words as one question. It may be called at any time, as it does nothing while
// a turn or speech goes on.
void answer_what_was_heard(MainWindow& window, Cx& cx) {
    Glide& glide = glide_of(window);
    if (glide.ear && !glide.turn && !glide.voice && !glide.unanswered.empty())
        start_glide_turn(window, cx, std::exchange(glide.unanswered, {}), true);
}

// The turn is cleared first, since no new one starts while it is there. An error replaces the
// model's words in the feed too, so later questions carry it among their recent entries.
void end_turn(MainWindow& window, Cx& cx, Outcome outcome, bool speak_it) {
    Glide& glide = glide_of(window);
    glide.turn = {};
    if (!outcome.points) hide_overlay();
    if (outcome.error) glide.error = outcome.say = *std::move(outcome.error);
    // Has to come before the words are moved into the feed.
    const std::string spoken = speak_it && glide.ear ? spoken_text(outcome.say) : std::string();
    glide.feed.push_back({std::move(outcome.say), false});
    if (!spoken.empty())
        glide.voice = speak(spoken, cx.listen([](MainWindow& in, Cx& now) {
            glide_of(in).voice = {};
            answer_what_was_heard(in, now);
            now.notify();
        }));
    // If speech has just begun this does nothing, and the callback above tries again at its end.
    answer_what_was_heard(window, cx);
    cx.notify();
}

// Each arrival puts a timer into watch that calls this again, so emptying watch ends the loop. A
// failed frame doesn't end it: the old picture goes, the problem is shown, and the next try
// follows.
void take_next_frame(MainWindow& window, Cx& cx) {
    glide_of(window).watch =
        cx.run([](const Cancel& stop) { return take_screen_frame(stop); },
               [](MainWindow& in, Cx& now, Result<std::shared_ptr<const ScreenFrame>> frame) {
                   Glide& glide = glide_of(in);
                   glide.screen_problem = frame ? std::string() : frame.error().text;
                   glide.frame = frame ? *std::move(frame) : nullptr;
                   glide.watch = now.after(kBetweenFrames, take_next_frame);
                   now.notify();
               });
}

// Glide's own choice, else the model option shown for the app, else empty, which leads to the
// engine.
std::string chosen_model(MainWindow& window) {
    const Glide& glide = glide_of(window);
    if (!trim(glide.model).empty()) return glide.model;
    const ConfigOption* model = find_option(shown_options(window.app), "model");
    return model ? model->current_value : std::string();
}

void stop_watching(Glide& glide) {
    glide.watch = {};
    glide.frame = nullptr;
    glide.screen_problem.clear();
}

// Leaves a running turn alone; its answer then reaches the feed unspoken, because end_turn looks
// at ear.
void stop_hearing(Glide& glide) {
    glide.ear = {};
    glide.voice = {};
    glide.unanswered.clear();
}

}  // namespace

bool glide_may_act(const background::AppStore& store) { return store.pref("computer_use") == "true"; }

void connect_glide(MainWindow& window, Cx& cx) {
    const auto& input = glide_of(window).input;
    window.subscriptions.push_back(cx.subscribe<ui::Submitted>(
        input, [](MainWindow& in, Cx& now, const ui::Submitted&) { submit_glide_input(in, now); }));
    // The send button depends on whether there is text, so each change of the input needs a
    // redraw.
    window.subscriptions.push_back(cx.observe(input, [](MainWindow&, Cx& now) { now.notify(); }));
}

void toggle_talk_live(MainWindow& window, Cx& cx) {
    Glide& glide = glide_of(window);
    cx.notify();
    if (glide.ear) return stop_hearing(glide);
    if (!voice_models_installed()) {
        glide.error =
            translate("Install the local neural voice models (Kokoro + Whisper) below to talk live.");
        return;
    }
    stop_dictation(window, cx, false);  // its words aren't meant for Glide
    glide.error.clear();
    glide.voice = {};
    glide.ear = listen({.language = std::string(interface_language()),
                        .answers = true,
                        .level = cx.listen([](MainWindow&, Cx& now, float) { now.notify(); }),
                        .heard = cx.listen([](MainWindow& in, Cx& now, const std::string& words) {
                            // Pieces are joined by a space: "open", then "the window", wait as
                            // "open the window".
                            std::string& heard = glide_of(in).unanswered;
                            heard.append(heard.empty() ? "" : " ").append(words);
                            answer_what_was_heard(in, now);
                        }),
                        .ended = cx.listen([](MainWindow& in, Cx& now, Phrase why) {
                            Glide& then = glide_of(in);
                            stop_hearing(then);
                            if (!why.empty()) then.error = translate(why);
                            now.notify();
                        })});
}

void toggle_watch_screen(MainWindow& window, Cx& cx) {
    Glide& glide = glide_of(window);
    if (glide.watch)
        stop_watching(glide);
    else
        take_next_frame(window, cx);
    cx.notify();
}

void submit_glide_input(MainWindow& window, Cx& cx) {
    Glide& glide = glide_of(window);
    // A copy, because the input is emptied before the turn starts.
    const std::string text(trim(glide.input->text()));
    // What is typed while it works stays for the next time.
    if (text.empty() || glide.turn) return;
    glide.input.cell().value.clear();
    start_glide_turn(window, cx, text, bool(glide.ear));
}

void start_glide_turn(MainWindow& window, Cx& cx, std::string_view text, bool speak_it) {
    Glide& glide = glide_of(window);
    text = trim(text);
    if (glide.turn || text.empty()) return;
    glide.voice = {};
    GlideQuestion question{
        .text = std::string(text), .model = chosen_model(window), .thinking = glide.thinking};
    // Of 9 entries the last 6 go along, of 2 both. They are taken before the new question joins
    // the feed, or the model would read it twice.
    constexpr ptrdiff_t kMostRecent = 6;
    question.recent.assign(glide.feed.end() - std::min(std::ssize(glide.feed), kMostRecent),
                           glide.feed.end());
    if (glide.frame) question.picture = glide.frame->path;
    glide.feed.push_back({question.text, true});
    glide.error.clear();
    glide.scroll.to_end();
    // The question has just the picture's path; capturing the frame keeps it alive when a newer
    // one takes its place in Glide.
    glide.turn = cx.run([&store = *window.store, question, frame = glide.frame](
                            const Cancel& stop) { return answer_question(store, question, stop); },
                        [speak_it](MainWindow& in, Cx& now, Outcome outcome) {
                            end_turn(in, now, std::move(outcome), speak_it);
                        });
    cx.notify();
}

// With the turn dropped, end_turn doesn't run: the question stays in the feed without an answer,
// and the overlay has to be hidden here.
void stop_glide(MainWindow& window) {
    Glide& glide = glide_of(window);
    glide.turn = {};
    stop_hearing(glide);
    stop_watching(glide);
    silence();
    hide_overlay();
    ui::redraw();
}

// A running turn goes on, and its answer is in the feed when the page is opened again.
void leave_glide(MainWindow& window) {
    Glide& glide = glide_of(window);
    stop_hearing(glide);
    stop_watching(glide);
    ui::redraw();
}

}  // namespace zelk::app
