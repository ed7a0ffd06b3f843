#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "ui/element.h"
#include "ui/state/cx.h"

namespace zelk::app {

struct MainWindow;
using Cx = ui::Cx<MainWindow>;

struct ViewerItem {
    std::string path;
    bool is_video = false;
    ui::Image image = {};  // of one that lies in the web: then `path` is its address
};

// Shows pictures and films over the whole window, one at a time. Nothing opens where there are none.
void open_media_viewer(MainWindow& window, Cx& cx, std::vector<ViewerItem> items, size_t index);
// The same for one file of a known kind that is there; false for others.
bool open_in_viewer(MainWindow& window, Cx& cx, std::string_view path);

std::optional<ui::Element> media_viewer(MainWindow& window, Cx& cx);  // while it is open

}  // namespace zelk::app
