#pragma once
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "app/panel/tabs.h"
#include "app/review/diff_rows.h"
#include "app/review/review_entries.h"
#include "base/text/interface_language.h"
#include "ui/input/text_input.h"

namespace zelk::app {

// What changed in the folder that is worked in, file by file, with the lines.
struct ReviewMemory {
    ReviewEntries entries;
    ui::Entity<ui::TextInput> message = ui::make_text_input({.placeholder = "Commit message"_t});
    std::string task, message_of;  // the task that shows, and the draft that its message is
    std::string committed;         // that draft goes once the commit stands
    uint64_t commits = 0;          // how many of them were seen

    struct Diff {
        std::string of;  // the file as it was read
        bool read = false;
        std::vector<ShownDiffRow> rows;
        ui::Task reading;
    };
    std::set<std::string> expanded;     // paths
    std::map<std::string, Diff> diffs;  // of those
    uint64_t refreshed = 0;

    struct Row {
        enum Kind : uint8_t { file, line, more, none, unlisted } kind{};
        size_t entry = 0, line_number = 0;
        size_t of = 0;  // a hash of the path
        bool operator==(const Row& other) const {
            return kind == other.kind && line_number == other.line_number && of == other.of;
        }
    };
    std::vector<Row> plan;
    ui::Rows rows;  // their heights, and where they are scrolled to

    // Turns are taken back one after another, the newest first.
    struct Undoing {
        std::string thread;
        std::optional<uint64_t> turn;
    } undoing;
};

TabHead review_head(MainWindow& window, Cx& cx, std::string_view part);
ui::Element review_tab(MainWindow& window, Cx& cx, std::string_view part);
void refresh_review(MainWindow& window, Cx& cx, std::string_view part);
void show_changes(MainWindow& window, Cx& cx);    // opens the panel on them
void connect_review(MainWindow& window, Cx& cx);  // once

}  // namespace zelk::app
