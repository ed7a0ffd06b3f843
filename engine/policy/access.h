#pragma once
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "engine/config/active_settings.h"
#include "engine/policy/action.h"

namespace zelk::policy {

// Another agent made it: who is asked is shown the file as it is then.
UnseenChange unknown_change(std::string path);
bool is_unknown(const UnseenChange& change);

// What an agent may do now. Rules and folders are the settings', as they are at each moment; mode, grants and
// what its person decided before are its own. Any thread.
class Access {
public:
    Access(std::shared_ptr<const config::ActiveSettings> settings, PermissionMode mode);
    // A subagent's: rules, folders, grants, unseen changes and earlier decisions are its parent's, as they
    // are at each moment; so is the mode, where that allows less. What is granted to one of them holds for
    // all.
    Access(std::shared_ptr<Access> parent, PermissionMode mode);

    std::shared_ptr<const Permissions> now() const;  // the same one as long as nothing changed
    void set_mode(PermissionMode mode);
    void set_remembered(std::shared_ptr<const RememberedDecisions> decisions);
    void set_hooks(std::shared_ptr<const extensions::HookFiles> hooks);
    std::vector<Grant> grant(std::vector<Grant> grants);  // those that are new
    void forget_grants();

    // A session that goes on: finds what it changed before, which nobody may have seen. Called once, when a
    // command comes for which that matters.
    using EarlierChanges = std::function<std::vector<UnseenChange>()>;
    void set_earlier(EarlierChanges changes);
    // Gives commands the unseen changes that decide about what they will run. Before they are judged.
    void add_unseen(Action& action);
    // For what was allowed, before anything else is judged: the calls of a step are all judged before the
    // first runs. A change counts as unseen unless somebody saw it; a yes to a command settles its own.
    void note(const Action& action, const Verdict& verdict);
    void note_changed(std::string path);  // by an agent that worked for this one: nobody saw that either

private:
    void change(auto&& apply);
    void follow_parent() const;

    const std::shared_ptr<const config::ActiveSettings> settings_;  // null: a subagent's
    const std::shared_ptr<Access> parent_;
    mutable std::mutex mutex_;                                    // a parent's comes after its subagent's
    PermissionMode mode_{};                                       // its own, where the parent's allows more
    mutable std::shared_ptr<const Permissions> parents_;          // that now_ was made of
    mutable std::shared_ptr<const config::LoadedSettings> from_;  // that now_ was made of
    mutable std::shared_ptr<const Permissions> now_;
    std::mutex earlier_mutex_;
    EarlierChanges earlier_;
};

}  // namespace zelk::policy
