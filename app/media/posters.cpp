/*
 * Finds or makes a still picture for a film and keeps it on disk between runs. poster_for asks a
 * memory held by the window first; on the first request for a path it derives the file name with
 * poster_path, and if that file is missing runs make_poster in a task whose result sets ready and
 * redraws the window.
 */
#include "app/media/posters.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include <unordered_map>

#include "app/media/video_frames.h"
#include "app/parts/main_window.h"
#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/files/file_kind.h"
#include "base/files/home.h"
#include "base/process/child.h"

namespace zelk::app {
namespace {

struct PosterMemory {
    struct Poster {
        std::string path;
        bool ready = false;  // else it is being made, or can't be
        ui::Task making;
    };
    std::unordered_map<std::string, Poster> by_video;
};

}  // namespace

std::string poster_path(const std::string& video) {
    std::string key = video;
    struct stat status{};
    // A film that can't be looked up is keyed by its path alone. Size and time, down to
    // nanoseconds, change the hash, so a rewritten film doesn't pick up its old file.
    if (::stat(video.c_str(), &status) == 0)
        key += fmt::format("\n{} {}.{}", status.st_size, status.st_mtim.tv_sec, status.st_mtim.tv_nsec);
    return state_path("cache/posters") + "/" + sha256_hex(key).substr(0, 16) + ".png";
}

bool make_poster(const std::string& video, const std::string& poster, const Cancel& stop) {
    constexpr int64_t kLongestMs = 30'000;
    if (ffmpeg_path().empty()) return false;
    make_folders_above(poster, 0700);
    // Under another name first: one that was stopped half way would count as made.
    const std::string unfinished = poster.substr(0, poster.size() - 4) + ".part.png";
    // Tries the frame at one second, then the very first. For a film of half a second the first
    // try may leave no picture even if ffmpeg reports success, hence the is_file check below.
    for (const char* second : {"1", "0"}) {  // films may be shorter than that
        Command command{.argv = {ffmpeg_path(), "-y", "-v", "error", "-ss", second, "-i", video, "-frames:v",
                                 "1", "-vf", "scale='min(640,iw)':-2", unfinished},
                        .out = Command::Stream::null,
                        .err = Command::Stream::null};
        auto ran = run(std::move(command), {.deadline = Deadline::in_ms(kLongestMs)}, stop);
        if (ran && ran->end.ok() && is_file(unfinished))
            return ::rename(unfinished.c_str(), poster.c_str()) == 0;
    }
    return false;
}

std::optional<std::string> poster_for(MainWindow& window, Cx& cx, const std::string& video) {
    auto [entry, is_new] = window.memory.of<PosterMemory>().by_video.try_emplace(video);
    PosterMemory::Poster& known = entry->second;
    // Only the first request for a path starts work. A redraw while it runs, or after it failed,
    // finds the entry and just answers nothing.
    if (is_new) {
        known.path = poster_path(video);
        known.ready = is_file(known.path);
        if (!known.ready)
            known.making = cx.run(
                [video, poster = known.path](const Cancel& stop) { return make_poster(video, poster, stop); },
                [video](MainWindow& in, Cx& now, bool made) {
                    in.memory.of<PosterMemory>().by_video[video].ready = made;
                    now.notify();
                });
    }
    if (!known.ready) return std::nullopt;
    return known.path;
}

}  // namespace zelk::app
