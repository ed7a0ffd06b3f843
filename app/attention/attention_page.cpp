/*
 * Draws the page of tasks, pages and tables and keeps what it shows in step with the database. All
 * of its state is in the window's AttentionMemory. Database work runs off the UI thread: a reading
 * comes back as one Snapshot that is moved into the memory, and a change is followed by a new
 * reading. The fields answer to Enter only after connect_attention has subscribed to them.
 * Whatever alters the lists goes through attention_changed, which marks them stale and asks for a
 * frame.
 */
#include "app/attention/attention_page.h"

#include <algorithm>

#include "app/characters/sprite.h"
#include "app/parts/commands.h"
#include "app/sidebar/sidebar_view.h"
#include "app/state/backstage.h"
#include "app/state/page.h"
#include "base/error_words.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using background::Attention;
using ui::Element, ui::Theme;

// The order matters: the open stages are taken as the first two entries, so "done" has to stay
// last.
constexpr Stage kStages[] = {
    {"in_progress", "In progress"_t}, {"todo", "Up next"_t}, {"done", "Completed"_t}};

// All that one reading finds, handed to the UI thread in one piece. If any query fails there is no
// Snapshot at all, and the lists on the screen stay as they were.
struct Snapshot {
    std::vector<background::AttentionTask> tasks;
    std::vector<background::AttentionPage> pages;
    std::vector<background::AttentionTable> tables;
    std::vector<background::AttentionRow> rows;
    std::optional<int64_t> table;  // whose rows these are
};

// The one that was selected, or the first.
template <typename T>
std::optional<int64_t> still_there(const std::vector<T>& records, std::optional<int64_t> selected) {
    // A selection that is gone falls back to the first record: with ids 4 and 7, a selected 5
    // becomes 4. No records give no selection.
    if (selected && std::ranges::find(records, *selected, &T::id) != records.end()) return selected;
    return records.empty() ? std::nullopt : std::optional(records.front().id);
}

Result<Snapshot> read(Attention& attention, std::optional<int64_t> selected_table) {
    Snapshot now{.tasks = TRY(attention.tasks()),
                 .pages = TRY(attention.pages()),
                 .tables = TRY(attention.tables()),
                 .rows = {},
                 .table = {}};
    // The rows depend on the table that is settled on here, so the tables have to be read before
    // them. Without a table the rows stay empty.
    now.table = still_there(now.tables, selected_table);
    if (now.table) now.rows = TRY(attention.rows(*now.table));
    return now;
}

void take(MainWindow& window, Cx& cx, Result<Snapshot> read) {
    auto& memory = window.memory.of<AttentionMemory>();
    if (!read) {
        memory.problem = translated_notice(read.error());
        cx.notify();
        return;
    }
    memory.problem.clear();
    memory.tasks = std::move(read->tasks);
    memory.pages = std::move(read->pages);
    // The database may not have the latest text yet. What waits in `written` has to be applied
    // after the pages were replaced, or the old text would show again.
    show_written_pages(memory);
    memory.tables = std::move(read->tables);
    memory.rows = std::move(read->rows);
    // While an editor is open, the fallback to the first page is held off, so that the selection
    // doesn't jump away from the page being written.
    if (!memory.editing) memory.selected_page = still_there(memory.pages, memory.selected_page);
    // This is the table that the rows were read for, which needn't be the one selected before:
    // both have to change together.
    memory.selected_table = read->table;
    // A reading in the background must not replay the entrance, so the generation stays.
    attention_changed(window, cx, false);
}

// The field's text, which is free for the next one at once: the database may keep us waiting. What couldn't
// be kept comes back.
struct Submission {
    ui::Entity<ui::TextInput> input;
    // Copied when the Submission is made, which needs `input` to be declared, and so set, before
    // it.
    std::string text = std::string(input->text());

    Submission& taken() {
        input.cell().value.clear();
        return *this;
    }
    // If "milk" couldn't be kept and "eggs" was typed meanwhile, the field then holds "milk eggs":
    // neither text is lost.
    void give_back() const {
        const std::string more(input->text());  // typed since then
        input.cell().value.set_text(more.empty() ? text : text + " " + more);
    }
};

void submit_task(MainWindow& window, Cx& cx) {
    auto& memory = window.memory.of<AttentionMemory>();
    // taken() returns a reference to the temporary, which `typed` copies before the statement
    // ends. The copy keeps the text for the case of failure.
    const Submission typed = Submission{memory.new_task}.taken();
    background::AttentionTask task{
        .title = typed.text, .status = {}, .priority = "medium", .created_by = "user"};
    // The task isn't put into the list here: the reading that follows a successful change brings
    // it, with the id that the database gave it.
    change_attention(
        cx,
        [task = std::move(task)](Attention& attention) -> Result<void> {
            TRY(attention.add_task(task));
            return {};
        },
        [](AttentionMemory& now) {
            now.notice.clear();
            ++now.generation;
        },
        [typed] { typed.give_back(); });
}

void submit_table(MainWindow& window, Cx& cx) {
    auto& memory = window.memory.of<AttentionMemory>();
    // The work can report only success or an error, so the new record with its id travels to
    // `done` through this shared object. `done` runs after the work has ended, so the two threads
    // don't use it at the same time.
    auto made = std::make_shared<background::AttentionTable>();
    const Submission typed = Submission{memory.new_table}.taken();
    background::AttentionTable table{.name = typed.text,
                                     .columns = {translate("Item"), translate("Owner"), translate("Notes")},
                                     .view_mode = "table"};
    change_attention(
        cx,
        [table = std::move(table), made](Attention& attention) -> Result<void> {
            *made = TRY(attention.add_table(table));
            return {};
        },
        [made](AttentionMemory& now) {
            // Has to be set before the reading that follows, which asks for the rows of the
            // selected table.
            now.selected_table = made->id;
            now.tables.push_back(*made);  // rows can be added at once
            now.rows.clear();
            now.stale = true;
            ++now.generation;
        },
        [typed] { typed.give_back(); });
}

void submit_row(MainWindow& window, Cx& cx) {
    auto& memory = window.memory.of<AttentionMemory>();
    const auto table =
        std::ranges::find_if(memory.tables, [&](const auto& one) { return one.id == memory.selected_table; });
    // Checked before the field is emptied, so that without a table the typed text stays where it
    // is.
    if (table == memory.tables.end()) return;
    const Submission typed = Submission{memory.new_row}.taken();
    // The text is cut into as many cells as the table has columns: with three, "a || c | d"
    // becomes "a", an empty cell and "c".
    background::AttentionRow row{
        .table_id = table->id, .cells = cells_from_text(typed.text, table->columns.size()), .status = "todo"};
    change_attention(
        cx,
        [row = std::move(row)](Attention& attention) -> Result<void> {
            TRY(attention.add_row(row));
            return {};
        },
        [](AttentionMemory& now) { ++now.generation; }, [typed] { typed.give_back(); });
}

// Filters work on the rows already in memory, so nothing is written or read: the shown rows are
// only worked out anew.
void submit_filter(MainWindow& window, Cx& cx) {
    auto& memory = window.memory.of<AttentionMemory>();
    memory.query.filters.push_back({.value = std::string(trim(memory.filter_value->text()))});
    memory.filter_value.cell().value.clear();
    attention_changed(window, cx);
}

struct TabRow {
    std::string_view id;
    Phrase label;
    AttentionMemory::Tab tab;
};
constexpr TabRow kTabs[] = {{"attn-tab-now", "Now"_t, AttentionMemory::Tab::now},
                            {"attn-tab-history", "History"_t, AttentionMemory::Tab::history},
                            {"attn-tab-pages", "Pages"_t, AttentionMemory::Tab::pages},
                            {"attn-tab-tables", "Tables"_t, AttentionMemory::Tab::tables}};

void select_tab(MainWindow& window, Cx& cx, AttentionMemory::Tab tab) {
    auto& memory = window.memory.of<AttentionMemory>();
    // A click on the tab that is already open reads everything again but doesn't replay the
    // entrance.
    const bool other = memory.tab != tab;
    memory.tab = tab;
    leave_page_editor(window, cx);
    memory.notice.clear();
    attention_changed(window, cx, other);
    reload_attention(window, cx);
}

Element tab_bar(const AttentionMemory& memory, Cx& cx) {
    const Theme& theme = cx.theme();
    Element bar = ui::row().gap(4).align(ui::Align::center).rigid();
    for (const TabRow& row : kTabs) {
        const bool selected = memory.tab == row.tab;
        bar.add(
            ui::text(translate(row.label))
                .id(std::string(row.id))
                .padding(12, 5)
                .radius(ui::kRound)
                .text_size(13, 20)
                .weight(selected ? ui::Weight::medium : ui::Weight::normal)
                .colour(selected ? theme.text : theme.text_muted)
                .fill(selected ? theme.surface : ui::Colour{})
                .hover({.fill = theme.tint_soft, .text = theme.text})
                .cursor(ui::Cursor::hand)
                .on_click(cx.listen([tab = row.tab](MainWindow& in, Cx& now) { select_tab(in, now, tab); })));
    }
    return bar;
}

// Two sheets, one over the other, with the count on the front one.
Element count_badge(size_t count, const Theme& theme) {
    const std::string words = std::to_string(count);
    // Two digits fit the basic width and each further one adds 8: "1234" gives 16, so the badge is
    // 44 wide instead of 28. Both sheets widen by the same amount and stay aligned.
    const float more = words.size() > 2 ? 8 * static_cast<float>(words.size() - 2) : 0;
    auto sheet = [more](float size, float left, float top, ui::Colour fill) {
        return ui::row().absolute(left, top).size(size + more, size).radius(7).fill(fill);
    };
    return ui::row()
        .size(28 + more, 28)
        .rigid()
        .margin(ui::Edges{2, 0, 2, 0})
        .child(sheet(22, 4, 0, (theme.dark ? ui::kWhite : ui::kBlack).faded(theme.dark ? 0.12f : 0.08f)))
        .child(sheet(23, 0, 4, theme.dark ? theme.bg.mixed(ui::kWhite, 0.16f) : ui::kWhite)
                   .border(theme.dark ? 0 : 1, ui::kBlack.faded(0.12f))
                   .centred()
                   .child(ui::text(words)
                              .text_size(13, 18)
                              .weight(ui::Weight::semibold)
                              .colour(theme.dark ? theme.text : ui::rgb(0x1f5c38))));
}

Element header(const AttentionMemory& memory, const Theme& theme) {
    const auto done =
        static_cast<size_t>(std::ranges::count(memory.tasks, "done", &background::AttentionTask::status));
    // Whatever isn't exactly "done" counts as open, unknown statuses included: of 5 tasks with 2
    // done, 3 are open. Both numbers come from the same list, so the difference can't fall below
    // zero.
    const size_t open = memory.tasks.size() - done;
    // Zero has a sentence of its own, so translate_count is asked only for one or more.
    const std::string title = open == 0 ? translate("Nothing needs your attention")
                                        : translate_count(open, "1 thing needs your attention"_t,
                                                          "{n} things need your attention"_t);
    return ui::column()
        .gap(6)
        .rigid()
        .child(ui::text(title).text_size(24, 32).weight(ui::Weight::semibold).colour(theme.text))
        .child(ui::row()
                   .gap(7)
                   .align(ui::Align::center)
                   .text_size(14.5f, 24)
                   .colour(theme.text_muted)
                   .child(ui::text(translate("Handled")))
                   .child(count_badge(done, theme))
                   .child(ui::text(translate(open ? "today"_t : "today, a pause is an opening"_t))));
}

Element content(MainWindow& window, Cx& cx) {
    // There is no default on purpose of the last return: each tab has its case, and a compiler can
    // point out a new one that was forgotten.
    switch (window.memory.of<AttentionMemory>().tab) {
        case AttentionMemory::Tab::now:
        case AttentionMemory::Tab::history: return task_list(window, cx);
        case AttentionMemory::Tab::pages: return pages_tab(window, cx);
        case AttentionMemory::Tab::tables: break;
    }
    return tables_tab(window, cx);
}

ui::Entity<ui::TextInput> field(Phrase placeholder) {
    return ui::make_text_input({.placeholder = placeholder});
}

}  // namespace

// The fields are made once and live as long as this memory, so a redraw doesn't lose what was
// typed. Only the page's body takes many lines, and Enter breaks the line there.
AttentionMemory::AttentionMemory()
    : page_title(field("Untitled"_t)),
      page_body(ui::make_text_input(
          {.placeholder = "Write notes…"_t, .many_lines = true, .enter_breaks = true, .most_lines = 1000})),
      new_task(field("Add something that needs your attention…"_t)),
      new_table(field("New table name…"_t)),
      new_row(field("Add a row (use | between columns)…"_t)),
      filter_value(field("Value to match…"_t)) {}

std::span<const Stage> open_stages() { return {kStages, 2}; }
std::span<const Stage> all_stages() { return kStages; }

// The comparison is exact, so "Done" or "DONE" also counts as up next. For the two known statuses
// the view points into the row itself and must not outlive it.
std::string_view stage_of(const background::AttentionRow& row) {
    return row.status == "in_progress" || row.status == "done" ? std::string_view(row.status) : "todo";
}

// Each call adds subscriptions. After a second one, a single Enter would submit twice.
void connect_attention(MainWindow& window, Cx& cx) {
    auto& memory = window.memory.of<AttentionMemory>();
    // The reference has to hold only during the loop below: the subscription copies just the
    // function pointer. That is also why `write_page` captures nothing, as only such a lambda
    // turns into a plain pointer.
    struct Form {
        const ui::Entity<ui::TextInput>& input;
        void (*submit)(MainWindow&, Cx&);
    };
    const auto write_page = [](MainWindow& in, Cx&) {  // below its title
        take_focus(in.memory.of<AttentionMemory>().page_body->focus);
    };
    for (const Form& form : {Form{memory.new_task, submit_task}, Form{memory.new_table, submit_table},
                             Form{memory.new_row, submit_row}, Form{memory.filter_value, submit_filter},
                             Form{memory.page_title, write_page}})
        window.subscriptions.push_back(cx.subscribe<ui::Submitted>(
            form.input,
            [submit = form.submit](MainWindow& in, Cx& now, const ui::Submitted&) { submit(in, now); }));
    for (const auto& input : {memory.page_title, memory.page_body})
        window.subscriptions.push_back(cx.observe(input, [](MainWindow&, Cx& now) { now.notify(); }));
}

// The page shows at once with what the last reading left in memory; the fresh lists replace it
// when they arrive.
void open_attention_page(MainWindow& window, Cx& cx) {
    window.memory.of<SidebarMemory>().panel.open(true);
    show_page(window.app, {Page::Kind::attention, {}});
    reload_attention(window, cx);
    cx.notify();
}

void reload_attention(MainWindow& window, Cx& cx) {
    auto& memory = window.memory.of<AttentionMemory>();
    // Noted before the reading begins. A change that comes in while it runs makes the numbers
    // differ again, so the next frame starts another reading.
    memory.heard = window.app.attention_changes;
    // The work gets a copy of the selected table's id, as the memory belongs to the UI thread.
    // Each reading takes a number: if 4 ends after 5 was begun, its result is dropped, even when
    // it is the first to arrive.
    cx.run([&attention = window.app.backstage->attention,
            table = memory.selected_table](const Cancel&) { return read(attention, table); },
           [number = ++memory.readings](MainWindow& in, Cx& now, Result<Snapshot> read) {
               // What an older one found may have changed since.
               if (number == in.memory.of<AttentionMemory>().readings) take(in, now, std::move(read));
           })
        .detach();
}

void change_attention(Cx& cx, std::function<Result<void>(Attention&)> work,
                      std::function<void(AttentionMemory&)> done, std::function<void()> failed) {
    // When the window is gone, the work isn't started and neither callback runs.
    const ui::Entity<MainWindow> window = cx.weak().lock();
    if (!window) return;
    cx.run([&attention = window->app.backstage->attention,
            work = std::move(work)](const Cancel&) { return work(attention); },
           [done = std::move(done), failed = std::move(failed)](MainWindow& in, Cx& now,
                                                                const Result<void>& changed) {
               auto& memory = in.memory.of<AttentionMemory>();
               if (!changed) {
                   // No reading follows a failure: a successful one would clear the problem, and
                   // the person would hardly get to see it.
                   memory.problem = translated_notice(changed.error());
                   if (failed) failed();
                   now.notify();
                   return;
               }
               // Runs before the reading is started, so that a selection made by `done` already
               // counts for it.
               if (done) done(memory);
               reload_attention(in, now);
           })
        .detach();
}

void attention_changed(MainWindow& window, Cx& cx, bool anew) {
    auto& memory = window.memory.of<AttentionMemory>();
    memory.stale = true;
    // Adds 1 for true and 0 for false. The number is part of the animation's name, so a new one
    // starts the entrance again.
    memory.generation += anew;
    cx.notify();
}

Element attention_page(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    auto& memory = window.memory.of<AttentionMemory>();
    // Drawing may start a reading, but not one in each frame: reload_attention brings `heard` up
    // to date at once, so the next frame finds them equal.
    if (memory.heard != window.app.attention_changes) reload_attention(window, cx);
    // In the middle; tables go on to the right, so that no tab moves when it is clicked.
    const bool wide = memory.tab == AttentionMemory::Tab::tables;
    Element column = ui::column()
                         .basis(700)
                         .grow(wide ? 1 : 0)
                         .min_width(0)
                         .gap(22)
                         .child(header(memory, theme))
                         .child(tab_bar(memory, cx));
    if (!memory.problem.empty())
        column.add(ui::text(translate("Couldn't keep this: {reason}", {{"reason", memory.problem}}))
                       .id("attn-problem")
                       .text_size(12.5f, 18)
                       .colour(theme.red)
                       .rigid());
    // While the name stays the same, later frames go on with the same animation instead of
    // beginning a new one.
    column.add(entering(ui::column().fill_rest().child(content(window, cx)),
                        "attn-view-" + std::to_string(memory.generation), 0.19f, 0.3f, 0));
    Element page = ui::row().id("attention").fill_rest().padding(ui::Edges{36, 48, 36, 24});
    page.add(ui::row().fill_rest());
    page.add(std::move(column));
    // Suppose 1300 are to be shared out, 600 more than the column's 700. Two spacers take 300
    // each; for tables the left spacer and the growing column do. The column's left edge is at 300
    // both times.
    if (!wide) page.add(ui::row().fill_rest());
    return page;
}

Element entering(Element element, std::string name, float seconds, float from, float rise) {
    return std::move(element).animate({.name = std::move(name),
                                       .seconds = seconds,
                                       .easing = ui::ease_out_quint,
                                       .change = [from, rise](ui::Look& look, float t) {
                                           // `t` goes from 0 to 1. With `from` 0.3 the opacity
                                           // starts at 0.3 and is 0.65 at half way; a `rise` of 8
                                           // is then down to 4. Multiplying and adding keep the
                                           // look that the element already had.
                                           look.opacity *= from + (1 - from) * t;
                                           look.shift_y += rise * (1 - t);
                                       }});
}

Element attention_empty(Cx& cx, uint64_t generation, std::string title, std::string about,
                        std::optional<Element> below) {
    const Theme& theme = cx.theme();
    Element column =
        ui::column()
            .fill_rest()
            .centred()
            .gap(10)
            .padding(ui::Edges{0, 0, 0, 56})
            .child(sprite({.id = "attn-zelk", .name = "zelk-idle", .size = 150, .still = true}, cx))
            .child(ui::text(std::move(title))
                       .text_size(14.5f, 21)
                       .weight(ui::Weight::medium)
                       .colour(theme.text));
    // An empty `about` adds no element, as even an empty one would bring the column's gap with it.
    if (!about.empty()) column.add(ui::text(std::move(about)).text_size(13, 19).colour(theme.text_muted));
    if (below) column.add(*std::move(below));
    return entering(std::move(column), "attn-empty-" + std::to_string(generation), 0.26f, 0.2f, 8);
}

// Only the look is set here: the caller adds the click to the element that is returned.
Element pill_button(std::string id, std::string label, bool active, const Theme& theme) {
    return ui::text(std::move(label))
        .id(std::move(id))
        .padding(10, 5)
        .radius(ui::kRound)
        .rigid()
        .cursor(ui::Cursor::hand)
        .text_size(12, 17)
        .weight(active ? ui::Weight::medium : ui::Weight::normal)
        .colour(active ? theme.text : theme.text_muted)
        .fill(active ? theme.surface : ui::Colour{})
        .hover({.fill = theme.tint_soft, .text = theme.text});
}

// The selected one is filled with the background's colour, not with the surface's as in
// pill_button, because segmented_control already lies on the surface and it wouldn't stand out.
Element segment_button(std::string id, std::string label, bool selected, const Theme& theme) {
    return ui::text(std::move(label))
        .id(std::move(id))
        .padding(10, 4)
        .radius(ui::kRound)
        .cursor(ui::Cursor::hand)
        .text_size(12, 17)
        .weight(selected ? ui::Weight::medium : ui::Weight::normal)
        .colour(selected ? theme.text : theme.text_muted)
        .fill(selected ? theme.bg : ui::Colour{})
        .hover({.text = theme.text});
}

Element segmented_control(std::vector<Element> segments, const Theme& theme) {
    return ui::row()
        .gap(2)
        .padding(3)
        .rigid()
        .align(ui::Align::center)
        .radius(ui::kRound)
        .fill(theme.surface)
        .all(segments);
}

}  // namespace zelk::app
