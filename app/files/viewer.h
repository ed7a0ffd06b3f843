#pragma once
#include <string>

#include "app/panel/tabs.h"

namespace zelk::app {

// Reads it, also again; `shows`: and brings it to the front then.
void read_open_file(MainWindow& window, Cx& cx, std::string path, bool shows);

ui::Element file_viewer(MainWindow& window, Cx& cx);  // of FilesMemory::open

}  // namespace zelk::app
