/*
 * Builds the pages of the settings from functions that give elements and keep nothing themselves.
 * Rows nest: a label and its description become one column, a plain or icon row puts a control
 * beside it, and a preference row fills either from what is known of its key. State lives in the
 * window: a switch reads its flag from the store while it is drawn, and a click writes the
 * opposite back, shows the outcome and asks for a redraw.
 */
#include "app/parts/blocks.h"

#include "app/parts/main_window.h"
#include "app/parts/outcome.h"
#include "app/parts/settings_memory.h"
#include "background/store/preferences.h"
#include "base/text/interface_language.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// A minimum, not a fixed height, lets a row grow with its description. It pads only above and
// below, since the card of settings_section brings the space at the sides.
Element row_frame() { return ui::row().min_height(46).padding(0, 8).gap(12).align(ui::Align::center); }

Element label_of(std::string label, const Theme& theme) {
    return ui::text(std::move(label)).text_size(13.5f, 20).weight(ui::Weight::medium).colour(theme.text);
}

// The column takes the width that the rigid control leaves. A missing and an empty description are
// treated alike: no second line.
Element words_of(Element label, std::optional<std::string> description, const Theme& theme) {
    Element words = ui::column().fill_rest().gap(2).child(std::move(label));
    if (description && !description->empty())
        words.add(ui::text(std::move(*description)).text_size(12.5f, 18).colour(theme.text_muted));
    return words;
}

}  // namespace

Element settings_header(Phrase title, Phrase subtitle, const Theme& theme) {
    return ui::column()
        .gap(5)
        .padding(ui::Edges{0, 0, 0, 22})
        .child(ui::text(translate(title)).text_size(24, 32).weight(ui::Weight::medium).colour(theme.text))
        .child(ui::text(translate(subtitle)).text_size(13, 19).colour(theme.text_muted));
}

Element settings_section(Phrase title, std::vector<Element> rows, const Theme& theme) {
    Element card = ui::column().padding(18, 0).radius(14).fill(theme.tint_faint);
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
    return row_frame()
        .child(words_of(label_of(std::move(label), theme), std::move(description), theme))
        .child(std::move(control).rigid());
}

// Label and badge share an inner row that stands in for the label in words_of, so a description
// runs beneath both. An empty badge adds nothing.
Element settings_icon_row(std::string_view icon, std::string label, std::optional<std::string> description,
                          std::string_view badge, Element control, const Theme& theme) {
    Element name = ui::row().gap(6).align(ui::Align::center).child(label_of(std::move(label), theme));
    if (!badge.empty())
        name.add(ui::row()
                     .rigid()
                     .padding(6, 1)
                     .radius(5)
                     .fill(theme.accent_strong.faded(0.15f))
                     .text_size(10.5f, 15)
                     .weight(ui::Weight::medium)
                     .colour(theme.accent_strong)
                     .child(ui::text(std::string(badge))));
    return row_frame()
        .child(ui::icon(icon, 16, theme.text_secondary))
        .child(words_of(std::move(name), std::move(description), theme))
        .child(std::move(control).rigid());
}

Element settings_hint(std::string words, const Theme& theme) {
    return ui::text(std::move(words)).text_size(12.5f, 18).colour(theme.text_muted).padding(0, 10);
}

Element settings_field(const ui::Entity<ui::TextInput>& input, Cx& cx) {
    const Theme& theme = cx.theme();
    return ui::text_field_box(ui::text_input(input, cx), theme).fill(theme.bg).border(1, theme.tint_faint);
}

Element settings_field(const ui::Entity<ui::TextInput>& input, Cx& cx,
                       std::function<void(MainWindow&, Cx&)> on_enter) {
    const Theme& theme = cx.theme();
    // The handler hangs on the input itself, before the box is put around it. on_enter moves into
    // the listener, which may run long after this call has returned.
    Element field = ui::text_input(input, cx).on_action(
        "text_input::Submit", cx.listen([enter = std::move(on_enter)](MainWindow& in, Cx& now,
                                                                      ui::ActionEvent&) { enter(in, now); }));
    return ui::text_field_box(std::move(field), theme).fill(theme.bg).border(1, theme.tint_faint);
}

Element settings_search(std::string id, const ui::Entity<ui::TextInput>& input, Cx& cx) {
    const Theme& theme = cx.theme();
    return ui::row()
        .id(std::move(id))
        .height(36)
        .rigid()
        .padding(14, 0)
        .gap(8)
        .align(ui::Align::center)
        .radius(ui::kRound)
        .fill(theme.tint_faint)
        .child(ui::icon("search", 14, theme.text_faint))
        .child(ui::text_input(input, cx));
}

Element text_action(std::string id, std::string label, const Theme& theme) {
    return ui::row()
        .id(std::move(id))
        .padding(8, 4)
        .rigid()
        .radius(8)
        .cursor(ui::Cursor::hand)
        .text_size(12.5f, 18)
        .weight(ui::Weight::medium)
        .colour(theme.text_muted)
        .hover({.text = theme.text})
        .child(ui::text(std::move(label)));
}

// The choice whose value equals `now` is filled; if none does, none is. Each listener holds its
// own copy of `choose` and of the value, because what the references name may be gone by the time
// of a click. Clicking the chosen one calls `choose` again.
Element choice_track(Cx& cx, const std::vector<SettingsChoice>& choices, std::string_view now,
                     const std::function<void(MainWindow&, Cx&, const std::string&)>& choose) {
    const Theme& theme = cx.theme();
    Element track = ui::row().rigid().padding(3).gap(2).radius(10).fill(theme.tint_faint);
    for (const SettingsChoice& choice : choices) {
        const bool chosen = choice.value == now;
        track.add(ui::row()
                      .id(choice.id)
                      .height(24)
                      .padding(10, 0)
                      .rigid()
                      .centred()
                      .radius(7)
                      .text_size(12.5f)
                      .cursor(ui::Cursor::hand)
                      .fill(chosen ? theme.bg : ui::Colour())
                      .colour(chosen ? theme.text : theme.text_muted)
                      .hover({.text = theme.text})
                      .on_click(cx.listen([choose, value = choice.value](MainWindow& in, Cx& then) {
                          choose(in, then, value);
                          then.notify();
                      }))
                      .child(ui::text(choice.label)));
    }
    return track;
}

// The key must be one that background::preference knows, since its row is read at once. The
// caller's `about` wins even when it is an empty string, which hides the known one and draws no
// line. A badge shows only together with an icon.
Element preference_row(MainWindow& window, Cx& cx, PreferenceRow row, Element control) {
    const Theme& theme = cx.theme();
    const background::Preference& known = *background::preference(row.key);
    std::string label = translate(known.label);
    std::optional<std::string> about = std::move(row.about);
    if (!about && !known.about.empty()) about = translate(known.about);
    Element all = row.icon.empty()
                      ? settings_row(std::move(label), std::move(about), std::move(control), theme)
                      : settings_icon_row(row.icon, std::move(label), std::move(about), row.badge,
                                          std::move(control), theme);
    // The margin of -10 reaches into the card's side padding of 18, which leaves 8 to the card's
    // edge.
    if (is_sought(window, row.key))  // wider than its neighbours, whose words stay in line with it
        all =
            std::move(all).fill(theme.tint_soft).radius(10).margin(ui::Edges{-10, 0, -10, 0}).padding(10, 8);
    return std::move(all).id("pref", row.key);
}

// `on` is what the store said when the switch was drawn, and a click writes its opposite: drawn as
// on, it saves off. The listener keeps `key` as a view, so its text must outlive the switch, as
// that of a literal does.
Element preference_switch(MainWindow& window, Cx& cx, std::string_view key, std::string id,
                          void (*then)(MainWindow&, bool on)) {
    const bool on = window.store->flag(key);
    return ui::toggle_switch(std::move(id), on, cx.theme())
        .on_click(cx.listen([key, then, on](MainWindow& in, Cx& now) {
            // `then` hears of a change only once it is stored. After a failure the outcome tells
            // the error, and `then` is left out.
            const auto saved = in.store->set_flag(key, !on);
            show_preference_outcome(in, key, saved);
            if (saved && then) then(in, !on);
            now.notify();
        }));
}

Element switch_row(MainWindow& window, Cx& cx, PreferenceRow row, std::string id,
                   void (*then)(MainWindow&, bool on)) {
    Element control = preference_switch(window, cx, row.key, std::move(id), then);
    return preference_row(window, cx, std::move(row), std::move(control));
}

std::string url_host_text(std::string_view url) {
    for (std::string_view scheme : {"https://", "http://"})
        while (url.starts_with(scheme)) url.remove_prefix(scheme.size());
    while (url.ends_with('/')) url.remove_suffix(1);
    return std::string(url);
}

}  // namespace zelk::app
