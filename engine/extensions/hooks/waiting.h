#pragma once
#include <string>
#include <vector>

#include "engine/extensions/hooks/hook_set.h"
#include "engine/extensions/hooks/hooks.h"

namespace zelk::extensions {

// What a session says of hooks that don't run: those that wait for trust, those that changed, and files that
// can't be used, with which the user's guards went.
std::vector<HookNews> hook_news(const HookSet& set, const std::string& workspace, Surface surface);

// The same of files whose hooks ran, and which hold none any more: whoever emptied them took guards away.
std::vector<HookNews> lost_hook_news(const HookSet& before, const HookSet& now, const std::string& workspace);

// The hooks of a folder, and the user's own, that wait until somebody has seen them. An approval covers just
// what it shows.
struct HookTrustRequest {
    struct File {
        HookGroup group;
        std::string shown_path;
    };
    std::string workspace;
    std::vector<File> files;
    bool trusts_folder{};  // the folder itself isn't trusted yet, and has hooks
    bool trust_file_refused{};

    bool waits() const { return !files.empty() || trusts_folder; }
};
HookTrustRequest look_at_hooks(const std::string& workspace);

// Whether anything had to be written. TrustRefused, TrustFileBusy, HooksChanged when a file is no longer what
// was shown, TrustFileNotSaved; then nothing is trusted.
Result<bool> trust_hooks(const HookTrustRequest& seen);

// The folder's own hooks wait again. Whether they were trusted; errors as above.
Result<bool> untrust_hooks(const std::string& workspace);

// "    ID  EVENT MATCHER: COMMAND", in lines below their files; printable.
std::string waiting_rows(const HookTrustRequest& request);

// A path as people know it: below the folder, or with "$ZELK_HOME" for zelk's own. Not yet printable.
std::string known_path(const std::string& path, const std::string& workspace = {});

}  // namespace zelk::extensions
