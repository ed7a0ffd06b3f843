/*
 * Lists the tabs of the side panel, each with a word to name it by and the functions that draw it
 * and answer for it. The table is read through panel_tabs(), so what a tab does stays with the
 * tab's own code. show_beside in commands.cpp asks for "review", "files" and "memory" by these
 * words.
 */
#include "app/browser/browser_tab.h"
#include "app/chat/tasks_tab.h"
#include "app/files/files_tab.h"
#include "app/folios/folios_tab.h"
#include "app/memory/memory_page.h"
#include "app/panel/simulator_tab.h"
#include "app/panel/tabs.h"
#include "app/parts/main_window.h"
#include "app/review/review_tab.h"
#include "app/studio/add_menu.h"
#include "app/studio/documents.h"
#include "base/text/interface_language.h"

namespace zelk::app {
namespace {

// Keeps the place in the memory tab from one frame to the next, as the elements are built anew
// each time.
struct MemoryTab {
    ui::Scroll scroll;
};

// A row names just what its tab has. Folios uses one function both for being shown and for a
// refresh, files and documents share open_in_panel, and the document tab alone has a may_close and
// rows for a menu. The words must differ, since a tab is asked for by its word.
constexpr PanelTab kTabs[] = {
    {.word = "review", .head = review_head, .view = review_tab, .refresh = refresh_review},
    {.word = "files",
     .head = files_head,
     .view = files_tab,
     .shown = read_tree,
     .refresh = refresh_files,
     .open = open_in_panel},
    {.word = "browser",
     .head = browser_head,
     .view = browser_tab,
     .shown = browser_shown,
     .refresh = refresh_browser,
     .open = open_in_browser},
    {.word = "ios", .offered = false, .head = simulator_head, .view = simulator_tab},
    {.word = "folios",
     .head = folios_head,
     .view = folios_tab,
     .shown = refresh_folios,
     .refresh = refresh_folios,
     .open = open_folio},
    {.word = kDocumentTab,
     .offered = false,
     .head = document_head,
     .view = document_tab,
     .refresh = refresh_document,
     .open = open_in_panel,
     .may_close = close_studio_document,
     .menu_rows = document_menu,
     .menu_opens = look_for_recent_documents},
    {.word = "tasks", .head = tasks_head, .view = tasks_tab},
    {.word = "memory",
     .head = [](MainWindow&, Cx&, std::string_view) { return TabHead{translate("Memory"), "mem-leaf"}; },
     .view =
         [](MainWindow& window, Cx& cx, std::string_view) {
             // The inner view is rigid, so it keeps its full height and the column scrolls over
             // it; otherwise it could be squeezed into the room there is.
             return ui::column()
                 .id("memory-tab")
                 .fill_rest()
                 .padding(ui::Edges{16, 4, 16, 24})
                 .scroll_y(window.memory.of<MemoryTab>().scroll)
                 .child(memory_view(window, cx, false).rigid());
         }},
};

}  // namespace

std::span<const PanelTab> panel_tabs() { return kTabs; }

}  // namespace zelk::app
