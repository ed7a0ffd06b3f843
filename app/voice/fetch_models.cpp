/*
 * Builds on disk what the local voice needs: a Python environment, the packages in it, and two
 * model files. A file lock in the state folder covers all steps, so two windows don't write there
 * at once. An environment that works and model files that exist are kept, while the packages are
 * asked for each time. Where several programs can do a step they are tried in turn, and the first
 * step that fails ends the whole.
 */
#include "app/voice/fetch_models.h"

#include <fcntl.h>
#include <unistd.h>

#include <string>
#include <vector>

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/process/child.h"
#include "base/test_switches.h"
#include "base/text/interface_language.h"
#include "base/trace/trace.h"
#include "base/upgrade/fetch.h"

namespace zelk::app {
namespace {

using Step = std::function<void(Phrase, int)>;

// True only if the program started, ended well and was not stopped early by the deadline or
// `cancel`. `program` needs at least two entries: both go into the trace name, which is built
// before the list is moved away.
bool runs(std::vector<std::string> program, const Cancel& cancel) {
    const std::string name = program[0] + " " + program[1];
    constexpr auto kLongest = std::chrono::minutes(30);
    const auto ran = run({.argv = std::move(program), .out = Command::Stream::null},
                         {.deadline = Deadline::in(kLongest)}, cancel);
    const bool done = ran && ran->end.ok() && ran->stop == RunResult::Stop::none;
    if (!done) trace("voice", "{}: {}", name, ran ? ran->err : ran.error().name);
    return done;
}

// One that was left half made has no way to install packages, and is made anew.
Result<void> make_python(const std::string& folder, const Step& show, const Cancel& cancel) {
    const std::string python = folder + "/bin/python";
    // An interpreter alone isn't enough: install_packages() needs uv or this Python's own pip, so
    // one of them has to answer before the folder is kept.
    if (::access(python.c_str(), X_OK) == 0 &&
        (runs({python, "-m", "pip", "--version"}, cancel) || runs({"uv", "--version"}, cancel)))
        return {};
    show("Setting up Python environment..."_t, -1);
    if (runs({"uv", "venv", "--python", "3.12", folder}, cancel) ||
        runs({"/usr/bin/python3", "-m", "venv", folder}, cancel) ||
        runs({"python3", "-m", "venv", folder}, cancel))
        return {};
    return fail("VoiceSetup", "Could not create Python venv. Install uv or python3-venv."_t);
}

Result<void> install_packages(const std::string& folder, const Step& show, const Cancel& cancel) {
    show("Installing Kokoro TTS & Whisper STT..."_t, -1);
    const std::string python = folder + "/bin/python";
    if (runs({"uv", "pip", "install", "--python", python, "kokoro-onnx", "faster-whisper", "numpy"},
             cancel) ||
        runs({python, "-m", "pip", "install", "-q", "kokoro-onnx", "faster-whisper", "numpy"}, cancel))
        return {};
    return fail("VoiceSetup", "Failed to install kokoro-onnx and faster-whisper."_t);
}

std::string address_of(std::string_view file) {
    const std::string_view test = test_switch(TestSwitch::media_services);
    if (!test.empty()) return std::string(test) + "/voice/" + std::string(file);
    return "https://github.com/thewh1teagle/kokoro-onnx/releases/download/model-files-v1.0/" +
           std::string(file);
}

struct ModelFile {
    std::string_view name;
    Phrase step, failure;
};

Result<void> download(const Folder& folder, const ModelFile& model, const Step& show, const Cancel& cancel) {
    const std::string part = std::string(model.name) + ".part";
    (void)folder.remove_file(part);
    // O_EXCL refuses a file that exists, so what an earlier attempt left has to be removed first.
    // Loading starts from the first byte each time.
    const Fd file = TRY(folder.file(part, O_WRONLY | O_CREAT | O_EXCL));
    uint64_t come = 0;
    int shown = -1;
    TRY(upgrade::fetch_large(
        address_of(model.name),
        [&](std::string_view piece, uint64_t size) -> Result<void> {
            TRY(write_all(file.get(), piece));
            come += piece.size();
            // With 155 of 310 bytes come this is 50. A size of 0 gives -1 instead of a division by
            // zero. `show` is called only when the number changes, not for each piece.
            const int percent = size == 0 ? -1 : static_cast<int>(come * 100 / size);
            if (percent != shown) show(model.step, shown = percent);
            return {};
        },
        cancel));
    if (come == 0) return fail("DownloadFailed");
    // The data has to reach the disk before the rename: after a crash the final name could
    // otherwise stand for an incomplete file, which later runs would keep.
    if (::fsync(file.get()) != 0) return fail_errno(errno);
    return folder.rename(part, model.name);
}

}  // namespace

Result<void> fetch_voice_models(const Step& show, const Cancel& cancel) {
    const Folder state = TRY(open_state_folder(StateUse::write));
    const Folder folder = TRY(state.folder("voice-env", Folder::Mode::any, true));
    const std::string path = TRY(folder.path());
    // Another window may be at it: what it has fetched is there then.
    const FileLock lock = TRY(FileLock::take(folder, "setup.lock", {}, cancel));
    TRY(make_python(path, show, cancel));
    TRY(install_packages(path, show, cancel));
    for (const ModelFile& model :
         {ModelFile{"kokoro-v1.0.onnx", "Downloading Kokoro neural voice model (~310 MB)..."_t,
                    "Could not download Kokoro voice model."_t},
          ModelFile{"voices-v1.0.bin", "Downloading Kokoro voice pack (~27 MB)..."_t,
                    "Could not download Kokoro voices."_t}}) {
        // The name alone decides, as only a finished download gets it. If the look itself fails,
        // the file is loaded again.
        if (folder.exists(model.name).value_or(false)) continue;
        show(model.step, -1);
        if (const auto done = download(folder, model, show, cancel); !done) {
            trace("voice", "{}: {}", model.name, done.error().name);
            (void)folder.remove_file(std::string(model.name) + ".part");
            return fail(done.error().name, model.failure);
        }
    }
    return {};
}

}  // namespace zelk::app
