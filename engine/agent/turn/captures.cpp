/*
 * Captures the repositories that a turn touches, once before their first change and once at the
 * end. The workspace's capture is started early by begin; before adds other repositories as
 * actions reach them and holds the action back until the first capture is there or the wait runs
 * out. finish captures again the roots marked as changed. roots_ carries this state between the
 * calls under mutex_, and what became of each capture goes to the session's store through note.
 */
#include "engine/agent/turn/captures.h"

#include <algorithm>

#include "base/contains.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/trace/trace.h"

namespace zelk::agent {
namespace {

using workspace::CaptureReason;
using workspace::CaptureResult;

constexpr int64_t kLongestWaitMs = 2000;
constexpr size_t kMostRoots = 9;  // the workspace's repository and eight others

// Where that runs or writes, absolute; the workspace's own where it isn't known.
std::vector<std::string> folders_of(const policy::Action& action, const std::string& workspace) {
    // A command may write in the workspace as well as in the folder it runs in, so both count.
    // Where they share a repository, the second finds it already marked as changed.
    if (const auto* command = std::get_if<policy::CommandAction>(&action.detail))
        return {workspace, command->cwd};
    if (const auto* change = std::get_if<policy::FileMutation>(&action.detail))
        return {std::string(parent_path(change->path))};
    return {workspace};
}

// One writing action among the nested ones is enough to make the whole count as a change, even
// when the outer one is read-only.
bool changes_nothing(const policy::Action& action) {
    const auto* command = std::get_if<policy::CommandAction>(&action.detail);
    return (action.read_only || (command && command->plan)) &&
           std::ranges::all_of(action.more, changes_nothing);
}

// Whoever keeps the whole home folder in git didn't mean this.
bool is_private(const std::string& root) {
    // The question is whether the home or state folder lies within the root, not the reverse: a
    // repository at /home is private, one at /home/me/work isn't on account of the home folder
    // /home/me.
    return is_inside(home_folder(), root) || is_inside(state_folder(), root);
}

}  // namespace

std::shared_ptr<TurnCaptures> TurnCaptures::of(const AgentSession& session) {
    if (!session.workshop.captures || !session.files() ||
        !session.settings->now()->settings.workspace_capture)
        return nullptr;
    return std::shared_ptr<TurnCaptures>(new TurnCaptures(session));
}

void TurnCaptures::begin() {
    const std::string& workspace = session_.setup.workspace_root;
    const auto repository = git::find_repository(workspace);
    std::string root = repository ? repository->work_tree : workspace;
    std::lock_guard lock(mutex_);
    if (!roots_.empty()) return;
    // A private root is still entered, with a null capture. The list is thereby never empty after
    // begin, and keep_before can rely on roots_[0] being the workspace's.
    auto capture = is_private(root)
                       ? nullptr
                       : session_.workshop.captures->start(
                             {.session_id = session_.setup.session_id, .root = root, .trigger_tool = {}});
    roots_.push_back({std::move(root), std::move(capture)});
}

void TurnCaptures::before(const policy::Action& action, const Cancel& cancel) {
    if (changes_nothing(action)) return;
    begin();
    for (const std::string& folder : folders_of(action, session_.setup.workspace_root))
        keep_before(folder, action.tool, cancel);
    for (const policy::Action& more : action.more) before(more, cancel);
}

void TurnCaptures::keep_before(const std::string& folder, std::string_view tool, const Cancel& cancel) {
    // For a file in /w/new/sub where only /w exists, this climbs from /w/new/sub over /w/new to
    // /w, and the repository is looked up from there.
    std::string existing = folder;  // what is to be written may lie in a folder that is still to be made
    while (existing.size() > 1 && !real_path(existing)) existing = parent_path(existing);
    const auto repository = git::find_repository(existing);
    std::unique_lock lock(mutex_);
    // Outside any repository, only what lies in the workspace's root is kept, under that root.
    if (!repository && !is_inside(folder, roots_[0].folder)) return;
    const std::string root = repository ? repository->work_tree : roots_[0].folder;
    auto known = std::ranges::find(roots_, root, &Root::folder);
    if (known == roots_.end()) {
        if (roots_.size() == kMostRoots || is_private(root)) return;
        auto capture = session_.workshop.captures->start(
            {.session_id = session_.setup.session_id, .root = root, .trigger_tool = std::string(tool)});
        known = roots_.insert(roots_.end(), {root, std::move(capture)});
    }
    // Only the first change to a root waits. Later ones return here, since by then the files may
    // differ from the turn's start.
    if (std::exchange(known->changed, true)) return;
    // The pointer is copied before unlocking because another thread may alter roots_ afterwards,
    // and the wait must not block begin for up to two seconds.
    const auto capture = known->start;
    lock.unlock();
    if (!capture) return note({.reason = CaptureReason::private_root});
    note(capture->wait(Deadline::in_ms(kLongestWaitMs), cancel));
}

void TurnCaptures::finish() {
    std::lock_guard lock(mutex_);
    std::vector<std::shared_ptr<workspace::RunningCapture>> ends;
    for (const Root& root : roots_) {
        if (!root.changed) continue;
        if (root.start)
            ends.push_back(session_.workshop.captures->start({.session_id = session_.setup.session_id,
                                                              .root = root.folder,
                                                              .end = true,
                                                              .trigger_tool = {}}));
        else
            note({.reason = CaptureReason::private_root, .end = true});
    }
    // All end captures are started before the first wait and share one deadline, so three roots
    // take at most 2000 ms together, not 6000. The waits can't be cancelled, so a stopped turn
    // gets its end captures too.
    const Deadline deadline = Deadline::in_ms(kLongestWaitMs);
    for (const auto& capture : ends) note(capture->wait(deadline, Cancel::never()));
}

void TurnCaptures::note(const CaptureResult& result) const {
    auto* store = session_.files();
    if (!store) return;
    // A failed note is only traced; it doesn't hold up the action or the turn's end.
    if (auto noted = store->note("workspace_capture", to_json(result)); !noted)
        trace("workspace", "the capture isn't noted: {}", noted.error().name);
}

}  // namespace zelk::agent
