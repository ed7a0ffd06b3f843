/*
 * Reads a shell line without running it and lists the programs it may start, the files it
 * redirects to or from, and the first reason why it needs a real shell. Reader walks the text once
 * and fills a ShellReading; nested brackets and expansions land in the same one. CommandLine then
 * passes each command that runs to add_started, which peels off wrappers such as sudo, and does
 * the same with texts that reach a shell by a pipe or a here-document. Where it is unsure what
 * starts, it lists more rather than less, within fixed limits of depth and number.
 */
#include "engine/policy/command_line.h"

#include <algorithm>
#include <charconv>
#include <iterator>
#include <span>
#include <utility>

#include "base/contains.h"
#include "base/files/path.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "base/text/utf8.h"
#include "engine/policy/programs.h"

namespace zelk::policy {
namespace {

using enum RiskClass;
using Joined = ShellReading::Command::Joined;
using Role = ShellReading::Command::Role;

using Words = std::span<const std::string>;

// Counts brackets, parameters and inner Readers together; beyond it go_deeper gives up on the rest
// of the text.
constexpr int kDeepest = 32;
// Bounds both the words looked at behind one program and the wrappers peeled off one command.
constexpr size_t kMostStarts = 32;
constexpr std::string_view kBlanks = " \t\n";

bool is_before(const std::string& word) { return (find_program(word).is & Program::before) != 0; }

// Goes through the text by the one position at_, which the read functions move on and share. They
// rely on role_ and depth_ being put back by whoever changed them. The text is only viewed and
// must outlive the Reader.
class Reader {
public:
    // `depth` comes from the Reader around this one, so the limit holds across both. In a text of
    // nothing but blanks first_ and last_ are npos, and end_line then signs nothing.
    Reader(std::string_view text, ShellReading& out, int depth = 0)
        : text_(text),
          first_(text.find_first_not_of(kBlanks)),
          last_(text.find_last_not_of(kBlanks)),
          out_(out),
          depth_(depth) {}

    void run() {
        while (at_ < text_.size()) {
            read_list();
            // read_list stops at a ")" or at the end; at the end this step does no harm, as the
            // loop is over.
            ++at_;  // a closing bracket without its opening one
        }
        // Comes last because sign keeps the first risk it is given.
        if (reads_file_) sign(unsupported_input_redirect);  // where nothing else needs one
    }

private:
    struct Command : ShellReading::Command {
        std::string word;
        // in_word is kept apart from the word's text since '' is a word too, though an empty one.
        bool in_word = false, bare = true;  // bare: no quote, no escape in the word
        // Says where the next finished word goes: to the command's words, the files, the awaited
        // here-documents or the texts given by "<<<".
        enum class Skip { no, target, delimiter, document } skip{};
        size_t case_ends = 0;  // as many words has a `case` up to its "in"
    };
    struct Document {
        std::string delimiter;
        bool expands{};
    };

    char peek(size_t ahead = 0) const { return at_ + ahead < text_.size() ? text_[at_ + ahead] : '\0'; }

    // Keeps the first risk of each sort. What only ties commands together, as && does, sets
    // needs_shell but leaves needs_more open: "a && b" has the one, "a; b" has both.
    void sign(RiskClass risk, bool in_chain = false) {
        if (!out_.needs_shell) out_.needs_shell = risk;
        if (!in_chain && !out_.needs_more) out_.needs_more = risk;
    }

    void end_word(Command& command) {
        if (!command.in_word) return;
        if (command.skip == Command::Skip::no) {
            // A quoted 'case' or 'in' is an ordinary word, so only bare ones are looked at, and
            // before the push, since note_case counts the words in front.
            if (command.bare) note_case(command);
            command.words.push_back(std::move(command.word));
        }
        // A quoted delimiter, as in <<'E', keeps the shell from expanding the document.
        if (command.skip == Command::Skip::delimiter)
            documents_.push_back({std::move(command.word), command.bare});
        if (command.skip == Command::Skip::target) out_.files.push_back(std::move(command.word));
        if (command.skip == Command::Skip::document) out_.documents.push_back(std::move(command.word));
        command.skip = {};
        command.word.clear();
        command.in_word = false;
        command.bare = true;
    }

    // In "case x in a|b) …;; c) …;; esac" patterns stand behind the "in" and each ";;".
    void note_case(Command& command) {
        const Texts& words = command.words;
        if (words.empty() && command.word == "esac") role_ = Role::runs;
        if (words.size() + 1 == command.case_ends && command.word == "in") role_ = Role::case_pattern;
        // In "do case x in" one word stands before "case", so case_ends is 1 + 3 = 4, and "in"
        // matches as the fourth word. Behind a real command, as in "echo case x in", nothing is
        // noted.
        if (command.word == "case" && std::ranges::all_of(words, is_before))
            command.case_ends = words.size() + 3;
    }

    void end_command(Command& command) {
        end_word(command);
        // Leaves Role::function_name alone, which read_next sets on the command itself.
        if (role_ != Role::runs) command.role = role_;
        // Nothing behind a pipe or &&, as in "a &&", is an unfinished line. Empty commands are
        // dropped below, so a listed command has at least one word.
        if (command.words.empty() && command.joined != Joined::otherwise) sign(unsupported_shell);
        if (!command.words.empty()) out_.commands.push_back(std::move(command));
        command = {};
    }

    // Commands up to a closing bracket, which is left standing, or to the end.
    void read_list(Role role = Role::runs) {
        Command command;
        // The role around is put back at the end, after end_command has used the inner one.
        const Role around = std::exchange(role_, role);
        go_deeper();
        while (at_ < text_.size()) {
            const char c = text_[at_];
            // Holds for braces as well, even within a word such as {a,b}.
            if (c == '(' || c == ')' || c == '{' || c == '}') out_.simple = false, sign(unsupported_shell);
            if (c != ')') {
                read_next(command, c);
                continue;
            }
            end_word(command);
            // In a case the ")" closes the pattern, not the list: of "case x in a) rm x;; esac"
            // the words up to "a" become a command that doesn't run, and "rm x" one that does.
            if (role_ != Role::case_pattern) break;
            end_command(command);
            role_ = Role::runs;
            ++at_;
        }
        end_command(command);
        --depth_;
        role_ = around;
    }

    // Branches that return have dealt with the character and moved on; those that break leave it
    // to read_word_part.
    void read_next(Command& command, char c) {
        switch (c) {
            case ' ':
            case '\t': end_word(command), ++at_; return;
            case '\n': return end_line(command);
            case '&':
                if (peek(1) == '>') {
                    end_word(command);
                    ++at_;
                    return read_redirection(command, "&");
                }
                return read_connector(command);
            case ';':
            case '|': return read_connector(command);
            case '#':
                sign(unsupported_shell);
                if (command.in_word) break;
                // The line end is left standing, so that end_line still ends the command and takes
                // up waiting here-documents.
                at_ = std::min(text_.find('\n', at_), text_.size());
                return;
            case '<':
            case '>':
                if (peek(1) != '(') return read_redirection(command, {});
                break;
            case '(':  // a group, a list, or what stands between a function's name and its body
                if (role_ == Role::case_pattern && !command.in_word) return void(++at_);  // "(a)" is "a)"
                // An array as in "a=(x y)" or a pattern behind "=~" starts nothing, so what it
                // holds gets Role::value.
                if (command.word.ends_with('=') || (!command.words.empty() && command.words.back() == "=~"))
                    return read_nested(Role::value);  // the command goes on behind it
                if (peek(1) == ')') command.role = Role::function_name;
                end_command(command);
                return role_ == Role::runs ? read_brackets() : read_nested(Role::value);
            default: break;
        }
        read_word_part(command, c);
    }

    void end_line(Command& command) {
        end_word(command);
        // After "a |" the command goes on below.
        const bool goes_on = command.words.empty() && command.joined != Joined::otherwise;
        // Line ends before the first and behind the last character that is no blank are harmless
        // and not signed.
        if (first_ < at_ && at_ < last_) sign(unsupported_shell, goes_on);
        if (!goes_on) end_command(command);
        ++at_;
        // Only now does at_ stand where the bodies begin.
        skip_documents();
    }

    void read_connector(Command& command) {
        const char c = peek(), next = peek(1);
        const bool twice = next == c || (c == '|' && next == '&');
        // "|&" is not by_pipe here: it counts as otherwise, like ";", "||" and a single "&".
        const Joined joined = c == '|' && !twice  ? Joined::by_pipe
                              : c == '&' && twice ? Joined::by_and
                                                  : Joined::otherwise;
        end_word(command);
        if (command.words.empty() || joined == Joined::otherwise) sign(unsupported_shell);
        if (joined == Joined::by_and) sign(unsupported_shell, true);
        end_command(command);
        // ";;" and ";&" lead to the next pattern of a case, but not in "((…))", where semicolons
        // only part numbers.
        if (c == ';' && (twice || next == '&') && role_ != Role::value) role_ = Role::case_pattern;
        // Has to follow end_command, which resets the command; joined tells how the next one hangs
        // on this one.
        command.joined = joined;
        at_ += 1 + twice;
    }

    // 2>&1 behind the last word: both streams are shown in any case.
    bool merges_streams(const Command& command) const {
        constexpr std::string_view kRest = ">&1";
        if (command.word != "2" || command.words.empty() || text_.substr(at_, kRest.size()) != kRest)
            return false;
        // Passes "make 2>&1" and "make 2>&1 && x", but not "make 2>&1 | x", where the merged
        // stream goes on to another program.
        const size_t next = text_.find_first_not_of(" \t", at_ + kRest.size());
        return next == text_.npos || text_.substr(next, 2) == "&&" ||
               text_.find_first_not_of(kBlanks, next) == text_.npos;
    }

    void read_redirection(Command& command, std::string_view before) {
        out_.simple = false;
        // Digits right before an arrow are a stream's number and not an argument: "x 2>log" has
        // the one word x, "x a2>log" also has a2.
        bool is_number = command.in_word && command.bare &&
                         command.word.find_first_not_of("0123456789") == std::string::npos;
        // Must be asked before the number is cleared, as it looks at the word "2".
        const bool merges = is_number && merges_streams(command);
        if (is_number) {
            command.word.clear();
            command.in_word = false;
        }
        end_word(command);
        size_t start = at_;
        while (peek() == '<' || peek() == '>') ++at_;
        const std::string_view arrows = text_.substr(start, at_ - start);
        // Merged streams are signed as part of a chain, so needs_more stays unset by them. A lone
        // "<" is only remembered, and run signs it if nothing else was found.
        if (before == "&" || arrows.contains('>'))
            sign(filesystem_write, merges);
        else if (arrows != "<" || peek() == '&')
            sign(unsupported_shell);
        else
            reads_file_ = true;
        // Between "((" and "))" a "<<" shifts bits and has no document.
        const bool document = arrows == "<<" && role_ != Role::value;
        if (peek() == '&' || peek() == '|' || (document && peek() == '-')) ++at_;
        command.skip = document          ? Command::Skip::delimiter
                       : arrows == "<<<" ? Command::Skip::document
                                         : Command::Skip::target;
    }

    // Here-documents begin behind the line that names them.
    void skip_documents() {
        // Takes the list away first, so that the next line starts with none waiting.
        for (const Document& document : std::exchange(documents_, {})) {
            const size_t start = at_;
            size_t end = at_;
            while (at_ < text_.size()) {
                end = std::min(text_.find('\n', at_), text_.size());
                std::string_view line = text_.substr(at_, end - at_);
                const size_t begun = at_;
                at_ = std::min(end + 1, text_.size());
                if (trim(line, "\t") == document.delimiter) {
                    // The body ends before the delimiter's line; without such a line it runs to
                    // the end of the text.
                    end = begun;
                    break;
                }
            }
            const std::string_view body = text_.substr(start, end - start);
            out_.documents.emplace_back(body);
            // The inner Reader writes to the same out_, so commands within $(…) in the body are
            // listed with the others.
            if (document.expands && depth_ < kDeepest) Reader(body, out_, depth_ + 1).read_expansions();
        }
    }

    // Of a text that is none of the shell's but for what it starts there.
    void read_expansions() {
        // The text itself is thrown away; what counts are the commands and risks that reading it
        // leaves in out_.
        std::string text;
        while (at_ < text_.size()) {
            if (peek() == '\\')
                at_ = std::min(at_ + 2, text_.size());
            else
                read_expandable(text, peek(), true);
        }
    }

    void read_nested(Role role = Role::runs) {
        ++at_;
        read_list(role);
        if (at_ < text_.size()) ++at_;
    }

    // "((a + 1))" only counts, but "((a); b)" starts both.
    void read_brackets() {
        if (peek(1) != '(') return read_nested();
        // Marks where this bracket's commands begin, so that only they are changed below.
        const size_t first = out_.commands.size();
        ++at_;
        read_nested(Role::value);
        if (peek() == ')') return void(++at_);
        // No second ")" followed, so this was "((a); b)": what was read as a number is a command
        // after all, and the rest up to the outer bracket is read below.
        for (size_t i = first; i < out_.commands.size(); ++i)
            if (out_.commands[i].role == Role::value) out_.commands[i].role = Role::runs;
        read_list();
        at_ = std::min(at_ + 1, text_.size());
    }

    void read_word_part(Command& command, char c) {
        command.in_word = true;
        if (c == '\\') {
            if (peek(1) != '\n') command.bare = false;
            if (at_ + 1 == text_.size()) out_.simple = false, sign(unsupported_shell);
            if (peek(1) != '\n') command.word += peek(1);
            // A backslash before a line end only joins lines. Standing alone it starts no word, so
            // "ls \" and "-l" on the next line give two words and no empty one.
            if (peek(1) == '\n' && command.word.empty() && command.bare) command.in_word = false;
            at_ = std::min(at_ + 2, text_.size());
        } else if (c == '\'') {
            command.bare = false;
            size_t end = text_.find('\'', at_ + 1);
            // An open quote is signed, and the word then takes all that is left.
            if (end == std::string_view::npos) out_.simple = false, sign(unsupported_shell);
            end = std::min(end, text_.size());
            command.word += text_.substr(at_ + 1, end - at_ - 1);
            at_ = std::min(end + 1, text_.size());
        } else if (c == '"') {
            command.bare = false;
            ++at_;
            while (at_ < text_.size() && text_[at_] != '"') read_quoted(command.word);
            if (at_ == text_.size()) out_.simple = false, sign(unsupported_shell);
            at_ = std::min(at_ + 1, text_.size());
        } else if (c == '$' && (peek(1) == '\'' || peek(1) == '"')) {
            command.bare = false;
            out_.simple = false;
            sign(dynamic_shell);
            // Of $"…" the quote is left for the next round, which reads it as a common double
            // quote.
            ++at_;
            if (peek() == '\'') read_escapes(command.word);
        } else if ((c == '<' || c == '>') && peek(1) == '(') {
            out_.simple = false;
            sign(c == '<' ? dynamic_shell : filesystem_write);
            ++at_;
            // What stands in <(…) runs and is listed; the word itself gains nothing from it.
            read_nested();
        } else {
            if (std::string_view("*?[~").contains(c)) sign(dynamic_shell);
            read_expandable(command.word, c, false);
        }
    }

    void read_quoted(std::string& word) {
        char c = text_[at_];
        if (c == '\n') sign(unsupported_shell);
        if (c != '\\') return read_expandable(word, c, true);
        sign(unsupported_shell, true);
        char next = peek(1);
        // Between double quotes a backslash vanishes only before these: "a\$b" gives a$b, but
        // "a\b" keeps its backslash. With a line end behind it both go.
        if (!std::string_view("\"$\\`\n").contains(next)) word += '\\';
        if (next != '\n' && at_ + 1 < text_.size()) word += next;
        at_ = std::min(at_ + 2, text_.size());
    }

    // $'r\x6d', $'r\155' and $'r\u006d'
    void read_escapes(std::string& word) {
        for (++at_; at_ < text_.size() && text_[at_] != '\''; ++at_) {
            if (text_[at_] != '\\' || at_ + 1 == text_.size()) {
                word += text_[at_];
                continue;
            }
            const char c = text_[++at_];
            const bool octal = c >= '0' && c <= '7', letter = c == 'u' || c == 'U';
            if (octal || letter || c == 'x') {
                // An octal number has no letter in front, so its digits start at c itself. Both
                // \x6d (6 * 16 + 13) and \155 (64 + 40 + 5) give 109, the letter m.
                const size_t start = at_ + !octal;
                const std::string_view digits = text_.substr(start, octal      ? 3
                                                                    : c == 'x' ? 2
                                                                    : c == 'u' ? 4
                                                                               : 8);
                unsigned value = 0;
                const auto read =
                    std::from_chars(digits.data(), digits.data() + digits.size(), value, octal ? 8 : 16);
                if (read.ptr != digits.data() && letter)
                    append_utf8(word, value);
                else if (read.ptr != digits.data())
                    word += static_cast<char>(value);
                // Stops on the last digit read, as the loop adds one. Without digits that is the
                // letter, and nothing is added.
                at_ = start + static_cast<size_t>(read.ptr - digits.data()) - 1;
            } else {
                const size_t known = std::string_view("abefnrtv").find(c);
                // Both strings have the same order: "n", fourth after a, b, e, f, finds the line
                // feed. Other characters, such as a quote, stand for themselves.
                word += known == std::string_view::npos ? c : "\a\b\x1b\f\n\r\t\v"[known];
            }
        }
        at_ = std::min(at_ + 1, text_.size());
    }

    void read_expandable(std::string& word, char c, bool quoted) {
        // Moves on before anything else, so each call makes progress, whatever c is.
        ++at_;
        if (c != '$' && c != '`') return void(word += c);
        out_.simple = false;
        sign(dynamic_shell);
        // All expansions are written alike, so that later steps find them by "${": $a becomes
        // ${a}, and $(x) and `x` become ${}, while x is listed as a command of its own.
        word += '$';
        if (c == '$' && peek() == '{') return read_parameter(word, quoted);
        if (c == '$' && peek() != '(') return read_name(word);
        word += "{}";
        c == '$' ? read_brackets() : read_backquoted(quoted);
    }

    void read_name(std::string& word) {
        const size_t start = at_;
        if (std::string_view("0123456789@*#?$!-").contains(peek()))
            ++at_;
        else
            while (is_word_byte(peek())) ++at_;
        // A "$" with no name behind it stays a plain "$".
        if (at_ > start) word.append("{").append(text_.substr(start, at_ - start)).append("}");
    }

    // ${…} belongs to its word, whatever stands in it.
    void read_parameter(std::string& word, bool quoted) {
        // Before a pattern; there quotes are quotes also between double quotes.
        const size_t mark = text_.find_first_of("-=+?#%/^,}", at_ + 2);
        // The search starts behind the name's first character, so the # of "${#x}" isn't taken for
        // the start of a pattern.
        if (mark != text_.npos && std::string_view("#%/^,").contains(text_[mark])) quoted = false;
        Command inner;
        go_deeper();
        while (at_ < text_.size() && text_[at_] != '}') {
            // The opening brace is still unread and goes through this loop like any other
            // character, so the word gets its "{" here and its "}" at the end.
            if (!quoted && text_[at_] == '\n')
                inner.word += ' ', ++at_;  // it parts words, as blanks do
            else if (quoted && text_[at_] != '"')
                read_quoted(inner.word);
            else
                read_word_part(inner, text_[at_]);
        }
        --depth_;
        word += inner.word;
        if (at_ < text_.size()) word += text_[at_++];
    }

    void go_deeper() {
        // Callers take one off depth_ afterwards in either case. Setting at_ to the end stops all
        // loops around as well.
        if (++depth_ <= kDeepest) return;
        out_.simple = false;
        sign(unsupported_shell);
        at_ = text_.size();
    }

    // A backslash there keeps what stands behind it from the shell that reads the line, not from the one that
    // runs the command.
    void read_backquoted(bool quoted) {
        // The text inside differs from the source once its backslashes are taken out, so it needs
        // a Reader of its own.
        std::string inner;
        for (; at_ < text_.size() && text_[at_] != '`'; ++at_) {
            const char next = peek(1);
            if (text_[at_] == '\\' && at_ + 1 < text_.size() &&
                (next == '`' || next == '$' || next == '\\' || (quoted && next == '"')))
                ++at_;
            inner += text_[at_];
        }
        at_ = std::min(at_ + 1, text_.size());
        if (depth_ < kDeepest) Reader(inner, out_, depth_ + 1).run();
    }

    std::string_view text_;
    size_t first_, last_;  // that is no blank
    ShellReading& out_;
    int depth_;
    size_t at_ = 0;
    Role role_ = Role::runs;  // of the next command
    bool reads_file_ = false;
    std::vector<Document> documents_;  // that the next line begins
};

// What stands for another text may stand for none, or bring one along: "$a rm x", "$()rm x" and "${a:-rm} x"
// start rm. `parted`: so does "rm${IFS}x".
std::string without_expansion(std::string_view word, bool parted = false) {
    std::string left;
    for (size_t i = 0; i < word.size(); ++i) {
        if (word.substr(i).starts_with("${")) {
            // Skips the name and the signs behind it, and leaves the rest: "${a:-rm}" gives "rm".
            // "rm${IFS}x" gives "rmx", or "rm x" if parted.
            for (++i; i + 1 < word.size() && is_word_byte(word[i + 1]);) ++i;
            while (i + 1 < word.size() && std::string_view("@*!:-=+?/#%^,").contains(word[i + 1])) ++i;
            if (parted) left += ' ';
        } else if (word[i] != '}') {
            left += word[i];
        }
    }
    return left;
}

// What the words may start where the first one stands for others, as in "$A rm x", "{rm,-f,x}" and "r{m,} x".
std::vector<Texts> other_ways(Words words) {
    // Opening braces multiplies the text, so longer first words are left as they are.
    constexpr size_t kLongestName = 512;
    std::vector<Texts> ways;
    for (const bool parted : {false, true}) {
        if (!words[0].contains("${")) break;
        Texts way;
        for (const std::string& word : words) {
            // Only words up to the first that leaves something are opened: "$A rm x" loses $A,
            // takes rm as the program and x as it stands.
            if (!way.empty()) {
                way.push_back(word);
                continue;
            }
            const std::string left = without_expansion(word, parted);
            std::string_view rest = left;
            for (auto one = take_word(rest); !one.empty(); one = take_word(rest))
                if (!way.empty() || !is_assignment(one)) way.emplace_back(one);
        }
        if (!way.empty() && !contains(ways, way)) ways.push_back(std::move(way));
    }
    // "r{m,} x" opens to "rm", "r" and "x"; "{rm,-f,x}" to a whole command. Empty pieces vanish,
    // as they do in the shell.
    if (words[0].size() <= kLongestName && words[0].contains('{') && words[0].contains(',')) {
        Texts opened = written_out(words[0]);
        std::erase(opened, "");
        opened.insert(opened.end(), words.begin() + 1, words.end());
        if (!opened.empty()) ways.push_back(std::move(opened));
    }
    return ways;
}

// What may stand between "env" or "timeout" and the program.
bool is_setting(std::string_view word) {
    return word.empty() || word[0] == '-' || is_digit(word[0]) || word.find_first_of("=$") != word.npos;
}

// Of "-0", "-n1", "--all=1" and "--" the next word is none.
bool may_take_value(std::string_view option) { return option.starts_with('-') && is_letter(option.back()); }

// add_started, add_command and add_behind call each other; `depth` falls with each guess that is
// followed further, which ends the recursion.
void add_started(Words words, std::vector<Texts>& out, int depth);

// Patterns, values and names of functions are passed over, as they start nothing.
void add_started(const ShellReading& reading, std::vector<Texts>& out, int depth) {
    for (const ShellReading::Command& command : reading.commands)
        if (command.role == Role::runs) add_started(command.words, out, depth);
}

void add_line(const std::string& line, std::vector<Texts>& out, int depth) {
    add_started(read_shell(line), out, depth);
    // Read once more as if the expansions were empty, since then another word may come first.
    if (line.contains("${")) add_started(read_shell(without_expansion(line)), out, depth);
}

// Adds what a program may start that has a command behind the first word: more rather than less. Where it is
// certain which one, that is returned instead.
Words add_behind(Words words, const Program& program, std::vector<Texts>& out, int depth) {
    const bool later = program.is & Program::later;
    // Of "timeout 10s rm x" the 10s is a setting, so it is listed as a mere possibility and begins
    // stays true; rm is none, and "rm x" is returned as certain.
    bool begins = true;  // the program may be this word, and what follows its arguments
    bool behind_own = false;
    for (size_t i = 1; i < std::min(words.size(), kMostStarts); ++i) {
        const std::string &word = words[i], &before = words[i - 1];
        const Words rest = words.subspan(i);
        // Of "[[ -f x && ! -d make ]]": the shell's own words take no options.
        if (i == 1 && (program.is & Program::before) && word.starts_with('-')) return rest;
        // Skips the option together with its value, so "root" in "sudo -u root rm x" isn't taken
        // for the program where the table lists -u.
        if (is_listed(program.valued, word) || is_listed(program.valued_on_cards, word)) {
            ++i;
            continue;
        }
        // An argument may be a whole command line: sh -c "rm x".
        const bool is_line = before.starts_with('-') && before.contains('c');
        // Also words with blanks, quotes or semicolons in them are read as a line, whatever option
        // stands before them.
        if (depth > 0 && (is_line || word.find_first_of(" \t\n;'\"\\") != word.npos))
            add_line(word, out, depth - 1);
        const bool is_value = i > 1 && may_take_value(before);
        if (!later && begins && !is_setting(word) && !is_value) return rest;
        if (later && begins && !word.starts_with('-') && !is_value && depth > 0) {
            add_started(rest, out, depth - 1);  // of "ssh host make x" it is the first word or the second
            // True the first time and false the second: two words are followed as possible starts,
            // and later ones are only listed.
            begins = !std::exchange(behind_own, true);
            continue;
        }
        out.emplace_back(rest.begin(), rest.end());
        // A last word on its own is also listed with an empty argument, for checks that look at
        // what stands behind a program.
        if (begins && rest.size() == 1) out.push_back({word, ""});
        std::ranges::move(other_ways(rest), std::back_inserter(out));
        begins = begins && (later || is_setting(word));
    }
    return {};
}

// Adds a command and what it may start, but for what it starts for certain, which is returned.
Words add_command(Words words, std::vector<Texts>& out, int depth) {
    while (!words.empty() && is_assignment(words[0])) words = words.subspan(1);
    // A line of nothing but assignments starts no program.
    if (words.empty()) return {};
    const std::string_view name = program_name(words[0]);
    const Program& program = find_program(name);
    // Copies the words, while what is returned is a view into the caller's, which must live on.
    out.emplace_back(words.begin(), words.end());
    // One word may be anything's argument: where it is a program, an empty one stands behind it. "cat" alone
    // reads what the line itself gives it.
    if (words.size() == 1 && !(program.is & Program::filters)) out.push_back({words[0], ""});
    if (depth > 0) {
        for (const Texts& way : other_ways(words)) add_started(way, out, depth - 1);
        const auto is_sign = [&](const std::string& word) { return is_listed(program.starts_behind, word); };
        // For programs with options such as find's -exec: each stretch from one sign to the next
        // is read as if the sign were a wrapper, so two of them in one command give two starts.
        for (auto sign = std::ranges::find_if(words, is_sign); sign != words.end();) {
            const auto next = std::find_if(sign + 1, words.end(), is_sign);
            add_started(add_behind({sign, next}, program, out, depth - 1), out, depth - 1);
            sign = next;
        }
        if (name == "eval") {  // it reads all its words as one line
            add_line(join(Texts(words.begin() + 1, words.end()), " "), out, depth - 1);
            return {};
        }
    }
    // "command -v rm" only tells where rm is.
    const bool only_looks = name == "command" && words.size() > 1 && is_one_of(words[1], {"-v", "-V"});
    if (!(program.is & Program::starts) || only_looks) return {};
    const Words started = add_behind(words, program, out, depth);
    // The empty word stands for the arguments that xargs will add from its input.
    if (name == "xargs" && started.size() == 1) out.push_back({started[0], ""});  // it gets more words
    return started;
}

void add_started(Words words, std::vector<Texts>& out, int depth) {
    // Peels one wrapper a round: "sudo nice rm x" is listed, then "nice rm x", then "rm x", until
    // nothing certain is left.
    for (size_t i = 0; i < kMostStarts && !words.empty(); ++i) words = add_command(words, out, depth);
}

// Of "do echo -n 'rm x'" it is "rm x".
std::string said_by(Words words) {
    while (words.size() > 1 && is_before(words[0])) words = words.subspan(1);
    // Drops the program's name, so `words` must not be empty. What prints isn't checked: the
    // arguments of any program before the pipe are taken as the text it says.
    words = words.subspan(1);
    while (!words.empty() && words[0].starts_with('-')) words = words.subspan(1);
    return join(Texts(words.begin(), words.end()), " ");
}

void add_files(std::string_view text, const ShellReading& reading, Texts& out, int depth) {
    out.insert(out.end(), reading.files.begin(), reading.files.end());
    if (depth == 0) return;
    // A redirection may hide in a quoted script: the word 'x > log' behind "sh -c" is read again
    // and gives log. A text that is one such word is not read as its own part again.
    for (const ShellReading::Command& command : reading.commands)
        for (const std::string& word : command.words)
            if (word.find_first_of("<>") != word.npos && word != text)
                add_files(word, read_shell(word), out, depth - 1);
}

}  // namespace

std::string_view risk_class_word(RiskClass risk) {
    // Indexed by the class, so a class added to the enum needs its word here.
    static constexpr auto kWords =
        enum_words<RiskClass>({{RiskClass::filesystem_write, "filesystem_write"},
                               {RiskClass::network_access, "network_access"},
                               {RiskClass::process_or_system, "process_or_system"},
                               {RiskClass::background_process, "background_process"},
                               {RiskClass::dynamic_shell, "dynamic_shell"},
                               {RiskClass::unsupported_shell, "unsupported_shell"},
                               {RiskClass::unsupported_platform, "unsupported_platform"},
                               {RiskClass::unsupported_input_redirect, "unsupported_input_redirect"},
                               {RiskClass::unsupported_argument, "unsupported_argument"},
                               {RiskClass::command_owned_input, "command_owned_input"},
                               {RiskClass::unknown_command, "unknown_command"},
                               {RiskClass::planning_failure, "planning_failure"},
                               {RiskClass::unsafe_git, "unsafe_git"}});
    return kWords[risk];
}

ShellReading read_shell(std::string_view text) {
    ShellReading reading;
    Reader(text, reading).run();
    return reading;
}

// Works everything out once and then keeps it in one shared object. The text is stored before it
// is read, and the commands come before the documents, since only a started shell or xargs makes
// those count.
CommandLine::CommandLine(std::string text) {
    constexpr int kDeepestText = 4;
    constexpr size_t kMostDocuments = 32;
    auto read = std::make_shared<Read>();
    read->text = std::move(text);
    read->reading = read_shell(read->text);
    const auto& commands = read->reading.commands;
    const auto is_shell = [](const Texts& words) {
        return (find_program(program_name(words[0])).is & Program::shell) != 0;
    };
    Texts documents;  // that commands are read from, and those within them
    for (size_t i = 0; i < commands.size(); ++i) {
        // An index and not an iterator, because `started` grows in the next step.
        const auto first = static_cast<ptrdiff_t>(read->started.size());
        if (commands[i].role == Role::runs) add_started(commands[i].words, read->started, kDeepestText);
        // For "echo 'rm x' | sh" the right side starts a shell, so "rm x" is read as a script
        // further down.
        if (i > 0 && commands[i].joined == Joined::by_pipe &&
            std::any_of(read->started.begin() + first, read->started.end(), is_shell))
            documents.push_back(said_by(commands[i - 1].words));
    }
    if (std::ranges::any_of(read->started, [&](const Texts& words) {
            return is_shell(words) || program_name(words[0]) == "xargs";
        }))
        std::ranges::copy(read->reading.documents, std::back_inserter(documents));
    // The list grows while it is gone through, so this goes by index. The limit is checked before
    // adding, and one batch may still pass it.
    for (size_t i = 0; i < documents.size(); ++i) {
        const ShellReading inner = read_shell(documents[i]);
        add_started(inner, read->started, kDeepestText);
        if (documents.size() < kMostDocuments)
            documents.insert(documents.end(), inner.documents.begin(), inner.documents.end());
    }
    add_files(read->text, read->reading, read->files, kDeepestText);
    read->plain = is_plain_command(read->text);
    read_ = std::move(read);
}

Texts written_out(std::string word) {
    constexpr size_t kMost = 64;
    Texts all{std::move(word)};
    // i stays put after an opening, so that results with more braces in them are opened in turn.
    for (size_t i = 0; i < all.size();) {
        const std::string text = all[i];
        // Finds the first "}" behind a "{" and the last "{" before it, which is the innermost
        // pair. Without a "{" the search starts at the end and finds nothing.
        const size_t end = text.find('}', std::min(text.find('{'), text.size())), open = text.rfind('{', end);
        if (end == text.npos) {
            ++i;
            continue;
        }
        auto names = split(std::string_view(text).substr(open + 1, end - open - 1), ',');
        // Braces with fewer than two names, and those that would pass the limit, become "*", which
        // stands for any text.
        if (names.size() < 2 || all.size() + names.size() > kMost) names = {"*"};
        Texts opened;
        for (std::string_view name : names)
            opened.push_back(text.substr(0, open) + std::string(name) + text.substr(end + 1));
        all.erase(all.begin() + static_cast<ptrdiff_t>(i));
        // Put back in the same place, so the order is kept: "a{b,c}d" gives "abd", then "acd".
        all.insert(all.begin() + static_cast<ptrdiff_t>(i), opened.begin(), opened.end());
    }
    return all;
}

bool is_plain_command(std::string_view text, bool is_pattern) {
    // A leading NAME=value changes the environment, so such a line is no plain command.
    if (text.empty() || is_assignment(text.substr(0, text.find_first_of(" \t")))) return false;
    if (std::string_view(" \t").contains(text.front()) || std::string_view(" \t").contains(text.back()))
        return false;
    for (size_t i = 0; i < text.size(); ++i) {
        char c = text[i];
        if (c == '\'') {
            size_t end = text.find('\'', i + 1);
            if (end == std::string_view::npos) return false;
            std::string_view inner = text.substr(i + 1, end - i - 1);
            // The length 3 is needed: without it the set would end at its own first byte, the
            // zero.
            if (inner.find_first_of(std::string_view("\0\r\n", 3)) != std::string_view::npos ||
                !is_utf8(inner))
                return false;
            i = end;
            continue;
        }
        // What isn't listed, such as $, ;, |, a double quote, a backslash or a line end, makes the
        // line not plain unless it stands in single quotes. "*" and "?" pass only in a pattern.
        bool is_letter = is_letter_or_digit(c);
        if (!is_letter && !std::string_view("%+,-./:=@_ \t").contains(c) &&
            !(is_pattern && (c == '*' || c == '?')))
            return false;
    }
    return true;
}
std::string_view program_name(std::string_view word) { return file_name(word); }

bool is_assignment(std::string_view word) {
    size_t end = word.find('=');
    if (end == std::string_view::npos || end == 0 || (word[0] >= '0' && word[0] <= '9')) return false;
    std::string_view name = word.substr(0, end);
    // The size is checked so that "+=x" keeps its "+" and fails below.
    if (name.size() > 1 && name.ends_with('+')) name.remove_suffix(1);  // NAME+=value
    // "a[0]=1" is judged by its name "a"; what stands in the brackets isn't looked at.
    if (name.ends_with(']')) name = name.substr(0, name.find('['));     // NAME[item]=value
    return std::ranges::all_of(name, is_word_byte);
}

}  // namespace zelk::policy
