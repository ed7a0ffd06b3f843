#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engine/sessions/list/pages.h"
#include "engine/tui/menus/menu.h"

namespace zelk::tui {

// The saved sessions, this workspace's or all, to go on with one. It stays until the session that was chosen
// is open.
class SessionMenu {
public:
    explicit SessionMenu(std::string workspace);

    // All that it shows, made beside the loop.
    struct Sessions {
        std::vector<sessions::CatalogEntry> entries;
        std::array<ListView, 2> lists;  // this workspace's, all
    };
    static Sessions list(std::vector<sessions::CatalogEntry> entries, std::string_view workspace,
                         int64_t now_ms);
    // Also once more: what is selected and typed stays.
    void show(Result<Sessions> sessions);
    void choose(std::string_view id);  // as if the person had
    void look_everywhere() { everywhere_ = true; }

    bool key(const Key& key);  // false: the person has seen enough
    struct Choice {
        std::string id;
        std::string folder;  // where to start zelk again for it; here when empty
    };
    std::optional<Choice> take_choice() { return std::exchange(choice_, std::nullopt); }
    bool opens() const { return !opening_.empty(); }  // the chosen one
    void failed(const Error& error);                  // to open it

    std::vector<Line> view(int columns, int rows, const Theme& theme) const;

private:
    ListView& list() { return sessions_.lists[everywhere_]; }
    const ListView& list() const { return sessions_.lists[everywhere_]; }
    void choose_selected(bool here);
    const sessions::CatalogEntry* selected() const;
    Line header(int columns, const Theme& theme) const;
    std::string note() const;

    std::string workspace_, typed_, problem_, opening_;
    Sessions sessions_;
    bool everywhere_{}, asks_where_{};
    std::optional<Choice> choice_;
};

}  // namespace zelk::tui
