/*
 * Shows the notes list beside a reader or an editor, and carries typed text from the input fields
 * to the store. The window's AttentionMemory holds the shared state: `editing` is the id of the
 * page whose text sits in the fields, `seen_text` the body it was loaded with, and `written` the
 * edits handed over but not yet confirmed. Opening another page or making a new one goes through
 * leave_page_editor first, since there is one pair of fields for all pages. Changes to the store
 * go through change_attention, with one function that works on the store and one that then updates
 * the memory.
 */
#include <algorithm>

#include "app/attention/attention_page.h"
#include "app/markdown/render.h"
#include "app/parts/commands.h"
#include "app/state/backstage.h"
#include "app/state/links.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using background::Attention, background::AttentionPage;
using ui::Element, ui::Theme;

// Gives null when nothing is selected or the selected id is no longer in the list. The pointer
// leads into `memory.pages`, so it must not be kept across an insert or a reload.
const AttentionPage* shown_page(const AttentionMemory& memory) {
    const auto page = std::ranges::find_if(
        memory.pages, [&](const AttentionPage& one) { return one.id == memory.selected_page; });
    return page == memory.pages.end() ? nullptr : &*page;
}

// Loads a page into the two fields and opens the editor. `seen_text` has to be set together with
// the body: has_unsaved compares with it, and saving hands it to the store as the text the edit
// started from.
void edit(AttentionMemory& memory, const AttentionPage& page) {
    memory.page_title.cell().value.set_text(page.title);
    memory.page_body.cell().value.set_text(page.content_md);
    memory.editing = page.id;
    memory.seen_text = page.content_md;
    take_focus(memory.page_body->focus);
}

void begin_page(MainWindow& window, Cx& cx) {
    // Must come first, because edit() below overwrites the fields and would take unsaved text of
    // another page with it.
    leave_page_editor(window, cx);
    // Carries the new page, with the id the store gave it, from the first function to the second.
    auto made = std::make_shared<AttentionPage>();
    change_attention(
        cx,
        [made, title = translate("Untitled")](Attention& attention) -> Result<void> {
            *made = TRY(attention.add_page({.title = title, .icon = {}}));
            return {};
        },
        [made](AttentionMemory& memory) {
            memory.selected_page = made->id;
            // The page goes into the list at once, so that has_unsaved can compare its title and
            // shown_page can find it without waiting for a reload.
            memory.pages.insert(memory.pages.begin(), *made);
            edit(memory, *made);
            memory.page_title.cell().value.select_to(0);  // what is typed takes the place of "Untitled"
            take_focus(memory.page_title->focus);
        });
}

// A title that is blank after trimming is saved as "Untitled", while the body is taken exactly as
// typed. Both fields of the change are filled here, and show_written_pages relies on that.
background::PageChange typed(const AttentionMemory& memory) {
    const std::string_view title = trim(memory.page_title->text());
    return {.title = title.empty() ? translate("Untitled") : std::string(title),
            .content_md = std::string(memory.page_body->text())};
}

// The title is compared with the page in the list, the body with `seen_text`. If the page has left
// the list there is no title to compare, so a changed body alone decides.
bool has_unsaved(const AttentionMemory& memory) {
    if (!memory.editing) return false;
    const auto page = std::ranges::find(memory.pages, *memory.editing, &AttentionPage::id);
    const bool renamed = page != memory.pages.end() && memory.page_title->text() != page->title;
    return renamed || memory.page_body->text() != memory.seen_text;
}

// `left`: the editor is closed, and one that is open by then is another.
void save_page(MainWindow& window, Cx& cx, bool left) {
    auto& memory = window.memory.of<AttentionMemory>();
    // Guards the reads of `*memory.editing` further down.
    if (!memory.editing) return;
    background::PageChange change = typed(memory);
    // The edit is laid over the list before the store has answered, so that the list shows the new
    // title straight away. This has to be a copy, as `change` is moved into the function below.
    memory.written[*memory.editing] = change;
    show_written_pages(memory);
    // The id under which the store kept the text. It is filled by the first function and read by
    // the second, which selects that page.
    auto kept = std::make_shared<int64_t>();
    // The text stays in its field until it is kept.
    change_attention(
        cx,
        [id = *memory.editing, change = std::move(change), seen = memory.seen_text,
         kept](Attention& attention) -> Result<void> {
            *kept = TRY(attention.save_written_page(id, change, seen));
            return {};
        },
        [kept, left, id = *memory.editing](AttentionMemory& now) {
            // The answer has come, so the edit need not be laid over the list any longer.
            now.written.erase(id);
            // The editor may have moved on since. If page 5 was saved on leaving and page 7 is
            // open by now, `editing` is 7 and must stay so. With `left` set, even page 5 opened
            // anew is left alone.
            if (left || now.editing != id) return;
            now.selected_page = *kept;
            now.editing.reset();
        });
}

void remove_page(MainWindow& window, Cx& cx) {
    auto& memory = window.memory.of<AttentionMemory>();
    // Without a selection there is no id to remove, and the dereference below needs one.
    if (!memory.selected_page) return;
    change_attention(
        cx,
        [id = *memory.selected_page](Attention& attention) {
            return attention.remove(Attention::Kind::page, id);
        },
        [](AttentionMemory& now) {
            // Selection and editor are both cleared, as either could still hold the id of the
            // removed page.
            now.selected_page.reset();
            now.editing.reset();
        });
}

Element page_list(const AttentionMemory& memory, Cx& cx) {
    const Theme& theme = cx.theme();
    // One look for the pages and for the "New page" line; the callers add the click.
    auto row = [&](std::string id, std::string title, bool selected) {
        return ui::text(std::move(title))
            .id(std::move(id))
            .padding(12, 7)
            .radius(10)
            .cursor(ui::Cursor::hand)
            .text_size(13, 19)
            .weight(selected ? ui::Weight::medium : ui::Weight::normal)
            .colour(selected ? theme.text : theme.text_muted)
            .fill(selected ? theme.surface : ui::Colour{})
            .hover({.fill = theme.tint_soft, .text = theme.text})
            .ellipsis();
    };
    // Rows are built by index when the list asks for them. The function holds `memory` by
    // reference, so it reads the pages as they are at that moment.
    Element list = ui::rows(memory.page_scroll, memory.pages.size(), 36, [&memory, cx, row](size_t i) {
        const AttentionPage& page = memory.pages[i];
        return ui::column()
            .padding(ui::Edges{0, 0, 0, 3})
            .child(row("attn-page-" + std::to_string(page.id), page.title, page.id == memory.selected_page)
                       .on_click(cx.listen([id = page.id](MainWindow& in, Cx& now) {
                           // Saves and closes an open editor before the selection moves. Were it
                           // left open, pages_tab would go on showing the editor, which takes
                           // precedence over the reader.
                           leave_page_editor(in, now);
                           in.memory.of<AttentionMemory>().selected_page = id;
                           attention_changed(in, now);
                       })));
    });
    return ui::column()
        .width(220)
        .rigid()
        .child(row("attn-new-page", translate("+ New page"), false)
                   .margin(ui::Edges{0, 0, 0, 6})
                   .on_click(cx.listen(begin_page)))
        .child(std::move(list).fill_rest());
}

// Both fields live in the memory and not in the elements, so typed text outlasts a redraw. Save
// passes false for `left`, which keeps the editor open until the store has taken the text.
Element editor(const AttentionMemory& memory, Cx& cx) {
    const Theme& theme = cx.theme();
    return ui::column()
        .fill_rest()
        .gap(12)
        .padding(18)
        .radius(16)
        .fill(theme.surface)
        .child(
            ui::row()
                .gap(10)
                .rigid()
                .align(ui::Align::center)
                .child(ui::row().fill_rest().child(ui::text_input(memory.page_title, cx)))
                .child(pill_button("attn-save-page", translate("Save"), true, theme)
                           .fill(theme.tint_strong)
                           .on_click(cx.listen([](MainWindow& in, Cx& now) { save_page(in, now, false); })))
                .child(pill_button("attn-cancel-page", translate("Cancel"), false, theme)
                           .on_click(cx.listen([](MainWindow& in, Cx& now) {
                               auto& here = in.memory.of<AttentionMemory>();
                               // Closes without leave_page_editor, which would save the text that
                               // is to be dropped. What remains in the fields is overwritten by
                               // the next edit().
                               here.editing.reset();
                               reload_attention(in, now);  // the page may be gone
                               now.notify();
                           }))))
        .child(
            ui::column().fill_rest().min_height(260).child(ui::text_input(memory.page_body, cx).fill_rest()));
}

// Read once for each change. As many rows as the text has blocks, so that a whole book costs what shows of
// it.
struct ReadPage {
    // These and `bytes` tell which text `blocks` was made from.
    int64_t id = 0, updated_ms = 0;
    size_t bytes = 0;
    // One block in each inner vector, so that a row can hand its own block to show_markdown.
    std::vector<std::vector<MarkdownBlock>> blocks;
    ui::Rows rows = ui::Rows();

    void read(const AttentionPage& page) {
        if (id == page.id && updated_ms == page.updated_ms && bytes == page.content_md.size()) return;
        // Has to be worked out before `id` is overwritten on the next line.
        const bool other = id != page.id;
        id = page.id, updated_ms = page.updated_ms, bytes = page.content_md.size();
        blocks.clear();
        for (MarkdownBlock& block : read_markdown(page.content_md))
            blocks.emplace_back().push_back(std::move(block));
        // Another page starts with a fresh list, while a changed text of the same page keeps its
        // list and gets a new count.
        if (other) rows = ui::Rows();
        // One more than the blocks, for the head. A text of 5 blocks has 6 rows: row 0 is the head
        // and row 3 shows `blocks[2]`.
        rows.reset(blocks.size() + 1);
    }
};

Element reader_head(Cx& cx, const std::string& title) {
    const Theme& theme = cx.theme();
    return ui::row()
        .gap(12)
        .padding(ui::Edges{0, 0, 0, 14})
        .align(ui::Align::baseline)
        .child(ui::text(title).fill_rest().text_size(18, 26).weight(ui::Weight::medium).colour(theme.text))
        .child(ui::row()
                   .gap(8)
                   .rigid()
                   .child(pill_button("attn-edit-page", translate("Edit"), false, theme)
                              .on_click(cx.listen([](MainWindow& in, Cx& now) {
                                  auto& memory = in.memory.of<AttentionMemory>();
                                  // Looks the page up at the click and not when the button was
                                  // drawn, so the editor gets the current text. If the page is
                                  // gone, nothing opens.
                                  if (const AttentionPage* shown = shown_page(memory)) edit(memory, *shown);
                                  now.notify();
                              })))
                   .child(pill_button("attn-del-page", translate("Remove"), false, theme)
                              .once()
                              .on_click(cx.listen(remove_page))));
}

Element reader(Cx& cx, const AttentionPage& page) {
    // A single state serves all pages; read() parses again when the page or its text is another.
    auto& read = cx.state<ReadPage>("attn-page-reader");
    read.read(page);
    MarkdownLook look{.theme = cx.theme(), .size = 14, .name = {}};
    look.translate = [](Phrase words) { return translate(words); };
    look.open = cx.listen([](MainWindow& in, Cx& now, const std::string& address) {
        open_link(in.app, address);
        now.notify();
    });
    // The state is held by reference, but the title and the look are copies. The function is
    // mutable because it sets `look.name` for the row it builds: row 3 of page 12 gets
    // "attn-12-3", which keeps the names of the blocks apart.
    return ui::rows(read.rows,
                    [&read, cx, look, title = page.title,
                     name = "attn-" + std::to_string(page.id) + "-"](size_t i) mutable {
                        if (i == 0) return reader_head(cx, title);
                        look.name = name + std::to_string(i);
                        return ui::column()
                            .padding(ui::Edges{0, 0, 0, 9})
                            .child(show_markdown(read.blocks[i - 1], look));
                    })
        .id("attn-page-reader")
        .fill_rest();
}

}  // namespace

// Lays the edits in `written` over the listed pages. Both the title and the body of such an edit
// must be set, as they are read without a check.
void show_written_pages(AttentionMemory& memory) {
    for (AttentionPage& page : memory.pages)
        if (const auto written = memory.written.find(page.id); written != memory.written.end()) {
            page.title = *written->second.title;
            page.content_md = *written->second.content_md;
            // A new time makes the reader parse again even when the length stays the same, as when
            // "cat" becomes "dog".
            page.updated_ms = wall_ms();
        }
}

// The order matters: save_page reads the id from `editing`, so it can be cleared only afterwards.
// The answer to the save arrives with `left` set and leaves the next editor alone.
void leave_page_editor(MainWindow& window, Cx& cx) {
    auto& memory = window.memory.of<AttentionMemory>();
    if (has_unsaved(memory)) save_page(window, cx, true);
    memory.editing.reset();
}

// Hands unsaved text straight to the store, without change_attention and so without a Cx. The
// memory is not changed, and the result is dropped.
void save_written_page(MainWindow& window) {
    const auto& memory = window.memory.of<AttentionMemory>();
    if (has_unsaved(memory))
        (void)window.app.backstage->attention.save_written_page(*memory.editing, typed(memory),
                                                                memory.seen_text);
}

Element pages_tab(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const auto& memory = window.memory.of<AttentionMemory>();
    // An open editor counts even when the list is empty; otherwise typed text would vanish from
    // view behind the "No pages yet" message.
    if (memory.pages.empty() && !memory.editing)
        return attention_empty(cx, memory.generation, translate("No pages yet"),
                               translate("Create a page or ask Zelk to write one here."),
                               ui::text_button("attn-empty-new-page", translate("+ New page"), false, theme)
                                   .margin(ui::Edges{0, 10, 0, 0})
                                   .on_click(cx.listen(begin_page)));
    Element both = ui::row().fill_rest().gap(28).child(page_list(memory, cx));
    const AttentionPage* page = shown_page(memory);
    // The editor comes before the reader. With neither, an empty column fills the room so that the
    // list keeps its place.
    both.add(memory.editing ? editor(memory, cx) : page ? reader(cx, *page) : ui::column().fill_rest());
    return both;
}

}  // namespace zelk::app
