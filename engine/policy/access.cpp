/*
 * Keeps what an agent may do as an immutable snapshot that is replaced, not altered, on each
 * change, so a call can be judged by one state while others move on. A main agent's snapshot is
 * renewed from the settings when these were loaded anew; a subagent's is derived from its
 * parent's. Grants and unseen changes of a subagent go up to the parent, where the whole family
 * shares them. For unseen changes the order matters: they are attached to a command before it is
 * judged, and the verdict is noted afterwards, which either adds changes or settles those that the
 * command carried.
 */
#include "engine/policy/access.h"

#include <algorithm>
#include <utility>

#include "base/contains.h"
#include "engine/policy/routine_commands.h"

namespace zelk::policy {

UnseenChange unknown_change(std::string path) {
    // The path is copied here and moved only in the next statement.
    auto change = std::make_shared<const CommittedFilePresentation>(CommittedFilePresentation{.path = path});
    return {std::move(path), std::move(change)};
}

bool is_unknown(const UnseenChange& change) {
    // A change without any presentation isn't unknown in this sense, nor is one with review lines,
    // such as the one that note() makes of a tool's arguments.
    return change.change && change.change->lines.empty() && !change.change->review_lines;
}

// Only the mode is set here. Rules and folders come with the first now(), as from_ is still null.
Access::Access(std::shared_ptr<const config::ActiveSettings> settings, PermissionMode mode)
    : settings_(std::move(settings)), now_(std::make_shared<const Permissions>(Permissions{.mode = mode})) {}

Access::Access(std::shared_ptr<Access> parent, PermissionMode mode)
    : parent_(std::move(parent)), mode_(mode), now_(std::make_shared<const Permissions>()) {}

// Called with mutex_ held; it then takes the parent's lock inside now(). Taking the two the other
// way round could deadlock.
void Access::follow_parent() const {
    auto parents = parent_->now();
    // Comparing addresses is enough: parents_ keeps the old snapshot alive, so a new one can't get
    // the same address.
    if (parents == parents_) return;
    Permissions next = *parents;
    // Relies on the modes being declared from the one that allows least to the one that allows
    // most.
    next.mode = std::min(mode_, parents->mode);
    now_ = std::make_shared<const Permissions>(std::move(next));
    parents_ = std::move(parents);
}

std::shared_ptr<const Permissions> Access::now() const {
    std::lock_guard lock(mutex_);
    if (parent_) {
        follow_parent();
        return now_;
    }
    // Read under the lock: an older reading never replaces a newer one.
    auto loaded = settings_->now();
    if (loaded == from_) return now_;
    // Starts from the present snapshot, so that mode, grants, hooks and unseen changes survive a
    // reload of the settings; only rules and folders are replaced.
    Permissions next = *now_;
    next.rules = loaded->settings.permission_rules;
    next.folders = {settings_->workspace()};
    for (const config::AdditionalDirectory& directory : loaded->settings.additional_directories)
        if (directory.active) next.folders.push_back(directory.path);
    from_ = std::move(loaded);
    now_ = std::make_shared<const Permissions>(std::move(next));
    return now_;
}

// Copying, changing and replacing happen under one lock, so that two threads can't overwrite each
// other's change. The lock isn't recursive: what is passed in must not call now() or change() on
// this object.
void Access::change(auto&& apply) {
    std::lock_guard lock(mutex_);
    Permissions next = *now_;
    apply(next);
    now_ = std::make_shared<const Permissions>(std::move(next));
}

void Access::set_mode(PermissionMode mode) {
    if (parent_) {
        std::lock_guard lock(mutex_);
        mode_ = mode;
        // The parent's snapshot may be the same as before; without the reset, follow_parent()
        // would return early and keep the old mode.
        parents_.reset();
        return;
    }
    change([&](Permissions& next) { next.mode = mode; });
}

void Access::set_remembered(std::shared_ptr<const RememberedDecisions> decisions) {
    change([&](Permissions& next) { next.remembered = std::move(decisions); });
}

void Access::set_hooks(std::shared_ptr<const extensions::HookFiles> hooks) {
    change([&](Permissions& next) { next.hooks = std::move(hooks); });
}

std::vector<Grant> Access::grant(std::vector<Grant> grants) {
    if (parent_) return parent_->grant(std::move(grants));
    std::vector<Grant> added;
    change([&](Permissions& next) {
        for (Grant& grant : grants) {
            // Looks at the list as it grows, so a grant that stands twice in one call is added and
            // returned once.
            if (std::ranges::find(next.grants, grant) != next.grants.end()) continue;
            next.grants.push_back(grant);
            added.push_back(std::move(grant));
        }
    });
    return added;
}

void Access::forget_grants() {
    if (parent_) return parent_->forget_grants();
    change([](Permissions& next) { next.grants.clear(); });
}

void Access::set_earlier(EarlierChanges changes) {
    std::lock_guard lock(earlier_mutex_);
    earlier_ = std::move(changes);
}

void Access::add_unseen(Action& action) {
    if (parent_) return parent_->add_unseen(action);
    // The other parts of a call may hold commands of their own, whatever the call itself is.
    for (Action& part : action.more) add_unseen(part);
    auto* run = std::get_if<CommandAction>(&action.detail);
    if (!run || !runs_by_manifest(run->command) || now()->mode == PermissionMode::full_access) return;
    {
        // A lock of its own: now() needs only mutex_ and isn't held up while the earlier changes
        // are looked for.
        std::lock_guard lock(earlier_mutex_);  // the commands of other agents wait for them, too
        // Taken out as it is read, so the search runs once until set_earlier() gives another.
        if (const EarlierChanges earlier = std::exchange(earlier_, nullptr)) {
            std::vector<UnseenChange> changes = earlier();
            change([&](Permissions& next) {
                // The present changes are put behind the earlier ones, which keeps the list in the
                // order in which things happened.
                std::ranges::move(next.unseen, std::back_inserter(changes));
                next.unseen = std::move(changes);
            });
        }
    }
    run->unseen = decisive_changes(*run, now()->unseen);
}

void Access::note(const Action& action, const Verdict& verdict) {
    if (parent_) return parent_->note(action, verdict);
    for (const Action& part : action.more) note(part, verdict);
    using enum PermissionSource;
    // Other sources, such as a rule, a grant or full access, let a change through without anyone
    // having looked at this one.
    const bool seen = verdict.source == interactive_once || verdict.source == interactive_always ||
                      verdict.source == auto_classifier || verdict.source == session_state;
    const auto* file = std::get_if<FileMutation>(&action.detail);
    const auto* run = std::get_if<CommandAction>(&action.detail);
    if (file && !seen && !file->unchanged) {
        UnseenChange unseen{file->path, file->preview};
        if (!unseen.change) {  // a client's tool: all that is known is how it was called
            CommittedFilePresentation call{.path = file->path};
            call.review_lines = {{.text = action.arguments_json, .kind = DiffLine::Kind::addition}};
            unseen.change = std::make_shared<const CommittedFilePresentation>(std::move(call));
        }
        change([&](Permissions& next) { next.unseen.push_back(std::move(unseen)); });
    }
    if (run && seen && !run->unseen.empty())
        change([&](Permissions& next) {
            // Removes just what the command carried when it was judged. Changes are compared by
            // path and by the address of their presentation, so a later change of the same file
            // stays unseen.
            std::erase_if(next.unseen, [&](auto& one) { return contains(run->unseen, one); });
        });
}

void Access::note_changed(std::string path) {
    if (parent_) return parent_->note_changed(std::move(path));
    change([&](Permissions& next) { next.unseen.push_back(unknown_change(std::move(path))); });
}

}  // namespace zelk::policy
