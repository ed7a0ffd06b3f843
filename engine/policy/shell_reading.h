#pragma once
#include <cstdint>
#include <string_view>
#include <vector>

#include "engine/conversation/choices.h"

namespace zelk::policy {

// What a shell would start for a text, as far as that can be told without being one.
struct ShellReading {
    // The words of each simple command, as its program gets them, those inside of groups, substitutions and
    // function bodies included. Redirections are left out, variables and patterns stand as written.
    std::vector<Texts> commands;
    std::vector<bool> piped;  // for each: it reads what the one before it prints
    enum class Role : uint8_t { runs, case_pattern, function_name };
    std::vector<Role> roles;
    Texts files;  // that < and > name
    // Nothing but words, quotes, comments and ; & | && || between commands: no word can turn out otherwise.
    bool simple = true;
};
ShellReading read_shell(std::string_view text);

// The same with the commands that others start for them: of "sudo -u x env A=1 rm y" also "rm y". For a
// program that takes a command among its arguments, each of these may begin it; more rather than less.
std::vector<Texts> started_commands(std::string_view text);

// The files that redirections name, also those in a text that may be a command.
Texts redirected_files(std::string_view text);

std::string_view program_name(std::string_view word);  // "rm" of "/bin/rm"
bool is_assignment(std::string_view word);             // NAME=value

}  // namespace zelk::policy
