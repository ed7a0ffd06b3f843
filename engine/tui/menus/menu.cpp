#include "engine/tui/menus/menu.h"

#include <algorithm>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"
#include "engine/tui/view/status_rows.h"

namespace zelk::tui {

Menu::After Menu::key(const Key& key) {
    using Kind = Key::Kind;
    if (list_.key(key)) return After::stay;
    if (key.kind == Kind::escape) {
        if (typed_.empty()) return After::close;
        typed_.clear();
    } else if (key.kind == Kind::enter) {
        const ListView::Item* item = list_.selected();
        if (!item || item->disabled) return After::stay;
        chosen_ = [choose = choose_, item = *item] { choose(item); };
        return After::close;
    } else if (key.kind == Kind::backspace) {
        if (!typed_.empty()) typed_ = utf8_prefix(typed_, typed_.size() - 1);
    } else if (key.kind == Kind::text || key.kind == Kind::paste) {
        typed_ += collapse_white_space(key.text);
        if (key.text == " ") typed_ += ' ';
    } else {
        return After::stay;
    }
    list_.filter(typed_);
    return After::stay;
}

std::vector<Line> Menu::view(int columns, int rows, const Theme& theme) const {
    constexpr std::string_view kHints[] = {"type to search     ↑↓ navigate     enter use     esc back",
                                           "type  ↑↓ move  enter  esc", "↑↓ move  enter  esc", "enter esc"};
    Style strong = theme.text;
    strong.bold = true;
    Line head{{"  " + title_, strong, {}}};
    if (!typed_.empty()) append(head, "  " + printable(typed_), theme.accent);
    std::vector<Line> view{rule_row(columns, theme), fit_line(std::move(head), columns), {}};
    for (Line& row : list_.view(columns, std::max(rows - 5, 1), theme)) view.push_back(std::move(row));
    view.push_back(rule_row(columns, theme));
    view.push_back(hint_row(kHints, columns, theme));
    return view;
}

}  // namespace zelk::tui
