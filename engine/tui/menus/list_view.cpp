#include "engine/tui/menus/list_view.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/text/display.h"
#include "base/text/fuzzy_match.h"
#include "base/text/width.h"
#include "engine/tui/render/theme.h"

namespace zelk::tui {
namespace {

constexpr int kIndent = 2;

struct Match {
    size_t index{};
    FuzzyMatch match;
};

std::vector<Match> matches(const std::vector<ListView::Item>& items, std::string_view typed) {
    std::vector<Match> found;
    std::vector<MatchField> fields;
    bool strong = false;
    for (size_t i = 0; i < items.size(); i++) {
        if (items[i].stays) {
            found.push_back({i, {.tier = MatchTier::substring}});
            continue;
        }
        fields.assign({{items[i].name}});
        for (const std::string& alias : items[i].aliases) fields.push_back({alias});
        if (!items[i].detail.empty()) fields.push_back({items[i].detail, true});
        if (auto match = fuzzy_match(typed, fields)) {
            found.push_back({i, *match});
            strong |= match->tier >= MatchTier::substring;
        }
    }
    // Where something has what was typed in one piece, guesses are left out.
    if (strong) std::erase_if(found, [](const Match& m) { return m.match.tier < MatchTier::substring; });
    return found;
}

}  // namespace

ListWindow list_window(size_t count, size_t selected, size_t first_before, size_t rows) {
    if (count == 0 || rows == 0) return {0, 0, count};
    ListWindow window;
    window.visible = count > rows && rows >= 2 ? rows - 1 : std::min(count, rows);
    selected = std::min(selected, count - 1);
    if (count > window.visible) {
        window.first = std::min(first_before, count - window.visible);
        if (selected < window.first) window.first = selected;
        if (selected >= window.first + window.visible) window.first = selected - window.visible + 1;
    }
    window.below = count - window.first - window.visible;
    return window;
}

ListView::ListView(std::vector<Item> items, std::string empty_message, Order order)
    : items_(std::move(items)), empty_message_(std::move(empty_message)), order_(order) {
    typed_ = "\n";  // nothing typed is a change too
    filter({});
}

std::vector<std::string> ListView::groups() const {
    std::vector<std::string> groups;
    for (const Item& item : items_)
        if (!item.group.empty() && std::ranges::find(groups, item.group) == groups.end())
            groups.push_back(item.group);
    return groups;
}

void ListView::only(std::string_view group) {
    only_ = group;
    filter(std::exchange(typed_, "\n"));
}

void ListView::filter(std::string_view typed) {
    if (typed == typed_) return;
    typed_ = typed;
    std::vector<Match> found = matches(items_, typed);
    if (!only_.empty()) std::erase_if(found, [&](const Match& m) { return items_[m.index].group != only_; });
    if (order_ == Order::best_matches) {
        std::ranges::stable_sort(found, std::greater(), [](const Match& m) { return m.match.rank(); });
    }
    shown_.clear();
    for (const Match& match : found) shown_.push_back(match.index);
    auto first = std::ranges::find_if(shown_, [&](size_t index) { return !items_[index].disabled; });
    selected_ = first == shown_.end() ? 0 : first - shown_.begin();
    first_ = 0;
}

void ListView::select(std::string_view name) {
    auto found = std::ranges::find_if(shown_, [&](size_t index) { return items_[index].name == name; });
    if (found != shown_.end()) selected_ = found - shown_.begin();
}

void ListView::select(size_t index) {
    auto found = std::ranges::find(shown_, index);
    if (found != shown_.end()) selected_ = found - shown_.begin();
}

bool ListView::key(const Key& key) {
    if (shown_.empty()) return false;
    size_t last = shown_.size() - 1;
    switch (key.kind) {
        case Key::Kind::up: selected_ = selected_ == 0 ? last : selected_ - 1; return true;
        case Key::Kind::down: selected_ = selected_ == last ? 0 : selected_ + 1; return true;
        case Key::Kind::page_up: selected_ -= std::min(selected_, visible_); return true;
        case Key::Kind::page_down: selected_ = std::min(selected_ + visible_, last); return true;
        default: return false;
    }
}

const ListView::Item* ListView::selected() const {
    return shown_.empty() ? nullptr : &items_[shown_[selected_]];
}

std::vector<Line> ListView::view(int columns, int rows, const Theme& theme) const {
    std::vector<Line> lines;
    int room = columns - kIndent;
    if (room <= 0 || rows <= 0) return lines;
    auto row = [&](std::string text, const Style& style) -> Line& {
        lines.push_back({{std::string(kIndent, ' '), {}, {}}, {std::move(text), style, {}}});
        return lines.back();
    };
    if (shown_.empty()) {
        row(one_line(empty_message_, room), theme.dim);
        return lines;
    }

    ListWindow window = list_window(shown_.size(), selected_, first_, rows);
    first_ = window.first;
    visible_ = std::max<size_t>(window.visible, 1);
    // As wide as the widest name in the whole list: columns don't jump while it is scrolled.
    int names = 0, details = 0, groups = 0;
    for (size_t index : shown_) {
        names = std::max(names, display_width(items_[index].name) + 2);
        details = std::max(details, display_width(items_[index].detail) + 2);
        if (shows_groups_) groups = std::max(groups, display_width(items_[index].group));
    }
    constexpr int kLeastDetail = 16, kLeastName = 14;
    if (keeps_details_ && names + details > room)
        names = room - details < kLeastName ? room + 2 : room - details;
    if (groups && room - names - groups < kLeastDetail) groups = 0;
    details = std::min(details, room - names - groups);
    for (size_t i = window.first; i < window.first + window.visible; i++) {
        const Item& item = items_[shown_[i]];
        std::string name = one_line(item.name, keeps_details_ ? names - 2 : room);
        int width = display_width(name), left = groups ? details - 2 : room - names;
        Line& line = row(std::move(name), i == selected_ ? theme.selected_completion : theme.dim);
        if (item.detail.empty() || left <= 0) continue;
        line.back().text.append(names - width, ' ');
        line.push_back({one_line(item.detail, left), theme.dim, {}});
        if (!groups || item.group.empty()) continue;
        line.back().text.append(static_cast<size_t>(details - display_width(line.back().text)), ' ');
        line.back().text += item.group;
    }
    if (window.below) row(fmt::format("↓ {} more", window.below), theme.dim);
    return lines;
}

}  // namespace zelk::tui
