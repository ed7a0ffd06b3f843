#include "app/browser/page_view.h"

namespace zelk::app {

ui::Element page_view(const ui::Context&, const std::shared_ptr<BrowserPage>& page, const std::string& id) {
    return ui::row().id(id).fill_rest().when(bool(page->now()->picture),
                                             [&] { return ui::picture(page->now()->picture).full(); });
}

}  // namespace zelk::app
