#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace zelk::tools::shell {

enum class ShellKind { bash, zsh, powershell };
std::optional<ShellKind> shell_kind(std::string_view path);
bool is_shell_program(std::string_view path);  // also sh, as models write it before "-c"

// The user's login shell, from the user database. As at a login, it is /bin/sh for who has none there: a
// container often runs as a number that nobody named.
std::string login_shell();

// The shell that runs commands for somebody with that login shell: bash for one that we can't speak to.
// MissingLoginShell, RelativeShellPath.
Result<std::string> command_shell(std::string_view login_shell);

// What starts the shell for one command: without start-up files, or with the
// user's. RelativeShellPath, UnsupportedShell.
Result<std::vector<std::string>> clean_shell(const std::string& path, std::string_view command);
Result<std::vector<std::string>> user_shell(const std::string& path, std::string_view command);

// Before a command of zsh: a function of that name, or the option, would change what ours mean.
inline constexpr std::string_view kZshPrefix =
    "(( ${+functions[builtin]} )) && \\unfunction builtin; \\builtin unsetopt equals; ";

}  // namespace zelk::tools::shell
