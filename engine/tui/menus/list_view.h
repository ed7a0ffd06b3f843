#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "engine/tui/input/key.h"
#include "engine/tui/render/line.h"

namespace zelk::tui {

struct Theme;

// What a list shows of its entries when they don't all fit: the first one on screen, how many, and how many
// come after them, which a last row says. It moves no more than the selection needs.
struct ListWindow {
    size_t first{}, visible{}, below{};
    bool operator==(const ListWindow&) const = default;
};
ListWindow list_window(size_t count, size_t selected, size_t first_before, size_t rows);

// The list that menus are made of: entries with a detail, narrowed by what is typed, one of them selected.
class ListView {
public:
    struct Item {
        std::string name, detail;
        std::vector<std::string> aliases{};  // found by them too
        bool disabled{};                     // shown, not chosen by itself
        std::string group{};
        bool stays{};  // whatever is typed
    };
    enum class Order {
        kept,         // the best matches, as the list has them
        best_matches  // first
    };

    ListView() = default;
    ListView(std::vector<Item> items, std::string empty_message, Order order = Order::kept);

    // Narrows the list. The selection goes to the first entry that can be chosen, or stays where it was when
    // nothing changed.
    void filter(std::string_view typed);
    void select(std::string_view name);
    void select(size_t index);
    void show_groups() { shows_groups_ = true; }    // in a column of their own, where there is room for it
    void keep_details() { keeps_details_ = true; }  // whole: names are cut for them
    std::vector<std::string> groups() const;        // in their order
    void only(std::string_view group);              // its entries; all for an empty name

    // Up and down, with their pages and ends; around at the ends. Others are false.
    bool key(const Key& key);

    size_t size() const { return shown_.size(); }
    const Item* selected() const;  // null when nothing is there
    size_t selected_index() const { return shown_.empty() ? 0 : shown_[selected_]; }  // among all entries

    // At most `rows` rows; one with the message when nothing matches.
    std::vector<Line> view(int columns, int rows, const Theme& theme) const;

private:
    std::vector<Item> items_;
    std::string empty_message_, typed_, only_;
    bool shows_groups_{}, keeps_details_{};
    Order order_{};
    std::vector<size_t> shown_;
    size_t selected_{};
    mutable size_t first_{}, visible_ = 1;  // as last drawn
};

}  // namespace zelk::tui
