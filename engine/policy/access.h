#pragma once
#include <memory>
#include <mutex>
#include <vector>

#include "engine/config/active_settings.h"
#include "engine/policy/action.h"

namespace zelk::policy {

// What an agent may do now. Rules and folders are the settings', as they are at each moment; mode, grants and
// what its person decided before are its own. Any thread.
class Access {
public:
    Access(std::shared_ptr<const config::ActiveSettings> settings, PermissionMode mode);

    std::shared_ptr<const Permissions> now() const;  // the same one as long as nothing changed
    void set_mode(PermissionMode mode);
    void set_remembered(std::shared_ptr<const RememberedDecisions> decisions);
    std::vector<Grant> grant(std::vector<Grant> grants);  // those that are new
    void forget_grants();

private:
    void change(auto&& apply);

    const std::shared_ptr<const config::ActiveSettings> settings_;
    mutable std::mutex mutex_;
    mutable std::shared_ptr<const config::LoadedSettings> from_;  // that now_ was made of
    mutable std::shared_ptr<const Permissions> now_;
};

}  // namespace zelk::policy
