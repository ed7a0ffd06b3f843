/*
 * Turns paths that a model wrote into real paths, into the places that policy judges, and into
 * file text. A call's paths go through find_tool_path first; look_action then puts the resolved
 * paths before the rules, and read_text_file expects such a resolved path. Failures travel as a
 * ToolOutput on the error side, worded so that they can be the tool's answer.
 */
#include "engine/tools/paths.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>

#include <algorithm>

#include "base/files/file.h"
#include "base/files/resolve_path.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "engine/policy/target.h"

namespace zelk::tools {
namespace {

// 4,194,304 bytes. The refusal in read_text_file spells this out as 4096 KiB, so the two change
// together.
constexpr size_t kMaxTextFile = 4096 * 1024;

}  // namespace

std::expected<std::string, ToolOutput> resolve_tool_path(std::string_view workspace_root,
                                                         std::string_view tool, std::string_view path) {
    std::string_view trimmed = trim(path);
    // Both are set, so that a refusal quotes "." and not a blank. Otherwise messages quote the
    // path untrimmed, as it was given.
    if (trimmed.empty()) trimmed = path = ".";
    auto resolved = resolve_path(workspace_root, trimmed);
    if (resolved) return *resolved;

    const Error& error = resolved.error();
    if (is_system_denial(error)) return std::unexpected(failure(system_denial_json(tool, path, error)));
    DualText text;
    text += tool;
    if (error == "InvalidPath" || error == "BadPathName")
        (text += ": ").quote(path) += " is not a valid path.";
    else if (error == "PathOutsideWorkspace")
        (text += " reads only inside the workspace, and ").quote(path) +=
            " is outside it. Use read_file for files elsewhere.";
    else if (error == "FileNotFound")
        (text += ": no file or folder at ").quote(path) += ". Check the path with glob_files.";
    else if (error == "WorkspaceUnavailable")
        text += " needs a workspace folder, and this session has none.";
    else
        (text += " could not open ").quote(path) += fmt::format(" ({})", error.name);
    return std::unexpected(failure(std::move(text)));
}

ToolPath find_tool_path(std::string_view workspace_root, std::string_view tool, std::string given) {
    // Resolving comes before the move: it reads the string that the next line gives away.
    auto real = resolve_tool_path(workspace_root, tool, given);
    return {std::move(given), std::move(real)};
}

policy::Action look_action(const ToolCall& call, std::string_view workspace_root,
                           const std::vector<ToolPath>& paths, Shows shows) {
    policy::Action action = policy::describe_plain(call, true);
    // Nobody is asked about a call that only says what is wrong with its path.
    if (!std::ranges::all_of(paths, [](const ToolPath& path) { return path.real.has_value(); }))
        return action;
    action.targets.clear();
    for (const ToolPath& path : paths) {
        action.targets.push_back(*path.real);
        if (shows == Shows::names) continue;
        // Rules for reading are rules for whatever shows what a file holds.
        action.more.push_back(policy::describe_read(call, *path.real));
        // With `vendor` linked to `lib`, a call for `vendor/a` is judged as a read of both `lib/a`
        // and `vendor/a`.
        action.more.back().targets = rule_targets(workspace_root, path.given, *path.real);
    }
    return action;
}

std::vector<std::string> rule_targets(std::string_view workspace_root, std::string_view given,
                                      const std::string& real) {
    const std::string named = normal_path(workspace_root, expand_home(trim(given)).value_or(""));
    // A written name outside the workspace adds nothing, even if it leads inside: only the real
    // path is judged then.
    if (named == real || !is_inside(named, workspace_root)) return {real};
    return {real, named};
}

std::string shown_path(std::string_view workspace_root, std::string_view path) {
    std::string_view shown = relative_to(workspace_root, path);
    return shown.empty() ? "." : std::string(shown);
}

std::expected<std::string, ToolOutput> read_text_file(std::string_view workspace_root, std::string_view tool,
                                                      const std::string& path) {
    std::string shown = shown_path(workspace_root, path);
    auto refuse = [&](std::string_view before, std::string_view after) {
        DualText text;
        text += tool;
        (text += before).quote(shown) += after;
        return std::unexpected(failure(std::move(text)));
    };
    // O_NONBLOCK keeps a named pipe without a writer from blocking the open, and O_NOCTTY keeps a
    // terminal from becoming ours. The kind of file is then asked of the open descriptor, so it is
    // the kind of what gets read, even if the path changes meanwhile.
    Result<Fd> file = open_resolved(path, O_RDONLY | O_NONBLOCK | O_NOCTTY);
    struct stat status{};
    if (file && ::fstat(file->get(), &status) == 0 && !S_ISREG(status.st_mode))
        file = fail(S_ISDIR(status.st_mode) ? "IsDir" : "NotRegularFile");
    if (!file) {
        const Error& error = file.error();
        if (is_system_denial(error)) return std::unexpected(failure(system_denial_json(tool, shown, error)));
        if (error == "FileNotFound") return refuse(": no file at ", ".");
        if (error == "IsDir") return refuse(": ", " is a folder, not a file.");
        return refuse(": ", fmt::format(" is not a regular file it can read ({})", error.name));
    }
    auto text = read_all(file->get(), kMaxTextFile);
    if (!text && text.error() == "StreamTooLong")
        return refuse(
            ": ",
            " is larger than 4096 KiB, the most it reads. Use read_file with start_line for part of it.");
    if (!text) return refuse(" could not read ", fmt::format(" ({})", text.error().name));
    if (!is_utf8(*text)) return refuse(": ", " is not UTF-8 text.");
    return *std::move(text);
}

std::string_view without_byte_order_mark(std::string_view text) {
    // U+FEFF in UTF-8, three bytes. The result is a view into the same text, which has to outlive
    // it.
    constexpr std::string_view kMark = "\xef\xbb\xbf";
    return text.starts_with(kMark) ? text.substr(kMark.size()) : text;
}

}  // namespace zelk::tools
