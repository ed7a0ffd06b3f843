/*
 * Answers a Context's questions from one Common that all windows share, from the loop's clock and
 * from its window's scene.
 */
#include "ui/state/cx.h"

#include <utility>

#include "ui/state/loop.h"
#include "ui/state/theme_scope.h"
#include "ui/window/scene.h"

namespace zelk::ui {

Common& common() {
    static Common common;
    return common;
}

const Theme& Context::theme() const { return common().theme; }

ThemeScope::ThemeScope(const Theme& theme) : before_(std::exchange(common().theme, theme)) {}
// Scopes must end in the reverse order of their making, or an outdated theme comes back.
ThemeScope::~ThemeScope() { common().theme = before_; }

bool Context::motion() const { return common().motion; }

void Context::next_frame() const {
    if (auto window = window_.lock()) {
        window->scene().next_frame();
        loop::wake();
    }
}

int64_t Context::now_ms() const {
    return std::chrono::duration_cast<std::chrono::milliseconds>(loop::now().time_since_epoch()).count();
}

std::shared_ptr<void>& Context::kept(std::string_view id, const std::type_info& type) const {
    // Unlike next_frame this doesn't check the window, which must still be alive.
    return window_.lock()->scene().kept(id, type);
}

}  // namespace zelk::ui
