/*
 * Shows what changed as a list of files that unfold into their diffs, with a head to commit or to
 * take the task's changes back. The state is kept in ReviewMemory: plan_rows lays out files and
 * diff lines as one flat plan, and the list asks list_row for single rows of it by index. diff_of
 * starts the reading of a diff, whose lines join the plan at a later draw. review_head also moves
 * a pending undo and the commit message on, so both depend on its being called.
 */
#include "app/review/review_tab.h"

#include <sys/stat.h>

#include <algorithm>

#include "app/chat/checkpoint_card.h"
#include "app/chat/tool_card.h"
#include "app/files/files_tab.h"
#include "app/panel/panel.h"
#include "app/parts/commands.h"
#include "app/parts/main_window.h"
#include "app/state/checkpoints/turn_checkpoints.h"
#include "app/state/composer.h"
#include "app/state/folder_state.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;
using Row = ReviewMemory::Row;

// Rows past this are replaced by one that tells how many are left: a diff of 430 rows shows 400
// and "30 more lines".
constexpr size_t kMostLines = 400;

// The list is cached in ReviewMemory, so asking again for each row costs a hash over the inputs,
// not a new list. The cache's files(), lines() and unlisted() are up to date only after this call.
const std::vector<ReviewEntry>& entries_of(MainWindow& window) {
    return window.memory.of<ReviewMemory>().entries.of(current_thread(std::as_const(window.app)),
                                                       window.app.git, current_folder(window.app));
}

std::string absolute(const std::string& folder, const std::string& path) {
    return path.starts_with('/') ? path : join_path(folder, path);
}

// Taking back.

std::optional<uint64_t> newest_turn(const ThreadState& thread) {
    for (auto turn = thread.checkpoints.rbegin(); turn != thread.checkpoints.rend(); ++turn)
        if (!turn->second.undone && !turn->second.changes.empty()) return turn->first;
    return std::nullopt;
}

// Takes one step in undoing the whole task and returns; calling it again goes on. With turns 3 and
// 5 it asks for 5, waits until that checkpoint is marked undone, then asks for 3, and forgets the
// undo when no turn is left.
void go_on_undoing(MainWindow& window) {
    auto& undoing = window.memory.of<ReviewMemory>().undoing;
    if (undoing.thread.empty()) return;
    const auto found = window.app.threads.find(undoing.thread);
    if (found == window.app.threads.end()) return void(undoing = {});
    ThreadState& thread = found->second;
    if (undoing.turn) {
        const auto state = thread.restore_states.find(*undoing.turn);
        if (state != thread.restore_states.end() && !std::holds_alternative<std::string>(state->second))
            return;
        const auto turn = thread.checkpoints.find(*undoing.turn);
        const bool is_done = turn != thread.checkpoints.end() && turn->second.undone;
        if (!is_done) {  // the person thought better of it, or it can't be done; that is told
            // No state at all ends the undo. A state that holds a string keeps it, so that
            // review_tab can go on showing the card of that turn.
            if (state == thread.restore_states.end()) undoing = {};
            return;
        }
    }
    undoing.turn = newest_turn(thread);
    if (undoing.turn)
        request_turn_restore(window.app, thread, *undoing.turn, RestoreMode::check);
    else
        undoing = {};
}

// The message to commit with.

// Each task has its own, which stays as long as what is typed there. A new one gets another name with its
// first prompt, and keeps what was written.
void show_message_of_task(MainWindow& window) {
    auto& memory = window.memory.of<ReviewMemory>();
    auto& field = memory.message.cell().value;
    const std::string task = std::exchange(memory.task, window.app.current_thread_id);
    const std::string before = std::exchange(memory.message_of, commit_draft(composer_draft(window.app)));
    if (before != memory.message_of) {
        // Another task, or the first one after none, brings its own stored draft into the field.
        // The same task under a new key takes the field's text along: it is emptied under the old
        // key and stored under the new.
        if (task.empty() || task != memory.task) {
            field.set_text(window.store->draft(memory.message_of));
        } else {
            window.store->save_draft(before, "");
            window.store->save_draft(memory.message_of, std::string(field.text()));
        }
    }
    // A changed count of commits ends the draft that commit() noted. The field is cleared only if
    // it still shows that draft, so a message begun for another task meanwhile stays.
    if (std::exchange(memory.commits, window.app.commits) == window.app.commits) return;
    window.store->save_draft(memory.committed, "");
    if (memory.committed == memory.message_of) field.clear();
}

// The head of the tab.

Element counts(const LineTotals& lines, const Theme& theme) {
    return line_counts(lines, theme).mono().text_size(11.5f, 18);
}

Element summary(MainWindow& window, Cx& cx, const std::vector<ReviewEntry>& entries) {
    const Theme& theme = cx.theme();
    const size_t files = window.memory.of<ReviewMemory>().entries.files();
    const LineTotals& all = window.memory.of<ReviewMemory>().entries.lines();
    const ReviewEntry* edited = nullptr;
    for (const ReviewEntry& entry : entries)
        if (entry.running) edited = &entry;
    Element line = ui::row().height(30).rigid().gap(8).align(ui::Align::center).text_size(12.5f, 18);
    if (edited) {
        line.add(ui::pulse(ui::icon("loading", 12, theme.text_secondary), "ed-spin", 0.35f, 0.9f));
        line.add(ui::pulse(ui::text(translate("Editing") + " " + printable(file_name(edited->path)))
                               .ellipsis()
                               .colour(theme.text_secondary),
                           "ed-live", 0.42f));
        // Takes the space that the text fills in the other case, so the line counts stay at the
        // far end.
        line.add(ui::row().fill_rest());
    } else {
        line.add(ui::text(translate_count(files, "1 file edited"_t, "{n} files edited"_t))
                     .fill_rest()
                     .weight(ui::Weight::medium)
                     .colour(theme.text_soft));
    }
    if (all.added + all.removed > 0) line.add(counts(all, theme));
    const ThreadState* thread = current_thread(std::as_const(window.app));
    // No button while the task runs or when no turn is left to take back. The click stores the
    // thread without a turn; go_on_undoing then picks the newest one and asks for it at once.
    if (thread && !thread->running && newest_turn(*thread))
        line.add(ui::text_button("rv-undo", translate("Undo"), false, theme)
                     .height(26)
                     .tooltip(translate("Takes back what this task did to files"))
                     .once()
                     .on_click(cx.listen([id = thread->id](MainWindow& in, Cx& now) {
                         in.memory.of<ReviewMemory>().undoing = {id, {}};
                         go_on_undoing(in);
                         now.notify();
                     })));
    return line;
}

void commit(MainWindow& window, Cx& cx) {
    const auto& message = window.memory.of<ReviewMemory>().message;
    if (trim(message->text()).empty()) take_focus(message->focus);
    // Noted before the commit, as the person may be at another task once it is through;
    // show_message_of_task then knows which draft to empty.
    window.memory.of<ReviewMemory>().committed = commit_draft(composer_draft(window.app));
    commit_changes(window.app, message->text());
    cx.notify();
}

Element commit_row(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    auto& memory = window.memory.of<ReviewMemory>();
    const bool ready = !trim(memory.message->text()).empty();
    return ui::row()
        .rigid()
        .gap(6)
        .align(ui::Align::center)
        .child(
            ui::text_field_box(ui::text_input(memory.message, cx).fill_rest(), theme).height(32).fill_rest())
        .child(ui::text_button("rv-commit", translate("Commit"), ready, theme)
                   .height(32)
                   .once()
                   .on_click(cx.listen(commit)));
}

// The files and their lines.

std::vector<DiffItem> edits_of(const ThreadState* thread, const std::string& folder,
                               const std::string& path) {
    std::vector<DiffItem> edits;
    if (thread)
        for (const TranscriptItem& item : thread->items)
            if (const auto* call = std::get_if<ToolCallItem>(&item))
                for (const DiffItem& diff : call->diffs)
                    if (relative_to(folder, diff.path) == path) edits.push_back(diff);
    return edits;
}

// Reads the file's changes when they aren't those that are known. Those show until then.
const ReviewMemory::Diff& diff_of(MainWindow& window, Cx& cx, const ReviewEntry& entry) {
    auto& memory = window.memory.of<ReviewMemory>();
    const std::string folder = current_folder(window.app);
    struct stat status{};
    // A file that can't be looked at, such as a deleted one, counts with time 0: its diff is read
    // all the same, and not again at each draw.
    if (::stat(absolute(folder, entry.path).c_str(), &status) != 0) status = {};
    // The key of what the diff was read from. Folder "/p", a file changed at 12 s and 5 ns, 3
    // lines added, 1 removed, no commit and 2 refreshes give "/p|12|5|3|1|0|2"; if any part
    // differs, the diff is read anew.
    std::string of = folder;
    for (uint64_t part :
         {static_cast<uint64_t>(status.st_mtim.tv_sec), static_cast<uint64_t>(status.st_mtim.tv_nsec),
          entry.added, entry.removed, window.app.commits, memory.refreshed})
        of.append("|").append(std::to_string(part));
    ReviewMemory::Diff& diff = memory.diffs[entry.path];
    // The key is stored before the reading ends, so draws in between find it equal and don't start
    // another.
    if (std::exchange(diff.of, of) == of) return diff;
    // The reading function has only copies of folder, path and edits and leaves the window alone.
    // The second function stores the rows and looks its Diff up again by path.
    diff.reading = cx.run([folder, path = entry.path,
                           edits = edits_of(current_thread(std::as_const(window.app)), folder, entry.path)](
                              const Cancel& stop) { return read_file_diff(folder, path, edits, stop); },
                          [path = entry.path](MainWindow& in, Cx& now, std::vector<ShownDiffRow> rows) {
                              ReviewMemory::Diff& read = in.memory.of<ReviewMemory>().diffs[path];
                              read.rows = std::move(rows);
                              read.read = true;
                              now.notify();
                          });
    return diff;
}

// Builds the flat plan and tells memory.rows which part of it changed. It must run before the list
// is drawn, as list_row finds its row in memory.plan by index. The plan holds places, not texts:
// list_row fetches those when it draws.
void plan_rows(MainWindow& window, Cx& cx, const std::vector<ReviewEntry>& entries) {
    auto& memory = window.memory.of<ReviewMemory>();
    std::vector<Row> plan;
    for (size_t i = 0; i < entries.size(); ++i) {
        // The index alone would not tell a file from another that took its place, so the hash of
        // the path goes along in each of its rows.
        const size_t of = std::hash<std::string>()(entries[i].path);
        plan.push_back({Row::file, i, 0, of});
        if (!memory.expanded.contains(entries[i].path)) continue;
        const ReviewMemory::Diff& diff = diff_of(window, cx, entries[i]);
        // Until the first reading ends nothing is known, so it would be too early for "No textual
        // changes".
        if (!diff.read) continue;
        for (size_t line = 0; line < std::min(diff.rows.size(), kMostLines); ++line)
            plan.push_back({Row::line, i, line, of});
        if (diff.rows.size() > kMostLines) plan.push_back({Row::more, i, 0, of});
        if (diff.rows.empty()) plan.push_back({Row::none, i, 0, of});
    }
    if (const size_t unlisted = memory.entries.unlisted(); unlisted > 0)
        plan.push_back({Row::unlisted, 0, unlisted, 0});
    const auto [old_end, new_end] = std::ranges::mismatch(memory.plan, plan);
    const auto same = static_cast<size_t>(new_end - plan.begin());
    size_t behind = 0;
    // Like rows at the end count only as far as they don't overlap those at the start. From A A to
    // A A A, same is 2 and behind must stay 0; with 2 there as well, the replaced range would end
    // before it begins.
    while (behind < std::min(memory.plan.size(), plan.size()) - same &&
           memory.plan[memory.plan.size() - 1 - behind] == plan[plan.size() - 1 - behind])
        ++behind;
    // From A B C to A x y B C, same is 1 and behind 2: the empty range from 1 to 1 becomes 2 new
    // rows, and the others stay. With equal plans same is the full length and nothing is replaced.
    if (same < std::max(memory.plan.size(), plan.size()))
        memory.rows.replace(same, memory.plan.size() - behind, plan.size() - behind - same);
    memory.plan = std::move(plan);
}

Element file_row(const ReviewMemory& memory, Cx& cx, const ReviewEntry& entry, size_t place,
                 const std::string& folder) {
    const Theme& theme = cx.theme();
    const bool open = memory.expanded.contains(entry.path);
    // Searching from the last but one character finds "sub/" in "a/sub/"; from the end the name
    // would be empty. Without a slash npos + 1 is 0, and the whole path is the name.
    const size_t name = entry.path.rfind('/', entry.path.size() - 2) + 1;  // a repository ends with a slash
    const std::string group = "rfg-" + std::to_string(place);
    ui::Text title{.text = printable(std::string_view(entry.path).substr(name))};
    if (entry.deleted) title.runs.push_back({.begin = 0, .end = title.text.size(), .strike = true});
    Element row = ui::row()
                      .id("rfh", place)
                      .group(group)
                      .height(30)
                      .margin(ui::Edges{8, 0, 8, 0})
                      .padding(8, 0)
                      .gap(7)
                      .align(ui::Align::center)
                      .radius(8)
                      .cursor(ui::Cursor::hand)
                      .text_size(12.5f, 18)
                      .hover({.fill = theme.tint_faint})
                      .tooltip(printable(entry.path))
                      .on_click(cx.listen([path = entry.path](MainWindow& in, Cx& now) {
                          auto& review = in.memory.of<ReviewMemory>();
                          // erase gives 0 if the file was folded, and then it unfolds. As this is
                          // kept by path, a file stays open when its place in the list changes.
                          if (review.expanded.erase(path) == 0) review.expanded.insert(path);
                          now.notify();
                      }));
    if (entry.running)
        row.add(ui::pulse(ui::icon("loading", 12, theme.text_secondary), "rfs-" + std::to_string(place),
                          0.35f, 0.9f));
    else
        row.add(ui::icon(open ? "chevron-down" : "chevron-right", 11, theme.text_faint));
    row.add(ui::text(std::move(title))
                .ellipsis()
                .shrink(1)
                .weight(open ? ui::Weight::medium : ui::Weight::normal)
                .colour(entry.failed    ? theme.red
                        : entry.deleted ? theme.text_muted
                        : open          ? theme.accent
                                        : theme.text));
    row.add(ui::text(printable(std::string_view(entry.path).substr(0, name > 0 ? name - 1 : 0)))
                .ellipsis()
                .fill_rest()
                .text_size(11.5f, 18)
                .colour(theme.text_faint));
    // A deleted file has nothing to open. For others the button is there but see-through until the
    // pointer is over the row, so nothing moves when it appears.
    if (!entry.deleted)
        row.add(ui::row()
                    .id("rfv", place)
                    .height(20)
                    .rigid()
                    .padding(7, 0)
                    .align(ui::Align::center)
                    .radius(6)
                    .text_size(11.5f)
                    .colour(theme.text_soft)
                    .fill(theme.tint_soft)
                    .opacity(0)
                    .group_hover(group, {.opacity = 1})
                    .hover({.fill = theme.tint_strong})
                    .child(ui::text(translate("Open")))
                    .on_click(cx.listen([path = absolute(folder, entry.path)](MainWindow& in, Cx& now,
                                                                              ui::PointerEvent& event) {
                        // The button lies in the row, whose own click would fold or unfold the
                        // file too.
                        event.stop();
                        open_in_panel(in, now, path);
                    })));
    if (entry.added + entry.removed > 0)
        row.add(counts({.added = entry.added, .removed = entry.removed}, theme));
    return row;
}

Element line_row(const ShownDiffRow& row, const Theme& theme) {
    const bool added = row.sign == '+', removed = row.sign == '-';
    if (row.sign == '@' && row.code.text.empty()) return ui::row().height(8);
    Element line = ui::row().height(18).padding(ui::Edges{8, 0, 0, 0}).clip().mono().text_size(11.5f, 18);
    // Number 34, margin 8, sign 8 and margin 6 make 56, so a heading begins where the code does.
    // With the line's own 8 that is the 64 of note_row.
    if (row.sign == '@')
        return std::move(line).child(
            ui::text(row.code.text).padding(ui::Edges{56, 0, 0, 0}).ellipsis().colour(theme.text_faint));
    if (added || removed) line = std::move(line).fill((added ? theme.green() : theme.red).faded(0.13f));
    return std::move(line)
        .child(ui::text({.text = row.line > 0 ? std::to_string(row.line) : "", .align = ui::Align::end})
                   .width(34)
                   .rigid()
                   .colour(theme.text_faint))
        .child(ui::text(added     ? "+"
                        : removed ? "-"
                                  : " ")
                   .width(8)
                   .margin(ui::Edges{8, 0, 6, 0})
                   .rigid()
                   .colour(added ? theme.green() : theme.red))
        .child(code_line(row.code, theme).rigid().colour(theme.text_soft));
}

Element note_row(std::string words, const Theme& theme) {
    return ui::text(std::move(words))
        .padding(ui::Edges{64, 5, 16, 9})
        .text_size(12, 18)
        .colour(theme.text_muted);
}

Element list_row(MainWindow& window, Cx& cx, size_t i) {
    const Theme& theme = cx.theme();
    auto& memory = window.memory.of<ReviewMemory>();
    const Row& row = memory.plan[i];
    // Row::unlisted has entry 0 only as a filler, yet it has to exist: review_tab draws no list
    // without entries. The index fits as long as the entries are those that plan_rows saw.
    const ReviewEntry& entry = entries_of(window)[row.entry];
    switch (row.kind) {
        case Row::file: return file_row(memory, cx, entry, row.entry, current_folder(window.app));
        case Row::none: return note_row(translate("No textual changes"), theme);
        case Row::line: return line_row(memory.diffs[entry.path].rows[row.line_number], theme);
        case Row::unlisted:
            return note_row(translate("and {n} more", {{"n", std::to_string(row.line_number)}}), theme);
        case Row::more: break;
    }
    const size_t more = memory.diffs[entry.path].rows.size() - kMostLines;
    return note_row(translate("{n} more lines", {{"n", std::to_string(more)}}), theme);
}

}  // namespace

TabHead review_head(MainWindow& window, Cx&, std::string_view) {
    go_on_undoing(window);
    show_message_of_task(window);
    // Has to come first, as it brings unlisted() up to date for the next line.
    const size_t listed = entries_of(window).size();
    return {translate("Review"), "tab-review", listed + window.memory.of<ReviewMemory>().entries.unlisted()};
}

void refresh_review(MainWindow& window, Cx&, std::string_view) {
    // This number is part of the key in diff_of, so unfolded diffs are read anew when they are
    // next planned.
    ++window.memory.of<ReviewMemory>().refreshed;
}

void show_changes(MainWindow& window, Cx& cx) { show_panel_tab(window, cx, {"review", {}}); }

void connect_review(MainWindow& window, Cx& cx) {
    const auto& message = window.memory.of<ReviewMemory>().message;
    window.subscriptions.push_back(
        cx.subscribe<ui::TextChanged>(message, [](MainWindow& in, Cx& now, const ui::TextChanged&) {
            const auto& memory = in.memory.of<ReviewMemory>();
            in.store->save_draft(memory.message_of, std::string(memory.message->text()));
            // What the last commit led to goes away as soon as the message changes.
            in.app.commit_status = {};
            now.notify();
        }));
    window.subscriptions.push_back(cx.subscribe<ui::Submitted>(
        message, [](MainWindow& in, Cx& now, const ui::Submitted&) { commit(in, now); }));
}

Element review_tab(MainWindow& window, Cx& cx, std::string_view) {
    const Theme& theme = cx.theme();
    const App& app = window.app;
    auto& memory = window.memory.of<ReviewMemory>();
    const std::vector<ReviewEntry>& entries = entries_of(window);
    Element tab = ui::column().id("review").fill_rest();
    Element head = ui::column().rigid().gap(6).padding(ui::Edges{16, 0, 16, 8});
    if (!entries.empty()) head.add(summary(window, cx, entries));
    // git's list decides here, not the entries: a task can have edited files where git lists none,
    // and then there is no row to commit with.
    if (!app.git.files.empty()) head.add(commit_row(window, cx));
    if (!app.commit_status.text.empty())
        head.add(ui::text(printable(app.commit_status.text, Keep::lines))
                     .id("commit-status")
                     .text_size(12, 17)
                     .colour(app.commit_status.failed ? theme.red : theme.text_secondary));
    const auto thread = app.threads.find(memory.undoing.thread);
    if (thread != app.threads.end() && memory.undoing.turn &&
        has_checkpoint_card(thread->second, *memory.undoing.turn))
        head.add(checkpoint_card(window, cx, thread->second, *memory.undoing.turn, "rv-"));
    // An empty head would still take up room with its padding.
    if (!head.children.empty()) tab.add(std::move(head));
    if (entries.empty())
        return std::move(tab).child(
            empty_tab("rv-empty", "tab-review", translate("No files edited yet"), theme));
    plan_rows(window, cx, entries);
    return std::move(tab).child(
        ui::rows(memory.rows, [&window, cx](size_t i) mutable { return list_row(window, cx, i); })
            .id("right-files")
            .fill_rest()
            .padding(ui::Edges{0, 0, 0, 16}));
}

}  // namespace zelk::app
