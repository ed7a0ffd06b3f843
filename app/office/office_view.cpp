/*
 * Turns a loaded office document into the elements that show it. office_view is the way in: it
 * fetches the state kept under the view's id, sends the scroll positions to the top when the
 * file's name has changed, and hands over to the page, slide, workbook or PDF part by the kind
 * that the document holds. Rows and click handlers can run after the call has returned, so they
 * own what they use: the shared document, the shared state, or copies of strings. Text from the
 * file passes through shown_text before it is laid out here.
 */
#include "app/office/office_view.h"

#include <fmt/format.h>

#include <algorithm>

#include "app/office/viewer_state.h"
#include "base/process/opener.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// The page's side padding of 36 leaves 680 - 72 = 608 for content, so twelve cells of 60, 720 in
// all, already reach past it.
constexpr float kPageWidth = 680, kNarrowestCell = 60;
constexpr size_t kMostTableCells = 12;   // of a table's row: no page is wide enough for more
constexpr size_t kMostOfSlide = 50'000;  // bytes
constexpr size_t kMostLines = 500;       // of a slide

// The bullet keeps its size; the text starts from a width of 0 and grows into what is left, so
// long lines wrap beside the bullet and not below it.
Element bullet_line(const std::string& text, float size, float line, float gap, const Theme& theme) {
    return ui::row()
        .gap(gap)
        .text_size(size, line)
        .child(ui::text("•").rigid().colour(theme.accent_strong))
        .child(ui::text(shown_text(text)).grow().basis(0).min_width(0).colour(theme.text_secondary));
}

// -- Word files: each block is a row of a long list, and so is each row of a table.

using Line = ViewerState::Line;

// A block without rows still gets one line, with row 0. A paragraph followed by a table of three
// rows gives {0,0}, {1,0}, {1,1}, {1,2}.
std::vector<Line> lines_of(const WordDocument& word) {
    std::vector<Line> lines;
    for (size_t i = 0; i < word.blocks.size(); ++i)
        for (size_t row = 0; row < std::max<size_t>(word.blocks[i].rows.size(), 1); ++row)
            lines.push_back({i, row});
    return lines;
}

// Draws one row by itself, since each is a separate entry of the long list. Together they look
// like one table: the first brings the upper corners, the last the lower ones, and a table of a
// single row has all four.
Element table_row(const DocBlock& table, size_t i, const Theme& theme) {
    const bool is_head = i == 0, is_last = i + 1 == table.rows.size();
    const float top = is_head ? 10 : 0, bottom = is_last ? 10 : 0;
    Element cells =
        ui::row().text_size(12.5f, 18).weight(is_head ? ui::Weight::semibold : ui::Weight::normal);
    // The head has the full tint; after it rows 2, 4, 6 get a weaker one, and odd rows none.
    if (is_head)
        cells = std::move(cells).fill(theme.tint_faint);
    else if (i % 2 == 0)
        cells = std::move(cells).fill(theme.tint_faint.faded(0.4f));
    // Cells share the width of their own row alone, so columns line up between rows that have the
    // same number of cells.
    for (size_t c = 0; c < std::min(table.rows[i].size(), kMostTableCells); ++c)
        cells.add(ui::text(shown_text(table.rows[i][c], 4000))
                      .grow()
                      .basis(0)
                      .min_width(kNarrowestCell)
                      .padding(10, 7)
                      .colour(is_head ? theme.text : theme.text_secondary));
    return ui::column()
        .fill(theme.bg)
        .radius({top, top, bottom, bottom})
        .clip()
        .margin(ui::Edges{0, is_head ? 4.f : 0.f, 0, is_last ? 4.f : 0.f})
        .child(std::move(cells));
}

// `row` matters to tables only; for the other kinds it is the 0 that lines_of put there.
Element block_view(const DocBlock& block, size_t row, const Theme& theme) {
    switch (block.kind) {
        case DocBlock::heading: {
            const float size = block.level == 1 ? 20 : block.level == 2 ? 16 : 14;
            return ui::text(shown_text(block.text))
                .padding(ui::Edges{0, block.level == 1 ? 4.f : 8.f, 0, 0})
                .text_size(size, size + 8)
                .weight(ui::Weight::semibold)
                .colour(theme.text);
        }
        case DocBlock::list_item:
            return bullet_line(block.text, 13.5f, 20, 8, theme).padding(ui::Edges{10, 0, 0, 0});
        case DocBlock::table: return table_row(block, row, theme);
        default: return ui::text(shown_text(block.text)).text_size(13.5f, 21).colour(theme.text_secondary);
    }
}

Element word_page(const std::shared_ptr<const OfficeDocument>& document, const WordDocument& word,
                  const std::string& id, ViewerState& state, const Theme& theme) {
    // The state only has a weak pointer, so it doesn't keep a closed document in memory. Once that
    // document is gone, lock() gives null, which differs from the one at hand, and the lines are
    // built anew. Without this check they would be built at each drawing.
    if (state.lines_of.lock() != document) {
        state.lines = std::make_shared<const std::vector<Line>>(lines_of(word));
        state.lines_of = document;
        // All rows are exchanged at once. An empty document still gets one, to carry its "Empty
        // document." note.
        state.line_rows.replace(0, state.line_rows.count(), std::max<size_t>(state.lines->size(), 1));
    }
    // The page is as long as the document: each row paints its piece of it.
    auto line = [document, &word, lines = state.lines, theme](size_t i) {
        // `word` is a reference into `document`, which the lambda holds to keep it valid; `lines`
        // is shared too, so a later document that replaces state.lines can't pull them away from
        // rows still being painted. With no lines at all, row 0 is both first and last, and the
        // page gets its four round corners.
        const bool is_first = i == 0, is_last = i + 1 >= lines->size();
        const float top = is_first ? 14 : 0, bottom = is_last ? 14 : 0;
        Element content;
        float gap = 10;
        if (lines->empty()) {
            content = ui::text(translate("Empty document.")).text_size(13, 20).colour(theme.text_muted);
        } else {
            const auto [block, row] = (*lines)[i];
            content = block_view(word.blocks[block], row, theme);
            // Rows of one table touch. Its last row and blocks without rows keep the gap of 10:
            // for a paragraph the test is 1 < 0.
            if (row + 1 < word.blocks[block].rows.size()) gap = 0;
        }
        return ui::row()
            .justify(ui::Justify::center)
            .padding(ui::Edges{0, is_first ? 16.f : 0.f, 0, is_last ? 16.f : 0.f})
            .child(ui::column()
                       .width(ui::percent(100))
                       .max_width(kPageWidth)
                       .padding(ui::Edges{36, is_first ? 32.f : 0.f, 36, is_last ? 32.f : gap})
                       .radius({top, top, bottom, bottom})
                       .fill(theme.surface)
                       .child(std::move(content)));
    };
    return ui::rows(state.line_rows, std::move(line)).id(id + "-docx-scroll").fill_rest().fill(theme.bg);
}

// -- slides

Element paging_button(std::string id, Phrase label, bool can, const Theme& theme) {
    // `can` chooses the colour and nothing else; slide_stage adds the click, and only where there
    // is a slide to go to.
    return ui::row()
        .id(std::move(id))
        .rigid()
        .radius(ui::kRound)
        .padding(12, 6)
        .fill(theme.tint_faint)
        .hover({.fill = theme.tint_soft})
        .cursor(ui::Cursor::hand)
        .text_size(12.5f, 18)
        .colour(can ? theme.text : theme.text_faint)
        .child(ui::text(translate(label)));
}

Element slide_stage(const SlideDeck& deck, const std::string& id, const Viewer& state, const Theme& theme) {
    // Needs a deck of at least one slide, since count - 1 would wrap around at 0. A stored slide 9
    // in a deck of 4 shows index 3, labelled "Slide 4 / 4", and "Prev" then stores 2.
    const size_t count = deck.slides.size(), shown = std::min(state->current_slide, count - 1);
    const Slide& slide = deck.slides[shown];
    Element card = ui::column()
                       .id(id + "-slide")
                       .width(ui::percent(100))
                       .max_width(kPageWidth)
                       .min_height(360)
                       .padding(32)
                       .gap(14)
                       .radius(14)
                       .fill(theme.surface)
                       .scroll_y(state->page)
                       .child(ui::text(shown_text(slide.title))
                                  .rigid()
                                  .text_size(22, 30)
                                  .weight(ui::Weight::semibold)
                                  .colour(theme.text));
    size_t said = 0;  // more than anybody would read from a slide isn't laid out
    // The size is checked before a line is added, so the line that crosses the limit is still
    // shown. Of four lines with 20,000 bytes each, three are laid out: 0, 20,000 and 40,000 are
    // below 50,000, and 60,000 is not.
    for (size_t i = 0; i < std::min(slide.lines.size(), kMostLines) && said < kMostOfSlide; ++i) {
        card.add(bullet_line(slide.lines[i], 14, 22, 10, theme).rigid());
        said += slide.lines[i].size();
    }
    // Makes the click handler for one target slide. The handler has its own share of the state,
    // and sends the card back to its top so that the new slide doesn't open where the last one was
    // scrolled to.
    auto turn = [state](size_t to) {
        return [state, to](ui::PointerEvent&) {
            state->current_slide = to;
            state->page.to({});
            ui::redraw();
        };
    };
    // From the slide that shows: the stored one may be that of a longer deck.
    Element previous = paging_button(id + "-prev", "Prev"_t, shown > 0, theme),
            next = paging_button(id + "-next", "Next"_t, shown + 1 < count, theme);
    // The two conditions also keep shown - 1 from wrapping around and shown + 1 inside the deck.
    if (shown > 0) previous = std::move(previous).on_click(turn(shown - 1));
    if (shown + 1 < count) next = std::move(next).on_click(turn(shown + 1));
    return ui::column()
        .fill_rest()
        .centred()
        .gap(16)
        .padding(20)
        .fill(theme.bg)
        .child(std::move(card))
        .child(ui::row()
                   .rigid()
                   .align(ui::Align::center)
                   .gap(12)
                   .child(std::move(previous))
                   .child(ui::text(translate("Slide {shown} / {count}", {{"shown", std::to_string(shown + 1)},
                                                                         {"count", std::to_string(count)}}))
                              .text_size(12.5f, 18)
                              .colour(theme.text_muted))
                   .child(std::move(next)));
}

// -- PDF files

std::string size_words(uint64_t bytes) {
    // 1023 is "1023 B" and 1,048,575 still counts as kilobytes, rounded to "1024 KB". Megabytes
    // are the largest unit: four gigabytes read "4096.0 MB".
    if (bytes < 1024) return fmt::format("{} B", bytes);
    const double size = static_cast<double>(bytes);
    return bytes < 1 << 20 ? fmt::format("{:.0f} KB", size / 1024)
                           : fmt::format("{:.1f} MB", size / (1 << 20));
}

Element pdf_card(const PdfDocument& pdf, const std::string& name, const OfficeDocView& view,
                 ViewerState& state, const Theme& theme) {
    // A count of 0 means that no pages were found, not that the file has none, so no number is
    // shown.
    const std::string details = pdf.page_count
                                    ? translate("{count} pages", {{"count", std::to_string(pdf.page_count)}})
                                    : translate("PDF Document");
    // Path, address and callback are copied, because `pdf` and `view` are only references and the
    // click comes later.
    auto open = [path = pdf.path, url = pdf.file_url, on_open = view.on_open](ui::PointerEvent&) {
        // The cast gives both branches the type void, which the conditional needs, and drops the
        // result of open_with_system.
        on_open ? on_open(url) : static_cast<void>(open_with_system(path));
    };
    Element card = ui::column()
                       .width(ui::percent(100))
                       .max_width(640)
                       .padding(24)
                       .gap(14)
                       .radius(14)
                       .fill(theme.surface);
    card.add(ui::row()
                 .align(ui::Align::center)
                 .justify(ui::Justify::between)
                 .wrap()
                 .gap(12)
                 .child(ui::column()
                            .gap(3)
                            .grow()
                            .basis(150)
                            .min_width(0)
                            .child(ui::text(shown_text(name))
                                       .ellipsis()
                                       .text_size(16, 23)
                                       .weight(ui::Weight::semibold)
                                       .colour(theme.text))
                            .child(ui::text(details + " · " + size_words(pdf.file_size))
                                       .ellipsis()
                                       .text_size(12, 17)
                                       .colour(theme.text_muted)))
                 .child(ui::row()
                            .id(view.id + "-pdf-open")
                            .rigid()
                            .radius(ui::kRound)
                            .padding(14, 7)
                            .fill(theme.accent_strong)
                            .hover({.opacity = 0.88f})
                            .cursor(ui::Cursor::hand)
                            .text_size(12.5f, 18)
                            .weight(ui::Weight::medium)
                            .colour(theme.on_accent)
                            .on_click(std::move(open))
                            .child(ui::text(translate("Open in WebView Preview")))));
    // Without snippets no empty column is added, which would still take up the card's gap and its
    // own padding.
    if (!pdf.snippets.empty()) {
        Element snippets = ui::column().gap(6).padding(ui::Edges{0, 8, 0, 0});
        for (const std::string& text : pdf.snippets)
            snippets.add(ui::text(shown_text(text)).text_size(12.5f, 19).colour(theme.text_secondary));
        card.add(std::move(snippets));
    }
    return ui::column()
        .id(view.id + "-pdf-scroll")
        .fill_rest()
        .padding(24)
        .align(ui::Align::center)
        .fill(theme.bg)
        .scroll_y(state.page)
        .child(std::move(card).rigid());
}

}  // namespace

// Cuts before it cleans, so a huge text costs no more than the part of it that is kept.
std::string shown_text(std::string_view text, size_t most) {
    return printable(utf8_prefix(text, most), Keep::prose);
}

Element office_view(const OfficeDocView& view, const ui::Context& cx) {
    // Made once for an id and found again at later drawings. Two views with the same id would
    // share slide, scrolling and lines.
    struct Kept {
        Viewer state = std::make_shared<ViewerState>();
    };
    const Viewer state = cx.state<Kept>("office-view-" + view.id).state;
    const Theme& theme = cx.theme();
    const OfficeDocument& document = *view.document;
    // Another file begins at its top; the same one, read again, stays where it was.
    if (std::exchange(state->file, document.file_name) != document.file_name) {
        // `page` scrolls a slide's card and the PDF's, and `line_rows` a Word file's rows. They
        // are reset together, as the new file may be of another kind than the last.
        state->page.to({});
        state->across.to({});
        state->line_rows.scroll().to({});
    }
    // The pointer leads into the document, so the shared document goes along with it.
    if (const auto* workbook = std::get_if<OfficeWorkbook>(&document.holds))
        return build_workbook_panel({view.document, workbook}, view.id, state, theme);
    if (const auto* word = std::get_if<WordDocument>(&document.holds))
        return word_page(view.document, *word, view.id, *state, theme);
    if (const auto* deck = std::get_if<SlideDeck>(&document.holds))
        return slide_stage(*deck, view.id, state, theme);
    // The one kind left. std::get throws std::bad_variant_access for anything else, so a new kind
    // of document needs a branch of its own above.
    return pdf_card(std::get<PdfDocument>(document.holds), document.file_name, view, *state, theme);
}

}  // namespace zelk::app
