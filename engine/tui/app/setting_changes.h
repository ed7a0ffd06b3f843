#pragma once
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "engine/config/settings_change.h"
#include "engine/conversation/choices.h"
#include "engine/tui/app/agents.h"

namespace zelk::tui {

class AgentTab;
struct Face;

struct SettingChange {
    AgentId agent{};                     // where it was made: its notices
    std::string about{};                 // the notices' title
    config::UserChange values{};         // for all, and for later sessions
    std::optional<ModelChoice> model{};  // of that agent alone
    std::optional<PermissionMode> mode{};
    bool waits{};                               // the values don't hold here before they are saved
    std::string not_saved{};                    // what the person reads then; empty: what any change says
    std::function<void(AgentTab& tab)> made{};  // what follows once it holds: hooks may refuse it
};

// What the person chooses holds here at once and is saved for later sessions, one after the other. Of choices
// that wait for that with the same key, only the last one is. Who made it hears when that failed, and when
// new sessions in this folder will take another value all the same.
class SettingChanges {
public:
    explicit SettingChanges(Face& face) : face_(face) {}

    void request(SettingChange change);
    void make(SettingChange change);         // without asking hooks
    bool saved() const { return !saving_; }  // the end of the program waits for that

private:
    void hold(const SettingChange& change) const;
    void save_next();

    Face& face_;
    std::vector<SettingChange> waiting_;
    bool saving_{};
};

}  // namespace zelk::tui
