#pragma once
#include <cstdint>
#include <string>
#include <unordered_map>

#include "ui/paint/image.h"
#include "ui/state/cx.h"

namespace zelk::app {

struct MainWindow;
using Cx = ui::Cx<MainWindow>;

// The window's memory of picture files that are shown now, read behind the scenes.
struct Pictures {
    struct Kept {
        int64_t changed = -1;  // when the file was, as it was read
        ui::Image image;       // empty: not there yet, or no picture
        bool failed = false;   // it is none that could be shown
        ui::Task reading;
        uint64_t used = 0;
    };
    std::unordered_map<std::string, Kept> by_name;
    uint64_t frame = 0;

    void begin_frame();  // lets go of those that are shown no more, but for a few
};

// The file's picture, at most `longest` pixels wide or high; empty while it is being read, and where it can't
// be. Read again when the file changed.
ui::Image picture_of(MainWindow& window, Cx& cx, const std::string& path, int longest);
// It was read, as that was asked for last, and couldn't be shown.
bool is_no_picture(const MainWindow& window, const std::string& path, int longest);

}  // namespace zelk::app
