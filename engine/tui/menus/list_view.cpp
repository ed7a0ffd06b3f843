/*
 * Keeps a list of items narrowed to what is typed and draws it in columns. fill() does the
 * narrowing: matches() finds and ranks, then headings, column widths, tree marks and the first
 * selection follow from what was found. The rows in shown_ point into items_ by index, so a new
 * text or group builds them anew. view() picks the rows on screen and remembers first_ and
 * visible_, which the next drawing and the page keys start from.
 */
#include "engine/tui/menus/list_view.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <optional>
#include <utility>

#include "base/contains.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/fuzzy_match.h"
#include "base/text/width.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {
namespace {

using ItemKind = ListView::Item::Kind;

constexpr int kIndent = 2, kGap = 2;

struct Found {
    size_t item{};
    int rank{};
    bool sure{};  // it has what was typed in one piece
};

std::optional<FuzzyMatch> match(std::string_view typed, const std::vector<MatchField>& fields, bool plain) {
    if (!plain) return fuzzy_match(typed, fields);
    const std::string wanted = lower_ascii(typed);
    for (size_t i = 0; i < fields.size(); ++i)
        if (lower_ascii(fields[i].text).contains(wanted)) return FuzzyMatch{i, MatchTier::substring};
    return std::nullopt;
}

std::vector<Found> matches(const std::vector<ListView::Item>& items, std::string_view typed,
                           const ListView::Rules& rules) {
    std::vector<Found> found;
    std::vector<MatchField> fields;
    bool sure = false;
    if (typed.empty()) found.reserve(items.size());
    for (size_t i = 0; i < items.size(); i++) {
        const ListView::Item& item = items[i];
        // This kind comes along whatever is typed and counts as sure, so it outlives the sifting
        // at the end. Headings are left out here; fill() puts them back where entries remain.
        if (item.kind == ItemKind::last) found.push_back({i, -1, true});
        if (item.kind == ItemKind::last || item.kind == ItemKind::heading) continue;
        if (typed.empty()) {
            found.push_back({i, 0, true});
            continue;
        }
        fields.assign({{item.name}});
        for (const std::string& alias : item.aliases) fields.push_back({alias});
        for (const ListView::Cell& cell : item.cells)
            if (cell.searched && !cell.text.empty()) fields.push_back({cell.text, true});
        for (const std::string& detail : item.details) fields.push_back({detail, true});
        if (auto matching = match(typed, fields, rules.plain)) {
            found.push_back({i, matching->rank(), matching->tier >= MatchTier::substring});
            sure |= found.back().sure;
        }
    }
    // Unless guesses are wanted, one sure match drives out the loose ones: with "login" there for
    // "log", a "long" that only has the letters in order goes.
    if (sure && !rules.guesses) std::erase_if(found, [](const Found& one) { return !one.sure; });
    return found;
}

}  // namespace

ListWindow list_window(size_t count, size_t selected, size_t first_before, size_t rows) {
    if (count == 0 || rows == 0) return {0, 0, count};
    ListWindow window;
    // Where not everything fits, one of two or more rows is kept for the count of those below: 10
    // entries in 4 rows show 3.
    window.visible = count > rows && rows >= 2 ? rows - 1 : std::min(count, rows);
    selected = std::min(selected, count - 1);
    if (count > window.visible) {
        // The old first row is kept if it can be, then moved just far enough. With 10 entries, 3
        // visible, 2 as the old first and 6 selected, first goes from 2 to 6 - 3 + 1 = 4, and 3
        // are left below.
        window.first = std::min(first_before, count - window.visible);
        if (selected < window.first) window.first = selected;
        if (selected >= window.first + window.visible) window.first = selected - window.visible + 1;
    }
    window.below = count - window.first - window.visible;
    return window;
}

ListView::ListView(std::vector<Item> items, Words words, Rules rules)
    : items_(std::move(items)), words_(std::move(words)), rules_(rules) {
    fill();
}

std::vector<std::string> ListView::groups() const {
    std::vector<std::string> groups;
    for (const Item& item : items_)
        if (!item.group.empty() && !contains(groups, item.group)) groups.push_back(item.group);
    // Sorts by the place in words_.groups. Groups that aren't named there all get the end, so they
    // come after the others, and the stable sort leaves them in the order of the items.
    std::ranges::stable_sort(
        groups, {}, [this](const std::string& group) { return std::ranges::find(words_.groups, group); });
    return groups;
}

void ListView::renew(ListView newer) {
    newer.only_ = only_;
    newer.typed_ = typed_;
    if (!only_.empty() || !typed_.empty()) newer.fill();
    // before points into the items that the move below replaces, so it has to be used first. Where
    // neither value nor name is found, newer keeps the selection and first row that its own fill()
    // gave it.
    if (const Item* before = selected()) {
        if (newer.go_to(before->value, before->name)) newer.first_ = first_;
    }
    *this = std::move(newer);
}

void ListView::only(std::string_view group) {
    only_ = group;
    fill();
}

void ListView::filter(std::string_view typed) {
    if (typed == typed_) return;
    typed_ = typed;
    fill();
}

void ListView::fill() {
    std::vector<Found> found = matches(items_, typed_, rules_);
    if (!only_.empty())
        std::erase_if(found, [&](const Found& one) { return items_[one.item].group != only_; });
    // Ranking tears entries away from their headings, so these show only in the list's order. With
    // nothing typed, entries rank 0 and a last one -1, so sorting leaves them as listed, with the
    // last one at the end.
    const bool in_order = !rules_.best_first || typed_.empty();
    if (rules_.best_first) std::ranges::stable_sort(found, std::greater(), &Found::rank);
    shown_.clear();
    columns_.clear();
    found_ = 0;
    shown_.reserve(found.size());
    size_t next = 0;  // whose heading is still to come
    for (const Found& one : found) {
        const Item& item = items_[one.item];
        if (item.kind != ItemKind::last) {
            ++found_;
            std::optional<size_t> heading;
            // Passes over the items up to this one and keeps the nearest heading, so one whose
            // entries are gone is skipped: with headings at 0, 2 and 3 and entries found at 1 and
            // 4, those at 0 and 3 show.
            for (; in_order && next < one.item; ++next)
                if (items_[next].kind == ItemKind::heading) heading = next;
            if (heading) shown_.push_back({*heading});
        }
        shown_.push_back({one.item});
        columns_.resize(std::max(columns_.size(), item.cells.size() + 1));
        // Each depth takes two columns of branches: a name 5 wide at depth 2 asks for 5 + 4 + 2 =
        // 11. Headings aren't measured, as draw() gives them all the room.
        columns_[0].width = std::max(columns_[0].width, display_width(item.name) + 2 * item.depth + kGap);
        for (size_t i = 0; i < item.cells.size(); ++i) {
            Column& column = columns_[i + 1];
            column.width = std::max(column.width, display_width(item.cells[i].text) + kGap);
            column.whole |= item.cells[i].whole;
        }
    }
    draw_branches();
    auto can_be_chosen = [&](const Row& row) {
        return items_[row.item].kind == ItemKind::entry || items_[row.item].kind == ItemKind::last;
    };
    auto first = std::ranges::find_if(shown_, can_be_chosen);
    if (first == shown_.end())
        first = std::ranges::find_if(
            shown_, [&](const Row& row) { return items_[row.item].kind != ItemKind::heading; });
    selected_ = first == shown_.end() ? 0 : first - shown_.begin();
    first_ = 0;
}

// Goes from the bottom up, so goes_on tells whether another row at a depth follows further down.
// Shrinking it at a shallower row forgets the deeper ones, which belong to another branch. Depths
// 0, 1, 2, 1 give, from below, "└ ", then "│ └ ", then "├ ", then nothing.
void ListView::draw_branches() {
    std::vector<bool> goes_on;  // at each depth: another one follows
    for (size_t row = shown_.size(); row-- > 0;) {
        const size_t depth = item(row).depth;
        goes_on.resize(depth + 1);
        for (size_t i = 1; i < depth; ++i) shown_[row].branches += goes_on[i] ? "│ " : "  ";
        if (depth) shown_[row].branches += goes_on[depth] ? "├ " : "└ ";
        goes_on[depth] = true;
    }
}

// The value goes before the name; a default Value, the number 0, stands for none. Headings are
// passed over, and when nothing fits the selection stays as it was.
bool ListView::go_to(const Value& value, std::string_view name) {
    auto go = [&](auto is_meant) {
        auto found = std::ranges::find_if(shown_, [&](const Row& row) {
            return items_[row.item].kind != ItemKind::heading && is_meant(items_[row.item]);
        });
        if (found == shown_.end()) return false;
        selected_ = found - shown_.begin();
        return true;
    };
    return (value != Value() && go([&](const Item& item) { return item.value == value; })) ||
           go([&](const Item& item) { return item.name == name; });
}

void ListView::select(const Value& value) {
    const auto* name = std::get_if<std::string>(&value);
    (void)go_to(value, name ? *name : std::string_view());
}

bool ListView::key(const Key& key) {
    if (shown_.empty()) return false;
    const size_t last = shown_.size() - 1;
    auto is_heading = [&](size_t row) { return item(row).kind == ItemKind::heading; };
    size_t to = selected_;
    switch (key.kind) {
        case Key::Kind::up:
        case Key::Kind::down:
            // This ends because fill() puts a heading in only right before another item, so some
            // row isn't one. At an end, last - to jumps to the other: from 0 to last, from last to
            // 0.
            do {
                const bool up = key.kind == Key::Kind::up, at_end = to == (up ? 0 : last);
                if (at_end && rules_.stops) return false;
                to = at_end ? last - to : up ? to - 1 : to + 1;
            } while (is_heading(to));
            break;
        case Key::Kind::page_up:
            // A page is as many rows as view() last showed. From a heading it goes on up, and if
            // that ends on one at row 0, the loop after the switch comes back down to an entry.
            to -= std::min(to, visible_);
            while (to > 0 && is_heading(to)) --to;
            break;
        case Key::Kind::page_down: to = std::min(to + visible_, last); break;
        default: return false;
    }
    while (is_heading(to)) ++to;  // something always follows one
    if (to == selected_ && rules_.stops) return false;
    selected_ = to;
    return true;
}

const ListView::Item* ListView::selected() const { return shown_.empty() ? nullptr : &item(selected_); }

// The columns that there is room for, with their gaps. One gives way to the others: the first that can be
// cut, or the name. A few long names take no more than half from what stands beside all.
std::vector<int> ListView::widths(int room) const {
    constexpr int kLeastCell = 16, kLeastName = 14;
    std::vector<int> widths;
    for (const Column& column : columns_) widths.push_back(column.width);
    const auto cut = std::ranges::find(columns_.begin() + 1, columns_.end(), false, &Column::whole);
    const size_t gives = cut == columns_.end() ? 0 : cut - columns_.begin();
    while (widths.size() > 1) {
        // The gap of the last column may stick out, hence the added kGap. With room 60 and widths
        // 20, 10 and 50, the last giving way, left is 62 - 30 = 32, and its text gets 30.
        int left = gives ? room + kGap : room;
        for (size_t i = 0; i < widths.size(); ++i) left -= i == gives ? 0 : widths[i];
        const bool fits = left >= std::min(widths[gives], gives ? kLeastCell : kLeastName);
        const bool crowded = !fits || (gives && left < widths[gives] && widths[0] > room / 2);
        // The name and one cell share the room by halves: in 60, widths of 50 and 40 leave the
        // cell 62 - 50 = 12, less than kLeastCell, so both get 30.
        if (crowded && widths.size() == 2 && room / 2 >= kLeastCell)
            return {std::min(widths[0], room / 2), room / 2};
        if (fits || widths.size() - 1 == gives) {
            widths[gives] = std::clamp(left, 0, widths[gives]);
            break;
        }
        widths.pop_back();
    }
    return widths;
}

Line ListView::draw(size_t row, const std::vector<int>& widths, int room, const Theme& theme) const {
    const Item& item = this->item(row);
    const std::string& branches = shown_[row].branches;
    const Style own = item.look                        ? theme.*item.look
                      : item.kind == ItemKind::heading ? theme.heading
                                                       : theme.dim;
    Line line{{std::string(kIndent, ' ') + branches, branches.empty() ? Style() : theme.dim, {}}};
    const bool alone = item.kind == ItemKind::heading || widths.size() == 1;
    const int name = (alone ? room : std::min(room, widths[0] - kGap)) - display_width(branches);
    const bool selected = row == selected_, bright = selected && rules_.whole_row;
    line.push_back({one_line(item.name, std::max(name, 1)), selected ? theme.selected_completion : own, {}});
    int at = display_width(branches) + display_width(line.back().text), column = 0;
    for (size_t i = 0; i < std::min(item.cells.size(), widths.size() - 1); ++i) {
        const Cell& cell = item.cells[i];
        column += widths[i];
        const int columns = std::min(widths[i + 1] - kGap, room - column);
        if (cell.text.empty() || columns <= 0) continue;
        // The padding joins the span before it and takes its style, so with whole_row the selected
        // look runs on between the cells.
        line.back().text.append(static_cast<size_t>(std::max(column - at, 0)), ' ');
        const std::string text = one_line(cell.text, columns);
        at = column + display_width(text);
        const Style style = bright ? theme.selected_completion : cell.look ? theme.*cell.look : own;
        const std::string_view marked =
            std::string_view(cell.text).substr(std::min(cell.marked_at, cell.text.size()), cell.marked);
        // A mark that one_line() cut off or changed is given up, and the cell is drawn in one
        // style. Otherwise "low medium high", marked at 4 for 6 bytes, becomes "low ", "medium"
        // and " high".
        if (marked.empty() ||
            text.compare(std::min(cell.marked_at, text.size()), marked.size(), marked) != 0) {
            line.push_back({text, style, {}});
            continue;
        }
        Style strong = style;
        strong.bold = true;
        if (cell.marked_at) line.push_back({text.substr(0, cell.marked_at), style, {}});
        line.push_back({std::string(marked), strong, {}});
        line.push_back({text.substr(cell.marked_at + marked.size()), style, {}});
    }
    return line;
}

std::vector<Line> ListView::view(int columns, int rows, const Theme& theme) const {
    std::vector<Line> lines;
    const int room = columns - kIndent;
    if (room <= 0 || rows <= 0) return lines;
    auto say = [&](std::string_view text) {
        lines.push_back({{std::string(kIndent, ' '), {}, {}}, {one_line(text, room), theme.dim, {}}});
    };
    // Where there is room, all of the note shows.
    std::vector<Line> notes;
    if (!words_.note.empty() && rows > 1) {
        const Line indent{{std::string(kIndent, ' '), {}, {}}};
        wrap({{words_.note, theme.dim, {}}}, {.columns = columns, .first = indent, .rest = indent}, notes);
        // The whole note needs its own rows, all of the list's and a blank one: 6 entries and a
        // note of 3 rows fit in 10, but a note of 4 is cut to one line.
        if (static_cast<size_t>(rows) < shown_.size() + notes.size() + 1)
            notes = {{indent[0], {one_line(words_.note, room), theme.dim, {}}}};
    }
    if (shown_.empty()) {
        const std::string& words =
            items_.empty() || words_.not_found.empty() ? words_.none : words_.not_found;
        say(words.empty() && !items_.empty() ? std::string_view("No matches.") : words);
        if (notes.empty() || rows <= 2) return lines;
        lines.emplace_back();
        std::ranges::move(notes, std::back_inserter(lines));
        return lines;
    }
    const int note = static_cast<int>(notes.size());
    const bool apart = note && static_cast<size_t>(rows - note) > shown_.size();
    // A heading is seen with the first of its entries.
    const bool below_heading = selected_ > 0 && item(selected_ - 1).kind == ItemKind::heading;
    const ListWindow window = list_window(
        shown_.size(), selected_, below_heading ? std::min(first_, selected_ - 1) : first_, rows - note);
    first_ = window.first;
    visible_ = std::max<size_t>(window.visible, 1);
    const std::vector<int> widths = this->widths(room);
    for (size_t i = window.first; i < window.first + window.visible; i++)
        lines.push_back(draw(i, widths, room, theme));
    if (window.below) say(fmt::format("↓ {} more", window.below));
    if (apart) lines.emplace_back();
    std::ranges::move(notes, std::back_inserter(lines));
    return lines;
}

}  // namespace zelk::tui
