#pragma once
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "app/panel/tabs.h"
#include "app/studio/document_file.h"
#include "app/studio/document_kind.h"

// Documents beside the conversation. All of them are shown in one frame (frame.h) and share one way to the
// disk (document_file.h). A new view is a folder of its own and a row of the table in studio_view.cpp:
//
//     struct TableView {
//         std::shared_ptr<DocumentFile> file;
//         Table table;
//     };
//     StudioView open_table(const std::string& path) {
//         auto view = ui::Entity<TableView>::make();
//         auto file = DocumentFile::make(path, {.load = …, .save = …});  // these hold `view.weak()`
//         view.cell().value.file = file;
//         return studio_view(view, table_tools, table_body);
//     }
//
// Each edit calls `view.file->schedule_autosave()`. Nothing is read before the frame opens the file.
namespace zelk::app {

struct StudioView {
    std::shared_ptr<DocumentFile> file;
    // For the bar over the document, from left to right; asked while it is loaded. `width` is that of the
    // frame.
    std::function<std::vector<ui::Element>(MainWindow&, Cx&, float width)> tools;
    std::function<ui::Element(MainWindow&, Cx&, float width)> body;
};

// Of functions like `Element body(V& view, ui::Cx<V>& cx, MainWindow& window, Cx& in_window, float width)`.
// Listeners are made with `cx`, what belongs to the application is asked of the window.
template <typename V, typename Tools, typename Body>
StudioView studio_view(const ui::Entity<V>& view, Tools tools, Body body) {
    const auto drawn_with = [view](auto draw) {
        return [view, draw](MainWindow& window, Cx& in_window, float width) {
            ui::Cx<V> cx(view, in_window);
            return draw(view.cell().value, cx, window, in_window, width);
        };
    };
    return {view->file, drawn_with(tools), drawn_with(body)};
}

struct StudioKind {
    DocumentKind kind;
    std::string_view icon;
    StudioView (*open)(const std::string& path);  // none: it is shown as any other file
};
const StudioKind& studio_kind(DocumentKind kind);

}  // namespace zelk::app
