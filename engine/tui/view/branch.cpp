/*
 * Looks a folder's branch up in a job and keeps a file watch on the HEAD file: a wake from the
 * watch starts the next lookup, which stores the name and adds HEAD to the watch again.
 */
#include "engine/tui/view/branch.h"

#include <utility>

#include "base/git/facts.h"
#include "base/git/repository.h"

namespace zelk::tui {

Branch::Branch(Loop& loop, std::string folder)
    : folder_(std::move(folder)),
      changed_(loop,
               [this] {
                   (void)watch_->changed();
                   look();
               }),
      looking_(loop) {}

void Branch::want() {
    // A second call does nothing. If no watch can be opened, no lookup starts either and the name
    // stays empty.
    if (watch_) return;
    auto watch = FileWatch::open();
    if (!watch) return;
    watch_ = std::move(*watch);
    changed_.watch(watch_->fd());
    look();
}

void Branch::look() {
    (void)looking_.start("branch", [this, folder = folder_](const Cancel&) -> Jobs::Done {
        const auto repository = git::find_repository(folder);
        return [this, head = (repository ? repository->git_dir : folder + "/.git") + "/HEAD",
                branch = git::current_branch(folder).value_or("")] {
            name_ = branch;
            watch_->add(head);
        };
    });
}

}  // namespace zelk::tui
