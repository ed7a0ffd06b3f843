/*
 * Finds whether the decider is a hook held back for its changed file, by its label among the
 * notices.
 */
#include <algorithm>

#include "engine/extensions/hooks/hooks.h"

namespace zelk::extensions {

bool HookRunResult::by_changed_hook() const {
    return !decided_by.empty() && std::ranges::any_of(notices, [&](const HookNotice& notice) {
        return notice.kind == HookNotice::Kind::trust_changed && notice.label == decided_by;
    });
}

}  // namespace zelk::extensions
