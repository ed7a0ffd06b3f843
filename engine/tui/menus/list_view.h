#pragma once
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <variant>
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

// The list that menus are made of: entries in columns, narrowed by what is typed, one of them selected. It is
// a value without colours: whoever reads the entries can make it beside the loop.
class ListView {
public:
    using Look = Style Theme::*;
    using Value = std::variant<uint64_t, std::string>;
    struct Cell {
        std::string text;
        Look look{};                   // none: as its row where that isn't selected
        size_t marked_at{}, marked{};  // a part that stands out: the choice that holds, among others
        bool searched{};               // by what is typed, after name and aliases
        bool whole{};                  // never cut: others give way, or its column goes
    };
    struct Item {
        std::string name;  // the first column
        std::vector<Cell> cells{};
        Value value{};                       // what it stands for: an agent, a path; 0: its name
        std::vector<std::string> aliases{};  // found by them too
        std::vector<std::string> details{};  // and by these, which rank below what is shown
        std::string group{};                 // its tab
        Look look{};
        uint8_t depth{};  // in a tree, whose marks stand before the name
        enum class Kind : uint8_t {
            entry,
            disabled,  // shown, not chosen by itself
            heading,   // of those that follow, while one of them is there
            last       // whatever is typed
        } kind{};
    };
    struct Words {
        std::string none{};                 // where nothing is listed
        std::string not_found{};            // of what was typed; empty: as before
        std::string note{};                 // below the rows
        std::vector<std::string> groups{};  // those that are there stand in this order; empty: in the list's
    };
    struct Rules {
        bool best_first{};  // else in the list's order
        bool guesses{};     // also where something has what is typed in one piece
        bool plain{};       // found by what is typed as it stands, case aside; else loosely, too
        bool stops{};       // at its ends, where key() is false; else it goes around
        bool whole_row{};   // all of the selected row stands out, not only its name
    };

    ListView() = default;
    ListView(std::vector<Item> items, Words words, Rules rules);

    void renew(ListView newer);  // what was typed holds; the selection stays with its value, else its name
    // Narrows the list. The selection goes to the first entry that can be chosen, or stays where it was when
    // nothing changed.
    void filter(std::string_view typed);
    void only(std::string_view group);  // its entries; all for an empty name
    void select(const Value& value);

    // Up and down, with their pages. Others are false.
    bool key(const Key& key);

    const Item* selected() const;           // null when nothing is there
    size_t size() const { return found_; }  // entries that show, without headings and the last one
    std::vector<std::string> groups() const;

    // At most `rows` rows; one with the message when nothing is there.
    std::vector<Line> view(int columns, int rows, const Theme& theme) const;

private:
    struct Row {
        size_t item{};
        std::string branches{};
    };
    struct Column {
        int width{};  // of its widest text, and a gap
        bool whole{};
    };
    void fill();
    void draw_branches();
    bool go_to(const Value& value, std::string_view name);
    const Item& item(size_t row) const { return items_[shown_[row].item]; }
    std::vector<int> widths(int room) const;
    Line draw(size_t row, const std::vector<int>& widths, int room, const Theme& theme) const;

    std::vector<Item> items_;
    Words words_;
    Rules rules_;
    std::string typed_, only_;
    std::vector<Row> shown_;
    std::vector<Column> columns_;  // of what is shown: they don't jump while it is scrolled
    size_t found_{}, selected_{};
    mutable size_t first_{}, visible_ = 1;  // as last drawn
};

}  // namespace zelk::tui
