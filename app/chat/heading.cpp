/*
 * Builds a heading in which one word changes its typeface partway through. The word is looked up
 * in a fixed table, which also says where the change falls and which two faces meet there; the
 * result is two styled runs over the text. Where no word matches, or the interface is not in
 * English, the heading stays in a single bold style.
 */
#include "app/chat/heading.h"

#include <algorithm>
#include <ranges>

#include "base/text/cut.h"
#include "base/text/interface_language.h"

namespace zelk::app {
namespace {

enum class Face { syne, lobster, serif };

ui::TextStyle style_of(Face face) {
    switch (face) {
        case Face::syne: return {.font = ui::font_named("Syne"), .weight = ui::Weight::bold};
        case Face::lobster: return {.font = ui::font_named("Lobster"), .weight = ui::Weight::normal};
        case Face::serif: break;
    }
    return {.font = ui::font_named("Instrument Serif"), .weight = ui::Weight::normal};
}

struct Telling {
    std::string_view word;
    size_t first;  // letters in the first face
    Face begins, ends;
};
constexpr Telling kTelling[] = {
    {"next", 2, Face::lobster, Face::syne},    {"make", 2, Face::lobster, Face::syne},
    {"look", 2, Face::lobster, Face::syne},    {"ship", 1, Face::syne, Face::lobster},
    {"build", 1, Face::syne, Face::lobster},   {"design", 1, Face::syne, Face::lobster},
    {"start", 2, Face::syne, Face::lobster},   {"closer", 2, Face::syne, Face::lobster},
    {"explore", 2, Face::syne, Face::lobster}, {"Back", 1, Face::serif, Face::lobster},
    {"mind", 1, Face::serif, Face::lobster},   {"model", 1, Face::serif, Face::lobster}};

const Telling* telling_word(std::string_view text) {
    // Searches from the end, so the last word in the table wins: "What needs a closer look?" gives
    // "look", not "closer". The result points into the constant table and stays valid after the
    // text is gone.
    for (std::string_view word : split(text, ' ') | std::views::reverse) {
        while (word.ends_with('?') || word.ends_with(',')) word.remove_suffix(1);
        const auto found = std::ranges::find(kTelling, word, &Telling::word);
        if (found != std::end(kTelling)) return &*found;
    }
    return nullptr;
}

}  // namespace

ui::Element heading_with_font_pair(std::string words, ui::Colour colour, ui::Align lines) {
    ui::Text text{.text = std::move(words), .align = lines};
    if (const Telling* telling = interface_language() == "en" ? telling_word(text.text) : nullptr) {
        // Runs are offsets, which still hold once the text is moved. For "look" in that sentence
        // begin is 20, middle 22 and end 24: "lo" in Lobster, "ok" in Syne.
        const size_t begin = text.text.find(telling->word), middle = begin + telling->first,
                     end = begin + telling->word.size();
        text.runs.push_back({.begin = begin, .end = middle, .style = style_of(telling->begins)});
        text.runs.push_back({.begin = middle, .end = end, .style = style_of(telling->ends)});
    }
    return ui::text(std::move(text)).weight(ui::Weight::bold).colour(colour);
}

}  // namespace zelk::app
