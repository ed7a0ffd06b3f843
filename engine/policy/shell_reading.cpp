/*
 * Reads shell text without running or expanding it, and lists the commands it would start and the
 * files its redirections name. Reader walks the text with one position, shared by all nesting
 * levels: read_list gathers commands up to a bracket, read_next decides what a character means
 * there, and end_command hands the finished words to the result. Brackets, redirections,
 * expansions and unclosed quotes clear `simple`, and nothing sets it again. add_started and
 * add_files call read_shell anew on single words, down to a fixed depth, because a quoted argument
 * can be a command line of its own.
 */
#include "engine/policy/shell_reading.h"

#include <algorithm>

#include "base/files/path.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"

namespace zelk::policy {
namespace {

constexpr int kDeepest = 32;

class Reader {
public:
    Reader(std::string_view text, ShellReading& out) : text_(text), out_(out) {}

    void run() {
        while (at_ < text_.size()) {
            read_list(0);
            if (at_ < text_.size()) ++at_;  // a closing bracket without its opening one, as after a `case`
        }
    }

private:
    struct Command {
        Texts words;
        std::string word;
        bool in_word = false, bare = true;  // bare: no quote, no escape in the word
        bool piped = false;
        ShellReading::Role role{};
        enum class Skip { no, target, delimiter } skip{};
    };

    char peek(size_t ahead = 0) const { return at_ + ahead < text_.size() ? text_[at_ + ahead] : '\0'; }

    // Hands the finished word to the command, the delimiters or the files, as `skip` says. While
    // no word has begun, `skip` stays set, so the blank in `> out` doesn't lose the target.
    void end_word(Command& command) {
        if (!command.in_word) return;
        if (command.skip == Command::Skip::no) command.words.push_back(std::move(command.word));
        if (command.skip == Command::Skip::delimiter) documents_.push_back(std::move(command.word));
        if (command.skip == Command::Skip::target) out_.files.push_back(std::move(command.word));
        command.skip = {};
        command.word.clear();
        command.in_word = false;
        command.bare = true;
    }

    void end_command(Command& command) {
        end_word(command);
        if (!command.words.empty()) {
            // The three lists grow together, so one index means the same command in each. A
            // command of redirections alone adds to none.
            out_.commands.push_back(std::move(command.words));
            out_.piped.push_back(command.piped);
            out_.roles.push_back(command.role);
        }
        command = {};
    }

    // Commands up to the unquoted `closer` (0: any bracket, or the end), which is left standing.
    void read_list(char closer) {
        Command command;
        // Too deep a nesting ends the whole reading, not just this list: with the position at the
        // end, the outer loops stop too. Commands behind it are missing from the result, which
        // `simple` tells.
        if (++depth_ > kDeepest) {
            out_.simple = false;
            at_ = text_.size();
        }
        while (at_ < text_.size()) {
            char c = text_[at_];
            if (c == closer || (c == ')' && closer != '`')) {
                // At the top level nothing opened this bracket. Of `case x in a) rm y;; esac` the
                // words `case x in a` become a case_pattern, and run goes on behind the bracket
                // with `rm y`.
                if (closer == 0) out_.simple = false;
                if (closer == 0) command.role = ShellReading::Role::case_pattern;
                break;
            }
            read_next(command, c);
        }
        end_command(command);
        --depth_;
    }

    void read_next(Command& command, char c) {
        switch (c) {
            case ' ':
            case '\t': end_word(command), ++at_; return;
            case '\n':
                end_command(command);
                ++at_;
                skip_documents();
                return;
            case '&':
                if (peek(1) == '>') {
                    // Ending the word first keeps the 2 of `echo 2&>x` as an argument;
                    // read_redirection would take it for a descriptor number.
                    end_word(command);
                    ++at_;
                    return read_redirection(command);
                }
                [[fallthrough]];
            case ';':
            case '|':
                end_command(command);
                // Set only now, since end_command has just reset the command. Neither bar of `a ||
                // b` counts as a pipe: the first sees another ahead, the second one behind.
                command.piped =
                    c == '|' && peek(1) != '|' && peek(1) != '&' && (at_ == 0 || text_[at_ - 1] != '|');
                ++at_;
                return;
            case '#':
                if (command.in_word) break;
                // Stops at the line end, not behind it, so that the next round ends the command
                // and skips its here-documents.
                at_ = std::min(text_.find('\n', at_), text_.size());
                return;
            case '<':
            case '>':
                if (peek(1) != '(') return read_redirection(command);
                // The command around a substitution isn't ended, so inner commands are listed
                // first: `diff <(sort a) b` gives `sort a`, then `diff b`.
                out_.simple = false;
                ++at_;
                return read_nested(')');
            case '(':  // a group, or what stands between a function's name and its body
                out_.simple = false;
                // For `f() { rm x; }` this lists `f` as a function_name; the empty brackets are
                // then read as a list without commands.
                if (peek(1) == ')') command.role = ShellReading::Role::function_name;
                end_command(command);
                return read_nested(')');
            // Braces are kept as word characters, so `{ rm x; }` gives `{ rm x` and `}`.
            // add_started finds the `rm x`, since `{` is among the names that start others.
            case '{':
            case '}': out_.simple = false; break;
            default: break;
        }
        read_word_part(command, c);
    }

    void read_redirection(Command& command) {
        out_.simple = false;
        // Bare digits right before the operator are a descriptor, as in `2>log`, and no argument.
        // In `"2">log` the quotes make them one.
        bool is_number = command.in_word && command.bare &&
                         command.word.find_first_not_of("0123456789") == std::string::npos;
        if (is_number) {
            command.word.clear();
            command.in_word = false;
        }
        end_word(command);
        size_t start = at_;
        while (peek() == '<' || peek() == '>') ++at_;
        // Exactly `<<` makes the next word a delimiter for skip_documents; another run of < and >
        // makes it a file.
        bool document = text_.substr(start, at_ - start) == "<<";
        if (peek() == '&' || peek() == '|' || (document && peek() == '-')) ++at_;
        command.skip = document ? Command::Skip::delimiter : Command::Skip::target;
    }

    // Here-documents begin behind the line that names them.
    void skip_documents() {
        // Delimiters are served in the order they were named, each taking lines up to its own. If
        // one never comes, the rest of the text counts as its document and no command is read from
        // it.
        for (const std::string& delimiter : documents_) {
            while (at_ < text_.size()) {
                size_t end = std::min(text_.find('\n', at_), text_.size());
                std::string_view line = text_.substr(at_, end - at_);
                at_ = std::min(end + 1, text_.size());
                if (trim(line, "\t") == delimiter) break;
            }
        }
        documents_.clear();
    }

    void read_nested(char closer) {
        ++at_;
        read_list(closer);
        if (at_ < text_.size()) ++at_;
    }

    void read_word_part(Command& command, char c) {
        command.in_word = true;
        if (c == '\\') {
            command.bare = false;
            if (at_ + 1 == text_.size()) out_.simple = false;
            if (peek(1) != '\n') command.word += peek(1);
            // Otherwise a continued line between two blanks would leave an empty word among the
            // arguments.
            if (peek(1) == '\n' && command.word.empty()) command.in_word = false;
            at_ = std::min(at_ + 2, text_.size());
        } else if (c == '\'') {
            command.bare = false;
            size_t end = text_.find('\'', at_ + 1);
            if (end == std::string_view::npos) out_.simple = false;
            end = std::min(end, text_.size());
            command.word += text_.substr(at_ + 1, end - at_ - 1);
            at_ = std::min(end + 1, text_.size());
        } else if (c == '"') {
            command.bare = false;
            ++at_;
            while (at_ < text_.size() && text_[at_] != '"') read_quoted(command);
            if (at_ == text_.size()) out_.simple = false;
            at_ = std::min(at_ + 1, text_.size());
        } else {
            read_expandable(command, c);
        }
    }

    void read_quoted(Command& command) {
        char c = text_[at_];
        if (c != '\\') return read_expandable(command, c);
        char next = peek(1);
        // Within double quotes a backslash goes only before these characters: `"a\b"` keeps it,
        // while `"a\$b"` gives `a$b` and leaves `simple` alone, as it never reaches
        // read_expandable.
        if (!std::string_view("\"$\\`\n").contains(next)) command.word += '\\';
        if (next != '\n' && at_ + 1 < text_.size()) command.word += next;
        at_ = std::min(at_ + 2, text_.size());
    }

    void read_expandable(Command& command, char c) {
        command.word += c;
        if (c == '$' || c == '`') out_.simple = false;
        if (c == '`') return read_nested('`');
        ++at_;
        // Only the `$` stays in the outer word: `echo $(date)` lists `date` and then `echo $`.
        if (c == '$' && peek() == '(') read_nested(')');
    }

    std::string_view text_;
    ShellReading& out_;
    size_t at_ = 0;
    int depth_ = 0;
    Texts documents_;  // delimiters of the here-documents that the next line begins
};

// Programs and words of the shell that start the command among their arguments.
bool starts_others(std::string_view program) {
    // Words of the shell are here because the reader treats them as programs: a loop's `do rm x`
    // arrives as one command.
    static constexpr std::string_view kNames[]{
        "!",       "bash",    "builtin", "busybox", "chroot",  "chrt",   "command", "coproc",  "dash",
        "do",      "doas",    "elif",    "else",    "env",     "eval",   "exec",    "fd",      "find",
        "flock",   "if",      "ionice",  "ksh",     "ltrace",  "nice",   "nohup",   "nsenter", "parallel",
        "prlimit", "runuser", "script",  "setarch", "setpriv", "setsid", "sh",      "ssh",     "stdbuf",
        "strace",  "su",      "sudo",    "taskset", "then",    "time",   "timeout", "trap",    "unbuffer",
        "unshare", "until",   "watch",   "while",   "xargs",   "zsh",    "{"};
    // The binary search needs this order, `!` before the letters and `{` behind them; a misplaced
    // name stops the build.
    static_assert(std::ranges::is_sorted(kNames));
    return std::ranges::binary_search(kNames, program);
}

void add_started(const Texts& words, std::vector<Texts>& out, int depth) {
    constexpr size_t kMostStarts = 32;
    size_t first = 0;
    while (first < words.size() && is_assignment(words[first])) ++first;
    if (first == words.size()) return;
    out.emplace_back(words.begin() + first, words.end());
    if (!starts_others(program_name(words[first]))) return;
    // For `sudo -u x rm y` this adds `-u x rm y`, `x rm y`, `rm y` and `y`, since nothing here
    // knows which options take a value. The limit bounds the copies, as each holds all words that
    // follow.
    for (size_t i = first + 1; i < std::min(words.size(), first + kMostStarts); ++i) {
        out.emplace_back(words.begin() + i, words.end());
        // An argument of several words may be a whole command line: sh -c "rm x".
        if (depth == 0 || words[i].find_first_of(" \t\n;") == std::string::npos) continue;
        for (const Texts& inner : read_shell(words[i]).commands) add_started(inner, out, depth - 1);
    }
}

void add_files(std::string_view text, Texts& out, int depth) {
    ShellReading reading = read_shell(text);
    std::ranges::move(reading.files, std::back_inserter(out));
    if (depth == 0) return;
    // Here the program doesn't matter, unlike in add_started: even `echo 'a > b'` yields the file
    // `b`.
    for (const Texts& words : reading.commands)
        for (const std::string& word : words)
            if (word.find_first_of("<>") != word.npos && word != text) add_files(word, out, depth - 1);
}

}  // namespace

ShellReading read_shell(std::string_view text) {
    ShellReading reading;
    Reader(text, reading).run();
    return reading;
}

std::vector<Texts> started_commands(std::string_view text) {
    std::vector<Texts> started;
    for (const Texts& words : read_shell(text).commands) add_started(words, started, 4);
    return started;
}

Texts redirected_files(std::string_view text) {
    Texts files;
    add_files(text, files, 4);
    return files;
}

std::string_view program_name(std::string_view word) { return file_name(word); }

bool is_assignment(std::string_view word) {
    size_t end = word.find('=');
    // A name can't be empty or begin with a digit, so `=x` and `1A=x` are ordinary words, while
    // `A=` is an assignment.
    if (end == std::string_view::npos || end == 0 || (word[0] >= '0' && word[0] <= '9')) return false;
    return std::ranges::all_of(word.substr(0, end), [](char c) { return is_letter_or_digit(c) || c == '_'; });
}

}  // namespace zelk::policy
