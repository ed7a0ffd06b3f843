#pragma once
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/file.h"
#include "engine/tools/remote/back/place_files.h"
#include "engine/tools/remote/platform/sandbox.h"

namespace zelk::tools::remote {

// What the sandbox says beside the files. It ran what a model wrote: none of it is believed where that could
// do harm.
struct Verdicts {
    Texts missing, covered;  // stamps of runs
    Texts deferred, gone;    // paths: which come the next time, and which the command removed
    Texts skipped;           // sizes and times of files that are too large
    uint64_t linked = 0;
    std::string root;
    void read(std::string_view line);
};
std::optional<std::string> unescape_path(std::string_view text);

struct BringBackOrder {
    std::string run_id;
    std::vector<PendingRun> earlier;
};
// Lets the sandbox look for what has changed there, and gives it to the placer. An error is words for people;
// what came before it stays.
std::expected<void, std::string> bring_back(Sandbox& sandbox, const BringBackOrder& order, FilePlacer& placer,
                                            Verdicts& verdicts);

// After a command of this repository has ended by itself: its files and those that earlier runs left there
// come back. Prints its own failure. Nothing: they haven't all come, and the run stays pending.
std::optional<BroughtBack> sync_back(Sandbox& sandbox, const PendingRun& run, const Texts& roots,
                                     const Cancel& stop, const std::function<void(std::string_view)>& say);

// The same for a sandbox of this command alone: its files go into a folder of their own.
std::optional<BroughtBack> save_results(Sandbox& sandbox, const std::string& run_id,
                                        const std::function<void(std::string_view)>& say);

// Lets nobody else of this repository send or fetch files.
Step<FileLock> take_sync_lock(const Folder& state, const Cancel& stop);

}  // namespace zelk::tools::remote
