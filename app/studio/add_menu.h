#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "app/panel/tabs.h"
#include "app/studio/document_kind.h"
#include "base/sync/cancel.h"

namespace zelk::app {

// What the panel's menu offers of documents: new ones, those of the project that changed last, any other
// file.
std::vector<ui::Element> document_menu(MainWindow& window, Cx& cx);

// Each time the menu opens; until it is done, the last list shows.
void look_for_recent_documents(MainWindow& window, Cx& cx);

struct RecentDocument {
    std::string path;
    DocumentKind kind;
};
// The six that changed last, the newest first. It looks only so far.
std::vector<RecentDocument> recent_documents(const std::string& folder, const Cancel& cancel);

}  // namespace zelk::app
