#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/file_stamp.h"
#include "engine/extensions/hooks/hook_file.h"

namespace zelk::extensions {

enum class HookTrust : uint8_t { trusted, waiting, changed };

// The hooks that one file has for one place: they are approved together.
struct HookGroup {
    std::string file;
    HookSource source{};
    Digest digest{};
    HookTrust trust = HookTrust::waiting;
    std::vector<std::shared_ptr<const HookDefinition>> hooks;  // also those that another file's id keeps out
};

// All hooks that apply in a folder, as the files were at one moment. It never changes.
struct HookSet {
    struct Hook {
        std::shared_ptr<const HookDefinition> definition;
        size_t group{};
        bool disabled{};  // for this folder
    };
    std::vector<Hook> hooks;  // in the order in which they run: the user's own come first
    std::vector<HookGroup> groups;
    std::vector<HookProblem> problems;
    std::vector<StampedFile> watched;
    uint32_t events{};  // a bit for each that some hook is for
    bool folder_trusted{};
    bool trust_refused{};  // the trust file can't be used: no hook runs

    const HookGroup& group_of(const Hook& hook) const { return groups[hook.group]; }
    bool is_current() const;  // no file has changed since
};

// Below a folder: its own, and the other agent's.
inline constexpr std::string_view kFolderHookFiles[] = {".zelk/hooks.json", ".claude/settings.json",
                                                        ".claude/settings.local.json"};

// Reads ~/.zelk/hooks.json, the folder's own .zelk/hooks.json, what both import, and the trust file.
HookSet load_hook_set(const std::string& workspace);

// Hooks that ran before, and whose file can't be read now, stay as changed ones: a guard refuses until the
// file is repaired, or gone. It may just be in the middle of being written.
void keep_unreadable_hooks(HookSet& set, const HookSet& before);

// The digest of the file's hooks with that source as it is now; nothing when it is gone or can't be read.
std::optional<Digest> current_digest(const HookGroup& group, const std::string& workspace);

// What an approval of the group is kept under, besides its file.
std::optional<std::string> approval_workspace(const HookGroup& group, const std::string& workspace);

}  // namespace zelk::extensions
