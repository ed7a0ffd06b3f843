#pragma once
#include <chrono>
#include <string>
#include <string_view>

#include "base/git/run.h"
#include "base/sync/cancel.h"
#include "engine/workspace/capture/result.h"

namespace zelk::workspace {

// Where a repository's captures are, below captures/ in Zelk's own folder:
//     <repository>/store.git                 all commits; sessions/<session>/<work tree> names the newest
//     <repository>/worktrees/<work tree>/    the index of the last capture, and what it came to
struct CapturePlace {
    std::string folder;    // of the repository
    std::string store;     // in it
    std::string worktree;  // the same
    std::string ref_of(std::string_view session_id) const;
};
CapturePlace capture_place(const git::Repository& repository);
// The part of refs that stands for a session, in every store.
std::string session_key(std::string_view session_id);

struct CaptureRequest {
    std::string session_id;
    std::string root;  // a folder of the repository, absolute
    bool end{};        // of the turn; else its start
    std::string trigger_tool;
    std::string program{git::kGit};
    std::chrono::seconds longest{2};  // five times that where the repository has no store yet
};

// Keeps the files of a repository as they are now, with those that git doesn't track yet: `git diff` between
// two captures shows all that happened, and checking one out brings it back. The repository itself isn't
// touched. Left out are secrets, by name and by content, files over 2 MiB, more than 1,000 untracked ones and
// submodules.
CaptureResult capture_workspace(const CaptureRequest& request, const Cancel& cancel);

}  // namespace zelk::workspace
