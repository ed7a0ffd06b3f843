#pragma once
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "base/error.h"
#include "base/process/child.h"
#include "base/sync/cancel.h"
#include "base/sync/thread.h"

namespace zelk::app {

// Where the program lies that reads films; looked for once. Empty: it isn't installed.
const std::string& ffmpeg_path();

// A film as pictures of one size, without its sound. They are made as fast as somebody takes them: one that
// is paused costs nothing.
class VideoFrames {
public:
    static constexpr int kWidth = 960, kHeight = 540, kPerSecond = 30;
    static constexpr size_t kBytes = size_t{kWidth} * kHeight * 4;

    static Result<std::unique_ptr<VideoFrames>> start(const std::string& path);
    ~VideoFrames();

    struct Taken {
        std::string pixels;  // blue, green, red, opacity; empty: none is ready
        bool ended = false;  // and none will come
    };
    Taken take();  // never waits

private:
    static constexpr size_t kAhead = 3;
    void read(Child child);

    const Cancel stop_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<std::string> ready_;
    bool ended_ = false;
    Thread reader_;
};

}  // namespace zelk::app
