/*
 * Lists the paths that can be mentioned and picks those that suit what was typed. The first step
 * walks the disk and can be cancelled; the second works on the finished list alone, so it can run
 * again as the text changes. Folders are told from files by their trailing slash.
 */
#include "app/chat/mention_files.h"

#include <algorithm>
#include <set>

#include "base/git/repository.h"
#include "base/git/walk.h"
#include "base/text/letters.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

constexpr size_t kMostShown = 10;

}  // namespace

std::vector<std::string> list_mention_files(const std::string& folder, const Cancel& stop,
                                            size_t most_files) {
    std::vector<std::string> files;
    // Outside of a repository, as in a home folder, what lies in hidden folders is nobody's work.
    const bool in_repository = git::find_repository(folder).has_value();
    auto walked =
        git::walk_workspace(folder, {.max_files = most_files, .hidden_folders = in_repository}, stop);
    if (!walked) return files;
    for (git::WalkedFile file(walked->runs); file.next();) files.push_back(to_valid_utf8(file.path()));
    std::set<std::string> folders;
    // Climbs from the deepest folder: "a/b/c.txt" adds "a/b/", then "a/". A folder already in the
    // set had its parents added with it, so the climb can stop there.
    for (const std::string& file : files)
        for (size_t at = file.rfind('/'); at != std::string::npos && at > 0; at = file.rfind('/', at - 1))
            if (!folders.insert(file.substr(0, at + 1)).second) break;
    for (std::string_view beyond : walked->beyond) folders.insert(to_valid_utf8(beyond) + "/");
    files.insert(files.end(), folders.begin(), folders.end());
    return files;
}

std::vector<std::string> best_mentions(const std::vector<std::string>& files, std::string_view query) {
    std::vector<std::pair<size_t, const std::string*>> found;
    for (const std::string& file : files) {
        // Lower ranks come first, and shorter paths win. For "home", "src/home.cpp" ranks 12, but
        // "app/my_home.h" 1013, as its name does not begin with it.
        size_t rank = file.size();
        if (query.empty()) {
            rank += 10 * static_cast<size_t>(std::ranges::count(file, '/'));
        } else {
            std::string lower = lower_letters(file);
            std::string_view name = lower;
            while (name.ends_with('/')) name.remove_suffix(1);
            // Without a slash rfind gives npos, and adding 1 wraps to 0: the whole path is the
            // name.
            name = name.substr(name.rfind('/') + 1);
            if (!name.starts_with(query)) {
                if (!lower.contains(query)) continue;
                rank += 1000;
            }
        }
        found.emplace_back(rank, &file);
    }
    // Equal ranks go by path, which keeps the order steady.
    auto before = [](const auto& a, const auto& b) {
        return a.first != b.first ? a.first < b.first : *a.second < *b.second;
    };
    size_t shown = std::min(found.size(), kMostShown);
    std::partial_sort(found.begin(), found.begin() + static_cast<ptrdiff_t>(shown), found.end(), before);
    std::vector<std::string> best;
    for (size_t i = 0; i < shown; ++i) best.push_back(*found[i].second);
    return best;
}

}  // namespace zelk::app
