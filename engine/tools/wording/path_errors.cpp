/*
 * Turns an error's name and the call that met it into one sentence about the path, the shell or
 * the arguments. The name is looked up in a table, whose entry picks a branch of the switch and,
 * for most names, supplies the wording; the path comes from the call's own arguments. Names
 * outside the table give nothing, so FileTooBig, for one, is left to the caller.
 */
#include "engine/tools/wording/path_errors.h"

#include <algorithm>

#include "engine/tools/wording/call_subject.h"

namespace zelk::tools {
namespace {

// Which part of the call the sentence is about. It selects the branch in describe_path_error, so a
// new value needs a case there.
enum class About { path, unresolved_path, shell, arguments };
struct KnownError {
    std::string_view name;
    About about;
    // Empty for unresolved_path, whose branch writes its own wording and adds the error's name.
    std::string_view words;
};
constexpr std::string_view kNotValid = "The tool arguments are not valid for this call.";
constexpr std::string_view kShells = "supported shells: bash, zsh, powershell";
constexpr KnownError kKnown[] = {{"PermissionDenied", About::path, "Access denied for path"},
                                 {"AccessDenied", About::path, "Access denied for path"},
                                 {"FileNotFound", About::path, "Path not found"},
                                 {"NotDir", About::path, "Path is not a directory"},
                                 {"PathOutsideWorkspace", About::path, "Path is outside the workspace"},
                                 {"InputOutput", About::unresolved_path, {}},
                                 {"SymLinkLoop", About::unresolved_path, {}},
                                 {"NameTooLong", About::unresolved_path, {}},
                                 {"BadPathName", About::unresolved_path, {}},
                                 {"InvalidPath", About::unresolved_path, {}},
                                 {"HomeNotSet", About::unresolved_path, {}},
                                 {"WorkspaceUnavailable", About::unresolved_path, {}},
                                 {"MissingLoginShell", About::shell, "Missing login shell"},
                                 {"RelativeShellPath", About::shell, "Shell path must be absolute"},
                                 {"UnsupportedShell", About::shell, "Unsupported shell"},
                                 {"DuplicateField", About::arguments, kNotValid},
                                 {"SyntaxError", About::arguments, kNotValid},
                                 {"UnexpectedEndOfInput", About::arguments, kNotValid},
                                 {"InvalidToolArguments", About::arguments, kNotValid},
                                 {"InvalidCompositeArgument", About::arguments, kNotValid},
                                 {"InvalidCommandProfile", About::arguments, kNotValid}};

// Takes the field that this kind of tool goes by, and the other one if that is empty. With path
// notes.txt and cwd x, read_file gives notes.txt; shell, with cwd a and path x, gives a. A tool
// without facts is treated like shell.
std::string path_of(const ToolCall& call, const CallArguments& arguments) {
    const ToolFacts* tool = facts_of(call.name);
    const bool file_tool = tool && tool->file != TurnFileEntry::Action::unknown;
    const std::string path = arguments.text(file_tool ? "path" : "cwd");
    return path.empty() ? arguments.text(file_tool ? "cwd" : "path") : path;
}

}  // namespace

std::optional<DualText> describe_path_error(const ToolCall& call, const Error& error) {
    const auto* known = std::ranges::find(kKnown, error.name, &KnownError::name);
    if (known == std::end(kKnown)) return std::nullopt;
    const CallArguments arguments(call.arguments_json);
    const std::string path = path_of(call, arguments);
    const json::Value shell = arguments.object()["shell"];
    const std::string_view shell_path = shell["path"].text();
    DualText text;
    switch (known->about) {
        case About::arguments: text += known->words; break;
        case About::path:
            text += known->words;
            // Quoting writes the path separately for each reader, so a control character comes out
            // escaped in both texts.
            if (!path.empty()) (text += ": ").quote(path);
            break;
        case About::unresolved_path:
            if (path.empty())
                text += "Cannot resolve tool target path: ";
            else
                (text += "Cannot resolve path \"").quote(path) += "\": ";
            // The table has no words for these, so the name itself has to tell the reasons apart.
            text += error.name;
            break;
        case About::shell:
            text += known->words;
            // A missing login shell is told without a path. For RelativeShellPath with bin/zsh the
            // path goes in quotes between the words and the list of shells.
            if (error != "MissingLoginShell" && !shell_path.empty())
                (text += " \"").quote(shell_path) += "\"";
            (text += "; ") += kShells;
            break;
    }
    return text;
}

}  // namespace zelk::tools
