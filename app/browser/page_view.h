#pragma once
#include <memory>
#include <string>

#include "app/browser/browser.h"
#include "ui/element.h"
#include "ui/state/cx.h"

namespace zelk::app {

// The page as a picture that can be clicked and scrolled, in all the room that is left. The page has its
// size, and draws as long as this is shown. One page has one view at a time.
ui::Element page_view(const ui::Context& cx, const std::shared_ptr<BrowserPage>& page, const std::string& id);

}  // namespace zelk::app
