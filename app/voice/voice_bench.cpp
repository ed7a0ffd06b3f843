/*
 * Measures what the voice code itself costs, with the recorder, the player and both models
 * replaced by programs that do no real work. A temporary folder holds a Python environment with
 * tiny packages, and shell scripts on the PATH take the place of `parecord` and `paplay`. One
 * benchmark runs from the start of listening to the first words, the other from the dropped task
 * to the end of the player's process. Each builds its `QuietVoice` once, before the loop.
 */
#include <benchmark/benchmark.h>
#include <signal.h>

#include <charconv>
#include <filesystem>

#include "app/assets/assets.h"
#include "app/voice/utterances.h"
#include "app/voice/voice.h"
#include "tests/temp_folder.h"
#include "ui/application.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

// Programs and models that do nothing: what is left is our own time.
struct QuietVoice {
    QuietVoice() {
        namespace fs = std::filesystem;
        const fs::path environment = home / "state/voice-env";
        // Python looks for packages in a folder named after its version. Following the link gives
        // that name: where /usr/bin/python3 leads to python3.12, this is
        // lib/python3.12/site-packages/.
        const std::string packages = "state/voice-env/lib/" +
                                     fs::canonical("/usr/bin/python3").filename().string() +
                                     "/site-packages/";
        fs::create_directories(environment / "bin");
        fs::create_symlink("/usr/bin/python3", environment / "bin/python");
        // With this file one folder above `bin`, Python takes the folder for a virtual environment
        // and finds the packages below.
        home.write("state/voice-env/pyvenv.cfg", "home = /usr/bin\n");
        home.write(packages + "faster_whisper.py",
                   "class Part: text = 'hello'\n"
                   "class WhisperModel:\n"
                   "    def __init__(self, *size, **how): pass\n"
                   "    def transcribe(self, *path, **how): return [Part], None\n");
        // `clip`, `*` and `astype` each give back the same object, so a chain of them works in any
        // order and ends in no bytes.
        home.write(packages + "kokoro_onnx.py",
                   "class Sound:\n"
                   "    clip = __mul__ = astype = lambda self, *how: self\n"
                   "    def tobytes(self): return b''\n"
                   "class Kokoro:\n"
                   "    def __init__(self, *files): pass\n"
                   "    def create(self, text, **how): return Sound(), 24000\n");
        for (const char* model : {"kokoro-v1.0.onnx", "voices-v1.0.bin"})
            home.write(std::string("state/voice-env/") + model, "");
        // Five loud chunks of 40 ms are 0.2 s of speech; ten quiet ones are the 0.4 s that end an
        // utterance.
        const Samples speech(5 * kHeardChunk, 2000), pause(10 * kHeardChunk);
        // A sample has 16 bits, so the file gets two bytes for each; the pause is plain zeros.
        home.write("speech", std::string(reinterpret_cast<const char*>(speech.data()), speech.size() * 2) +
                                 std::string(pause.size() * 2, '\0'));
        // The sleep keeps the recorder's output open after the sound, as a microphone would.
        program("parecord", "cat '" + home / "speech" + "'; exec sleep 100");
        // `exec` keeps the process id of the shell, so the number written to the file is that of
        // the player which has to end.
        program("paplay", "echo $$ > '" + home / "player" + "'; exec sleep 100");
    }
    // This runs before the members go, so the voice ends while its folder and its window are still
    // there.
    ~QuietVoice() { stop_voice(); }
    void program(const std::string& name, const std::string& script) const {
        std::filesystem::permissions(home.write("bin/" + name, "#!/bin/sh\n" + script + "\n"),
                                     std::filesystem::perms::owner_all);
    }

    // Made first and destroyed last: the two variables below point into it, and the application
    // starts after they are set.
    const test::TempFolder home;
    const test::TempEnvironment state{"ZELK_HOME", (home / "state").c_str()},
        path{"PATH", (home / "bin:" + std::getenv("PATH")).c_str()};
    const std::unique_ptr<ui::Application> application =
        *ui::Application::start({.headless = true, .asset = asset});
    const std::shared_ptr<ui::Window> window =
        application->open({}, [](const ui::Context&) { return ui::row(); });
};

// From a sound that is there at once to its words, beside the model's own time.
void utterance_is_understood(benchmark::State& state) {
    const QuietVoice voice;
    for (auto _ : state) {
        bool heard = false;
        // `heard` is declared before the task, so it outlives the callback that writes to it.
        const ui::Task task = listen({.heard = [&](const std::string&) { heard = true; }});
        if (!voice.window->wait_for([&] { return heard; })) return state.SkipWithError("nothing was heard");
    }
}
BENCHMARK(utterance_is_understood)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(30);

void speech_is_silenced(benchmark::State& state) {
    const QuietVoice voice;
    for (auto _ : state) {
        state.PauseTiming();
        // Otherwise the process id of the pass before could be read again.
        std::filesystem::remove(voice.home / "player");
        ui::Task task = speak("hello");
        pid_t player = 0;
        // The script creates the file before its number is in it; the line's end shows that the
        // number is whole.
        voice.window->wait_for([&] {
            const std::string told = voice.home.read("player");
            return told.ends_with('\n') &&
                   std::from_chars(told.data(), told.data() + told.size(), player).ec == std::errc();
        });
        state.ResumeTiming();
        task = {};
        // Signal 0 sends nothing and only asks whether the process exists. One that has ended but
        // wasn't waited for still counts, so the time includes that too.
        while (kill(player, 0) == 0) {}
    }
}
BENCHMARK(speech_is_silenced)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(30);

}  // namespace
}  // namespace zelk::app
