/*
 * Runs ffmpeg as a child that writes raw frames to a pipe, and hands them over one by one. start
 * launches the child and a reader thread; read gathers whole frames and queues up to kAhead of
 * them under mutex_, while take empties the queue from the other side. When the queue is full the
 * reader stops reading, the pipe fills and ffmpeg blocks, which is what holds a paused film still.
 */
#include "app/media/video_frames.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "base/process/environment.h"
#include "base/text/cut.h"

namespace zelk::app {
namespace {

std::vector<std::string> frame_command(const std::string& path) {
    constexpr int w = VideoFrames::kWidth, h = VideoFrames::kHeight;
    return {ffmpeg_path(),
            "-v",
            "error",
            "-nostdin",
            "-i",
            path,
            "-an",
            "-vf",
            fmt::format("fps={0},scale={1}:{2}:force_original_aspect_ratio=decrease,"
                        "pad={1}:{2}:(ow-iw)/2:(oh-ih)/2:color=black",
                        VideoFrames::kPerSecond, w, h),
            "-f",
            "rawvideo",
            "-pix_fmt",
            "bgra",
            "-"};
}

// False at the end, or when nobody wants it any more.
bool fill(std::string& frame, int from, const Cancel& stop) {
    frame.resize(VideoFrames::kBytes);
    // A pipe gives whatever is there, so a frame is gathered over several reads. A part of a frame
    // at the end of the film is dropped with the false.
    for (size_t at = 0; at < frame.size();) {
        if (!wait_for_fd(from, POLLIN, {}, stop)) return false;
        const ssize_t got = ::read(from, frame.data() + at, frame.size() - at);
        if (got < 0 && errno == EINTR) continue;
        if (got <= 0) return false;
        at += static_cast<size_t>(got);
    }
    return true;
}

std::string find_ffmpeg() {
    std::vector<std::string> places;
    // An empty entry in PATH means the current folder, hence the bare name.
    if (const std::string_view path = environment_variable("PATH"); !path.empty())
        for (std::string_view folder : split(path, ':'))
            places.push_back((folder.empty() ? "" : std::string(folder) + "/") + "ffmpeg");
    for (const char* usual : {"/opt/homebrew/bin/ffmpeg", "/usr/local/bin/ffmpeg", "/usr/bin/ffmpeg"})
        places.emplace_back(usual);
    for (std::string& place : places) {
        struct stat status{};
        if (::stat(place.c_str(), &status) == 0 && S_ISREG(status.st_mode)) return std::move(place);
    }
    return {};
}

}  // namespace

const std::string& ffmpeg_path() {
    static const std::string path = find_ffmpeg();
    return path;
}

Result<std::unique_ptr<VideoFrames>> VideoFrames::start(const std::string& path) {
    if (ffmpeg_path().empty()) return fail("FileNotFound");
    auto child = std::make_shared<Child>(
        TRY(Child::start({.argv = frame_command(path), .err = Command::Stream::null})));
    std::unique_ptr<VideoFrames> frames(new VideoFrames);
    // The closure holds the child through a pointer, as its own captures are const and couldn't be
    // moved from.
    frames->reader_ =
        TRY(Thread::start("zelk-video", [raw = frames.get(), child] { raw->read(std::move(*child)); }));
    return frames;
}

// Ends both waits of the reader. reader_ is declared last and so is destroyed first, before the
// queue and the lock it uses.
VideoFrames::~VideoFrames() { stop_.request(); }

void VideoFrames::read(Child child) {
    ::fcntl(child.out().get(), F_SETPIPE_SZ, 1 << 20);  // a frame needs 32 turns otherwise
    std::string frame;
    while (fill(frame, child.out().get(), stop_)) {
        std::unique_lock lock(mutex_);
        if (!wait_until(lock, changed_, {}, stop_, [&] { return ready_.size() < kAhead; })) break;
        ready_.push_back(std::exchange(frame, {}));
    }
    child.stop(std::chrono::milliseconds(0));
    std::lock_guard lock(mutex_);
    ended_ = true;
}

VideoFrames::Taken VideoFrames::take() {
    std::lock_guard lock(mutex_);
    // ended is told only once the queue is empty, so the last frames still get out.
    if (ready_.empty()) return {.pixels = {}, .ended = ended_};
    Taken taken{std::move(ready_.front()), false};
    ready_.pop_front();
    changed_.notify_all();
    return taken;
}

}  // namespace zelk::app
