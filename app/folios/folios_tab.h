#pragma once
#include <memory>
#include <string>
#include <vector>

#include "app/files/code_lines.h"
#include "app/folios/folio_content.h"
#include "app/folios/folio_store.h"
#include "app/panel/tabs.h"
#include "ui/input/code_editor.h"

namespace zelk::app {

struct OfficeDocument;

// The documents of the task that shows, and the one that is looked at.
struct FoliosMemory {
    std::string scope;  // whose they are
    std::vector<Folio> list;
    ui::Task reading;
    uint64_t changes = 0;  // that were begun here
    std::string selected;  // empty, or gone: the newest shows
    bool editing = false, source = false;
    size_t slide = 0;
    ui::Entity<ui::CodeEditor> editor = ui::make_code_editor("markdown");
    Folio edited;         // as it was when the edit began
    std::string problem;  // why it wasn't saved
    ui::Scroll strip, body;

    // What the shown one says, read once for each version.
    struct Body {
        std::shared_ptr<const OfficeDocument> document;  // a table, or the office file that it names
        std::string file;                                // that one's path
        std::vector<ChartPoint> points;
        double scale = 1;  // the largest value of all
        std::vector<std::string> slides;
        std::vector<CodeLine> lines;
    };
    std::string body_of;
    bool body_read = false, body_changed = false;  // changed: the file that it names
    Body shown;
    ui::Subscription watched;
    ui::Task preparing;

    const Folio* folio() const;
};

TabHead folios_head(MainWindow& window, Cx& cx, std::string_view part);
ui::Element folios_tab(MainWindow& window, Cx& cx, std::string_view part);
void refresh_folios(MainWindow& window, Cx& cx, std::string_view part);
void open_folio(MainWindow& window, Cx& cx, const std::string& id);  // none: only the list is new
void save_written_folio(MainWindow& window);                         // for who leaves the program

}  // namespace zelk::app
