#pragma once
#include "engine/tools/remote/there/manifest.h"
#include "engine/tools/remote/there/selection.h"

namespace zelk::tools::remote {

// What a command changed in the sandbox may tell git to ignore less. What the person had it ignore until then
// stays on this machine all the same, unless they add it themselves.

// Before such rules get their place here.
Result<void> note_selected(const Folder& state, const std::string& root, const Cancel& stop);
// After that, or after we were killed in between: how many files would have been sent with the next command.
Step<size_t> withhold_unignored(const Folder& state, const std::string& root, const Cancel& stop);
// How many those are.
Result<size_t> leave_out_withheld(const Folder& state, const Texts& added, Selection& selection);

}  // namespace zelk::tools::remote
