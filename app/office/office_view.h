#pragma once
#include <functional>
#include <memory>
#include <string>

#include "app/office/office_document.h"
#include "ui/element.h"
#include "ui/state/cx.h"

namespace zelk::app {

// Shows an office file to read it: a page, a slide at a time, a grid, or a PDF's card. What is chosen in it
// stays as long as a view with that id is drawn.
struct OfficeDocView {
    std::shared_ptr<const OfficeDocument> document;
    std::string id;
    std::function<void(const std::string& url)> on_open;  // of a PDF; none: the desktop's program shows it
};
ui::Element office_view(const OfficeDocView& view, const ui::Context& cx);

}  // namespace zelk::app
