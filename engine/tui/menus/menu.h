#pragma once
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/tui/menus/list_view.h"

namespace zelk::tui {

// A list in the composer's place: what is typed narrows it, enter chooses.
class Menu {
public:
    using Choose = std::function<void(const ListView::Item&)>;
    Menu(std::string_view title, ListView list, Choose choose)
        : title_(title), list_(std::move(list)), choose_(std::move(choose)) {}

    enum class After { stay, close };
    After key(const Key& key);
    // What was chosen when it closed; runs after the menu is gone, so that it may open another.
    std::function<void()> take_choice() { return std::exchange(chosen_, nullptr); }

    std::vector<Line> view(int columns, int rows, const Theme& theme) const;

private:
    std::string title_, typed_;
    ListView list_;
    Choose choose_;
    std::function<void()> chosen_;
};

}  // namespace zelk::tui
