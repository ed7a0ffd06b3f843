#pragma once
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/tui/menus/list_view.h"
#include "engine/tui/view/layer.h"
#include "engine/tui/view/status_rows.h"

namespace zelk::tui {

// What was typed to narrow a list, as the key changes it; false for a key that doesn't.
bool edit_filter(const Key& key, std::string& typed);

// Escape, or ctrl+d as everywhere else: out of what is open, where nothing is typed.
bool leaves(const Key& key, std::string_view typed);

// Whether a menu leaves the key to the program: ctrl+c, and those of the key table that work everywhere.
bool is_for_program(const Key& key);

// The tabs behind what a line begins with, as many as there is room for; the one that is shown always. 0 is
// "All".
Line with_tabs(Line line, const std::vector<std::string>& groups, size_t shown, int columns,
               const Theme& theme);
size_t next_tab(size_t tab, size_t groups, bool back);

// A list in the composer's place: what is typed narrows it, enter chooses. Tab goes through its groups, where
// it has some.
class Menu : public Layer {
public:
    using Choose = std::function<void(const ListView::Item&)>;
    Menu(std::string_view title, ListView list, Choose choose)
        : title_(title), list_(std::move(list)), groups_(list_.groups()), choose_(std::move(choose)) {}

    bool key(const Key& key) override;
    View view(const Room& room, const Theme& theme) override;

    void renew(ListView list);
    // What more there is to know of the selected entry, below the list where there is room.
    using Explain = std::function<std::vector<std::string>(const ListView::Item&)>;
    void explain(Explain explain) { explain_ = std::move(explain); }
    std::vector<Line> rows(int columns, int rows, const Theme& theme) const;
    // In the last row; `none`: where nothing is listed.
    void name_keys(Hints hints, Hints none = close_hints) { hints_ = hints, none_hints_ = none; }

protected:
    bool has_tabs() const { return !groups_.empty(); }
    bool is_empty() const { return list_.size() == 0; }
    int most_rows_ = 18;

private:
    Line header(int columns, const Theme& theme) const;

    std::string title_, typed_;
    size_t group_{};  // the tab; 0: all
    ListView list_;
    std::vector<std::string> groups_;
    Choose choose_;  // it may open another menu
    Explain explain_;
    Hints hints_;  // none: those of any list
    Hints none_hints_ = close_hints;
};

}  // namespace zelk::tui
