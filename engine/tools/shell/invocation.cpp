/*
 * Finds the shell for a command and builds the argument list that runs it. login_shell() looks up
 * the user's shell, and command_shell() replaces one that can't be driven with bash. clean_shell()
 * and user_shell() then turn that path and the command into argv, without or with the user's
 * start-up files; for PowerShell both give the same. Only absolute paths to bash, zsh or
 * PowerShell are accepted there.
 */
#include "engine/tools/shell/invocation.h"

#include <pwd.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>

#include "base/files/file_kind.h"
#include "base/text/cut.h"

namespace zelk::tools::shell {
namespace {

constexpr size_t kLongestPath = 4096;
// Makes PowerShell write UTF-8 without a byte order mark. The `try` lets the command run even
// where the console's encoding can't be set.
constexpr std::string_view kPowershellHead =
    "try { [Console]::OutputEncoding = [System.Text.UTF8Encoding]::new($false); $OutputEncoding = "
    "[Console]::OutputEncoding } catch {}; ";
// Gives a failed command a status other than 0: that of the last program if it has one, else 1.
// The line breaks in front keep a comment at the command's end from swallowing it.
constexpr std::string_view kPowershellTail =
    "\n\nif (-not $?) { if ($LASTEXITCODE) { exit $LASTEXITCODE }; exit 1 }";

// Takes both kinds of slash and ignores those at the end: `/usr/bin/zsh/` gives `zsh`. A path of
// slashes alone gives an empty name.
std::string_view program_name(std::string_view path) {
    size_t end = path.find_last_not_of("/\\");
    path = path.substr(0, end == path.npos ? 0 : end + 1);
    return path.substr(path.find_last_of("/\\") + 1);
}

Result<ShellKind> checked_kind(std::string_view path) {
    if (!path.starts_with('/')) return fail("RelativeShellPath");
    auto kind = shell_kind(path);
    if (!kind) return fail("UnsupportedShell");
    return *kind;
}

std::vector<std::string> powershell(const std::string& path, std::string_view command) {
    return {path,         "-NoLogo",
            "-NoProfile", "-NonInteractive",
            "-Command",   std::string(kPowershellHead).append(command).append(kPowershellTail)};
}

}  // namespace

// Plain `bash` and `zsh` must be in lower case, but with `.exe` the case doesn't matter. `sh` has
// no kind, so command_shell() replaces it.
std::optional<ShellKind> shell_kind(std::string_view path) {
    std::string_view name = program_name(path);
    if (name == "bash") return ShellKind::bash;
    if (name == "zsh") return ShellKind::zsh;
    std::string lower = lower_ascii(name);
    if (lower == "bash.exe") return ShellKind::bash;
    if (lower == "zsh.exe") return ShellKind::zsh;
    if (lower.ends_with(".exe")) lower.resize(lower.size() - 4);
    if (lower == "powershell" || lower == "pwsh") return ShellKind::powershell;
    return std::nullopt;
}

// Unlike shell_kind(), this also knows `sh`, for which no argument list can be built here.
bool is_shell_program(std::string_view path) {
    std::string_view name = program_name(path);
    if (name == "powershell" || name == "powershell.exe" || name == "pwsh.exe") return true;
    std::string lower = lower_ascii(name);
    if (lower == "pwsh") return true;
    if (lower.ends_with(".exe")) lower.resize(lower.size() - 4);
    return lower == "sh" || lower == "bash" || lower == "zsh";
}

std::string login_shell() {
    passwd entry{}, *found = nullptr;
    char buffer[kLongestPath];
    // Nearly everybody stands in the file. To ask the system's directories costs a millisecond at the start.
    if (std::FILE* file = std::fopen("/etc/passwd", "re")) {
        // Lines that begin with + or - refer to a directory service and aren't users. strchr()
        // also finds the closing zero, so an entry with an empty name is skipped too.
        while (fgetpwent_r(file, &entry, buffer, sizeof buffer, &found) == 0 &&
               (entry.pw_uid != getuid() || std::strchr("+-", entry.pw_name[0]))) {}
        std::fclose(file);
    }
    // For users who aren't in the file, or when it can't be opened.
    if (!found && getpwuid_r(getuid(), &entry, buffer, sizeof buffer, &found) != 0) found = nullptr;
    const std::string_view shell = found && found->pw_shell ? found->pw_shell : "";
    // The entry points into the local buffer, so the shell is copied before that goes away.
    return std::string(shell.empty() ? "/bin/sh" : shell);
}

Result<std::string> command_shell(std::string_view login_shell) {
    if (login_shell.empty()) return fail("MissingLoginShell");
    if (!login_shell.starts_with('/')) return fail("RelativeShellPath");
    // A known shell is kept without a look at the disk. For `/usr/bin/fish` the first bash that
    // exists is taken.
    if (shell_kind(login_shell)) return std::string(login_shell);
    for (const char* path : {"/bin/bash", "/usr/bin/bash", "/run/current-system/sw/bin/bash"})
        if (is_program(path)) return path;
    // Given back unchecked when no bash was found.
    return "/bin/bash";
}

Result<std::vector<std::string>> clean_shell(const std::string& path, std::string_view command) {
    ShellKind kind = TRY(checked_kind(path));
    if (kind == ShellKind::powershell) return powershell(path, command);
    if (kind == ShellKind::zsh)
        return std::vector<std::string>{path, "-f", "-c", std::string(kZshPrefix).append(command)};
    // These two options keep bash from reading the profile and bashrc files, as -f does for the
    // user's files in zsh.
    return std::vector<std::string>{path, "--noprofile", "--norc", "-c", std::string(command)};
}

// Loads what the user set up, so the command finds their PATH and aliases.
Result<std::vector<std::string>> user_shell(const std::string& path, std::string_view command) {
    ShellKind kind = TRY(checked_kind(path));
    if (kind == ShellKind::powershell) return powershell(path, command);
    // An interactive zsh ignores SIGTERM, and without the reset a polite request to end would not
    // reach it. The backslash and `builtin` get past an alias or a function named like the
    // command.
    if (kind == ShellKind::zsh)
        return std::vector<std::string>{
            path, "-l", "-i", "-c",
            std::string(kZshPrefix).append("\\builtin trap - TERM; ").append(command)};
    // This bash isn't interactive, and such a shell expands aliases only when told to.
    return std::vector<std::string>{path, "--login", "-O", "expand_aliases", "-c", std::string(command)};
}

}  // namespace zelk::tools::shell
