/*
 * Holds the window's decoded pictures, one entry for each pair of size and path. picture_of()
 * stamps the entry with the current frame, begins a reading when the file's time of change isn't
 * the one remembered, and returns at once what is there. The reading's end fills the entry and
 * asks for a new drawing. begin_frame() moves the counter on that tells which entries are still
 * asked for.
 */
#include "app/parts/pictures.h"

#include <sys/stat.h>

#include "app/parts/main_window.h"
#include "base/files/file.h"
#include "base/files/file_stamp.h"

namespace zelk::app {
namespace {

constexpr size_t kMostBytes = 64 << 20;  // of a file
constexpr size_t kMostUnseen = 32 << 20;

int64_t changed_at(const std::string& path) {
    struct stat status{};
    if (::stat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return 0;
    return ns_of(status.st_mtim);
}

}  // namespace

void Pictures::begin_frame() {
    ++frame;
    // Written as a sum, since `frame - 2` would wrap in the first frame. An entry used in frame 5
    // counts as unseen from frame 8.
    const auto unseen = [&](const auto& entry) { return entry.second.used + 2 < frame; };
    size_t bytes = 0;
    for (const auto& entry : by_name)
        if (const ui::Image& image = entry.second.image; unseen(entry) && image)
            bytes += size_t{4} * static_cast<size_t>(image.width()) * static_cast<size_t>(image.height());
    // Those that were scrolled out of sight come back soon.
    if (bytes > kMostUnseen) std::erase_if(by_name, unseen);
}

ui::Image picture_of(MainWindow& window, Cx& cx, const std::string& path, int longest) {
    Pictures& pictures = window.memory.of<Pictures>();
    const std::string name = std::to_string(longest) + path;
    Pictures::Kept& kept = pictures.by_name[name];
    kept.used = pictures.frame;
    // `changed` starts at -1 and a missing file gives 0, so that one is tried once as well. The
    // new time is kept before the reading ends, or the next frame would begin another.
    if (const int64_t changed = changed_at(path); std::exchange(kept.changed, changed) != changed)
        kept.reading = cx.run(
            [path, longest](const Cancel&) {
                auto content = read_file(path, kMostBytes);
                return content ? ui::Image::decode(*content, longest).value_or(ui::Image()) : ui::Image();
            },
            [name](MainWindow& in, Cx& now, ui::Image image) {
                auto& known = in.memory.of<Pictures>().by_name;
                // begin_frame() may have dropped the entry meanwhile, so it is sought by name and
                // not held by reference.
                const auto found = known.find(name);
                if (found == known.end()) return;
                found->second.failed = !image;
                found->second.image = std::move(image);
                now.notify();
            });
    return kept.image;
}

bool is_no_picture(const MainWindow& window, const std::string& path, int longest) {
    const auto& known = window.memory.of<Pictures>().by_name;
    const auto found = known.find(std::to_string(longest) + path);
    return found != known.end() && found->second.failed;
}

}  // namespace zelk::app
