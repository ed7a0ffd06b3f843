#pragma once
#include "app/studio/studio_view.h"

namespace zelk::app {

// The bar with name, state and tools, what is wrong with the file, and the document itself.
ui::Element document_frame(MainWindow& window, Cx& cx, const StudioView& view, float width);

ui::Element loading_sign(const ui::Theme& theme);

std::string document_file_name(std::string_view path);  // as it can be shown

}  // namespace zelk::app
