/*
 * Turns a path as it was given into a real place to search, words the failures that can follow,
 * and describes a search as a read-only action for the policy to judge.
 */
#include "engine/tools/search/search_root.h"

#include <fmt/format.h>

#include "base/files/resolve_path.h"
#include "base/text/cut.h"

namespace zelk::tools {

SearchRoot resolve_search_root(std::string_view workspace_root, std::string_view given) {
    // Only the lookup uses the trimmed path, so a message can still show the blanks that were
    // sent.
    return {std::string(given), resolve_path(workspace_root, trim(given), {.reach = Reach::by_name})};
}

ToolOutput search_failure(std::string_view tool, std::string_view before, std::string_view path,
                          const Error& error) {
    if (is_system_denial(error)) return failure(system_denial_json(tool, path, error));
    DualText text;
    ((text += before) += " ").quote(path) += fmt::format(" ({})", error.name);
    return failure(std::move(text));
}

Result<ToolOutput> no_folder(std::string_view tool, std::string_view path, Error error) {
    // A cancellation stays an error for the caller to pass on; any other error becomes a failed
    // output.
    if (error == "Cancelled") return std::unexpected(std::move(error));
    DualText text;
    ((text += tool) += ": no folder at ").quote(path.empty() ? "." : path) += ".";
    return failure(std::move(text));
}

policy::Action search_action(const ToolCall& call, std::string_view kind, std::string target) {
    return {.call_id = call.id,
            .tool = call.name,
            .arguments_json = call.arguments_json,
            .kind = std::string(kind),
            .targets = {std::move(target)},
            .read_only = true};
}

}  // namespace zelk::tools
