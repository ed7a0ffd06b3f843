/*
 * Searches files for literal text and gathers the matching lines up to a common limit. grep_folder
 * reads the files of a folder in shares that may run at the same time, then sorts and trims what
 * they found. grep_file does the same for one file without the sharing.
 */
#include "engine/tools/search/grep.h"

#include <algorithm>
#include <mutex>

#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/trace/trace.h"

namespace zelk::tools {
namespace {

// When only counting, no text of lines is kept, just their number.
size_t most_to_keep(const GrepQuery& query) { return query.only_count ? 0 : kMaxCollected; }

}  // namespace

Result<GrepFound> grep_folder(const GrepQuery& query, const Cancel& cancel) {
    FolderFiles files(query.scope, cancel);
    TRY(files.list());
    const Literal wanted(query.pattern, query.ignore_case);
    // Shared by all shares, so that together they can stop the reading once enough lines are kept.
    std::atomic<size_t> collected = 0;
    std::mutex mutex;
    GrepFound all;
    files.read([&](FolderFiles::Share& share) {
        LineScanner scanner(wanted, most_to_keep(query));
        // Each share gathers its own hits and takes the lock just once, at its end.
        std::vector<GrepFound::File> hits;
        while (share.next()) {
            auto opened = share.open();
            // A file that cannot be opened or scanned is traced and left out. It does not fail the
            // search.
            auto found = opened ? scanner.scan(opened->get(), share.path()) : std::unexpected(opened.error());
            if (!found) {
                trace("tool", "{} is not searched: {}", share.path(), found.error().name);
            } else if (found->count) {
                if ((collected += found->lines.size()) >= kMaxCollected) files.stop();
                hits.emplace_back(share.path(), *std::move(found));
            }
        }
        std::lock_guard lock(mutex);
        std::ranges::move(hits, std::back_inserter(all.files));
    });
    // Checked before the merge, so that a cancelled search does not pass for a complete one.
    if (cancel.requested()) return fail("Cancelled");

    GrepFound result{.held_back = files.held_back()};
    // The shares finish in no fixed order.
    std::ranges::sort(all.files, {}, &GrepFound::File::path);
    for (GrepFound::File& hit : all.files) {
        // With 1990 lines so far and 30 in this file, the file keeps 10 and the loop ends.
        // Reaching exactly 2000 counts as capped too.
        if (!query.only_count && result.lines + hit.found.count >= kMaxCollected) {
            hit.found.count = kMaxCollected - result.lines;
            hit.found.lines.resize(hit.found.count);
            result.capped = true;
        }
        result.lines += hit.found.count;
        result.files.emplace_back(join_path(query.scope.root, hit.path), std::move(hit.found));
        if (result.capped) break;
    }
    result.candidates = files.take_candidates();
    return result;
}

Result<GrepFound> grep_file(const GrepQuery& query) {
    GrepFound result;
    const SearchScope& scope = query.scope;
    // The include pattern is tried on the path from the workspace, not on the bare name. A file
    // that doesn't fit gives an empty result, not an error.
    if (scope.include && !scope.include->matches(relative_to(scope.workspace_root, scope.root)))
        return result;
    Fd file = TRY(open_root_file(scope));
    Literal wanted(query.pattern, query.ignore_case);
    FoundLines found = TRY(LineScanner(wanted, most_to_keep(query)).scan(file.get(), scope.root));
    // Taken before found is moved into the result.
    result.lines = found.count;
    result.capped = !query.only_count && found.count >= kMaxCollected;
    if (found.count) result.files.emplace_back(scope.root, std::move(found));
    return result;
}

}  // namespace zelk::tools
