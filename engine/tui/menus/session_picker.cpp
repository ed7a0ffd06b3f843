/*
 * Reads the saved sessions in a job, hands the result to the menu, and passes what the person
 * picks there to the callback given at construction. A failure reported back through that callback
 * shows in the menu and starts another read. A wanted id is chosen as soon as a read has ended.
 */
#include "engine/tui/menus/session_picker.h"

#include <algorithm>
#include <utility>

#include "base/sync/date.h"

namespace zelk::tui {

SessionPicker::SessionPicker(Loop& loop, std::string workspace, std::string current, Choose choose,
                             std::string wanted)
    : workspace_(std::move(workspace)),
      menu_(workspace_),
      current_(std::move(current)),
      wanted_(std::move(wanted)),
      choose_(std::move(choose)),
      jobs_(loop) {
    read();
}

void SessionPicker::read() {
    auto started = jobs_.start("sessions", [this, workspace = workspace_](const Cancel&) -> Jobs::Done {
        auto entries = sessions::list_all_sessions(*sessions::SessionStore::of_home(), {});
        auto found = std::make_shared<Result<SessionMenu::Sessions>>(
            entries
                ? Result<SessionMenu::Sessions>(SessionMenu::list(*std::move(entries), workspace, wall_ms()))
                : std::unexpected(entries.error()));
        return [this, found] {
            menu_.show(std::move(*found));
            // Taken out as it is used, so that a later read() doesn't choose it a second time.
            if (!wanted_.empty()) menu_.choose(std::exchange(wanted_, {}));
        };
    });
    if (!started) menu_.show(std::unexpected(started.error()));
}

bool SessionPicker::key(const Key& key) {
    // While the chosen session is being opened, only escape still reaches the menu.
    if (is_for_program(key) || (menu_.opens() && key.kind != Key::Kind::escape)) return false;
    closed = !menu_.key(key);
    auto choice = menu_.take_choice();
    if (!choice) return true;
    // The session that shows already has nothing to open, so choosing it just closes the menu.
    if (choice->id == current_)
        closed = true;
    else
        choose_(*choice, [self = std::weak_ptr(self_)](const Error& error) {
            // Only the picker owns self_, so the lock fails once it is gone.
            auto picker = self.lock();
            if (!picker) return;
            (*picker)->menu_.failed(error);
            (*picker)->read();  // it may be gone, or damaged
        });
    return true;
}

Layer::View SessionPicker::view(const Room& room, const Theme& theme) {
    constexpr int kMostRows = 18;
    return {.rows = menu_.view(room.columns, std::min(room.rows, kMostRows), theme)};
}

}  // namespace zelk::tui
