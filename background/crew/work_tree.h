#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/sync/cancel.h"

// What git says of the folder that a teammate works in, unasked: it starts nothing that the repository names.
namespace zelk::background {

// Of a file's stamp what a relay keeps in its own file.
struct KeptStamp {
    uint64_t size{};
    int64_t modified_ns{};  // 0: it can't be examined
    bool operator==(const KeptStamp&) const = default;
};
struct RepoSnapshot {
    std::string root, head;                  // head: empty before the first commit
    std::map<std::string, KeptStamp> dirty;  // what isn't committed
    int64_t cut_at_ns{};                     // when there was more than anybody reads; 0: that is all
};
std::optional<RepoSnapshot> snapshot_repo_state(const std::string& folder, const Cancel& stop);
std::string snapshot_json(const RepoSnapshot& snapshot);
std::optional<RepoSnapshot> snapshot_from_json(std::string json);

// Sorted, 200 at most: what was changed between the two, committed meanwhile or not.
std::vector<std::string> changed_between(const RepoSnapshot& before, const RepoSnapshot& after,
                                         const Cancel& stop);

// What a reviewer reads: these files against the last commit, new ones whole. Empty: there is nothing, or no
// git.
std::string review_diff(const std::string& root, const std::vector<std::string>& files, const Cancel& stop);

struct UncommittedChanges {
    std::vector<std::string> files;
    uint64_t added{}, removed{};
    int64_t newest_change_ms{};
};
std::optional<UncommittedChanges> uncommitted_changes(const std::string& folder, const Cancel& stop);

}  // namespace zelk::background
