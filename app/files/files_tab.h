#pragma once
#include <memory>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "app/files/code_lines.h"
#include "app/files/folder_listing.h"
#include "app/panel/tabs.h"
#include "base/text/interface_language.h"
#include "ui/input/text_input.h"

namespace zelk::app {

struct OfficeDocument;

// The files of the folder that is worked in, as a tree, and the one that is being read.
struct FilesMemory {
    std::unordered_map<std::string, std::vector<FolderEntry>> listings;  // by path, as they were last read
    std::set<std::string> expanded;                                      // paths of folders
    ui::Entity<ui::TextInput> search = ui::make_text_input({.placeholder = "Search files"_t});
    ui::Scroll tree;

    struct Row {
        std::string path;
        size_t name = 0;  // where it begins in the path
        size_t depth = 0;
        bool is_folder = false;
    };
    std::vector<Row> rows;   // that show…
    std::string rows_of;     // …of this folder and search…
    bool rows_hold = false;  // …as long as nothing has changed

    std::string open;  // the file that is read in place of the tree; empty: none
    std::string message;
    std::vector<CodeLine> lines;
    std::shared_ptr<const OfficeDocument> document;  // in place of lines
    ui::Scroll text;
    ui::Task reading;
    ui::Subscription watched;  // the open file
    bool was_running = false;  // the task, in the last frame
};

TabHead files_head(MainWindow& window, Cx& cx, std::string_view part);
ui::Element files_tab(MainWindow& window, Cx& cx, std::string_view part);
void read_tree(MainWindow& window, Cx& cx, std::string_view part);
void refresh_files(MainWindow& window, Cx& cx, std::string_view part);  // the tree, and what is read

// Shows the file in the panel: as a document to work on, a picture, or its text in colours.
void open_in_panel(MainWindow& window, Cx& cx, const std::string& path);

}  // namespace zelk::app
