#pragma once
#include <functional>
#include <string>

#include "base/text/interface_language.h"
#include "ui/state/task.h"

namespace zelk::app {

// Ears and a voice. Models on this computer hear and speak: no sound leaves it. Before the first use there is
// no process, no thread and no wake-up. All of this belongs to the thread of the windows, and so does what is
// called back; nothing comes from a task that was dropped.

// Both models and their Python are there (three looks at files).
bool voice_models_installed();

struct Listening {
    std::string language = "en";  // as the interface names it; "zh-TW" counts as "zh"
    bool answers = false;         // `speak` will: its model loads as soon as something was said
    // Loudness from 0 to 1, for each 40 ms of sound.
    std::function<void(float)> level;
    // What was said, never empty: each utterance by itself, at once when it was understood. It ends with a
    // pause of 0.4 s. What is heard while `speak` sounds is dropped, so that nobody answers themselves.
    std::function<void(std::string)> heard;
    // The last call, where the task wasn't dropped before: a sentence that says what went wrong, or nothing
    // after `finish_listening` and when another began to listen.
    std::function<void(Phrase)> ended;
};
// Listens until the task is dropped; what is being said then is lost. There is one microphone: who listened
// before ends.
[[nodiscard]] ui::Task listen(Listening listening);
// Whoever listens still understands what is being said, then ends.
void finish_listening();

// Says the text, in place of what is being said; dropping the task silences it, `detach` lets it finish.
// Without the models, or when they fail, the desktop's own voice speaks. `over` comes when it has ended, also
// when another text took its place. Replies go through `spoken_text` first (app/voice/spoken_text.h).
[[nodiscard]] ui::Task speak(std::string text, std::function<void()> over = {});
// Ends all sound and all listening at once, whoever began it: for Stop. Their `ended` and `over` still come.
void silence();

// For views, which run again when `listening` or `speaking` changes.
struct VoiceState {
    bool listening = false, speaking = false;
    float level = 0;
};
VoiceState voice_state();

// Fetches what the models need, some 340 MB, beside the window. Views run again with each step. A card that
// offers it: app/voice/voice_setup.h.
struct VoiceSetup {
    bool running = false;
    Phrase status;      // the present step, or "Voice models ready"
    int percent = -1;   // of what is downloaded; -1: nothing is
    std::string error;  // why the last one failed
};
void install_voice_models();  // nothing where it runs already
VoiceSetup voice_setup();

// Ends the worker too, which keeps its models in memory: with the window, or when Glide is switched off.
void stop_voice();

}  // namespace zelk::app
