#pragma once
#include "engine/tools/remote/there/manifest.h"
#include "engine/tools/remote/there/selection.h"

namespace zelk::tools::remote {

// What a command changed in the sandbox may tell git to ignore less. What the person had it ignore until then
// stays on this machine all the same, unless they add it themselves.

// Before such rules get their place here.
Result<void> note_selected(const Folder& state, const std::string& root, const Cancel& stop);
// Right after that, or before the next files are sent, should we have been killed in between: how many files
// would have gone there. Null: the manifest that is kept.
Step<size_t> withhold_unignored(const Folder& state, const std::string& root, const Manifest* now,
                                const Cancel& stop);
// How many those are.
Result<size_t> leave_out_withheld(const Folder& state, const Texts& added, Selection& selection);

}  // namespace zelk::tools::remote
