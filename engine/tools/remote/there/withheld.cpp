/*
 * Keeps files that turn up between two selections from being sent. note_selected stores the paths
 * selected at first; withhold_unignored selects again and adds to a second list what is neither in
 * the first nor known to the manifest; leave_out_withheld takes that second list out of a later
 * selection. Without a stored first list, nothing new is withheld.
 */
#include "engine/tools/remote/there/withheld.h"

#include <algorithm>
#include <set>

#include "base/files/file.h"
#include "base/files/resolve_path.h"
#include "base/text/cut.h"

namespace zelk::tools::remote {
namespace {

constexpr std::string_view kSelected = "selected", kWithheld = "withheld";

using Paths = std::set<std::string, std::less<>>;

// No stored text gives nullopt, an empty one an empty set: only the former makes
// withhold_unignored stop early.
Result<std::optional<Paths>> load(const Folder& state, std::string_view name) {
    const auto text = TRY(read_state_file(state, name, kMostManifest));
    if (!text) return std::nullopt;
    Paths paths;
    for (const std::string_view path : split(*text, '\0'))
        if (!path.empty()) paths.emplace(path);
    return paths;
}

Result<void> save(const Folder& state, std::string_view name, const Paths& paths) {
    return replace_file(state, name, nul_terminated(Texts(paths.begin(), paths.end())));
}

}  // namespace

Result<void> note_selected(const Folder& state, const std::string& root, const Cancel& stop) {
    const auto selection = select_files(root, {}, stop);
    if (!selection) return fail("Cancelled");
    Paths paths;
    for (const LocalFile& file : selection->files) paths.emplace(file.path);
    return save(state, kSelected, paths);
}

Step<size_t> withhold_unignored(const Folder& state, const std::string& root, const Manifest* now,
                                const Cancel& stop) {
    const auto before = STEP("scan", load(state, kSelected));
    if (!before) return 0;
    const auto selection = select_files(root, {}, stop);
    if (!selection) return std::unexpected(selection.error());
    bool damaged = false;
    Manifest kept;
    if (!now) kept = STEP("manifest", load_manifest(state, damaged));
    const Manifest& manifest = now ? *now : kept;
    Paths known = *before;
    for (const Manifest::Brought& one : manifest.brought) known.insert(one.path);
    auto withheld = STEP("scan", load(state, kWithheld));
    if (!withheld) withheld.emplace();
    size_t count = 0;
    for (const LocalFile& file : selection->files)
        if (!known.contains(file.path) && !manifest.files.find(file.path))
            count += withheld->emplace(file.path).second;
    if (count) STEP("scan", save(state, kWithheld, *withheld));
    // Comes last: if the save fails, the first list is still there for another try.
    STEP("scan", state.remove_file(kSelected));
    return count;
}

Result<size_t> leave_out_withheld(const Folder& state, const Texts& added, Selection& selection) {
    const auto withheld = TRY(load(state, kWithheld));
    if (!withheld) return 0;
    return std::erase_if(selection.files, [&](const LocalFile& file) {
        // What the person adds wins: with "out" added, a withheld "out/a.o" stays in.
        return withheld->contains(file.path) && std::ranges::none_of(added, [&](const std::string& path) {
                   return is_inside(file.path, path);
               });
    });
}

}  // namespace zelk::tools::remote
