#pragma once
#include "app/folios/folios_tab.h"

namespace zelk::app {

FoliosMemory::Body read_folio_body(const Folio& folio, bool source);

// The folio by its kind, filling the rest of the tab.
ui::Element folio_body(MainWindow& window, Cx& cx, const Folio& folio);
void open_folio_preview(MainWindow& window, Cx& cx, const Folio& folio);

}  // namespace zelk::app
