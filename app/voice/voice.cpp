/*
 * Keeps at most one listener and one speaker for the app and starts the background work for each.
 * The slots in voice() belong to the window's thread; background threads reach them only through
 * functions posted or returned to it. Each start makes a new object with its own cancel tokens,
 * ends the one before and returns a task that its owner can drop. A late result is checked against
 * those tokens, so it can't disturb a successor. Installing the models reports its progress the
 * same way.
 */
#include "app/voice/voice.h"

#include <sys/stat.h>

#include <memory>
#include <utility>

#include "app/voice/fetch_models.h"
#include "app/voice/hearing.h"
#include "app/voice/saying.h"
#include "app/voice/voice_worker.h"
#include "base/error_words.h"
#include "base/files/home.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/trace/trace.h"
#include "ui/state/cx.h"

namespace zelk::app {
namespace {

constexpr Phrase kNotInstalled = "Open Glide to install the local voice models first."_t;

// Each token ends with the one before it: the owner drops the task, somebody else wants the microphone or
// silence, the last words are still to be understood.
struct Ear {
    Listening to;
    // The order of declaration matters: each token is made from the one before it.
    const Cancel task{}, stop = task.child(), finish = stop.child();
};
struct Mouth {
    std::string text;
    std::function<void()> over;
    const Cancel task{}, stop = task.child();
};

// Who listens and speaks now, and what is being fetched. Of the window's thread.
struct Voice {
    std::shared_ptr<Ear> ear;
    std::shared_ptr<Mouth> mouth;
    float level = 0;
    VoiceSetup setup;
};
// Never destroyed, so nothing that still runs while the program exits finds it gone.
Voice& voice() {
    static Voice& voice = *new Voice;
    return voice;
}

// The callbacks run on the threads of hear(), so they only post to the window's thread. They hold
// the ear itself, which thus lives until the last of them has run.
Hearing hearing_of(const std::shared_ptr<Ear>& ear) {
    return {.language = ear->to.language,
            .answers = ear->to.answers,
            .level =
                [ear](float level) {
                    ui::post([ear, level] {
                        // Asked here and not before posting: a stop may come while this waits its
                        // turn.
                        if (ear->stop.requested()) return;
                        voice().level = level;
                        if (ear->to.level) ear->to.level(level);
                    });
                },
            .heard =
                [ear](std::string words) {
                    ui::post([ear, words = std::move(words)]() mutable {
                        if (!ear->stop.requested() && ear->to.heard) ear->to.heard(std::move(words));
                    });
                },
            .stop = ear->stop,
            .finish = ear->finish};
}

// `over` runs unless the task was dropped meanwhile.
template <typename Part>
void end_now(std::shared_ptr<Part>& part, void (*over)(const Part&)) {
    // The slot is emptied first, so a successor can move in at once. `over` is posted and not
    // called here, so it can't run in the middle of the caller, such as listen().
    const std::shared_ptr<Part> was = std::exchange(part, nullptr);
    if (!was || was->stop.requested()) return;
    was->stop.request();
    ui::post([was, over] {
        if (!was->task.requested()) over(*was);
    });
    ui::redraw();
}

void end_listening() {
    end_now<Ear>(voice().ear, [](const Ear& ear) {
        if (ear.to.ended) ear.to.ended({});
    });
}
void end_speaking() {
    end_now<Mouth>(voice().mouth, [](const Mouth& mouth) {
        if (mouth.over) mouth.over();
    });
}

}  // namespace

bool voice_models_installed() {
    // stat() follows links, so a bin/python that points to a removed interpreter counts as not
    // installed.
    for (const char* file : {"bin/python", "kokoro-v1.0.onnx", "voices-v1.0.bin"}) {
        struct stat status{};
        if (stat(state_path(std::string("voice-env/") + file).c_str(), &status) != 0 ||
            !S_ISREG(status.st_mode))
            return false;
    }
    return true;
}

ui::Task listen(Listening listening) {
    auto ear = std::make_shared<Ear>(Ear{.to = std::move(listening)});
    end_listening();
    voice().ear = ear;
    voice().level = 0;
    ui::redraw();
    const auto finish = [ear](Phrase why) {
        // A later listen() may already have put its own ear here, which has to stay.
        if (voice().ear == ear) voice().ear = nullptr;
        // After a stop, either end_now() sees to `ended` or the owner dropped the task and wants
        // no call.
        if (ear->stop.requested()) return;
        ui::redraw();
        if (ear->to.ended) ear->to.ended(why);
    };
    if (!voice_models_installed())
        ui::post([finish] { finish(kNotInstalled); });
    else
        ui::run_in_background([ear, finish](const Cancel& end) -> std::function<void()> {
            // Passes the end of the background work on to the ear, whose tokens are the ones
            // hear() looks at.
            const Cancel::Callback at_end(end, [&] { ear->stop.request(); });
            const Phrase why = hear(hearing_of(ear));
            return [finish, why] { finish(why); };
        }).detach();
    return ui::Task(ear->task);
}

void finish_listening() {
    // The ear stays in its slot until the last words are understood, so voice_state() still calls
    // it listening.
    if (voice().ear) voice().ear->finish.request();
}

ui::Task speak(std::string text, std::function<void()> over) {
    auto mouth = std::make_shared<Mouth>(Mouth{.text = std::string(trim(text)), .over = std::move(over)});
    const auto finish = [mouth] {
        if (voice().mouth == mouth) voice().mouth = nullptr;
        if (mouth->stop.requested()) return;
        ui::redraw();
        if (mouth->over) mouth->over();
    };
    // With nothing to say, `over` is still called, but what is being spoken goes on:
    // end_speaking() comes only after this.
    if (mouth->text.empty()) {
        ui::post(finish);
        return ui::Task(mouth->task);
    }
    end_speaking();
    voice().mouth = mouth;
    ui::redraw();
    ui::run_in_background([mouth, finish](const Cancel& end) -> std::function<void()> {
        const Cancel::Callback at_end(end, [&] { mouth->stop.request(); });
        say(mouth->text, mouth->stop);
        return finish;
    }).detach();
    return ui::Task(mouth->task);
}

void silence() {
    end_speaking();
    end_listening();
}

VoiceState voice_state() {
    const Voice& now = voice();
    // A dropped task stops the ear at once, yet the slot is emptied only when its work returns;
    // hence the look at the token.
    const bool listening = now.ear && !now.ear->stop.requested();
    return {.listening = listening,
            .speaking = now.mouth && !now.mouth->stop.requested(),
            .level = listening ? now.level : 0};
}

void install_voice_models() {
    // A second call while one runs changes nothing.
    if (std::exchange(voice().setup.running, true)) return;
    voice().setup = {.running = true, .status = "Creating voice environment..."_t};
    ui::redraw();
    ui::run_in_background([](const Cancel& stop) -> std::function<void()> {
        const auto show = [](Phrase step, int percent) {
            ui::post([step, percent] {
                voice().setup.status = step;
                voice().setup.percent = percent;
                ui::redraw();
            });
        };
        auto done = fetch_voice_models(show, stop);
        if (done) {
            show("Warming up voice models..."_t, -1);
            constexpr std::chrono::minutes kLoadTime{10};  // one of them comes over the network
            // A failure here is only traced: the files are in place, and the setup still ends as
            // ready.
            if (const auto warm = ask_voice_worker(R"("cmd":"warmup")", kLoadTime, stop); !warm)
                trace("voice", "not warm: {}", warm.error().text);
        }
        std::string why;
        if (!done) why = error_notice(done.error());
        return [why = std::move(why)] {
            voice().setup = {.status = why.empty() ? "Voice models ready"_t : Phrase(), .error = why};
            ui::redraw();
        };
    }).detach();
}

VoiceSetup voice_setup() { return voice().setup; }

void stop_voice() {
    // Whoever uses the worker is told to stop before the worker itself is ended.
    silence();
    stop_voice_worker();
}

}  // namespace zelk::app
