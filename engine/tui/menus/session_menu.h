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

// The saved sessions, this workspace's or all, to go on with one. It says which page it wants to show next,
// and stays until the session that was chosen is open.
class SessionMenu {
public:
    explicit SessionMenu(std::string workspace) : workspace_(std::move(workspace)) { want(); }

    struct Page {
        std::optional<std::string> workspace;  // of all when there is none
        std::optional<sessions::SessionListCursor> after;
    };
    std::optional<Page> take_wanted() { return std::exchange(wanted_, std::nullopt); }
    void add(const Page& page, Result<sessions::SessionListPage> entries, int64_t now_ms);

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
    struct Scope {
        std::vector<sessions::CatalogEntry> entries;
        enum class State { unread, reading, read, failed } state{};
        bool has_more{};
        int64_t now_ms{};
    };
    Scope& scope() { return scopes_[everywhere_]; }
    const Scope& scope() const { return scopes_[everywhere_]; }
    void want();  // the first page, or the next one
    void fill();  // the list with what was read
    void choose(bool here);
    const sessions::CatalogEntry& selected() const;
    Line header(int columns, const Theme& theme) const;
    std::string note() const;

    std::string workspace_, typed_, problem_, opening_;
    std::array<Scope, 2> scopes_;  // this workspace, all
    bool everywhere_{}, asks_where_{};
    ListView list_;
    std::optional<Page> wanted_;
    std::optional<Choice> choice_;
};

}  // namespace zelk::tui
