/*
 * Keeps the window's list of open documents in step with the panel's tabs. Opening checks the
 * file, brings its path to one spelling, makes room, starts the document with the shared watch and
 * shows its tab; that spelling is the key by which the other functions find the document again.
 * Closing saves first and can be refused, which is why the list may grow past its limit.
 */
#include "app/studio/documents.h"

#include <sys/stat.h>

#include <algorithm>

#include "app/browser/task_pages.h"
#include "app/panel/panel.h"
#include "app/parts/main_window.h"
#include "app/state/references.h"
#include "app/studio/frame.h"
#include "base/files/resolve_path.h"
#include "base/text/cut.h"

namespace zelk::app {
namespace {

constexpr size_t kMostOpen = 8;  // then the oldest that agrees makes room

// One spelling for each path; ".." stays: what it leads to depends on links.
std::string absolute_path(std::string path) {
    if (!path.starts_with('/'))
        if (const auto here = current_folder(); here) path = *here + "/" + path;
    // Putting the parts together again drops doubled slashes, single dots and a slash at the end:
    // in /home, ./a//b.md becomes /home/a/b.md.
    std::string clean;
    for (const std::string_view part : split(std::string_view(path), '/'))
        if (!part.empty() && part != ".") clean.append("/").append(part);
    return clean;
}

// Compares the spelling as it is, so the path has to come in the form that absolute_path gives.
auto find_document(Studio& studio, std::string_view path) {
    return std::ranges::find(studio.documents, path, [](const OpenDocument& each) {
        return std::string_view(each.view.file->path());
    });
}

// The page beside the task, where it shows this file.
void show_anew(const MainWindow& window, const std::string& path) {
    const auto page = TaskPages::of_window().of(window.app.current_thread_id).page;
    if (page && file_url_to_path(page->now()->url) == path) page->reload();
}

void make_room(MainWindow& window, Cx& cx, Studio& studio) {
    if (studio.documents.size() < kMostOpen) return;
    // Copies, because closing takes a document out of the vector. If all of them refuse to close,
    // the new one is opened all the same.
    std::vector<std::string> paths;
    for (const OpenDocument& document : studio.documents) paths.push_back(document.view.file->path());
    for (const std::string& path : paths)
        if (close_studio_document(window, cx, path)) {
            // Closing leaves the panel's tabs alone, so the tab is taken out here.
            std::erase(window.memory.of<PanelMemory>().tabs, OpenTab{std::string(kDocumentTab), path});
            return;
        }
}

}  // namespace

bool open_studio_document(MainWindow& window, Cx& cx, const std::string& path) {
    const auto kind = document_kind(path);
    struct stat status{};
    // stat follows links, so a link to a regular file passes; a folder or a pipe doesn't.
    if (!kind || !studio_kind(*kind).open || ::stat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode))
        return false;
    auto& studio = window.memory.of<Studio>();
    const std::string place = absolute_path(path);
    if (find_document(studio, place) == studio.documents.end()) {
        make_room(window, cx, studio);
        if (!studio.watch) studio.watch = std::make_unique<DocumentWatch>();
        studio.documents.push_back({*kind, studio_kind(*kind).open(place)});
        const auto& file = studio.documents.back().view.file;
        if (kind == DocumentKind::design)
            file->on_content = [weak = cx.weak(), place] {
                weak.update([&](MainWindow& in, Cx&) { show_anew(in, place); });
            };
        file->open(*studio.watch);
    }
    show_panel_tab(window, cx, {std::string(kDocumentTab), place});
    return true;
}

bool close_studio_document(MainWindow& window, Cx&, std::string_view path) {
    auto& studio = window.memory.of<Studio>();
    const auto document = find_document(studio, path);
    if (document == studio.documents.end()) return true;
    // Edits would be lost with the document, so it is erased only after the save went well. A path
    // that isn't open counts as closed.
    if (!document->view.file->save_now()) return false;
    studio.documents.erase(document);
    return true;
}

void save_all_documents(MainWindow& window) {
    for (const OpenDocument& document : window.memory.of<Studio>().documents)
        if (!document.view.file->save_now()) document.view.file->save_beside();
}

// A tab may be there without its document: it then gets the plain file icon here, and document_tab
// leaves its space empty.
TabHead document_head(MainWindow& window, Cx&, std::string_view path) {
    auto& studio = window.memory.of<Studio>();
    const auto document = find_document(studio, path);
    return {document_file_name(path),
            document == studio.documents.end() ? "file" : studio_kind(document->kind).icon};
}

void refresh_document(MainWindow& window, Cx&, std::string_view path) {
    auto& studio = window.memory.of<Studio>();
    // A load would replace edits that aren't saved yet, so a document that has some is left as it
    // is.
    const auto document = find_document(studio, path);
    if (document != studio.documents.end() && !document->view.file->state().unsaved())
        document->view.file->start_load();
}

ui::Element document_tab(MainWindow& window, Cx& cx, std::string_view path) {
    auto& studio = window.memory.of<Studio>();
    const auto document = find_document(studio, path);
    if (document == studio.documents.end()) return ui::column().fill_rest();
    const StudioView view = document->view;  // it may be closed while it is drawn
    return document_frame(window, cx, view, panel_width(window, cx));
}

}  // namespace zelk::app
