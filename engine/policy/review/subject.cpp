/*
 * Turns an action into the text a reviewer reads, or into nothing when that text would be
 * incomplete or longer than 128 KiB. describe_subject picks a describing function by the kind of
 * detail; that function feeds named elements to a Description, which escapes them into the shown
 * text and keeps raw copies of some. The first thing that can't be shown latches a flag, which
 * describe_subject checks at the end, so the functions in between needn't report failure. Actions
 * carried in `more` go through the same function recursively and are nested in the outer text.
 */
#include "engine/policy/review/subject.h"

#include <fmt/format.h>

#include "base/contains.h"
#include "base/files/file.h"
#include "base/git/facts.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "base/text/redaction/secrets.h"

namespace zelk::policy {
namespace {

using Kind = ReviewSubject::Kind;

// 131072 bytes. It bounds a single text, a diff while it is being built, a file that is read, and
// the finished whole.
constexpr size_t kMostOfAction = 128 << 10;

// Collects the elements, and what stands in them.
class Description {
public:
    explicit Description(ReviewSubject& subject) : subject_(subject) {}

    // What the model chose, or what says what will happen.
    void add(std::string_view name, std::string_view text) {
        if (text.empty()) return;
        note(name, text);
        subject_.texts.emplace_back(text);
    }
    // What others wrote about it or into it.
    void evidence(std::string_view name, std::string_view text) {
        if (text.empty()) return;
        note(name, text);
        subject_.untrusted.emplace_back(text);
    }
    // What is only said of it.
    void note(std::string_view name, std::string_view text) {
        if (text.empty() || !fits_) return;
        // The raw length is tested first so that a huge text is never escaped; the total is tested
        // again below because escaping makes it longer: one `&` becomes five bytes.
        fits_ = text.size() <= kMostOfAction;
        if (!fits_) return;
        subject_.shown += fmt::format("<{0}>{1}</{0}>\n", name, escape_for_review(text));
        fits_ = subject_.shown.size() <= kMostOfAction;
    }
    // This is final: note returns early once the flag is false, so no later element can set it
    // back.
    void cannot_show() { fits_ = false; }
    bool fits() const { return fits_; }

private:
    ReviewSubject& subject_;
    bool fits_ = true;
};

// The branch that a push takes along unless it names another one; empty for any other command.
std::string pushed_branch(const CommandAction& run) {
    if (!run.command.is_plain()) return {};
    const Texts& words = run.command.reading().commands.at(0).words;
    // Only the second word is compared, so `git push origin` gets a branch and `git -C dir push`
    // gets none. A branch that can't be read becomes "unknown", because an empty text would leave
    // the element out.
    if (words.size() < 2 || program_name(words[0]) != "git" || words[1] != "push") return {};
    return git::current_branch(run.cwd).value_or("unknown");
}

void describe(const TypedInput& typed, Description& about) {
    about.add("chars", typed.text);
    about.note("receiver_session_id", typed.terminal);
    about.add("receiver_launch_command", typed.command);
    about.note("receiver_cwd", typed.cwd);
    about.evidence("receiver_screen_untrusted", typed.screen);
}

void add_difference(const std::vector<DiffLine>& lines, Description& about) {
    std::string diff;
    // Lines are missing there only of changes that are too long to show in any case.
    for (const DiffLine& line : lines) {
        using Line = DiffLine::Kind;
        if (!diff.empty()) diff += '\n';
        diff += line.kind == Line::addition ? '+' : line.kind == Line::deletion ? '-' : ' ';
        // What the file held may be secret, and needn't be known to judge what it will hold.
        diff += line.kind == Line::addition ? line.text : redact_secrets(line.text);
        // Tested on each round, so a long change stops here instead of being built up whole first.
        if (diff.size() > kMostOfAction) return about.cannot_show();
    }
    about.add("diff", diff);
}

void describe(const FileMutation& change, Description& about) {
    about.add("path", change.path);
    about.note("change", change.unchanged   ? "writes what the file already holds"
                         : !change.preimage ? "makes a new file"
                         : change.edit      ? "edits the file"
                                            : "replaces the file");
    if (!change.preview || !change.preview->review_lines) return about.cannot_show();
    add_difference(*change.preview->review_lines, about);
}

// What the command will do stands there, and nobody has looked at it yet.
void describe(const UnseenChange& one, Description& about) {
    about.add("decided_by_changed_file", one.path);
    if (one.change && one.change->review_lines) return add_difference(*one.change->review_lines, about);
    auto text = read_file(one.path, kMostOfAction);  // of an earlier run: as it is now
    // A missing file isn't a failure: its content becomes empty, add skips it, and only the path
    // is shown. Any other error refuses the whole action.
    if (!text && text.error() != "FileNotFound") return about.cannot_show();
    about.add("content", text.value_or(""));
}

void describe(const CommandAction& run, Description& about) {
    about.add("command", run.command);
    about.note("cwd", run.cwd);
    about.note("shell", run.shell_path);
    about.note("every", run.every);
    about.note("stop_conditions", run.until);
    about.note("proven_current_branch", pushed_branch(run));
    for (const UnseenChange& one : run.unseen) describe(one, about);
    using Place = CommandAction::Placement;
    if (run.placement != Place::local)
        about.note("runs_in", run.placement == Place::remote ? "a remote sandbox" : "an isolated sandbox");
}

void describe_call(const Action& action, const ToolDefinition* tool, Description& about) {
    about.add("tool", action.tool);
    if (auto* mcp = std::get_if<McpIdentity>(&action.detail)) about.note("server", mcp->server);
    about.add("arguments_json", action.arguments_json);
    for (const std::string& target : action.targets)
        if (target != action.tool) about.note("reaches", target);
    // describe_subject passes the same definition to every nested action, so the name has to match
    // before its description and schema are shown with this call.
    if (!tool || tool->name != action.tool) return;
    about.evidence("description_untrusted", tool->description);
    about.note("schema_json", tool->parameters);
}

}  // namespace

std::string_view subject_word(ReviewSubject::Kind kind) {
    static constexpr auto kWords = enum_words<Kind>({{Kind::command, "command"},
                                                     {Kind::shell_input, "shell_input"},
                                                     {Kind::file_mutation, "file_mutation"},
                                                     {Kind::tool, "tool"}});
    return kWords[kind];
}

std::string escape_for_review(std::string_view text) {
    // printable comes first so that whatever it writes is escaped too.
    const std::string visible = printable(text, Keep::lines_and_tabs);
    std::string out;
    out.reserve(visible.size() + visible.size() / 16);
    size_t copied = 0;
    for (size_t i = 0; i < visible.size(); ++i) {
        const char c = visible[i];
        if (c != '&' && c != '<' && c != '>') continue;
        // Copies the stretch since the last special character, then its entity: for `a<b` that's
        // `a` and `&lt;` here, and `b` after the loop.
        out.append(visible, copied, i - copied).append(c == '&' ? "&amp;" : c == '<' ? "&lt;" : "&gt;");
        copied = i + 1;
    }
    out.append(visible, copied);
    return out;
}

std::optional<ReviewSubject> describe_subject(const Action& action, const ToolDefinition* tool) {
    // These defaults suit a tool call; a file change or typed input changes the kind only, so its
    // log line stays the arguments JSON.
    ReviewSubject subject{.kind = Kind::tool, .line = action.arguments_json};
    Description about(subject);
    if (auto* run = std::get_if<CommandAction>(&action.detail)) {
        subject.kind = Kind::command;
        subject.line = run->command;
        describe(*run, about);
    } else if (auto* change = std::get_if<FileMutation>(&action.detail)) {
        subject.kind = Kind::file_mutation;
        describe(*change, about);
    } else if (auto* typed = std::get_if<TypedInput>(&action.detail)) {
        subject.kind = Kind::shell_input;
        describe(*typed, about);
    } else {
        describe_call(action, tool, about);
    }
    for (const Action& other : action.more) {
        auto part = describe_subject(other, tool);
        if (!part) return {};
        // The part is already escaped, and doing it again would break up its elements. Its own log
        // line is dropped.
        subject.shown +=
            fmt::format("<also kind=\"{}\">\n{}</also>\n", subject_word(part->kind), part->shown);
        std::ranges::move(part->texts, std::back_inserter(subject.texts));
        std::ranges::move(part->untrusted, std::back_inserter(subject.untrusted));
    }
    // Parts were appended without going through Description, so the total is measured again: two
    // of 70 KiB pass singly, but together exceed the limit.
    if (!about.fits() || subject.shown.size() > kMostOfAction) return {};
    return subject;
}

}  // namespace zelk::policy
