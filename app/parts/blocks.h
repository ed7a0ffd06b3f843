#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/text/interface_language.h"
#include "ui/element.h"
#include "ui/input/text_input.h"
#include "ui/state/cx.h"
#include "ui/theme.h"

// What the pages of the settings are put together from.
namespace zelk::app {

struct MainWindow;
using Cx = ui::Cx<MainWindow>;

// The section is a title over a card with its rows.
ui::Element settings_header(Phrase title, Phrase subtitle, const ui::Theme& theme);
ui::Element settings_section(Phrase title, std::vector<ui::Element> rows, const ui::Theme& theme);

// Words at the left, which shrink, and what they are about at the right.
ui::Element settings_row(std::string label, std::optional<std::string> description, ui::Element control,
                         const ui::Theme& theme);
// The same with an icon before the words, and perhaps a badge behind them ("Beta").
ui::Element settings_icon_row(std::string_view icon, std::string label,
                              std::optional<std::string> description, std::string_view badge,
                              ui::Element control, const ui::Theme& theme);
ui::Element settings_hint(std::string words, const ui::Theme& theme);  // a line of its own in a section

// A text input on the card of a section.
ui::Element settings_field(const ui::Entity<ui::TextInput>& input, Cx& cx);
// The enter key does what the button beside it does.
ui::Element settings_field(const ui::Entity<ui::TextInput>& input, Cx& cx,
                           std::function<void(MainWindow&, Cx&)> on_enter);

// What narrows down the page below it.
ui::Element settings_search(std::string id, const ui::Entity<ui::TextInput>& input, Cx& cx);

// A word that does something, without a frame.
ui::Element text_action(std::string id, std::string label, const ui::Theme& theme);

// One of a few values, side by side.
struct SettingsChoice {
    std::string id, value, label;
};
ui::Element choice_track(Cx& cx, const std::vector<SettingsChoice>& choices, std::string_view now,
                         const std::function<void(MainWindow&, Cx&, const std::string& value)>& choose);

// A row of background::preferences(), found by the search of the settings. `about` takes the place of its
// own.
struct PreferenceRow {
    std::string_view key;
    std::string_view icon = {}, badge = {};
    std::optional<std::string> about = {};
};
ui::Element preference_row(MainWindow& window, Cx& cx, PreferenceRow row, ui::Element control);
// Its switch alone, and a row with it. `then`: what else a click does.
ui::Element preference_switch(MainWindow& window, Cx& cx, std::string_view key, std::string id,
                              void (*then)(MainWindow&, bool on));
ui::Element switch_row(MainWindow& window, Cx& cx, PreferenceRow row, std::string id,
                       void (*then)(MainWindow&, bool on) = nullptr);

// "https://api.example.com/v1/" reads "api.example.com/v1".
std::string url_host_text(std::string_view url);

}  // namespace zelk::app
