#include "engine/tui/menus/session_picker.h"

#include <algorithm>
#include <utility>

#include "base/sync/date.h"

namespace zelk::tui {

SessionPicker::SessionPicker(Loop& loop, std::string workspace, std::string current, Choose choose)
    : menu_(std::move(workspace)), current_(std::move(current)), choose_(std::move(choose)), jobs_(loop) {
    read();
}

void SessionPicker::read() {
    auto page = menu_.take_wanted();
    if (!page) return;
    auto started = jobs_.start("sessions", [this, page](const Cancel&) -> Jobs::Done {
        constexpr size_t kPage = 100;
        auto found = std::make_shared<Result<sessions::SessionListPage>>(sessions::list_sessions_page(
            *sessions::SessionStore::of_home(), page->workspace, page->after, kPage));
        return [this, page, found] { menu_.add(*page, std::move(*found), wall_ms()); };
    });
    if (!started) menu_.add(*page, std::unexpected(started.error()), wall_ms());
}

bool SessionPicker::key(const Key& key) {
    if (is_for_program(key) || (menu_.opens() && key.kind != Key::Kind::escape)) return false;
    closed = !menu_.key(key);
    read();
    auto choice = menu_.take_choice();
    if (!choice) return true;
    if (choice->id == current_)
        closed = true;
    else
        choose_(*choice, [self = std::weak_ptr(self_)](const Error& error) {
            if (auto picker = self.lock()) (*picker)->menu_.failed(error);
        });
    return true;
}

Layer::View SessionPicker::view(const Room& room, const Theme& theme) {
    constexpr int kMostRows = 18;
    return {.rows = menu_.view(room.columns, std::min(room.rows, kMostRows), theme)};
}

}  // namespace zelk::tui
