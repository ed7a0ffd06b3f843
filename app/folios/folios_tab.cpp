/*
 * Draws the panel tab with a task's folios: a strip of chips, a row of buttons, and below them the
 * editor or the prepared body. All state sits in the window's FoliosMemory, which drawing compares
 * with the current task and folio to start jobs for whatever is out of date. Changes run through
 * change_folios, which does the work on disk, reads the list again and hands both back to the
 * window. Results may arrive after the person has moved on, so they are checked against the scope
 * and the number of the latest change.
 */
#include "app/folios/folios_tab.h"

#include <algorithm>

#include "app/files/viewer.h"
#include "app/folios/folio_body.h"
#include "app/panel/panel.h"
#include "app/parts/commands.h"
#include "app/parts/main_window.h"
#include "app/state/composer.h"
#include "base/error_words.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "ui/application.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// Without a current task the project's folder serves as the scope, so folios can be kept there
// too.
std::string scope_of(const App& app) {
    return current_thread(app) ? app.current_thread_id : current_folder(app);
}

FoliosMemory& memory_of(MainWindow& window) { return window.memory.of<FoliosMemory>(); }

// Writes, and shows what is there then. `work` answers the id to show, or nothing to leave that as it is.
template <typename Work>
void change_folios(MainWindow& window, Cx& cx, Work work) {
    struct Changed {
        Result<std::string> shown;
        std::vector<Folio> list;
    };
    const std::string scope = memory_of(window).scope;
    // Numbers the changes, so that an earlier one that ends late can't put its older list over
    // that of a later one.
    const uint64_t change = ++memory_of(window).changes;
    // It is done whatever the person clicks next.
    cx.run(
          [scope, work = std::move(work)](const Cancel&) {
              Result<std::string> shown = work(scope);
              return Changed{std::move(shown), list_folios(scope)};
          },
          [scope, change](MainWindow& in, Cx& now, Changed changed) {
              FoliosMemory& memory = memory_of(in);
              // With the editor open the error appears below the text instead, by way of
              // `problem`. This comes before the check of the scope, so a failed save is reported
              // even after a move to another task.
              if (!changed.shown && !memory.editing)
                  in.app.notice = translate("Couldn't save the file: {error}",
                                            {{"error", translated_notice(changed.shown.error())}});
              if (memory.scope != scope) return;
              if (change == memory.changes) memory.list = std::move(changed.list);
              refresh_folios(in, now, {});  // in place of one that began before, and knows less
              memory.problem = changed.shown ? "" : translated_notice(changed.shown.error());
              // The editor closes only now that the text is stored; after a failure it stays open
              // with what was typed. An empty id, as a deletion gives, leaves editor and selection
              // alone.
              if (changed.shown && !changed.shown->empty()) {
                  memory.editing = false;
                  memory.selected = *changed.shown;
              }
              now.notify();
          })
        .detach();
}

// Joins the editor's text to the id, title and version from which the editing began. That old
// version is what lets save_edited_folio notice that somebody else has written since.
Folio typed(const FoliosMemory& memory) {
    Folio folio = memory.edited;
    folio.content = memory.editor->text();
    return folio;
}

bool has_unsaved(const FoliosMemory& memory) {
    return memory.editing && memory.editor->text() != memory.edited.content;
}

// Wherever the person goes from here, what they wrote is kept: only "Cancel" drops it.
void leave_editor(MainWindow& window, Cx& cx) {
    FoliosMemory& memory = memory_of(window);
    // Asked before `editing` is cleared, since has_unsaved is false without it. The text is then
    // copied into the job, so the editor may load another folio at once.
    const bool unsaved = has_unsaved(memory);
    memory.editing = false;
    if (!unsaved) return;
    change_folios(window, cx, [folio = typed(memory)](const std::string& scope) -> Result<std::string> {
        TRY(save_edited_folio(scope, folio));
        return std::string();
    });
}

void sync_list(MainWindow& window, Cx& cx) {
    // Called while drawing. refresh_folios stores the new scope right away, so the next drawing
    // doesn't start the same read again.
    if (memory_of(window).scope != scope_of(window.app)) refresh_folios(window, cx, {});
}

void sync_body(MainWindow& window, Cx& cx, const Folio& folio) {
    FoliosMemory& memory = memory_of(window);
    // Names everything that the body depends on; a new version, another time or a switch to the
    // source makes it differ and the body is prepared again.
    std::string of = memory.scope + "/" + folio.id + "/" + std::to_string(folio.version) + "/" +
                     std::to_string(folio.updated_ms) + (memory.source ? "s" : "");
    const bool is_same = memory.body_of == of;
    // The watched file can change while the folio stays the same. The flag is cleared as it is
    // read, so one change leads to one new reading.
    if (is_same && !std::exchange(memory.body_changed, false)) return;
    memory.body_of = std::move(of);
    // Another folio's body must not show under this one, so the tab stays blank until the new one
    // is ready. If only the file changed, the old body remains on view meanwhile, and the place
    // scrolled to is kept.
    if (!is_same) memory.body_read = false, memory.watched = {};
    memory.preparing =
        cx.run([folio, folder = current_folder(window.app), source = memory.source](
                   const Cancel& cancel) { return read_folio_body(folio, folder, source, cancel); },
               [is_same](MainWindow& in, Cx& now, FoliosMemory::Body body) {
                   FoliosMemory& folios = memory_of(in);
                   if (!is_same) folios.body.to({0, 0});
                   if (!is_same && !body.file.empty())
                       folios.watched = watch_file(in, body.file, now.listen([](MainWindow& shown, Cx& then) {
                           // Only sets the flag and asks for a drawing; sync_body then does the
                           // reading. Later readings of the same folio keep this watch.
                           memory_of(shown).body_changed = true;
                           then.notify();
                       }));
                   folios.shown = std::move(body);
                   folios.body_read = true;
                   now.notify();
               });
}

void create_folio(MainWindow& window, Cx& cx) {
    leave_editor(window, cx);
    const std::vector<Folio>& list = memory_of(window).list;
    std::string title = "Notes", content = "# Notes\n\nWrite specs, tables, or docs here.";
    // The first folio is "Notes" and skips the loop. With three folios, one of them folio-4,
    // "Folio 4" is taken and "Folio 5" is used. The search matters because saving without an id
    // replaces a folio of the same title.
    for (size_t n = list.size() + 1; !list.empty(); ++n) {
        title = "Folio " + std::to_string(n);
        content = "# " + title + "\n\n";
        if (std::ranges::find(list, folio_slug(title), &Folio::id) == list.end()) break;
    }
    change_folios(window, cx, [title, content](const std::string& scope) -> Result<std::string> {
        const Folio folio = TRY(save_folio(scope, {}, title, "markdown", content));
        return folio.id;
    });
}

Element folio_chip(const FoliosMemory& memory, const Folio& folio, Cx& cx) {
    const Theme& theme = cx.theme();
    // Compares addresses, which works because folio() points into the same list that the strip is
    // drawn from. A deleted folio that is still being edited isn't in it, so no chip is marked
    // then.
    const bool chosen = memory.folio() == &folio;
    Element chip = ui::row()
                       .id("fl-tab", folio.id)
                       .height(26)
                       .rigid()
                       .padding(10, 0)
                       .gap(5)
                       .align(ui::Align::center)
                       .radius(8)
                       .cursor(ui::Cursor::hand)
                       .text_size(12)
                       .weight(chosen ? ui::Weight::medium : ui::Weight::normal)
                       .colour(chosen ? theme.text : theme.text_muted)
                       .hover({.fill = theme.tint_faint, .text = theme.text})
                       .on_click(cx.listen([id = folio.id](MainWindow& in, Cx& now) {
                           FoliosMemory& folios = memory_of(in);
                           // Has to come before the selection changes, so that unsaved text is
                           // stored with the folio it belongs to.
                           leave_editor(in, now);
                           folios.selected = id;
                           folios.slide = 0;
                           now.notify();
                       }));
    if (chosen) chip = std::move(chip).fill(theme.tint_soft);
    return std::move(chip)
        .child(ui::text(folio.title).ellipsis().max_width(200))
        .child(ui::text(folio_kind_label(folio.kind)).text_size(10).colour(theme.text_faint).rigid());
}

Element buttons(Cx& cx, const Folio& folio) {
    const Theme& theme = cx.theme();
    // Each handler holds its own copy of the folio, since the list may be replaced between the
    // drawing and the click.
    auto button = [&](std::string_view id, std::string_view icon, Phrase label, auto act) {
        return ui::icon_button(id, icon, 13, theme)
            .size(26, 26)
            .tooltip(translate(label))
            .once()
            .on_click(cx.listen([folio, act](MainWindow& in, Cx& now) {
                act(in, now, folio);
                now.notify();
            }));
    };
    Element row = ui::row().rigid().gap(2).padding(ui::Edges{12, 0, 12, 6});
    row.add(button("fl-new", "plus", "New folio"_t,
                   [](MainWindow& in, Cx& now, const Folio&) { create_folio(in, now); }));
    row.add(button("fl-src", "code", "Source"_t, [](MainWindow& in, Cx& now, const Folio&) {
        memory_of(in).source = !memory_of(in).source;
        // The editor would otherwise stay in front of the view that was just switched.
        leave_editor(in, now);
    }));
    row.add(button("fl-edit", "edit", "Edit"_t, [](MainWindow& in, Cx& now, const Folio& shown) {
        FoliosMemory& memory = memory_of(in);
        memory.problem.clear();
        // A second click on the button closes the editor and keeps what was typed.
        if (memory.editing) return leave_editor(in, now);
        memory.editing = true;
        // The folio on view may be merely the first in the list, with nothing selected. Without
        // this, another one that moves to the front would take its place during the editing.
        memory.selected = shown.id;
        memory.edited = shown;
        ui::CodeEditor& editor = memory.editor.cell().value;
        editor.language = folio_ending(shown.kind);
        editor.load(shown.content);
        take_focus(editor.focus);
    }));
    if (is_one_of(folio.kind, {"3d", "html", "diagram", "presentation"}))
        row.add(button("fl-preview", "globe", "Open Preview"_t, open_folio_preview));
    row.add(button("fl-copy", "copy", "Copy"_t, [](MainWindow&, Cx&, const Folio& shown) {
        ui::Application::current().copy(shown.content);
    }));
    row.add(
        button("fl-save", "download", "Save as a file"_t, [](MainWindow& in, Cx& now, const Folio& shown) {
            // The file is written in a detached job; the files panel opens at the path that
            // export_folio really used, which may carry a number.
            now.run([shown,
                     folder = current_folder(in.app)](const Cancel&) { return export_folio(shown, folder); },
                    [](MainWindow& window, Cx& then, const Result<std::string>& path) {
                        if (path)
                            window.app.panel_wish = {"files", *path};
                        else
                            window.app.notice = translate("Couldn't save the file: {error}",
                                                          {{"error", translated_notice(path.error())}});
                        then.notify();
                    })
                .detach();
        }));
    row.add(ui::row().fill_rest());
    row.add(button("fl-del", "trash", "Delete"_t, [](MainWindow& in, Cx& now, const Folio& shown) {
        // Not leave_editor, which would save the unsaved text and could bring the folio back after
        // its deletion.
        memory_of(in).editing = false;
        change_folios(in, now, [id = shown.id](const std::string& scope) -> Result<std::string> {
            delete_folio(scope, id);
            return std::string();
        });
    }));
    return row;
}

Element editor_view(MainWindow& window, Cx& cx, const Folio& folio) {
    const Theme& theme = cx.theme();
    const FoliosMemory& memory = memory_of(window);
    Element view = ui::column().id("fl-editor").fill_rest().gap(10).padding(ui::Edges{16, 2, 16, 14});
    view.add(ui::text(translate("Editing {title} (v{version})",
                                {{"title", folio.title}, {"version", std::to_string(folio.version)}}))
                 .ellipsis()
                 .rigid()
                 .text_size(11.5f, 16)
                 .colour(theme.text_muted));
    view.add(ui::column()
                 .fill_rest()
                 .padding(0, 2)
                 .radius(12)
                 .fill(theme.surface_low)
                 .border(1, theme.tint_soft)
                 .mono()
                 .text_size(12.5f, 20)
                 .child(ui::code_editor(memory.editor, cx).fill_rest()));
    if (!memory.problem.empty())
        view.add(ui::text(memory.problem).id("fl-problem").rigid().text_size(12.5f, 18).colour(theme.red));
    return std::move(view).child(
        ui::row()
            .rigid()
            .gap(6)
            .child(ui::text_button("fl-save-edit", translate("Save changes"), true, theme)
                       .on_click(cx.listen([](MainWindow& in, Cx& now) {
                           // The text is taken at the click. The id that comes back may be a new
                           // one, if the edit was stored beside a newer version, and the selection
                           // then moves there.
                           const Folio edited = typed(memory_of(in));
                           change_folios(in, now, [edited](const std::string& scope) -> Result<std::string> {
                               const Folio saved = TRY(save_edited_folio(scope, edited));
                               return saved.id;
                           });
                       })))
            .child(ui::text_button("fl-cancel-edit", translate("Cancel"), false, theme)
                       .on_click(cx.listen([](MainWindow& in, Cx& now) {
                           // Clearing the flag is enough to drop the text: has_unsaved answers
                           // false from here on, and the next edit loads the editor anew.
                           memory_of(in).editing = false;
                           now.notify();
                       }))));
}

Element empty_view(Cx& cx) {
    const Theme& theme = cx.theme();
    return ui::fade_in(
        ui::column()
            .id("fl-empty")
            .fill_rest()
            .centred()
            .gap(8)
            .padding(24, 0)
            .child(ui::icon("tab-folios", 24, theme.text_faint))
            .child(ui::text(translate("No folios yet"))
                       .text_size(13.5f, 20)
                       .weight(ui::Weight::medium)
                       .colour(theme.text))
            .child(ui::text({.text = translate(
                                 "Ask Zelk to create a spec, interactive chart, table, slide deck, HTML "
                                 "preview, or diff in a folio."),
                             .align = ui::Align::center})
                       .max_width(320)
                       .text_size(12, 18)
                       .colour(theme.text_muted))
            .child(ui::text_button("fl-new-empty", translate("New folio"), false, theme)
                       .margin(ui::Edges{0, 6, 0, 0})
                       .on_click(cx.listen(create_folio))),
        "fl-empty", 4);
}

}  // namespace

// Looks for the selected folio, then the one being edited, then the first in the list; null means
// that there is none. The pointer leads into the list or this memory, so it holds only until
// either is changed.
const Folio* FoliosMemory::folio() const {
    const auto found = std::ranges::find(list, selected, &Folio::id);
    if (found != list.end()) return &*found;
    // Deleted meanwhile, it stays with whoever is writing in it.
    if (editing) return &edited;
    return list.empty() ? nullptr : &list[0];
}

TabHead folios_head(MainWindow& window, Cx& cx, std::string_view) {
    // The head needs this as well, or its count could be that of the task shown before.
    sync_list(window, cx);
    return {translate("Folios"), "tab-folios", memory_of(window).list.size()};
}

void refresh_folios(MainWindow& window, Cx& cx, std::string_view) {
    FoliosMemory& memory = memory_of(window);
    if (std::string scope = scope_of(window.app); memory.scope != scope) {
        // Must run before the scope is replaced, because change_folios takes the scope from
        // memory; otherwise the text would be saved to the task just opened. The old list is
        // cleared so that its folios don't show there.
        leave_editor(window, cx);
        memory.scope = std::move(scope);
        memory.list.clear();
    }
    memory.reading = cx.run([scope = memory.scope](const Cancel&) { return list_folios(scope); },
                            [scope = memory.scope](MainWindow& in, Cx& now, std::vector<Folio> list) {
                                // A list read for a scope that has been left is dropped.
                                if (memory_of(in).scope != scope) return;
                                memory_of(in).list = std::move(list);
                                now.notify();
                            });
}

void open_folio(MainWindow& window, Cx& cx, const std::string& id) {
    if (id.empty()) return refresh_folios(window, cx, {});
    FoliosMemory& memory = memory_of(window);
    memory.strip.to_element("fl-tab/" + id);
    // What somebody is typing stays in front of them.
    if (has_unsaved(memory) && memory.scope == scope_of(window.app)) return refresh_folios(window, cx, {});
    // Reached with nothing unsaved, or with text that belongs to another scope. The memory still
    // holds that scope, so the text is saved where it was written.
    leave_editor(window, cx);
    memory.selected = id;
    memory.slide = 0;
    show_panel_tab(window, cx, {"folios", {}});
}

// Saves directly instead of through a job, so the attempt is over when this returns and needs no
// later turn of the window.
void save_written_folio(MainWindow& window) {
    const FoliosMemory& memory = memory_of(window);
    if (has_unsaved(memory)) (void)save_edited_folio(memory.scope, typed(memory));
}

Element folios_tab(MainWindow& window, Cx& cx, std::string_view) {
    // Comes before folio() is asked, as it may clear the list and leave the pointer dangling.
    sync_list(window, cx);
    const FoliosMemory& memory = memory_of(window);
    const Folio* folio = memory.folio();
    if (!folio) return empty_view(cx);
    Element strip =
        ui::row().id("fl-tabs").rigid().gap(2).padding(ui::Edges{12, 0, 12, 4}).scroll_x(memory.strip);
    for (const Folio& each : memory.list) strip.add(folio_chip(memory, each, cx));
    Element tab = ui::column().id("folios").fill_rest().child(std::move(strip)).child(buttons(cx, *folio));
    if (memory.editing) return std::move(tab).child(editor_view(window, cx, *folio));
    // Starts the preparation if something changed. While the editor is open the function has
    // already returned, so no body is prepared behind it.
    sync_body(window, cx, *folio);
    return std::move(tab).child(memory.body_read ? folio_body(window, cx, *folio) : ui::row().fill_rest());
}

}  // namespace zelk::app
