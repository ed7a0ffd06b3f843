#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

// What a folder brings along that would start programs: a repository's MCP servers, say. Nothing of it runs
// before a person has seen it and said yes.
namespace zelk::extensions {

// Folders whose trust would reach far beyond one project.
enum class FolderRefusal : uint8_t { filesystem_root, holds_home, inside_profile };
std::optional<FolderRefusal> check_folder_refusal(const std::string& workspace);
// The same by the paths' texts alone, which may be empty where one isn't known.
std::optional<FolderRefusal> classify_folder_refusal(std::string_view workspace, std::string_view home,
                                                     std::string_view profile);

struct Brought {                    // things of one kind, which wait for a yes
    std::string_view kind;          // "mcp"
    std::vector<std::string> rows;  // each one, with what it would start; for people, printable
    uint64_t fingerprint{};         // differs once any of it does
};
struct FolderBrings {
    std::string workspace;
    std::optional<FolderRefusal> refused;  // only one thing after the other can be trusted there
    std::vector<Brought> waiting;
    bool anything{};  // of any kind, whether it waits or not
};
FolderBrings look_at_folder(const std::string& workspace);

// All that was seen, and nothing else: FolderChanged when it is no longer what it was. What may be said to
// the person after each kind.
Result<std::vector<std::string>> trust_folder(const FolderBrings& seen);

}  // namespace zelk::extensions
