#pragma once
#include <functional>
#include <memory>
#include <string>

#include "base/sync/cancel.h"
#include "engine/config/active_settings.h"
#include "engine/extensions/skills/skill.h"

namespace zelk::extensions {

// The skills of a folder, for all agents and front ends there. It looks at the disk on a thread of its own;
// what somebody got of it never changes. Any thread.
class SkillCatalog {
public:
    explicit SkillCatalog(std::shared_ptr<const config::ActiveSettings> settings);
    explicit SkillCatalog(Skills skills);  // just these
    ~SkillCatalog();
    SkillCatalog(const SkillCatalog&) = delete;
    SkillCatalog& operator=(const SkillCatalog&) = delete;

    std::shared_ptr<const Skills> now() const;  // as of the last look that is over

    // Has it look again, and returns at once. What changed on disk before is in what that look brings.
    uint64_t look();
    Result<void> wait(uint64_t look, Deadline until, const Cancel& cancel) const;  // until it is over

    // Runs when there are others, on any thread, as long as the answer lives. It must not wait.
    std::shared_ptr<void> watch(std::function<void()> changed);

private:
    struct State;
    std::shared_ptr<State> state_;  // the thread has it too: a disk that hangs holds up nobody's end
};

}  // namespace zelk::extensions
