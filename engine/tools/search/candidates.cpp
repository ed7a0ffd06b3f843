/*
 * Walks a folder for the files that a search looks at, and puts into words what that list leaves
 * out. list_candidates returns the result of the walk, with the paths in `beyond` put in terms of
 * the workspace; candidate_notes reads the flags and lists of such a result.
 */
#include "engine/tools/search/candidates.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>

#include "base/contains.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/text/counted.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/trace/trace.h"

namespace zelk::tools {
namespace {

constexpr size_t kMaxCandidates = 100'000;
constexpr size_t kMostNamed = 10;

}  // namespace

Result<git::WalkResult> list_candidates(std::string_view workspace_root, const std::string& folder,
                                        bool hidden_folders, const Cancel& cancel) {
    auto found =
        git::walk_workspace(folder, {.max_files = kMaxCandidates, .hidden_folders = hidden_folders}, cancel);
    // A cancelled walk keeps its error so that callers can tell it apart; any other failure
    // becomes FileNotFound.
    if (!found) return found.error() == "Cancelled" ? std::move(found) : fail("FileNotFound");
    trace("tool", "{} files below {}", found->count, folder);
    if (const std::string_view above = relative_to(workspace_root, folder); !above.empty()) {
        // `beyond` holds views, so the joined paths need storage that lives as long as the result,
        // hence a store inside it. With the workspace /w and the folder /w/src, `lib` becomes
        // `src/lib`.
        TextStore& texts = found->texts.emplace_back();
        for (std::string_view& path : found->beyond) path = texts.keep(above, "/", path);
    }
    return found;
}

// Each gap adds its own line, and a list without gaps gives an empty string.
std::string candidate_notes(const git::WalkResult& candidates, uint64_t held_back) {
    std::string notes;
    auto out = std::back_inserter(notes);
    if (held_back)
        fmt::format_to(out, "... left out {} that may not be read without permission\n",
                       counted(held_back, "file"));
    if (candidates.truncated)
        fmt::format_to(out,
                       "... candidate list may be incomplete; candidate cap {} reached before all files were "
                       "discovered\n",
                       kMaxCandidates);
    if (const size_t count = candidates.beyond.size()) {
        std::vector<std::string> names;
        for (std::string_view path : candidates.beyond | std::views::take(kMostNamed))
            names.push_back(printable(path));
        // With 13 folders, ten are named and `more` is 3.
        const size_t more = count - names.size();
        fmt::format_to(out, "... not in the list: {}{}; pass path to search one\n", join(names, ", "),
                       more ? fmt::format(" and {}", counted(more, "more folder")) : "");
    }
    // The line about the cap already says that the list may be incomplete.
    if (candidates.incomplete && !candidates.truncated)
        notes += "... candidate list may be incomplete; some folders or git files could not be read\n";
    if (candidates.too_long)
        fmt::format_to(out, "... skipped {}\n", counted(candidates.too_long, "overlong candidate path"));
    if (!candidates.skipped.empty()) {
        std::vector<std::string> names;
        // A name is given once, while the count covers each entry: a/build and b/build are 2
        // entries named build.
        for (std::string_view path : candidates.skipped)
            if (std::string name(file_name(path)); !contains(names, name)) names.push_back(std::move(name));
        fmt::format_to(
            out, "... skipped {} entr{} named {} outside a git repository; pass path to search one\n",
            candidates.skipped.size(), candidates.skipped.size() == 1 ? "y" : "ies", join(names, ", "));
    }
    return notes;
}

}  // namespace zelk::tools
