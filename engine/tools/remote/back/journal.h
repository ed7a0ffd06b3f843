#pragma once
#include <string>
#include <string_view>

#include "engine/tools/remote/there/manifest.h"

namespace zelk::tools::remote {

// A file that came back, told before it gets its place: whenever we are ended, the next run finds out how far
// we came.
struct JournalRecord {
    bool tracked = false;  // it was sent from here once
    std::string path{};
    FileState state{};         // as it will be here
    std::string hidden{};      // beside it, where what it replaces is for a moment; empty: it is new
    Digest before{};           // what it may replace
    bool only_hidden = false;  // nothing but that name, before it is used
};
Result<void> add_to_journal(const Folder& state, const JournalRecord& record);

void apply(const JournalRecord& record, Manifest& manifest);

// What the journal tells of `root` goes into the manifest, and what an earlier run left half done there is
// finished. Under the repository's lock. `was_damaged`: it was set aside.
Result<void> fold_journal(const Folder& state, const Folder& root, bool& was_damaged);
Result<void> remove_journal(const Folder& state);

// The path of a file in a repository, as it may be used; or why not.
enum class PathFault { none, outside, inside_git };
PathFault check_repository_path(std::string_view& path);

Result<Digest> sha_of(const Folder& folder, const std::string& name);

}  // namespace zelk::tools::remote
