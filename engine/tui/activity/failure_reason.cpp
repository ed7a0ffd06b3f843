/*
 * Finds the few words that say why a tool call failed. failure_reason() splits the cases: MCP
 * calls have their own wording, JSON with a process and an output_delta is searched as command
 * output, and other JSON gives its message or its code. For a command, telling_line() picks one
 * line and without_labels() strips the file names and "error:" before its words. Text from the
 * other tools loses known prefixes, is matched against a few fixed sentences, and is otherwise cut
 * to its first sentence.
 */
#include "engine/tui/activity/failure_reason.h"

#include <fmt/format.h>

#include <algorithm>
#include <vector>

#include "base/contains.h"
#include "base/error_words.h"
#include "base/files/path.h"
#include "base/json/json.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/conversation/words.h"
#include "engine/policy/command_line.h"
#include "engine/tools/wording/call_subject.h"
#include "engine/tools/wording/mcp_failure.h"

namespace zelk::tui {
namespace {

constexpr size_t kMostReasonBytes = 160;

using Terminal = conversation::TerminalActionFailureCode;
constexpr auto kTerminalReasons = enum_table<Terminal, std::string_view>(
    {{Terminal::invalid_request, "invalid request"},
     {Terminal::path_outside_workspace, "path is outside the workspace"},
     {Terminal::unsupported_host, "terminal host is unavailable"},
     {Terminal::shell_unavailable, "terminal shell is unavailable"},
     {Terminal::pty_unavailable, "terminal PTY is unavailable"},
     {Terminal::startup_failed, "terminal startup failed"},
     {Terminal::process_identity_unavailable, "terminal process identity is unavailable"},
     {Terminal::session_lost, "terminal session was lost"},
     {Terminal::session_not_found, "terminal session not found"},
     {Terminal::invalid_lifecycle, "terminal session is in an invalid lifecycle state"},
     {Terminal::authority_denied, "terminal authority denied"},
     {Terminal::authority_retired,
      "saved terminal authority is from an older zelk version; start a new terminal"},
     {Terminal::lease_conflict, "terminal control lease conflict"},
     {Terminal::cursor_gap, "terminal output cursor gap"},
     {Terminal::screen_unavailable, "terminal screen is unavailable"},
     {Terminal::protocol_incompatible, "terminal protocol is incompatible"},
     {Terminal::capacity_exceeded, "terminal capacity exceeded"},
     {Terminal::cancelled, "cancelled"}});

// Of a terminal's failure, or of an error's name.
std::string code_reason(std::string_view code) {
    // Terminal codes are looked up first; a word that is not among them goes to error_notice() as
    // the name of an error.
    const auto terminal = conversation::kTerminalFailureWords.find(code);
    return terminal ? std::string(kTerminalReasons[*terminal]) : error_notice(code);
}

// How much a line speaks of an error: 2 when it begins so or says "error: …", 1 when it has the word.
int error_weight(std::string_view line) {
    const std::string lower = lower_ascii(line);
    int weight = 0;
    for (std::string_view word : {"error", "fail"}) {
        for (size_t at = 0; (at = lower.find(word, at)) != std::string::npos; ++at) {
            // A word starts at the line's start, after a byte that is not part of a word, or at a
            // capital after a letter that is none: "ValueError" counts, "terror" does not. The
            // index found in lower is used on line, so both must have the same length.
            const bool starts =
                at == 0 || !is_word_byte(line[at - 1]) || (is_upper(line[at]) && !is_upper(line[at - 1]));
            if (!starts) continue;
            std::string_view rest = std::string_view(lower).substr(at + word.size());
            // Longer endings stand before those they begin with: if "ure" came before "ures",
            // "failures" would leave an "s" and be thrown out below.
            for (std::string_view ending : {"ures", "ing", "ure", "ed", "s"})
                if (rest.starts_with(ending)) {
                    rest.remove_prefix(ending.size());
                    break;
                }
            // More of the word follows, as in "failover", so it is another word.
            if (!rest.empty() && is_word_byte(rest[0])) continue;
            if (rest.size() > 1 && rest[0] == '.' && is_word_byte(rest[1])) continue;  // a file's name
            // "error: x" and "src/a.c:3: error: x" weigh 2, while "3 tests failed" weighs 1 and
            // the search goes on for something better.
            if (at == 0 || rest.starts_with(':')) return 2;
            weight = 1;
        }
    }
    return weight;
}

// "bash: foo: command not found": the shell or one of the programs that ran speaks.
bool speaks_for_program(std::string_view line, const std::vector<std::string_view>& programs) {
    const std::string_view speaker = line.substr(0, line.find(':'));
    // A line without a colon makes the whole line the speaker, and the length test turns it away,
    // as it does a line that ends at its first colon.
    if (speaker.empty() || speaker.size() + 1 >= line.size() || speaker.find_first_of(" \t") != speaker.npos)
        return false;
    const std::string_view name = file_name(speaker);
    return name == "sh" || name == "bash" || name == "zsh" || name == "dash" || name == "ksh" ||
           contains(programs, name);
}

// "These files are in the way:", above a list at the end; else nothing.
std::string_view line_above_list(std::string_view output) {
    // Blank lines are left out, so each entry has a first and a last character to look at. Leading
    // spaces stay, because the indent is tested below.
    std::vector<std::string_view> lines;
    for (std::string_view line : split(output, '\n'))
        if (!trim(line).empty()) lines.push_back(trim(line, "\r"));
    auto is_indented = [](std::string_view line) { return line[0] == ' ' || line[0] == '\t'; };
    for (size_t i = lines.size(); i-- > 0;) {
        const std::string_view words = trim(lines[i]);
        // The search runs upwards, and a finished sentence below any heading ends it: the output
        // then closes with prose and not with a list.
        if (std::string_view(".!?").contains(words.back())) return {};
        // A heading needs at least two lines below it, and neither it nor the next one may be
        // indented. In "These files need formatting:", "a.c", "b.c" the first line qualifies and
        // loses its colon.
        if (i + 2 < lines.size() && !is_indented(lines[i]) && !is_indented(lines[i + 1]) &&
            words.size() > 1 && words.ends_with(':') && words.find_first_of("(=") == words.npos)
            return words.substr(0, words.size() - 1);
    }
    return {};
}

// The first line of weight 2 wins at once. After that come the last line a program spoke, the
// first that mentions an error, a heading above a list, and the last line that is left. The result
// points into output.
std::string_view telling_line(std::string_view output, const std::vector<std::string_view>& programs) {
    std::string_view spoken, mentioned, last;
    for (std::string_view line : split(output, '\n')) {
        line = trim(line);
        if (line.empty() || line.contains(": *** [")) continue;  // make only says that something failed
        const int weight = error_weight(line);
        if (weight == 2) return line;
        if (weight == 1 && mentioned.empty()) mentioned = line;
        last = line;
        if (speaks_for_program(line, programs)) spoken = line;
    }
    if (!spoken.empty() || !mentioned.empty()) return spoken.empty() ? mentioned : spoken;
    const std::string_view above = line_above_list(output);
    return above.empty() ? last : above;
}

// "make: *** No rule" and "main.c:3: error: no such thing" without what stands before the words.
std::string_view without_labels(std::string_view line) {
    for (size_t at = 0; (at = line.find(": ", at)) != line.npos; ++at) {
        std::string_view label = line.substr(0, at);
        // Without a space rfind() gives npos, and adding 1 wraps it to 0, so the whole label is
        // kept.
        label = label.substr(std::max(label.rfind(' ') + 1, size_t{0}));
        // Cutting at the bracket lets "error[E0308]" count as "error".
        const std::string lower = lower_ascii(label.substr(0, label.find('[')));
        if (lower != "error" && lower != "fatal") continue;
        line = trim(line.substr(at + 2));
        break;
    }
    // Takes off leading labels that hold no blank: "cat: src/a.c: No such file or directory" loses
    // "cat", then "src/a.c". Each round shortens the line, so the loop ends.
    for (size_t end; (end = line.find(": ")) != line.npos && line.find_first_of(" \t") > end;) {
        std::string_view rest = trim(line.substr(end + 2));
        if (rest.starts_with("line ")) {  // of the command, says the shell
            const std::string_view behind =
                rest.substr(std::min(rest.find_first_not_of("0123456789", 5), rest.size()));
            if (behind.starts_with(": ")) rest = behind.substr(2);
        }
        // A single word says too little alone, so "foo: bar" stays whole.
        if (!rest.contains(' ')) break;
        line = rest;
    }
    return line;
}

std::string excerpt(std::string_view text) {
    // The first limit keeps a huge text from being worked through. The second comes last, because
    // the steps between may change the length.
    return cut_end(printable(collapse_white_space(text.substr(0, 4096))), kMostReasonBytes, "…");
}

std::string command_reason(const ToolCall& call, std::string_view output) {
    auto arguments = json::Document::parse(call.arguments_json);
    // Arguments that don't parse give an empty command.
    const std::string command(arguments ? (*arguments)["command"].text() : std::string_view());
    const policy::ShellReading shell = policy::read_shell(command);
    std::vector<std::string_view> programs;
    // Every word counts and not just the first, since a script or a file named as an argument can
    // also stand before the colon. The names may point into the words of shell, which therefore
    // has to outlive them.
    for (const auto& one : shell.commands)
        for (const std::string& word : one.words) programs.push_back(file_name(word));
    return excerpt(without_labels(telling_line(output, programs)));
}

// The file tools' own sentences, shorter.
std::string change_reason(std::string_view text) {
    if (text.starts_with("old_string not found")) return "text not found";
    if (text.starts_with("old_string and new_string are identical")) return "no change";
    constexpr std::string_view kFound = "old_string is not unique (found ";
    if (text.starts_with(kFound)) {
        const std::string_view count = text.substr(kFound.size());
        const size_t digits = std::min(count.find_first_not_of("0123456789"), count.size());
        // "(found 3 times)" gives "text found 3 times"; without a digit the sentence is not
        // shortened here.
        if (digits) return fmt::format("text found {} times", count.substr(0, digits));
    }
    if (text.contains("larger than the 16 MiB limit") || text.contains("larger than the 32 MiB limit"))
        return "file too large";
    // Empty tells failure_reason() to go on with the text itself.
    return {};
}

std::string first_sentence(std::string text) {
    // Cutting the text also ends the loop, as its size is now i. The mark goes too: "Not found.
    // Try again." becomes "Not found", while the point in "3.5" has no space behind it and stays.
    for (size_t i = 0; i + 1 < text.size(); ++i)
        if (std::string_view(".!?").contains(text[i]) && text[i + 1] == ' ') text.resize(i);
    while (text.ends_with('.')) text.pop_back();
    return text;
}

}  // namespace

std::string failure_reason(const ToolCall& call, const ToolResult& result) {
    std::string text = result.display_output.empty() ? result.output : result.display_output;
    if (tools::subject_of(call).kind == CallKind::mcp) return printable(tools::mcp_failure(text));
    if (text.starts_with('{')) {
        auto document = json::Document::parse(text);
        if (!document) return {};
        const json::Value root = document->root(), error = root["error"];
        // This has to come before the error fields are read, since a command's reason is taken
        // from its output.
        if (result.process && root["output_delta"]) return command_reason(call, root["output_delta"].text());
        json::Value message = error["message"];
        // An error may be an object with a message or a plain string; failing both, the message
        // beside it is used.
        if (!message) message = error.is(json::Kind::string) ? error : root["message"];
        const std::string_view code = (error ? error : root["failure"])["code"].text();
        // A message wins over a code. The code is used only when there is no message.
        text = message || code.empty() ? error_notice(message.text()) : code_reason(code);
        // "read_file failed" says nothing that the row doesn't; the error's name does.
        if (auto name = error["details"]["error"].string(); name && text == call.name + " failed")
            text = error_notice(*name);
    }
    std::string line = collapse_white_space(std::string_view(text).substr(0, 4096));
    // The prefixes are tried one after another on what is left, so "edit_file failed: file
    // mutation preparation failed: x" loses both and becomes "x".
    for (const std::string& prefix :
         {call.name + " failed: ", std::string("file mutation preparation failed: "),
          std::string("file mutation target resolution failed: ")})
        if (line.starts_with(prefix)) line.erase(0, prefix.size());
    if (!line.contains(' ')) std::ranges::replace(line, '_', ' ');  // "file_not_found"
    if (std::string words = change_reason(line); !words.empty()) return words;
    return excerpt(first_sentence(std::move(line)));
}

}  // namespace zelk::tui
