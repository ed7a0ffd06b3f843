#pragma once
#include <span>

#include "base/sync/deadline.h"
#include "engine/extensions/hooks/hook_set.h"
#include "engine/extensions/hooks/hooks.h"

namespace zelk::extensions {

struct HookRunOptions {
    bool trusted_only = true;  // off only for a test that a person types
    std::span<const HookListener> listeners{};
    Deadline until{};  // all of them together
};

// Whether anybody hears of it; `set` may be null.
bool hears(const HookSet* set, const HookEventRecord& record, const HookRunOptions& options);

// Tells every hook that listens, one after the other, and writes the run log.
HookRunResult run_hooks(const HookSet* set, const HookEventRecord& record, const HookRunOptions& options,
                        const Cancel& cancel);

}  // namespace zelk::extensions
