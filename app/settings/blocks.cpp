/*
 * Builds the nested layouts that settings pages are stacked from: a page heading, a titled card,
 * and a row to go into such a card. The heading and the card title are translated here, but a row
 * shows its label and description as given, so its caller has to translate them. Elements come in
 * by value and are moved into their parent.
 */
#include "app/settings/blocks.h"

#include "base/text/interface_language.h"

namespace zelk::app {

using ui::Element, ui::Theme;

Element settings_header(std::string_view title, std::string_view subtitle, const Theme& theme) {
    return ui::column()
        .gap(5)
        .padding(ui::Edges{0, 0, 0, 22})
        .child(ui::text(translate(title)).text_size(24, 32).weight(ui::Weight::medium).colour(theme.text))
        .child(ui::text(translate(subtitle)).text_size(13, 19).colour(theme.text_muted));
}

Element settings_section(std::string_view title, std::vector<Element> rows, const Theme& theme) {
    Element card = ui::column().padding(18, 0).radius(14).fill(theme.tint_faint);
    // With no rows this still gives a title over an empty card, so a caller that wants neither
    // leaves the section out.
    for (Element& row : rows) card.add(std::move(row));
    return ui::column()
        .gap(10)
        .padding(ui::Edges{0, 0, 0, 24})
        .child(ui::text(translate(title))
                   .text_size(13)
                   .weight(ui::Weight::medium)
                   .colour(theme.text)
                   .padding(ui::Edges{2, 0, 0, 0}))
        .child(std::move(card));
}

Element settings_row(std::string label, std::optional<std::string> description, Element control,
                     const Theme& theme) {
    Element words = ui::column().fill_rest().gap(2).child(
        ui::text(std::move(label)).text_size(13.5f, 20).weight(ui::Weight::medium).colour(theme.text));
    if (description)
        words.add(ui::text(std::move(*description)).text_size(12.5f, 18).colour(theme.text_muted));
    return ui::row()
        .min_height(46)
        .padding(0, 8)
        .gap(12)
        .align(ui::Align::center)
        .child(std::move(words))
        .child(std::move(control).rigid());
}

}  // namespace zelk::app
