/*
 * Draws the card under a turn that tells which files it changed and offers to undo or redo that.
 * The record of the turn says what changed and whether it is undone, and a separate restore state,
 * if there is one, says what came of the last request: still running, files in conflict, or a
 * message. A click sends a request and the card is built anew from the record and state at the
 * next drawing. The last turn's button shares one focus handle with go_to_undo, which is how the
 * keyboard reaches it.
 */
#include "app/chat/checkpoint_card.h"

#include <algorithm>
#include <utility>
#include <variant>

#include "app/chat/chat_memory.h"
#include "app/chat/rows.h"
#include "app/state/checkpoints/turn_checkpoints.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element;

// Of file rows in an open card; the rest is given as a number.
constexpr size_t kMostRows = 50;

Phrase words_of(CaptureProblem why) {
    switch (why) {
        case CaptureProblem::no_git: return "Undo needs Git, which is not installed."_t;
        case CaptureProblem::home_folder:
            return "Undo is not available in this folder. Open a project folder to use it."_t;
        case CaptureProblem::too_large: return "This folder has too many files to save for Undo."_t;
        case CaptureProblem::slow: return "Undo was still preparing when this turn started."_t;
        // Leaves the switch for the general sentence below, which also serves any value without a
        // case. With no default here, a compiler can warn when a new problem is added.
        case CaptureProblem::failed: break;
    }
    return "Files could not be saved for Undo."_t;
}

// Made for a single build and full of references into the window and the thread. Click handlers
// outlive it, so they must capture copies of the thread's id and the turn's number, never `this`.
class Card {
public:
    // `place` tells apart cards of the same turn that stand in different spots: with "" , thread
    // "t1" and turn 4 the key is "t1-4", and another place puts its own text before that. The last
    // card is the one with the highest number, the map being sorted, and only in the unnamed
    // place. The thread must have at least one checkpoint.
    Card(MainWindow& window, Cx& cx, const ThreadState& thread, const CheckpointRecord& record, uint64_t ord,
         std::string_view place)
        : window_(window),
          cx_(cx),
          theme_(cx.theme()),
          record_(record),
          thread_(thread.id),
          ord_(ord),
          key_(std::string(place) + thread.id + "-" + std::to_string(ord)),
          is_last_(place.empty() && ord == thread.checkpoints.rbegin()->first) {
        // A turn that nobody tried to undo has no entry, and the pointer stays null.
        const auto found = thread.restore_states.find(ord);
        if (found != thread.restore_states.end()) state_ = &found->second;
    }

    // Each part appears on its own condition, so a turn without changes can still have notes.
    // Whatever can be drawn here must also be known to has_checkpoint_card, or it won't be asked
    // for.
    Element build() {
        Element all = ui::column().gap(6);
        if (!record_.changes.empty()) {
            all.add(header());
            if (window_.memory.of<ChatMemory>().is_open("cp-" + key_)) all.add(details());
        }
        auto note = [&](std::string words) {
            all.add(ui::text(std::move(words)).text_size(12.5f, 19).colour(theme_.text_muted));
        };
        // Once the turn is undone, this warning has come too late to help and is left out.
        if (!record_.undone && record_.skipped > 0)
            note(translate_count(record_.skipped, "1 large file also changed and cannot be undone."_t,
                                 "{n} large files also changed and cannot be undone."_t));
        if (record_.why) note(translate(words_of(*record_.why)));
        // A message from the last request goes before the count, which is worked out from the
        // record alone: 5 changes of which 3 are undone give "2 files kept."
        if (const auto* said = state<std::string>())
            note(printable(*said));
        else if (record_.undone && record_.undone->size() < record_.changes.size())  // also after a restart
            note(translate_count(record_.changes.size() - record_.undone->size(), "1 file kept."_t,
                                 "{n} files kept."_t));
        if (const auto* changed = state<ChangedFiles>()) all.add(conflict(*changed));
        return all;
    }

private:
    // Null when there is no state and also when it is of another kind, so one test answers both.
    template <typename State>
    const State* state() const {
        return state_ ? std::get_if<State>(state_) : nullptr;
    }

    // The mode says what to do with files that changed since, not in which direction to go: undo
    // and redo send the same one.
    Element button(const std::string& id, Phrase label, RestoreMode mode, bool primary) {
        return ui::text_button(id + key_, translate(label), primary, theme_)
            .once()
            .on_click(cx_.listen(
                [thread = thread_, ord = ord_, mode](MainWindow& window, Cx& now, ui::PointerEvent& event) {
                    event.stop();  // the row below would fold
                    // Looked up again at the click, because the thread may have gone since the
                    // card was drawn.
                    const auto found = window.app.threads.find(thread);
                    if (found != window.app.threads.end())
                        request_turn_restore(window.app, found->second, ord, mode);
                    window.app.focus_composer = true;  // a blank that is typed next would do the opposite
                    now.notify();
                }));
    }

    Element undo_button() {
        Element undo = button("cpu-", record_.undone ? "Redo"_t : "Undo turn"_t, RestoreMode::check, false);
        // There is one focus handle for the whole chat, so it goes to a single button. Given to
        // more, it would no longer say which of them go_to_undo means.
        if (!is_last_) return undo;
        const ui::Focus focus = window_.memory.of<ChatMemory>().undo;
        const auto on = cx_.window();
        // Shows keyboard users where they are, as the button was reached without the mouse.
        if (on && on->focused() == focus) undo = std::move(undo).border(1, theme_.accent.faded(0.6f));
        return std::move(undo).focus(focus, 0).on_key(
            cx_.listen([](MainWindow& window, Cx& now, ui::KeyEvent& event) {
                // Other keys go on as usual. Escape is stopped here so that it just leads back to
                // the composer and nothing further out acts on it.
                if (event.key != "escape") return;
                event.stop();
                window.app.focus_composer = true;
                now.notify();
            }));
    }

    Element header() {
        const bool is_open = window_.memory.of<ChatMemory>().is_open("cp-" + key_);
        Element row =
            fold_header("cp-" + key_, "cp-" + key_, cx_)
                .child(ui::icon(is_open ? "chevron-down" : "chevron-right", 11, theme_.text_faint))
                .child(ui::text(record_.undone ? translate("Undone")
                                               : translate_count(record_.changes.size(), "1 file changed"_t,
                                                                 "{n} files changed"_t))
                           .text_size(13, 21)
                           .colour(theme_.text_muted))
                .child(ui::row().fill_rest());
        // While a request runs, words stand in place of the button, so no second one can be sent
        // from here. With files in conflict there is no button either, since the panel below asks
        // the question. After a message it is back.
        if (state<RestoreRuns>())
            row.add(ui::text(translate(record_.undone ? "Restoring"_t : "Undoing"_t))
                        .text_size(13, 21)
                        .colour(theme_.text_faint));
        else if (!state<ChangedFiles>())
            row.add(undo_button());
        return std::move(row).width(ui::percent(100));
    }

    Element details() const {
        Element rows = detail_panel(theme_).gap(3);
        for (size_t i = 0; i < std::min(record_.changes.size(), kMostRows); ++i) {
            const FileChange& change = record_.changes[i];
            // A file with nothing before was added, one with nothing after was deleted, and one
            // with both was edited. The colour below follows the same order of tests and has to be
            // changed along with it.
            const Phrase what = !change.before ? "Added"_t : !change.after ? "Deleted"_t : "Edited"_t;
            rows.add(ui::row()
                         .gap(8)
                         .child(ui::text(translate(what))
                                    .text_size(12, 20)
                                    .colour(!change.before  ? theme_.green()
                                            : !change.after ? theme_.red
                                                            : theme_.text_faint)
                                    .width(56)
                                    .rigid())
                         .child(ui::text(printable(change.path))
                                    .ellipsis()
                                    .mono()
                                    .text_size(12, 20)
                                    .colour(theme_.text_soft)));
        }
        auto faint = [&](std::string words) {
            return ui::text(std::move(words)).text_size(12, 19).colour(theme_.text_faint);
        };
        // With 63 changes, 50 rows are followed by "and 13 more".
        if (record_.changes.size() > kMostRows)
            rows.add(faint(
                translate("and {n} more", {{"n", std::to_string(record_.changes.size() - kMostRows)}})));
        rows.add(
            faint(translate("Undo covers files in this project. It leaves out ignored files such as "
                            ".env and node_modules, large files, and Git commits.")));
        return rows;
    }

    Element files(Phrase title, const std::vector<std::string>& paths) const {
        return ui::column()
            .gap(2)
            .child(ui::text(translate(title)).text_size(13, 20))
            .child(ui::text(printable(format_file_list(paths)))
                       .mono()
                       .text_size(12, 19)
                       .colour(theme_.text_soft));
    }

    // Asks what to do with files that the restore might overwrite. It stays until one of the
    // buttons is used, as it is drawn from the restore state and not from anything the card keeps.
    Element conflict(const ChangedFiles& found) {
        const bool redo = record_.undone.has_value();
        // How many files the step would touch. A redo brings back just those that were undone,
        // which can be fewer than the turn changed.
        const size_t all = redo ? record_.undone->size() : record_.changes.size();
        Element panel = ui::column()
                            .gap(8)
                            .padding(14, 12)
                            .radius(12)
                            .fill(theme_.surface_low)
                            .border(1, theme_.tint_soft);
        if (!found.changed.empty())
            panel.add(files("These files changed after this step. Nothing has been replaced yet."_t,
                            found.changed));
        if (!found.shared.empty())
            panel.add(
                files("Another task was working here at the same time and may have changed these files."_t,
                      found.shared));
        Element buttons = ui::row().gap(8);
        // Offered when something is left to do without the files in question. With 5 files, 2
        // changed and 1 shared, 3 is less than 5 and the other 2 can go ahead; with all 5 in
        // question the button would do nothing.
        if (found.changed.size() + found.shared.size() < all)
            buttons.add(button("cpk-", redo ? "Redo the other files"_t : "Undo the other files"_t,
                               RestoreMode::keep_changed, true));
        buttons.add(button("cpr-",
                           found.changed.empty() ? "Undo all files"_t
                           : redo                ? "Replace them and redo all"_t
                                                 : "Replace them and undo all"_t,
                           RestoreMode::replace_changed, false));
        buttons.add(ui::text_button("cpc-" + key_, translate("Cancel"), false, theme_)
                        .on_click(cx_.listen([thread = thread_, ord = ord_](MainWindow& window, Cx& now) {
                            // Cancelling forgets the question and touches neither the files nor
                            // the record, so the header shows its button again.
                            const auto open = window.app.threads.find(thread);
                            if (open != window.app.threads.end()) open->second.restore_states.erase(ord);
                            now.notify();
                        })));
        return std::move(panel).child(std::move(buttons));
    }

    MainWindow& window_;
    Cx& cx_;
    const ui::Theme& theme_;
    const CheckpointRecord& record_;
    const std::string thread_;
    const uint64_t ord_;
    const std::string key_;
    const bool is_last_;
    // Points into the thread's map, so it is good for no longer than that entry; a card mustn't be
    // kept beyond its build.
    const RestoreState* state_ = nullptr;
};

}  // namespace

// Says whether build would draw anything, so an empty card takes up no row. The two have to be
// kept in step.
bool has_checkpoint_card(const ThreadState& thread, uint64_t ord) {
    const auto found = thread.checkpoints.find(ord);
    if (found == thread.checkpoints.end()) return false;
    const CheckpointRecord& record = found->second;
    // The same three conditions as in build: changes bring the header, a problem its sentence, and
    // skipped files their note as long as the turn isn't undone.
    if (!record.changes.empty() || record.why || (!record.undone && record.skipped > 0)) return true;
    const auto state = thread.restore_states.find(ord);
    // A running restore by itself has nothing to show, as its words stand in the header and that
    // needs changes. A message or a conflict is drawn even without one.
    return state != thread.restore_states.end() && !std::holds_alternative<RestoreRuns>(state->second);
}

// Moves the keyboard to the last turn's undo button. False means that nothing was done, so the
// caller can use the key for something else.
bool go_to_undo(MainWindow& window, Cx& cx) {
    const ThreadState* thread = current_thread(std::as_const(window.app));
    const auto on = cx.window();
    // An empty map has no last entry, so this has to come before the record is taken below.
    if (!on || !thread || thread->running || thread->checkpoints.empty()) return false;
    const auto& [ord, record] = *thread->checkpoints.rbegin();
    const auto state = thread->restore_states.find(ord);
    // While a restore runs or its question is open, the header has no button that could take the
    // focus. A message leaves the button there and so doesn't count.
    const bool is_asked =
        state != thread->restore_states.end() && !std::holds_alternative<std::string>(state->second);
    if (record.changes.empty() || is_asked) return false;
    ChatMemory& chat = window.memory.of<ChatMemory>();
    // Scrolled down first, so that the button which gets the focus is in view.
    chat.rows.scroll().to_end();
    on->focus(chat.undo);
    cx.notify();
    return true;
}

// The turn must have a checkpoint, or `at` throws; has_checkpoint_card answers false for one that
// has none.
Element checkpoint_card(MainWindow& window, Cx& cx, const ThreadState& thread, uint64_t ord,
                        std::string_view place) {
    return Card(window, cx, thread, thread.checkpoints.at(ord), ord, place).build();
}

}  // namespace zelk::app
