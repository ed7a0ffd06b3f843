/*
 * Lays out code as a card: a header with language and copy button, then the coloured text.
 * code_colours finds the runs over the code it is given and keeps them by content, so drawing the
 * same code again skips the colouring; lines_of then cuts text and runs into texts of 24 lines.
 * With a CodePiece the card may be only part of a longer block, and the parts join without seams
 * because just the outer ones get corners, header and end padding.
 */
#include "app/markdown/code_block.h"

#include <algorithm>
#include <functional>
#include <unordered_map>

#include "base/text/code_language.h"
#include "base/text/code_spans.h"
#include "ui/application.h"
#include "ui/text/code_colour.h"

namespace zelk::app {
namespace {

using ui::Colour, ui::Theme;

constexpr size_t kMostKept = 4 << 20;  // bytes of code and colours
constexpr size_t kLinesInOne = 24;

// Different code may share a key, so code_colours compares the code itself too.
size_t hash_of(std::string_view code, std::string_view language) {
    std::hash<std::string_view> hash;
    return hash(code) * 31 + hash(language);
}

// Some lines at a time: a text is laid out anew when it changes, and of code that is still being written only
// the end does.
ui::Element lines_of(std::string_view code, std::vector<ui::TextRun> runs) {
    ui::Element all = ui::column();
    auto run = runs.begin();
    // With <= rather than <, empty code still gets one empty text.
    for (size_t begin = 0; begin <= code.size();) {
        size_t end = begin;
        // end stops one past the newline, or at size + 1 after the last line. For two lines of one
        // letter each it goes to 2, then 4, and the piece takes all 3 characters.
        for (size_t lines = 0; lines < kLinesInOne && end <= code.size(); ++lines)
            end = std::min(code.find('\n', end), code.size()) + 1;
        ui::Text piece{.text = std::string(code.substr(begin, end - 1 - begin))};
        // Runs have to be sorted by their begin, since run only moves forward. In a piece with
        // begin 100 and end 200, a run from 90 to 250 becomes 0 to 99 and stays current for the
        // next piece.
        while (run != runs.end() && run->begin < end) {
            ui::TextRun part = *run;
            part.begin = std::max(part.begin, begin) - begin;
            part.end = std::min(part.end, end - 1) - begin;
            if (part.begin < part.end) piece.runs.push_back(part);
            if (run->end > end) break;  // a long comment goes on
            ++run;
        }
        all.add(ui::text(std::move(piece)));
        begin = end;
    }
    return all;
}

ui::Element code_header(std::string_view language, const std::string& code, const Theme& theme,
                        std::string copy_label, const CodePiece* piece) {
    // For a piece the button copies the whole block, and the part's own text isn't copied into the
    // handler.
    const auto copied = [code = piece ? std::string() : code, whole = piece ? piece->whole : nullptr](
                            ui::PointerEvent&) { ui::Application::current().copy(whole ? *whole : code); };
    ui::Element copy = ui::row()
                           .height(22)
                           .padding(6, 0)
                           .gap(4)
                           .align(ui::Align::center)
                           .radius(6)
                           .text_size(11)
                           .cursor(ui::Cursor::hand)
                           .hover({.fill = theme.tint_faint, .text = theme.text})
                           .on_click(copied)
                           .child(ui::icon("copy", 11))
                           .child(ui::text(std::move(copy_label)));
    return ui::row()
        .height(30)
        .padding(ui::Edges{14, 0, 8, 0})
        .align(ui::Align::center)
        .justify(ui::Justify::between)
        .text_size(11.5f)
        .colour(theme.text_faint)
        .child(ui::text(language.empty() ? "text" : std::string(language)).ellipsis())
        .child(std::move(copy));
}

// The colours of code as runs over its text, kept by content. `language` as it stands after ``` in Markdown.
std::vector<ui::TextRun> code_colours(std::string_view code, std::string_view language, const Theme& theme) {
    struct Kept {
        Colour text;
        std::string code;
        std::vector<ui::TextRun> runs;
    };
    // No lock guards these two, so calls must come from one thread.
    static std::unordered_map<size_t, Kept> kept;
    static size_t kept_bytes = 0;
    const size_t key = hash_of(code, language);
    auto found = kept.find(key);
    // theme.text stands for the theme: when it differs, the colours are found anew.
    if (found != kept.end() && found->second.text == theme.text && found->second.code == code)
        return found->second.runs;

    std::vector<ui::TextRun> runs;
    // An unknown language leaves no runs, and an invisible colour none for its span; such text
    // takes the card's colour.
    if (const CodeLanguage* known = find_code_language(language))
        for (const CodeSpan& span : code_spans(code, *known))
            if (Colour colour = ui::code_colour(span.kind, theme); colour.visible())
                runs.push_back(
                    {.begin = span.start, .end = span.start + span.size, .style = {.colour = colour}});
    const size_t bytes = code.size() + runs.size() * sizeof(ui::TextRun);
    // Everything goes at once rather than the oldest: with 3 MiB kept, a new 2 MiB empties the map
    // and the count starts again at 2 MiB.
    if ((kept_bytes += bytes) > kMostKept) {
        kept.clear();
        kept_bytes = bytes;
    }
    kept.insert_or_assign(key, Kept{theme.text, std::string(code), runs});
    return runs;
}

}  // namespace

ui::Element code_block(std::string_view language, const std::string& code, const Theme& theme,
                       std::string copy_label, const CodePiece* piece) {
    const bool begins = !piece || piece->begins, ends = !piece || piece->ends;
    const float top = begins ? 14 : 0, bottom = ends ? 14 : 0;
    ui::Element card = ui::column()
                           .width(ui::percent(100))
                           .radius({top, top, bottom, bottom})
                           .clip()
                           .fill(theme.surface_low);
    if (begins) card.add(code_header(language, code, theme, std::move(copy_label), piece));
    return std::move(card).child(ui::column()
                                     .padding(ui::Edges{14, 0, 14, ends ? 13.f : 0.f})
                                     .mono()
                                     .text_size(12.5f, 20)
                                     .colour(theme.text_secondary)
                                     .child(lines_of(code, code_colours(code, language, theme))));
}

}  // namespace zelk::app
