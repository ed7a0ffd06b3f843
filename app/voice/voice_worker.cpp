/*
 * Carries questions to the one Python process that holds the voice models, and makes the sound
 * files that are shared with it. `ask_voice_worker` asks only where the models are installed, and
 * turns every reply without a true `ok` into an error. A `SoundFile` has the id of its process in
 * its name, by which `remove_lost` tells what a dead process left behind from what is still in
 * use.
 */
#include "app/voice/voice_worker.h"

#include <signal.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <charconv>

#include "app/desktop_control/script_worker.h"
#include "app/voice/voice.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/path.h"

namespace zelk::app {
namespace {

constexpr std::string_view kPrefix = "glide-voice-";  // the process follows

// Never destroyed: work may outlast the windows.
ScriptWorker& worker() {
    // Made once, even if several threads ask first. The static is only a reference, so nothing is
    // destroyed when the program exits.
    static ScriptWorker& worker = *new ScriptWorker({.carried = "scripts/voice_worker.py",
                                                     .python = {"voice-env/bin/python"},
                                                     .folder = "voice-env",
                                                     .name = "daemon.py",
                                                     .title = "voice daemon",
                                                     .silent = "it didn't answer in time",
                                                     .outlives_cancel = true});
    return worker;
}

}  // namespace

Result<json::Document> ask_voice_worker(std::string_view members, std::chrono::milliseconds time,
                                        const Cancel& cancel) {
    // Checked with each question and before the worker is touched: no process starts in vain, and
    // models that were just fetched count at once.
    if (!voice_models_installed()) return fail("NotInstalled", "the models are not installed yet");
    json::Document reply = TRY(worker().ask(members, time, cancel));
    if (reply["ok"].boolean() == true) return reply;
    const std::string_view why = reply["error"].text();
    return fail("VoiceFailed", std::string(why.empty() ? "the worker failed" : why));
}

void stop_voice_worker() { worker().stop(); }

Result<SoundFile> SoundFile::make(std::string_view kind, std::string_view bytes) {
    // Any thread may make a file, so the count is atomic. With the process id it keeps names
    // apart: the third file of process 4711 with the kind "x" is glide-voice-4711-3-x.wav.
    static std::atomic<unsigned> count = 0;
    const Folder state = TRY(open_state_folder(StateUse::write));
    Folder cache = TRY(state.folder("cache", Folder::Mode::any, true));
    std::string name = std::string(kPrefix) + std::to_string(getpid()) + "-" + std::to_string(++count) + "-" +
                       std::string(kind) + ".wav";
    SoundFile file(std::move(cache), std::move(name));  // removed also where only half of it was written
    // Not forced to the disk: the file is of no use after its object is gone.
    TRY(replace_file(file.cache_, file.name_, bytes, {.sync = false}));
    file.path_ = join_path(TRY(file.cache_.path()), file.name_);
    // The object left behind by this move is destroyed too; the test of `cache_` in the destructor
    // has to keep it from removing the file.
    return file;
}

void SoundFile::remove_lost() {
    // Opened for reading only; without a state folder or a cache there is nothing to remove.
    const auto state = open_state_folder(StateUse::read);
    const auto cache = state ? state->folder("cache") : fail("NoFolder");
    const auto names = cache ? cache->names() : fail("NoFolder");
    if (!names) return;
    for (const std::string& name : *names) {
        if (!name.starts_with(kPrefix)) continue;
        pid_t owner = 0;
        // Stops at the dash after the id. Without a number there, `owner` stays 0 and the file is
        // kept, as 0 would mean a whole group of processes to `kill`.
        std::from_chars(name.data() + kPrefix.size(), name.data() + name.size(), owner);
        // Signal 0 only asks. ESRCH alone means that the process is gone; a refusal means that it
        // lives under another user, so its file stays.
        if (owner > 0 && kill(owner, 0) != 0 && errno == ESRCH) (void)cache->remove_file(name);
    }
}

}  // namespace zelk::app
