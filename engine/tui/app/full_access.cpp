/*
 * Shows the full-access notice for a span of the monotonic clock. follow() compares the shown
 * agent and its mode with what it saw last and moves the end of that span; text() merely reads it.
 */
#include "engine/tui/app/full_access.h"

#include <utility>

#include "base/sync/deadline.h"
#include "engine/config/active_settings.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/setting_changes.h"

namespace zelk::tui {
namespace {

constexpr int64_t kShownMs = 4000;

}  // namespace

FullAccessMark::FullAccessMark(Face& face) : face_(face), over_(face.loop, [] {}) {}

void FullAccessMark::follow() {
    const AgentTab& tab = face_.agents.shown();
    if (!tab.is_open()) return;
    const bool on = tab.access()->now()->mode == PermissionMode::full_access;
    const bool same_agent = std::exchange(agent_, face_.agents.shown_id()) == face_.agents.shown_id();
    const bool was_on = std::exchange(on_, on);
    if (!on) until_ms_ = 0;
    if (!on || (was_on && same_agent)) return;
    const bool known = noted_ || face_.settings->now()->settings.yolo_acknowledged;
    // Turning it on for the shown agent brings the notice each time. Coming to another agent that
    // already has it does so just while nothing is acknowledged yet.
    if (!same_agent && known) return;
    until_ms_ = monotonic_ms() + kShownMs;
    over_.at(Deadline::in_ms(kShownMs));
    if (known) return;
    // Set at once, so that a follow() that comes before the setting is stored doesn't make the
    // change twice.
    noted_ = true;
    SettingChange change{.agent = agent_, .about = "permission-mode"};
    change.values.set("yolo_acknowledged", true);
    face_.changes.make(std::move(change));
}

std::string_view FullAccessMark::text() const {
    return monotonic_ms() < until_ms_ ? "Full access enabled: zelk permission checks disabled" : "";
}

std::unique_ptr<Feature> mark_full_access(Face& face) {
    struct Mark : Feature {
        explicit Mark(Face& face) : mark(face.kept<FullAccessMark>()) {}
        void follow() override { mark.follow(); }
        FullAccessMark& mark;
    };
    return std::make_unique<Mark>(face);
}

}  // namespace zelk::tui
