/*
 * Draws the first choice of a way to a model and handles its keys. view builds all the rows, each
 * with a number for how soon it may go, and drops the highest numbers until the rest fits the
 * room. key moves selected_, which view marks, and ends the screen by setting closed before it
 * calls choose_ or left_. Enter does nothing until reached_terminal has set seen_.
 */
#include "engine/tui/accounts/welcome_screen.h"

#include <algorithm>
#include <utility>

#include "base/contains.h"
#include "engine/config/language/language.h"
#include "engine/tui/menus/menu.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"
#include "engine/tui/view/status_rows.h"

namespace zelk::tui {

bool WelcomeScreen::key(const Key& key) {
    using Kind = Key::Kind;
    if (is_for_program(key)) return false;
    const size_t count = ways_.size();
    switch (key.kind) {
        // Adding count before taking 1 keeps the unsigned index from wrapping: with 4 ways, up
        // from 0 gives (0 + 4 - 1) % 4 = 3. Tab with shift steps back in the same manner.
        case Kind::up: selected_ = (selected_ + count - 1) % count; return true;
        case Kind::down: selected_ = (selected_ + 1) % count; return true;
        case Kind::tab: selected_ = (selected_ + (key.shift ? count - 1 : 1)) % count; return true;
        case Kind::enter:
            if (!seen_) return true;
            closed = true;
            choose_(ways_[selected_]);
            return true;
        case Kind::escape:
            closed = true;
            left_();
            return true;
        case Kind::text:
        case Kind::paste:  // somebody knows what to do
            // In the composer the text is swallowed and the screen stays. Elsewhere it closes and
            // returns false, so the key isn't used up here.
            if (prompt_waits_) return true;
            closed = true;
            left_();
            return false;
        default: return true;
    }
}

Layer::View WelcomeScreen::view(const Room& room, const Theme& theme) {
    struct Row {
        Line line;
        int matters;  // 0 stays the longest where room is short
    };
    std::vector<Row> rows;
    auto say = [&](std::string_view words, const Style& style, int matters) {
        std::vector<Line> lines;
        const Line margin{{"  ", {}, {}}};
        wrap({{std::string(words), style, {}}}, {.columns = room.columns, .first = margin, .rest = margin},
             lines);
        for (Line& line : lines) rows.push_back({std::move(line), matters});
    };
    // Where no gateway is known, /provider has little to offer to who has nothing yet.
    std::string later(config::translated("You can change this anytime with /provider."));
    // A translation has to keep /provider as written, since replace needs the position that find
    // returns.
    if (constexpr std::string_view kCommand = "/provider"; !contains(ways_, ConnectStep::sorvane_key))
        later.replace(later.find(kCommand), kCommand.size(), "/login");
    Style strong = theme.text;
    strong.bold = true;
    rows.push_back({rule_row(room.columns, theme), 16});
    say(config::translated("Welcome to Zelk by Brantel"), strong, 11);
    rows.push_back({{}, 17});
    say(config::translated("Zelk can access AI models with an account, subscription, or API key."),
        theme.hint, 12);
    say(config::translated("Choose a sign-in option below, or add your own API key."), theme.hint, 13);
    rows.push_back({{}, 18});
    say(later, theme.hint, 10);
    rows.push_back({{}, 14});
    say(config::translated("Choose a provider"), theme.hint, 8);
    // The selected way has 0 and outlasts the others, of which those further down the list go
    // sooner.
    for (size_t i = 0; i < ways_.size(); ++i) {
        const bool selected = i == selected_;
        rows.push_back({{{(selected ? "   › " : "     ") + std::string(connect_offer(ways_[i])),
                          selected ? theme.selected_completion : theme.dim,
                          {}}},
                        selected ? 0 : static_cast<int>(i) + 1});
    }
    rows.push_back({rule_row(room.columns, theme), 9});
    const std::string_view hint = config::translated("esc to set up later · explore all commands with /help");
    const std::string_view hints[] = {hint, hint.substr(0, hint.find(" · "))};
    // prompt_waits_ counts as 1 here and skips the longer hint, so that only the part about esc is
    // offered.
    rows.push_back({hint_row(std::span(hints).subspan(prompt_waits_), room.columns, theme), 7});

    const size_t most = static_cast<size_t>(std::max(room.rows, 1));
    // Ends at the latest with the selected way alone, as most is at least 1. The blank row with 18
    // goes first, then 17 and 16; the rows of a wrapped sentence share one number.
    while (rows.size() > most)  // a sentence goes as a whole
        std::erase_if(rows, [least = std::ranges::max(rows, {}, &Row::matters).matters](const Row& row) {
            return row.matters == least;
        });
    View view;
    for (Row& row : rows) view.rows.push_back(fit_line(std::move(row.line), room.columns));
    return view;
}

}  // namespace zelk::tui
