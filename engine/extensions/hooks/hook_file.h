#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/crypto/hash.h"
#include "base/text/name_matcher.h"
#include "engine/extensions/hooks/event.h"

namespace zelk::extensions {

// Where a hook is written: the user's hooks.json, its part for one folder, the folder's own
// .zelk/hooks.json; and the settings files of another agent that uses the same form.
enum class HookSource : uint8_t { profile, profile_workspace, workspace, imported_user, imported_workspace };
std::string_view layer_name(HookSource source);  // "project": how people see it
// It came with the folder, so the folder has to be trusted, too.
constexpr bool is_of_folder(HookSource source) {
    return source == HookSource::workspace || source == HookSource::imported_workspace;
}

struct HookCommand {
    std::vector<std::string> argv;
    bool shell{};  // argv is one line for /bin/sh
};
std::string command_text(const HookCommand& command);  // on one line, as one would type it

struct HookDefinition {
    std::string id, matcher_text;
    NameMatcher matcher;
    HookCommand command;
    std::string path;  // in its file, as in hooks.PreToolUse[0].hooks[1]
    uint32_t timeout_ms = 60000;
    HookEvent event{};
    bool block_on_failure{};
    HookSource source{};
    Digest digest{};  // of all that it does
};
struct HookProblem {
    std::string file, path, message;
};
struct ParsedHookFile {
    std::vector<HookDefinition> hooks;
    std::vector<HookProblem> problems;  // without the file's name
    bool claude_settings{};             // the settings files of the other agent count, too
};

// Reads the text of one file. What is wrong with it becomes a problem, and the rest counts. `workspace`: for
// the user's file, the folder whose part is wanted.
ParsedHookFile parse_hook_file(std::string text, HookSource source, std::string_view workspace);

// Of all hooks with that source, in their order: what an approval holds for.
Digest digest_of_hooks(const std::vector<HookDefinition>& hooks, HookSource source);

}  // namespace zelk::extensions
