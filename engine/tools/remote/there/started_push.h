#pragma once
#include <optional>
#include <string>

#include "base/files/folder.h"
#include "engine/tools/remote/there/manifest.h"

namespace zelk::tools::remote {

// A push that has begun: what the sandbox may hold by now, though the manifest doesn't say so yet. It is
// there until the manifest does, also after we were killed in between.
struct StartedPush {
    std::string generation;  // that the sandbox has at its end
    Texts paths;
};
Result<void> note_started_push(const Folder& state, const StartedPush& push);
std::optional<StartedPush> load_started_push(const Folder& state);
void forget_started_push(const Folder& state);

}  // namespace zelk::tools::remote
