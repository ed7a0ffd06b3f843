#pragma once
#include <string>
#include <vector>

#include "app/media/media_viewer.h"
#include "app/state/references.h"
#include "ui/element.h"
#include "ui/state/cx.h"

namespace zelk::app {

// A picture or a film that an answer speaks of.
ui::Element media_card(MainWindow& window, Cx& cx, const MediaSource& source, std::string id);

// One of the files that went with a message: alone in its own shape, among others a square.
ui::Element media_tile(MainWindow& window, Cx& cx, const std::vector<ViewerItem>& items, size_t index,
                       std::string id);

}  // namespace zelk::app
