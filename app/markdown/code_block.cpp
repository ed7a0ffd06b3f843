#include "app/markdown/code_block.h"

#include <functional>
#include <unordered_map>

#include "base/text/code_language.h"
#include "base/text/code_spans.h"
#include "ui/application.h"
#include "ui/text/code_colour.h"

namespace zelk::app {
namespace {

using ui::Colour, ui::Theme;

constexpr size_t kMostKept = 128;

size_t hash_of(std::string_view code, std::string_view language) {
    std::hash<std::string_view> hash;
    return hash(code) * 31 + hash(language);
}

}  // namespace

std::vector<ui::TextRun> code_colours(std::string_view code, std::string_view language, const Theme& theme) {
    struct Kept {
        Colour text;
        std::string code;
        std::vector<ui::TextRun> runs;
    };
    static std::unordered_map<size_t, Kept> kept;
    const size_t key = hash_of(code, language);
    auto found = kept.find(key);
    if (found != kept.end() && found->second.text == theme.text && found->second.code == code)
        return found->second.runs;

    std::vector<ui::TextRun> runs;
    if (const CodeLanguage* known = find_code_language(language))
        for (const CodeSpan& span : code_spans(code, *known))
            if (Colour colour = ui::code_colour(span.kind, theme); colour.visible())
                runs.push_back(
                    {.begin = span.start, .end = span.start + span.size, .style = {.colour = colour}});
    if (kept.size() >= kMostKept) kept.clear();
    kept.insert_or_assign(key, Kept{theme.text, std::string(code), runs});
    return runs;
}

ui::Element code_block(std::string_view language, const std::string& code, const Theme& theme,
                       std::string copy_label) {
    ui::Element copy = ui::row()
                           .id("cp-code", std::to_string(hash_of(code, language)))
                           .height(22)
                           .padding(6, 0)
                           .gap(4)
                           .align(ui::Align::center)
                           .radius(6)
                           .text_size(11)
                           .cursor(ui::Cursor::hand)
                           .hover({.fill = theme.tint_faint, .text = theme.text})
                           .on_click([code](ui::PointerEvent&) { ui::Application::current().copy(code); })
                           .child(ui::icon("copy", 11))
                           .child(ui::text(std::move(copy_label)));
    ui::Element header = ui::row()
                             .height(30)
                             .padding(ui::Edges{14, 0, 8, 0})
                             .align(ui::Align::center)
                             .justify(ui::Justify::between)
                             .text_size(11.5f)
                             .colour(theme.text_faint)
                             .child(ui::text(language.empty() ? "text" : std::string(language)).ellipsis())
                             .child(std::move(copy));
    return ui::column()
        .width(ui::percent(100))
        .radius(14)
        .clip()
        .fill(theme.surface_low)
        .child(std::move(header))
        .child(ui::column()
                   .padding(ui::Edges{14, 0, 14, 13})
                   .mono()
                   .text_size(12.5f, 20)
                   .colour(theme.text_secondary)
                   .child(ui::text(ui::Text{.text = code, .runs = code_colours(code, language, theme)})));
}

}  // namespace zelk::app
