/*
 * Plays sounds and keeps the machine awake through helper programs. The completion sound is a file
 * of the person's or a chime computed here and kept in the cache folder, so it is made only once.
 */
#include "app/state/desktop.h"

#include <unistd.h>

#include <cmath>
#include <numbers>
#include <vector>

#include "background/desktop/notification.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/wave_file.h"
#include "base/sync/thread.h"

namespace zelk::app {
namespace {

// Two soft notes, the second a fifth higher, as 16-bit samples.
std::string chime() {
    constexpr uint32_t kRate = 44100;
    // 15,876 samples at 44,100 a second last 0.36 seconds.
    std::vector<int16_t> samples(15876);
    auto note = [](double time, double pitch) {
        if (time < 0) return 0.0;
        // The note fades as it sounds, and rises over its first 2.5 ms, since a sudden start would
        // click.
        return std::sin(2 * std::numbers::pi * pitch * time) * std::exp(-14 * time) *
               std::min(time * 400, 1.0);
    };
    for (size_t i = 0; i < samples.size(); ++i) {
        const double time = static_cast<double>(i) / kRate;
        // The second note joins after 0.09 seconds. Two notes at full strength reach at most 0.6,
        // so the 16-bit range is kept.
        const double sound = 0.3 * (note(time, 659.3) + note(time - 0.09, 987.8));
        samples[i] = static_cast<int16_t>(sound * 32767);
    }
    return wave_file(kRate, samples);
}

std::string completion_sound() {
    // In order of preference, with the cached chime last.
    for (const char* own : {"sounds/done.aiff", "sounds/done.wav", "cache/done.wav"})
        if (std::string path = state_path(own); ::access(path.c_str(), R_OK) == 0) return path;
    auto state = open_state_folder(StateUse::write);
    auto cache = state ? state->folder("cache", Folder::Mode::any, true) : fail("NoFolder");
    if (!cache || !replace_file(*cache, "done.wav", chime(), {.sync = false})) return {};
    return state_path("cache/done.wav");
}

}  // namespace

void play_completion_sound() {
    // Looking for the file and writing the chime touch the disk, so the caller doesn't wait for
    // them.
    auto thread = Thread::start("sound", [] {
        std::string file = completion_sound();
        if (!file.empty()) background::run_helper({{"paplay", file}, {"aplay", "-q", file}});
    });
    if (thread) thread->detach();
}

void play_question_sound() { background::run_helper({{"canberra-gtk-play", "-i", "dialog-question"}}); }

Result<Child> keep_awake() {
    // The lock holds while the shell runs. That looks for our process every 2 seconds, so the lock
    // goes soon after us even if we are killed. The "sh" after the script is its $0, which makes
    // our process id $1.
    return Child::start(
        {.argv = {"systemd-inhibit", "--what=idle:sleep", "--why=Zelk task running", "sh", "-c",
                  "while kill -0 $1 2>/dev/null; do sleep 2; done", "sh", std::to_string(getpid())},
         .out = Command::Stream::null,
         .err = Command::Stream::null});
}

}  // namespace zelk::app
