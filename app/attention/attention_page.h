#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "app/attention/table_rows.h"
#include "app/parts/main_window.h"
#include "background/attention/attention.h"
#include "base/text/interface_language.h"
#include "ui/input/text_input.h"

// The page of what needs the person: tasks, pages and small tables.
namespace zelk::app {

struct AttentionMemory {
    AttentionMemory();

    // As last read; the rows are those of the selected table.
    std::vector<background::AttentionTask> tasks;
    std::vector<background::AttentionPage> pages;
    std::vector<background::AttentionTable> tables;
    std::vector<background::AttentionRow> rows;
    std::optional<int64_t> selected_page, selected_table;
    std::string problem;      // of the last reading or change
    uint64_t heard = 0;       // how many changes by others are in it
    uint64_t readings = 0;    // that were begun: the newest one counts
    uint64_t generation = 1;  // with a new one, all that shows enters anew

    enum class Tab { now, history, pages, tables } tab = Tab::now;

    enum class Source { all, user, agent } source = Source::all;
    enum class Sort { recent, priority, title } sort = Sort::recent;
    bool compact = false;
    std::set<std::string> collapsed;  // stages

    // The page whose text is in the fields. It stays selected when somebody else removes it meanwhile.
    std::optional<int64_t> editing;
    std::string seen_text;  // the page's, when that began
    ui::Entity<ui::TextInput> page_title, page_body;
    std::map<int64_t, background::PageChange> written;  // by page, until the database has it

    enum class TableView { table, board, chart } table_view = TableView::table;
    TableQuery query;
    bool filters_open = false, grouped = false;
    std::set<int64_t> selected_rows;
    std::string notice;

    ui::Entity<ui::TextInput> new_task, new_table, new_row, filter_value;
    ui::Scroll page_scroll;

    // What shows of long lists, worked out once for each change of the above.
    struct Line {
        enum class Kind { composer, head, item } kind{};
        size_t index = 0;     // into the stages, or into tasks or rows
        size_t position = 0;  // among the items
    };
    std::vector<Line> lines;
    std::vector<size_t> shown_rows;  // into `rows`
    ui::Rows list;
    bool stale = true;  // the three above
};

void connect_attention(MainWindow& window, Cx& cx);  // once
void open_attention_page(MainWindow& window, Cx& cx);
ui::Element attention_page(MainWindow& window, Cx& cx);

// For the parts of the page.
void reload_attention(MainWindow& window, Cx& cx);
// Off the UI thread, then all is read again. On the UI thread: `done` where it went well, else `failed`.
void change_attention(Cx& cx, std::function<Result<void>(background::Attention&)> work,
                      std::function<void(AttentionMemory&)> done = {}, std::function<void()> failed = {});
// What shows is worked out anew; `anew`: it also enters anew.
void attention_changed(MainWindow& window, Cx& cx, bool anew = true);

ui::Element task_list(MainWindow& window, Cx& cx);
ui::Element pages_tab(MainWindow& window, Cx& cx);
void show_written_pages(AttentionMemory& memory);  // whatever was read of them
// What was written is kept, wherever the person goes from here.
void leave_page_editor(MainWindow& window, Cx& cx);
void save_written_page(MainWindow& window);  // for who leaves the program
ui::Element tables_tab(MainWindow& window, Cx& cx);
ui::Element table_board(MainWindow& window, Cx& cx);
ui::Element table_chart(MainWindow& window, Cx& cx);
ui::Element filter_panel(MainWindow& window, Cx& cx);
std::function<void(ui::PointerEvent&)> step_row(Cx& cx, const background::AttentionRow& row);  // its status

// `input`: for the first one of what is missing.
ui::Element attention_empty(Cx& cx, uint64_t generation, std::string title, std::string about,
                            std::optional<ui::Element> below = {});
ui::Element pill_button(std::string id, std::string label, bool active, const ui::Theme& theme);
ui::Element segment_button(std::string id, std::string label, bool selected, const ui::Theme& theme);
ui::Element segmented_control(std::vector<ui::Element> segments, const ui::Theme& theme);
ui::Element entering(ui::Element element, std::string name, float seconds, float from, float rise);

struct Stage {
    std::string_view status;
    Phrase label;
};
std::span<const Stage> open_stages();  // in progress, up next
std::span<const Stage> all_stages();   // and completed
// The one that a row is in. Agents write whatever they like there: all that we don't know is up next.
std::string_view stage_of(const background::AttentionRow& row);

}  // namespace zelk::app
