/*
 * Draws the list of memories and carries out what a person does to them: add, edit, delete with
 * undo, switch on or off, search. State that outlives a drawing lies in the window's
 * MemoryPageMemory; a View is built from it for one drawing and thrown away. Clicks and submitted
 * inputs lead to free functions that write to the database and pass the result to finish. That
 * notes the change, which raises memory_changes, so the next drawing makes read_memories load the
 * list again. The inputs react only once connect_page has run, which memory_view sees to.
 */
#include "app/memory/memory_page.h"

#include <algorithm>
#include <optional>

#include "app/memory/memory_list.h"
#include "app/parts/blocks.h"
#include "app/parts/main_window.h"
#include "app/parts/outcome.h"
#include "app/state/backstage.h"
#include "app/state/changed_memories.h"
#include "app/state/projects.h"
#include "background/notes/relevant_memories.h"
#include "base/error_words.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "ui/input/text_input.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using background::Database, background::MemoryRecord;
using ui::Element, ui::Theme;

constexpr auto kUndoLasts = std::chrono::seconds(12);
// Compared with the number in scope before searching, so typing a query can't make the field
// vanish. With 8 there is no field.
constexpr size_t kSearchedFrom = 9;
constexpr size_t kMostShown = 2000;  // characters of one; the editor has them all

// The inputs live here because they must keep their text from one drawing to the next.
struct MemoryPageMemory {
    MemoryScope scope = MemoryScope::ThisProject;
    ui::Entity<ui::TextInput> search = ui::make_text_input({.placeholder = "Search memories"_t});
    ui::Entity<ui::TextInput> add = ui::make_text_input({.placeholder = "Add something to remember"_t});
    ui::Entity<ui::TextInput> editor =
        ui::make_text_input({.placeholder = "What should Zelk remember?"_t, .many_lines = true});
    // Id of the memory whose row the editor replaces; none while nothing is edited. One editor
    // serves them all.
    std::optional<int64_t> editing;
    std::string error;  // in the person's language
    // The whole record, for undo to put back. Holds the last deletion only, until undo_ends fires.
    std::optional<MemoryRecord> deleted;
    uint64_t deletions = 0;
    ui::Task undo_ends;

    // As last read, and after which changes.
    std::vector<MemoryRecord> memories;
    // No real pair of counters starts like this, so the first drawing loads the list.
    std::pair<uint64_t, uint64_t> read_after{UINT64_MAX, 0};
    bool connected = false;
};

MemoryPageMemory& memory_of(MainWindow& window) { return window.memory.of<MemoryPageMemory>(); }

std::string current_project(const MainWindow& window) {
    const ThreadState* thread = current_thread(window.app);
    return background::project_of_folder(window.store->pref("worktrees"),
                                         thread ? thread->folder : window.app.working_folder);
}

// Called for each drawing, but goes to the database only if memory_changes or settings_changes
// differs from the last time. A failed read keeps the old list and sets the error; as the counters
// are stored by then, it isn't tried again until the next change.
const std::vector<MemoryRecord>& read_memories(MainWindow& window) {
    MemoryPageMemory& page = memory_of(window);
    const Backstage* backstage = window.app.backstage.get();  // none where only a picture is wanted
    const std::pair changes(backstage ? backstage->memory_changes : 0, window.app.settings_changes);
    if (std::exchange(page.read_after, changes) == changes) return page.memories;
    if (auto read = window.store->in_database(background::load_memories))
        page.memories = *std::move(read);
    else
        page.error = translated_notice(read.error());
    return page.memories;
}

// What came of a change. What could not be done leaves all as it was.
bool finish(MainWindow& window, Cx& cx, const Result<void>& done) {
    MemoryPageMemory& page = memory_of(window);
    page.error = done ? "" : outcome_sentence(done.error());
    if (done) {
        // Only after a success. The second call marks the threads, so that they compare their
        // prompt again, and raises the counter that makes read_memories reload.
        window.store->in_database(background::count_memory_edit);
        note_memory_changed(window.app);
    }
    cx.notify();
    return done.has_value();
}

void add_memory_from_page(MainWindow& window, Cx& cx) {
    MemoryPageMemory& page = memory_of(window);
    const std::string content(trim_white_space(page.add->text()));
    if (content.empty()) return;
    // Only AllProjects makes a global one. page.scope can still be OtherProjects while the view
    // has fallen back to this project, and then the memory is added for the project.
    const bool global = page.scope == MemoryScope::AllProjects;
    const std::string project = current_project(window);
    const auto added = window.store->in_database([&](Database& database) {
        return background::add_memory(database, {.scope = global ? "global" : "project",
                                                 .folder = project,
                                                 .category = "note",
                                                 .content = content,
                                                 .tags = ""});
    });
    // After a failure the text stays in the field, to be sent again.
    if (!finish(window, cx, added ? Result<void>() : std::unexpected(added.error()))) return;
    page.add.cell().value.clear();
    // Without a project there is no chip for ThisProject, so the page goes to AllProjects.
    page.scope = global || project.empty() ? MemoryScope::AllProjects : MemoryScope::ThisProject;
}

void save_memory_edit(MainWindow& window, Cx& cx) {
    MemoryPageMemory& page = memory_of(window);
    if (!page.editing) return;
    const auto saved = window.store->in_database([&](Database& database) {
        return background::update_memory(database, *page.editing, page.editor->text());
    });
    // A failed save leaves the editor open with the text in it.
    if (finish(window, cx, saved)) page.editing.reset();
}

void start_memory_edit(MainWindow& window, Cx& cx, const MemoryRecord& memory) {
    MemoryPageMemory& page = memory_of(window);
    page.editing = memory.id;
    page.error.clear();
    // The editor is shared, so starting on another row replaces whatever was typed for the first.
    page.editor.cell().value.set_text(memory.content);
    if (auto on = cx.window()) on->focus(page.editor->focus);
    cx.notify();
}

// Deletes at once and keeps a copy to restore, rather than putting the deletion off. If the window
// goes within the 12 seconds, the memory stays deleted.
void delete_memory_with_undo(MainWindow& window, Cx& cx, const MemoryRecord& memory) {
    const auto deleted = window.store->in_database(
        [&](Database& database) { return background::delete_memory(database, memory.id); });
    if (!finish(window, cx, deleted)) return;
    MemoryPageMemory& page = memory_of(window);
    page.deleted = memory;
    ++page.deletions;
    // A second deletion within that time replaces both the record and the timer, so only the later
    // one can be undone.
    page.undo_ends = cx.after(kUndoLasts, [](MainWindow& in, Cx& now) {
        memory_of(in).deleted.reset();
        now.notify();
    });
}

void undo_memory_delete(MainWindow& window, Cx& cx) {
    // Taken out first, so a second click finds nothing and the bar is gone in the next drawing.
    const auto memory = std::exchange(memory_of(window).deleted, std::nullopt);
    if (!memory) return;
    finish(window, cx, window.store->in_database([&](Database& database) {
        return background::restore_deleted_memory(database, *memory);
    }));
}

void connect_page(MainWindow& window, Cx& cx) {
    MemoryPageMemory& page = memory_of(window);
    // Reached on each drawing but connects once. Otherwise every drawing would add subscriptions,
    // and one submitted text would run its handler many times over.
    if (std::exchange(page.connected, true)) return;
    auto keep = [&](ui::Subscription subscription) {
        window.subscriptions.push_back(std::move(subscription));
    };
    keep(cx.subscribe<ui::Submitted>(
        page.add, [](MainWindow& in, Cx& now, const ui::Submitted&) { add_memory_from_page(in, now); }));
    keep(cx.subscribe<ui::Submitted>(
        page.editor, [](MainWindow& in, Cx& now, const ui::Submitted&) { save_memory_edit(in, now); }));
    // Typing redraws the page: the Add button depends on whether there is text, and the list on
    // the query.
    for (const auto* input : {&page.add, &page.editor, &page.search})
        keep(cx.observe(*input, [](MainWindow&, Cx& now) { now.notify(); }));
}

std::string learned(const MemoryRecord& memory) {
    // Clamped before the cast: -1 would turn into 18446744073709551615, a time far in the future.
    const std::string age = relative_age(static_cast<uint64_t>(std::max<int64_t>(memory.created_ms, 0)));
    return age.empty() || age == translate("now") ? translate("Learned just now")
                                                  : translate("Learned {when} ago", {{"when", age}});
}

// One page as it is drawn.
class View {
public:
    // Members are set in the order they are declared at the end of the class. count needs
    // memories_ and project_, so others_ must stay below both.
    View(MainWindow& window, Cx& cx, bool other_projects)
        : window_(window),
          cx_(cx),
          theme_(cx.theme()),
          page_(memory_of(window)),
          memories_(read_memories(window)),
          project_(current_project(window)),
          others_(other_projects ? count(MemoryScope::OtherProjects) : 0) {
        scope_ = page_.scope;
        // Falls back in two steps: from OtherProjects with none there to ThisProject, and from
        // that without a project to AllProjects. page_.scope is left alone, so the choice comes
        // back once it can be shown.
        if (scope_ == MemoryScope::OtherProjects && others_ == 0) scope_ = MemoryScope::ThisProject;
        if (scope_ == MemoryScope::ThisProject && project_.empty()) scope_ = MemoryScope::AllProjects;
    }

    Element draw() {
        Element all = ui::column().gap(10);
        all.add(chips());
        if (!window_.store->flag("memory_enabled")) all.add(off_notice());
        if (scope_ != MemoryScope::OtherProjects) all.add(add_row());
        if (!page_.error.empty()) all.add(ui::text(page_.error).text_size(12.5f, 18).colour(theme_.red));
        if (page_.deleted) all.add(undo_bar());
        const size_t in_scope = count(scope_);
        const bool searched = in_scope >= kSearchedFrom;
        if (searched) all.add(search_field());
        // A query typed while there were 9 or more stays in the input, but must not hide anything
        // once the field is gone.
        const std::vector<MemoryRecord> shown =
            filter_memories(memories_, scope_, project_, searched ? page_.search->text() : "");
        if (shown.empty()) {
            all.add(empty_text(in_scope));
            return all;
        }
        Element list = ui::column();
        // An empty editing equals no id, so all are plain rows then. A query that excludes the
        // edited memory hides its editor while the edit stays open.
        for (const MemoryRecord& memory : shown)
            list.add(page_.editing == memory.id ? editor() : row(memory));
        all.add(std::move(list));
        add_footer(all);
        return all;
    }

private:
    size_t count(MemoryScope scope) const {
        return static_cast<size_t>(std::ranges::count_if(
            memories_, [&](const MemoryRecord& memory) { return is_in_scope(memory, scope, project_); }));
    }

    Element chips() {
        Element chips = ui::row().wrap().gap(2);
        // The places 0, 1 and 2 are fixed, so a chip keeps its id when another is absent.
        if (!project_.empty()) {
            const std::string name = project_display_name(*window_.store, project_);
            chips.add(chip(0, MemoryScope::ThisProject, name.empty() ? translate("This project") : name));
        }
        chips.add(chip(1, MemoryScope::AllProjects, translate("All projects")));
        if (others_ > 0) chips.add(chip(2, MemoryScope::OtherProjects, translate("Other projects")));
        return chips;
    }

    Element chip(size_t place, MemoryScope scope, std::string label) {
        const bool chosen = scope == scope_;
        Element chip = ui::row()
                           .id("mem-scope", place)
                           .height(28)
                           .max_width(260)
                           .padding(10, 0)
                           .gap(6)
                           .align(ui::Align::center)
                           .radius(ui::kRound)
                           .cursor(ui::Cursor::hand)
                           .text_size(12.5f)
                           .weight(ui::Weight::medium)
                           .colour(chosen ? theme_.text : theme_.text_muted);
        if (chosen)
            chip = std::move(chip).fill(theme_.tint_soft);
        else
            chip = std::move(chip).hover({.fill = theme_.surface_raised, .text = theme_.text});
        return std::move(chip)
            .child(ui::text(std::move(label)).ellipsis())
            .child(ui::text(std::to_string(count(scope))).rigid().colour(theme_.text_muted))
            .on_click(cx_.listen([scope](MainWindow& in, Cx& now) {
                MemoryPageMemory& page = memory_of(in);
                page.scope = scope;
                // An open edit and an old error belong to the list that is being left.
                page.editing.reset();
                page.error.clear();
                now.notify();
            }));
    }

    Element off_notice() {
        return ui::row()
            .gap(10)
            .align(ui::Align::center)
            .child(ui::text(translate("Memory is off, so tasks don't get these."))
                       .fill_rest()
                       .text_size(12.5f, 18)
                       .colour(theme_.text_secondary))
            .child(ui::text_button("mem-turn-on", translate("Turn on"), false, theme_)
                       .on_click(cx_.listen([](MainWindow& in, Cx& now) {
                           // Goes through finish like a change to a memory, so the threads are
                           // marked here too.
                           finish(in, now, in.store->set_flag("memory_enabled", true));
                       })));
    }

    Element add_row() {
        // Only passed on to the button: the click stays connected, and add_memory_from_page checks
        // the text itself.
        const bool ready = !trim_white_space(page_.add->text()).empty();
        return ui::row()
            .gap(8)
            .align(ui::Align::center)
            .child(ui::text_field_box(ui::text_input(page_.add, cx_), theme_).id("mem-field").fill_rest())
            .child(ui::text_button("mem-add", translate("Add"), ready, theme_)
                       .on_click(cx_.listen(add_memory_from_page)));
    }

    Element undo_bar() {
        const std::string& content = page_.deleted->content;
        // Only the first line, as the bar is one line high: “a\r\nb” gives “a”. Without a line
        // break find gives npos and substr takes it all.
        const std::string first(trim(std::string_view(content).substr(0, content.find('\n')), "\r"));
        Element bar = ui::row()
                          .height(36)
                          .padding(ui::Edges{14, 0, 4, 0})
                          .gap(8)
                          .align(ui::Align::center)
                          .radius(14)
                          .fill(theme_.surface_raised)
                          .child(ui::text(translate("Deleted “{text}”", {{"text", first}}))
                                     .fill_rest()
                                     .ellipsis()
                                     .text_size(12.5f)
                                     .colour(theme_.text_secondary))
                          .child(ui::text_button("mem-undo", translate("Undo"), false, theme_)
                                     .height(28)
                                     .on_click(cx_.listen(undo_memory_delete)));
        // The number makes a new name for each deletion, so a second bar doesn't pass for the
        // first one, already faded in.
        return ui::fade_in(std::move(bar), "mem-undo-" + std::to_string(page_.deletions), 4);
    }

    Element search_field() {
        return ui::text_field_box(ui::row()
                                      .fill_rest()
                                      .gap(8)
                                      .align(ui::Align::center)
                                      .child(ui::text_input(page_.search, cx_))
                                      .child(ui::icon("search", 13, theme_.text_muted)),
                                  theme_)
            .id("mem-search");
    }

    // in_scope above zero means that the query hid everything. OtherProjects doesn't get here with
    // zero, as the constructor falls back then, so the last text is for AllProjects.
    Element empty_text(size_t in_scope) {
        return ui::text(
                   translate(in_scope > 0 ? "No memories match."_t
                             : scope_ == MemoryScope::ThisProject
                                 ? "Nothing learned about this project yet. Zelk adds notes here as you "
                                   "work, and you can add your own."_t
                                 : "Nothing here yet. Notes added here go with tasks in every project."_t))
            .text_size(13, 20)
            .colour(theme_.text_muted)
            .padding(0, 14);
    }

    // Built from the back: the age, then the project's name before it, then “Off” before both, as
    // in “Off · name · Learned just now”.
    std::string subtitle(const MemoryRecord& memory) const {
        std::string words = learned(memory);
        if (scope_ == MemoryScope::OtherProjects)
            words = project_display_name(*window_.store, memory.project_path) + " · " + words;
        return memory.enabled ? words : translate("Off") + " · " + words;
    }

    // The handlers hold their own copies: the list may be loaded again before a click, and
    // references into it would then dangle.
    Element row(const MemoryRecord& memory) {
        const size_t id = static_cast<size_t>(memory.id);
        // Cut for drawing only. The click passes the uncut record, so editing a longer one doesn't
        // lose its end.
        std::string content = cut_end(memory.content, kMostShown, "…");
        return ui::row()
            .id("mem-row", id)
            .padding(0, 9)
            .gap(8)
            .child(ui::column()
                       .id("mem-text", id)
                       .fill_rest()
                       .gap(3)
                       .cursor(ui::Cursor::hand)
                       .child(ui::text(std::move(content))
                                  .text_size(13, 19)
                                  .colour(memory.enabled ? theme_.text : theme_.text_muted))
                       .child(ui::text(subtitle(memory)).text_size(11.5f, 16).colour(theme_.text_muted))
                       .on_click(cx_.listen(
                           [memory](MainWindow& in, Cx& now) { start_memory_edit(in, now, memory); })))
            .child(ui::row()
                       .id("mem-del", id)
                       .size(24, 24)
                       .rigid()
                       .centred()
                       .radius(9)
                       .cursor(ui::Cursor::hand)
                       .hover({.fill = theme_.tint_soft})
                       .tooltip(translate("Delete"))
                       .child(ui::icon("trash", 14, theme_.text_secondary))
                       .on_click(cx_.listen(
                           [memory](MainWindow& in, Cx& now) { delete_memory_with_undo(in, now, memory); })))
            .child(ui::column()
                       .padding(ui::Edges{0, 2, 0, 0})
                       .rigid()
                       .child(ui::toggle_switch("mem-on/" + std::to_string(memory.id), memory.enabled, theme_)
                                  .on_click(cx_.listen(
                                      [id = memory.id, on = memory.enabled](MainWindow& in, Cx& now) {
                                          // Sets the opposite of what was drawn, not of what is
                                          // stored by then: two clicks on the same drawing ask for
                                          // the same state.
                                          finish(in, now, in.store->in_database([&](Database& database) {
                                              return background::set_memory_enabled(database, id, !on);
                                          }));
                                      }))));
    }

    Element editor() {
        auto leave = cx_.listen([](MainWindow& in, Cx& now) {
            memory_of(in).editing.reset();
            now.notify();
        });
        return ui::column()
            .padding(0, 8)
            .gap(8)
            .on_key_first(cx_.listen([](MainWindow& in, Cx& now, ui::KeyEvent& event) {
                // Other keys pass through untouched. Escape ends here and, like Cancel, drops the
                // edit without writing.
                if (event.key != "escape") return;
                memory_of(in).editing.reset();
                event.stop();
                now.notify();
            }))
            .child(ui::column()
                       .padding(14, 8)
                       .radius(14)
                       .fill(theme_.surface)
                       .child(ui::text_input(page_.editor, cx_)))
            .child(ui::row()
                       .gap(6)
                       .child(ui::text_button("mem-save", translate("Save"), true, theme_)
                                  .on_click(cx_.listen(save_memory_edit)))
                       .child(ui::text_button("mem-cancel", translate("Cancel"), false, theme_)
                                  .on_click(std::move(leave))));
    }

    void add_footer(Element& all) {
        if (scope_ == MemoryScope::OtherProjects) return;
        // Compares what a new task is given with what it could be given. Both counts take in
        // global and project memories, so they can differ from the number on the chosen chip. If
        // 12 of 40 get picked the line appears; if all 40 do, it doesn't.
        const size_t sent =
            background::select_relevant_memories(memories_, project_, "", background::kMemoriesOfATask)
                .size();
        const auto on = static_cast<size_t>(std::ranges::count_if(memories_, [&](const MemoryRecord& memory) {
            return memory.enabled && background::is_visible_from(memory, project_);
        }));
        if (sent >= on) return;
        all.add(
            ui::text(translate("Each task starts with {sent} of these {on}. Zelk searches the rest when it "
                               "needs them.",
                               {{"sent", std::to_string(sent)}, {"on", std::to_string(on)}}))
                .text_size(12, 18)
                .colour(theme_.text_muted));
    }

    MainWindow& window_;
    Cx& cx_;
    const Theme& theme_;
    MemoryPageMemory& page_;
    // A View must not be kept: this refers into page_, whose list the next load replaces.
    const std::vector<MemoryRecord>& memories_;
    const std::string project_;
    const size_t others_;
    MemoryScope scope_;
};

}  // namespace

// With other_projects false their chip is missing, and a scope of OtherProjects chosen elsewhere
// falls back.
Element memory_view(MainWindow& window, Cx& cx, bool other_projects) {
    connect_page(window, cx);
    return View(window, cx, other_projects).draw();
}

Element memory_page(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    std::vector<Element> rows;
    // This change doesn't pass through finish, so the threads have to be marked here.
    rows.push_back(switch_row(window, cx, {.key = "memory_enabled"}, "mem-master",
                              [](MainWindow& in, bool) { note_memory_changed(in.app); }));
    return ui::column()
        .child(settings_header(
            "Memory"_t, "What Zelk has learned, kept on this device. Keys and tokens are never saved."_t,
            theme))
        .child(settings_section("Memory settings"_t, std::move(rows), theme))
        .child(ui::column().padding(ui::Edges{0, 4, 0, 0}).child(memory_view(window, cx, true)));
}

}  // namespace zelk::app
