#pragma once
#include <functional>
#include <memory>
#include <string>

#include "app/panel/tabs.h"

namespace zelk::app {

struct OfficeDocument;

// Reads it, also again; `shows`: and brings it to the front then.
void read_open_file(MainWindow& window, Cx& cx, std::string path, bool shows);

// Calls when the file has changed and was still for a moment, as long as the answer is kept.
[[nodiscard]] ui::Subscription watch_file(MainWindow& window, const std::string& path,
                                          std::function<void()> changed);

// The office file as it is read in the panel. A PDF's button shows its pages there too, where the browser
// can.
ui::Element office_body(Cx& cx, std::shared_ptr<const OfficeDocument> document, std::string id);

ui::Element file_viewer(MainWindow& window, Cx& cx);  // of FilesMemory::open

}  // namespace zelk::app
