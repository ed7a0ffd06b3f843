/*
 * Keeps a small JSON record for a run whose changes are still to come back, in a private folder
 * and under the run's id as file name. write_pending_run makes the folder when needed, while
 * loading and removing take a missing folder as no runs. A record that doesn't parse is passed
 * over when loading, but a failure to read from disk is returned.
 */
#include "engine/tools/remote/back/pending.h"

#include <algorithm>

#include "base/files/file.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/hex.h"
#include "engine/tools/remote/there/manifest.h"

namespace zelk::tools::remote {
namespace {

constexpr std::string_view kFolder = "pending";
constexpr size_t kMostRecord = 4 << 20;

// Tells "no folder yet" (an empty optional) from a real failure, so that the callers can answer
// the first with an empty result.
Result<std::optional<Folder>> runs_of(const Folder& state) {
    auto folder = state.folder(kFolder, Folder::Mode::require_private);
    if (folder) return std::optional(*std::move(folder));
    if (folder.error() == "FileNotFound") return std::nullopt;
    return std::unexpected(std::move(folder).error());
}

std::optional<PendingRun> read(const std::string& id, const std::string& text) {
    const auto document = json::Document::parse(text);
    // The stamp must fit the file name, so a record that was copied to another id isn't taken for
    // that run.
    if (!document || (*document)["stamp"].text() != stamp_name(id)) return std::nullopt;
    const auto started = (*document)["started_ms"].integer();
    if (!started) return std::nullopt;
    PendingRun run{id, *started, {}};
    const json::Value baseline = (*document)["baseline"];
    // Null and an empty list differ: null leaves the baseline unset, while an empty list gives a
    // baseline in which no file was there.
    if (!baseline || baseline.is(json::Kind::null)) return run;
    if (!baseline.is(json::Kind::array) || baseline.size() > kMostPaths) return std::nullopt;
    run.baseline.emplace();
    for (const json::Value file : baseline.items()) {
        const std::string path = path_from_text(file["rel"].text());
        const auto size = file["size"].unsigned_();
        const auto time = file["mtime_ns"].integer();
        // One bad entry drops the whole record, not just that file.
        if (path.empty() || path.size() > kLongestPath || !size || !time) return std::nullopt;
        run.baseline->files.insert_or_assign(path, Baseline::File{*size, *time});
    }
    return run;
}

}  // namespace

Result<void> write_pending_run(const Folder& state, const PendingRun& run, bool safe) {
    // The id becomes a file name, and load_pending_runs looks at names of 16 hexadecimal digits
    // only.
    if (!is_hex(run.id, 16)) return fail("RunIdInvalid");
    std::string text;
    json::Writer out(text);
    out.begin_object()
        .member("stamp", stamp_name(run.id))
        .member("started_ms", run.started_ms)
        .key("baseline");
    // With more than a record holds, they all count as changed here.
    if (run.baseline && run.baseline->files.size() <= kMostPaths) {
        out.begin_array();
        for (const auto& [path, file] : run.baseline->files) {
            // It would also cost the whole record, because read refuses one with such a path.
            if (path.size() > kLongestPath) continue;  // nothing of that name comes back
            out.begin_object()
                .member("rel", path_as_text(path))
                .member("size", file.size)
                .member("mtime_ns", file.mtime_ns)
                .end_object();
        }
        out.end_array();
    } else {
        // Read back as a run without a baseline. The list isn't cut short, as the files left out
        // would look as if they hadn't been there.
        out.null();
    }
    out.end_object();
    const Folder folder = TRY(state.folder(kFolder, Folder::Mode::repair_private, true));
    return replace_file(folder, run.id, text, {.sync = safe});
}

Result<std::vector<PendingRun>> load_pending_runs(const Folder& state) {
    std::vector<PendingRun> runs;
    const auto folder = TRY(runs_of(state));
    if (!folder) return runs;
    const std::vector<std::string> names = TRY(folder->names());
    for (const std::string& name : names) {
        if (!is_hex(name, 16)) continue;
        const auto text = TRY(read_state_file(*folder, name, kMostRecord));
        // No text means that the file is gone since the names were listed, as when another run has
        // removed it.
        if (!text) continue;
        if (auto run = read(name, *text)) runs.push_back(*std::move(run));
    }
    // Runs that began in the same millisecond stay in the order in which the folder listed them.
    std::ranges::stable_sort(runs, {}, &PendingRun::started_ms);
    return runs;
}

Result<void> remove_pending_run(const Folder& state, std::string_view id) {
    const auto folder = TRY(runs_of(state));
    if (!folder) return {};
    auto removed = folder->remove_file(id);
    // A record that is already gone counts as removed, so this may be repeated.
    return removed || removed.error() == "FileNotFound" ? Result<void>() : removed;
}

Result<uint64_t> drop_pending_runs(const Folder& state) {
    const auto folder = TRY(runs_of(state));
    if (!folder) return 0;
    // The names are read before the tree goes, since they are needed for the count. Other files in
    // the folder are removed as well but not counted.
    const std::vector<std::string> names = TRY(folder->names());
    TRY(state.remove_tree(kFolder));
    return static_cast<uint64_t>(
        std::ranges::count_if(names, [](const std::string& name) { return is_hex(name, 16); }));
}

}  // namespace zelk::tools::remote
