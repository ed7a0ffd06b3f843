#pragma once
#include <concepts>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/conversation/choices.h"

namespace zelk::policy {

// Why a command needs a shell, as it is traced.
enum class RiskClass {
    filesystem_write,
    network_access,
    process_or_system,
    background_process,
    dynamic_shell,
    unsupported_shell,
    unsupported_platform,
    unsupported_input_redirect,
    unsupported_argument,
    command_owned_input,
    unknown_command,
    planning_failure,
    unsafe_git  // git would start what the repository's configuration names
};
std::string_view risk_class_word(RiskClass risk);

// What a shell would start for a text, as far as that can be told without being one.
struct ShellReading {
    struct Command {
        // As its program gets them, without redirections; patterns as written, variables as ${NAME}, and what
        // a command prints as ${}.
        Texts words;
        enum class Joined : uint8_t { otherwise, by_pipe, by_and } joined{};            // to the one before
        enum class Role : uint8_t { runs, case_pattern, function_name, value } role{};  // value: of a=(…)
    };
    std::vector<Command> commands;  // those inside of groups, substitutions and function bodies included
    Texts files;                    // that < and > name
    Texts documents;                // what << and <<< give a program to read
    // The first sign that only a shell understands, where pipes are none. Nor are, for `needs_more`, "&&"
    // between commands, "2>&1" behind one, and a backslash between double quotes.
    std::optional<RiskClass> needs_shell, needs_more;
    // Nothing but words, quotes, comments and ; & | && || between commands: no word can turn out otherwise.
    bool simple = true;
};
ShellReading read_shell(std::string_view text);

// A command with all that policy asks of its text, which is read once, when the command is made. Copies share
// the reading.
class CommandLine {
public:
    CommandLine() : CommandLine(std::string()) {}
    template <std::convertible_to<std::string_view> Text>
    CommandLine(const Text& text) : CommandLine(std::string(std::string_view(text))) {}
    CommandLine(std::string text);

    const std::string& text() const { return read_->text; }
    operator const std::string&() const { return text(); }
    operator std::string_view() const { return text(); }

    const ShellReading& reading() const { return read_->reading; }
    // The words of each command, with the commands that others start for them: of "sudo -u x env A=1 rm y"
    // also "rm y". Where it can't be told which argument begins a command, each may: more rather than less. A
    // program alone stands there once more with an empty word behind it, unlike an argument alone.
    const std::vector<Texts>& started() const& { return read_->started; }
    void started() && = delete;  // the list would be gone before its first item is looked at
    const Texts& files() const { return read_->files; }  // also those in a text that may be a command
    bool is_plain() const { return read_->plain; }

private:
    struct Read {
        std::string text;
        ShellReading reading;
        std::vector<Texts> started;
        Texts files;
        bool plain{};
    };
    std::shared_ptr<const Read> read_;
};

// Whether a shell can make nothing else of the text than one program with these words. In patterns `*` and
// `?` are fine too.
bool is_plain_command(std::string_view text, bool is_pattern = false);

// What a shell makes of the braces of a word: of "a{b,c}" it is "ab" and "ac". What else they may stand for
// is a "*".
Texts written_out(std::string word);

std::string_view program_name(std::string_view word);  // "rm" of "/bin/rm"
bool is_assignment(std::string_view word);             // NAME=value

}  // namespace zelk::policy
