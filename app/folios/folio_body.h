#pragma once
#include "app/folios/folios_tab.h"
#include "base/sync/cancel.h"

namespace zelk::app {

// `folder`: where a path that it names begins.
FoliosMemory::Body read_folio_body(const Folio& folio, const std::string& folder, bool source,
                                   const Cancel& cancel);

// The folio by its kind, filling the rest of the tab.
ui::Element folio_body(MainWindow& window, Cx& cx, const Folio& folio);
void open_folio_preview(MainWindow& window, Cx& cx, const Folio& folio);

}  // namespace zelk::app
