/*
 * Captures the screen into a PNG in the glide cache folder, lets ffmpeg scale it down to a JPEG
 * and decodes the result into the frame's image. Each file gets a ScreenFrame as its owner, whose
 * end deletes the file, so early returns leave nothing behind either. A shell child beside each
 * frame covers the case that the process dies without running destructors.
 */
#include "app/glide/screen_frame.h"

#include <sys/stat.h>
#include <unistd.h>

#include "app/desktop_control/without_worker.h"
#include "base/crypto/random.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/process/child.h"
#include "base/sync/deadline.h"

namespace zelk::app {
namespace {

constexpr int kWidth = 900;
constexpr size_t kLargest = 64 << 20;

// Those of a window that was killed: nobody needs one for so long.
void remove_forgotten(const Folder& folder) {
    // Age counts from the last change: a file of 3601 seconds goes, one of 3600 stays. A folder
    // that can't be listed counts as empty.
    constexpr int64_t kLongestSecs = 3600;
    for (const std::string& name : folder.names().value_or(std::vector<std::string>()))
        if (const auto status = folder.status(name);
            status && status->st_mtime < wall_ms() / 1000 - kLongestSecs)
            (void)folder.remove_file(name);
}

Result<std::string> frames_folder() {
    const Folder state = TRY(open_state_folder(StateUse::write));
    const Folder cache = TRY(state.folder("cache", Folder::Mode::any, true));
    const Folder frames = TRY(cache.folder("glide", Folder::Mode::repair_private, true));
    remove_forgotten(frames);
    return frames.path();
}

}  // namespace

// The path reaches the script as $0, so it needs no quoting. read waits until the pipe's writing
// end closes, which the system sees to even for a killed process.
ScreenFrame::ScreenFrame(std::string file) : path(std::move(file)) {
    // It hears when we are gone, and lets those who still draw come to their end.
    auto remover = Child::start({.argv = {"/bin/sh", "-c", R"(read -r _; sleep 2; rm -f -- "$0")", path},
                                 .in = Command::Stream::pipe,
                                 .out = Command::Stream::null,
                                 .err = Command::Stream::null,
                                 .new_session = true,
                                 .at_exit = AtExit::leave});
    // Without the child, the destructor alone deletes the file.
    if (remover) remover_ = *std::move(remover);
}

ScreenFrame::~ScreenFrame() {
    ::unlink(path.c_str());
    if (remover_) remover_->stop(std::chrono::milliseconds(0));
}

Result<std::shared_ptr<const ScreenFrame>> take_screen_frame(const Cancel& cancel) {
    const auto folder = frames_folder();
    if (!folder) return fail(folder.error().name, error_notice(folder.error().name));
    const std::string name = join_path(*folder, random_hex(8)), whole = name + ".png", small = name + ".jpg";
    // Whatever becomes of it, the large one doesn't stay beside the small one.
    auto large = std::make_shared<ScreenFrame>(whole);
    TRY(capture_screen(whole, cancel));
    const auto scaled = run({.argv = {"ffmpeg", "-y", "-loglevel", "quiet", "-i", whole, "-vf",
                                      "scale=" + std::to_string(kWidth) + ":-1", "-q:v", "4", small}},
                            {.deadline = Deadline::in_ms(10'000)}, cancel);
    auto frame = std::make_shared<ScreenFrame>(small);
    // Replacing the small frame ends it, which deletes a half-written JPEG, and the PNG lives on
    // as the frame.
    if (!scaled || !scaled->end.ok()) frame = std::move(large);
    const auto bytes = read_file(frame->path, kLargest);
    auto image = bytes ? ui::Image::decode(*bytes, kWidth) : fail(bytes.error().name);
    if (!image) return fail(image.error().name, error_notice(image.error().name));
    frame->image = *std::move(image);
    return frame;
}

}  // namespace zelk::app
