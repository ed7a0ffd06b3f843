#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "app/studio/studio_view.h"

// The documents that are open beside the conversation: each is a tab of the panel.
namespace zelk::app {

constexpr std::string_view kDocumentTab = "document";  // the tab's part is the document's path

struct OpenDocument {
    DocumentKind kind;
    StudioView view;
};
struct Studio {
    std::unique_ptr<DocumentWatch> watch;  // since the first document
    std::vector<OpenDocument> documents;   // the oldest first
};

// Shows the file as a document, and brings its tab to the front where it is open already. False: it is no
// regular file, or of a kind that has no view; nothing has happened then.
bool open_studio_document(MainWindow& window, Cx& cx, const std::string& path);
// False: it holds something that can't be saved, and stays.
bool close_studio_document(MainWindow& window, Cx& cx, std::string_view path);

// For the way out, where nobody is asked: what can't be saved in its file is kept beside it.
void save_all_documents(MainWindow& window);

TabHead document_head(MainWindow& window, Cx& cx, std::string_view path);
void refresh_document(MainWindow& window, Cx& cx, std::string_view path);  // reads it again
ui::Element document_tab(MainWindow& window, Cx& cx, std::string_view path);

}  // namespace zelk::app
