#include "engine/tui/menus/menu.h"

#include <algorithm>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "engine/tui/commands/keys.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {

bool edit_filter(const Key& key, std::string& typed) {
    using Kind = Key::Kind;
    constexpr size_t kMost = 1000;  // a long paste may come key by key
    if (key.kind == Kind::escape)
        typed.clear();
    else if (key.kind == Kind::backspace)
        typed = utf8_prefix(typed, typed.empty() ? 0 : typed.size() - 1);
    else if (key.kind == Kind::text || key.kind == Kind::paste)
        typed = utf8_prefix(typed + (key.text == " " ? key.text : collapse_white_space(key.text)), kMost);
    else
        return false;
    return true;
}

bool leaves(const Key& key, std::string_view typed) {
    return typed.empty() && (key.kind == Key::Kind::escape || key.is(Key::Kind::control, 'd'));
}

bool is_for_program(const Key& key) {
    const KeyEntry* entry = find_key(key);
    return key.is(Key::Kind::control, 'c') || (entry && entry->everywhere);
}

size_t next_tab(size_t tab, size_t groups, bool back) { return (tab + (back ? groups : 1)) % (groups + 1); }

Line with_tabs(Line line, const std::vector<std::string>& groups, size_t shown, int columns,
               const Theme& theme) {
    Style strong = theme.text;
    strong.bold = true;
    auto label = [&](size_t tab) {
        const std::string name = tab ? groups[tab - 1] : "All";
        return tab == shown ? "  [" + name + "]" : "  " + name;
    };
    const int active = display_width(label(shown));
    int room = columns - line_width(line);
    size_t tab = 0;
    for (; tab <= groups.size(); ++tab) {
        const int width = display_width(label(tab));
        const bool last = tab == groups.size();
        if (width + (last ? 0 : 3 + (tab < shown ? active : 0)) > room) break;
        append(line, label(tab), tab == shown ? strong : theme.dim);
        room -= width;
    }
    if (tab <= groups.size()) append(line, "  …", theme.dim);
    if (tab <= shown) append(line, label(shown), strong);
    return fit_line(std::move(line), columns);
}

void Menu::renew(ListView list) {
    std::vector<std::string> groups = list.groups();
    const std::string shown = group_ ? groups_[group_ - 1] : "";
    const auto still = std::ranges::find(groups, shown);
    group_ = shown.empty() || still == groups.end() ? 0 : static_cast<size_t>(still - groups.begin()) + 1;
    groups_ = std::move(groups);
    list_.renew(std::move(list));
    if (group_ == 0 && !shown.empty()) list_.only("");  // its tab has gone
}

bool Menu::key(const Key& key) {
    using Kind = Key::Kind;
    if (is_for_program(key)) return false;
    if (list_.key(key)) return true;
    if (leaves(key, typed_)) {
        closed = true;
    } else if (key.kind == Kind::enter) {
        const ListView::Item* item = list_.selected();
        if (!item || item->kind == ListView::Item::Kind::disabled) return true;
        closed = true;
        choose_(*item);
    } else if (key.kind == Kind::tab && !groups_.empty()) {
        group_ = next_tab(group_, groups_.size(), key.shift);
        list_.only(group_ ? groups_[group_ - 1] : "");
    } else if (edit_filter(key, typed_)) {
        list_.filter(typed_);
    }
    return true;
}

Layer::View Menu::view(const Room& room, const Theme& theme) {
    return {.rows = rows(room.columns, std::min(room.rows, most_rows_), theme)};
}

Line Menu::header(int columns, const Theme& theme) const {
    Style strong = theme.text;
    strong.bold = true;
    Line head{{"  " + title_, strong, {}}};
    if (!groups_.empty()) append(head, " " + std::to_string(list_.size()), strong);
    if (!typed_.empty()) append(head, "  " + printable(typed_), theme.accent);
    return groups_.empty() ? fit_line(std::move(head), columns)
                           : with_tabs(std::move(head), groups_, group_, columns, theme);
}

std::vector<Line> Menu::rows(int columns, int rows, const Theme& theme) const {
    constexpr std::string_view kHints[] = {"type to search     ↑↓ navigate     enter use     esc back",
                                           "type  ↑↓ move  enter  esc", "↑↓ move  enter  esc", "enter esc"};
    constexpr std::string_view kTabHints[] = {"↑↓ navigate     tab category     enter open     esc close",
                                              "↑↓ move  tab category  enter  esc", "tab enter esc"};
    std::vector<Line> view{rule_row(columns, theme), header(columns, theme), {}};
    std::vector<std::string> more;
    if (const ListView::Item* item = list_.selected(); item && explain_) more = explain_(*item);
    const int left = std::max(rows - 5, 1), kept = std::min(static_cast<int>(list_.size()), left);
    if (kept + 1 + static_cast<int>(more.size()) > left) more.clear();
    for (Line& row : list_.view(columns, left, theme)) view.push_back(std::move(row));
    if (!more.empty()) view.emplace_back();
    for (const std::string& text : more)
        view.push_back({{"  " + one_line(text, std::max(columns - 2, 1)), theme.dim, {}}});
    view.push_back(rule_row(columns, theme));
    if (is_empty())
        view.push_back(hint_row(none_hints_, columns, theme));
    else if (!hints_.empty())
        view.push_back(hint_row(hints_, columns, theme));
    else if (groups_.empty())
        view.push_back(hint_row(kHints, columns, theme));
    else
        view.push_back(hint_row(kTabHints, columns, theme));
    return view;
}

}  // namespace zelk::tui
