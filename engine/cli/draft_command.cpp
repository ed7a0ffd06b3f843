/*
 * Carries out the `pr` and `issue` commands. It collects a snapshot of the repository from git,
 * wraps it in a prompt, and runs that as an ask. Without `--create` the ask's own exit code is the
 * result; with it, the reply is split into title and body by read_draft and handed to gh. What can
 * be refused early, such as bad arguments, a missing repository or a missing gh, is checked before
 * the ask starts. One interrupt guard spans all of this, and its cancel goes to the git and gh
 * calls.
 */
#include "engine/cli/draft_command.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/files/resolve_path.h"
#include "base/git/facts.h"
#include "base/git/run.h"
#include "base/process/child.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/cli/ask/run.h"
#include "engine/cli/console.h"
#include "engine/cli/help.h"

namespace zelk::cli {
namespace {

using std::string, std::string_view;

// Keeps each part of the snapshot on its own lines without doubling a line end that is already
// there.
string with_line_end(string text) {
    if (!text.ends_with('\n')) text += '\n';
    return text;
}

// What git says; empty when it can't, or has nothing to say.
string ask_git(const string& folder, std::vector<string> words, const Cancel& cancel) {
    auto command = git::closed_git(folder, std::move(words), cancel);
    if (!command) return {};
    const auto done = run(*std::move(command), {.deadline = Deadline::in_ms(10'000)}, cancel);
    // The trimming takes off git's line end, which lets draft compare an answer with "true"
    // exactly.
    return done && done->end.ok() ? string(trim(done->out)) : string();
}

// What stands below "File: " counts as nobody's wish: whoever made a commit named it.
string snapshot_of(const string& folder, const Cancel& cancel) {
    // An empty diff is ordinary, so it becomes "none", while status and log are expected to say
    // something and become "unavailable".
    auto or_else = [](string text, string_view missing) { return text.empty() ? string(missing) : text; };
    string branch = git::current_branch(folder).value_or("");
    // A detached head has no branch to name, so it is shown as "unavailable" too.
    if (branch.starts_with("detached:")) branch.clear();
    return fmt::format(
        "File: git snapshot\nBranch: {}\n\nStatus:\n{}\nRecent commits:\n{}\nStaged diff stat:\n{}\n"
        "Unstaged diff stat:\n{}",
        or_else(std::move(branch), "unavailable"),
        with_line_end(or_else(ask_git(folder, {"status", "--short", "--branch"}, cancel), "unavailable")),
        with_line_end(or_else(ask_git(folder, {"log", "--oneline", "-5"}, cancel), "unavailable")),
        with_line_end(or_else(ask_git(folder, {"diff", "--stat", "--cached"}, cancel), "none")),
        with_line_end(or_else(ask_git(folder, {"diff", "--stat"}, cancel), "none")));
}

string prompt_for(bool pr, string_view context, const string& snapshot) {
    // Trimmed first, so that a context of blanks alone adds no sentence to the prompt.
    context = trim(context);
    // The shape asked for here, a title line and then a body, is what read_draft takes apart. A
    // change to one needs a look at the other.
    return fmt::format(
        "Draft a GitHub {}. Reply in the same natural language as the current session.{} Use this prepared "
        "git snapshot first and avoid shell commands unless they are truly necessary:\n\n{}\n\nIf you need "
        "more context, {}. Return only: a plain-text title line without Markdown, a blank line, then a "
        "GitHub-flavored Markdown body with sections {}. Do not create the {} with gh or publish anything "
        "unless I explicitly ask you to.",
        pr ? "pull request for the current branch" : "issue from the current context",
        context.empty() ? string() : fmt::format(" Additional context: {}.", context), snapshot,
        pr ? "read relevant files" : "inspect relevant files, errors, or logs",
        pr ? "'## Summary' and '## Testing'"
           : "'## Summary', '## Steps to Reproduce', '## Expected', and '## Actual'",
        pr ? "PR" : "issue");
}

// Returns 0 once gh has created the item and 1 when it has not; an error comes back only when the
// output can't be written.
Result<int> publish(bool pr, const string& folder, const Draft& draft, const Cancel& cancel) {
    // Title and body are each one argument of their own, so quotes and line ends in them need no
    // escaping.
    const auto done =
        run({.argv = {"gh", pr ? "pr" : "issue", "create", "--title", draft.title, "--body", draft.body},
             .cwd = folder},
            {}, cancel);
    const bool created = done && done->end.ok();
    // On success the words come from gh's output, on failure from its error stream; if gh never
    // ran, there are none.
    const string said = done ? printable(trim(created ? done->out : done->err), Keep::lines) : "";
    if (created) {
        TRY(write_out((said.empty() ? "created successfully" : said) + "\n"));
        return 0;
    }
    // What was paid for isn't lost.
    TRY(write_out(printable(draft.title + "\n\n" + draft.body, Keep::lines_and_tabs) + "\n"));
    // After an interrupt the draft is still printed, but gh's failure is not reported, as the user
    // caused it.
    if (cancel.requested()) return 1;
    TRY(write_err(
        fmt::format("zelk {}: {}\n", pr ? "pr" : "issue", said.empty() ? "gh command failed" : said)));
    return 1;
}

bool has_gh(const Cancel& cancel) {
    const auto asked = run({.argv = {"gh", "--version"}}, {.deadline = Deadline::in_ms(10'000)}, cancel);
    // Only a program that can't be found counts as missing. A gh that is slow or fails here still
    // counts as present, and publish will then show what it says.
    return asked || asked.error() != "FileNotFound";
}

Result<int> draft(const Invocation& invocation, bool pr) {
    const string_view name = pr ? "pr" : "issue";
    // A copy, because the invocation is const and `--create` has to be taken out.
    Texts words = invocation.words;
    // Words after "--" are prompt text: `zelk pr -- --create` publishes nothing. Without a "--"
    // the search runs to the end.
    const auto flags_end = std::ranges::find(words, "--");
    const auto create = std::find(words.begin(), flags_end, "--create");
    const bool publishes = create != flags_end;
    if (publishes) words.erase(create);
    auto options = read_ask_arguments(invocation.command, words);
    if (!options) {
        TRY(write_err(
            fmt::format("zelk {}: {}\n{}", name, options.error().text, usage_line(invocation.command))));
        return 2;
    }
    const auto guard = TRY(InterruptGuard::install());
    const string folder = TRY(current_folder());
    // An issue can be drafted outside a repository; its snapshot then says "unavailable". Git
    // answers "false" inside a .git folder, so the text is compared, not just the exit status.
    const bool can_draft =
        !pr || ask_git(folder, {"rev-parse", "--is-inside-work-tree"}, guard->cancel()) == "true";
    // Must come before the test of can_draft: an interrupted git gives an empty answer, which
    // would read as "not a repository".
    if (guard->interrupted()) guard->end_interrupted();
    if (!can_draft) {
        TRY(write_err("zelk pr: requires running inside a git repository\n"));
        return 1;
    }
    if (publishes && !has_gh(guard->cancel())) {
        TRY(write_err(fmt::format("zelk {}: gh is not installed\n", name)));
        return 1;
    }
    // The prompt begins with what every draft is told.
    options->title = pr ? "Pull request draft" : "Issue draft";
    // Reads the user's own words for the title, so it has to run before the prompt is replaced
    // below.
    if (const string about = collapse_white_space(options->prompt); !about.empty())
        options->title += ": " + cut_end(about, 60, "…");
    options->prompt = prompt_for(pr, options->prompt, snapshot_of(folder, guard->cancel()));
    if (publishes) options->mode = AskMode::json;  // it is read, not shown
    const auto result = carry_out(*options, invocation.flags, *guard);
    if (guard->interrupted()) guard->end_interrupted();
    // These go to the caller without a message; report_failure gives them exit statuses of their
    // own.
    for (string_view lost : {"OutputReaderGone", "TerminalHungUp", "TerminalInputClosed"})
        if (!result && result.error() == lost) return std::unexpected(result.error());
    // A nonzero exit code is reported here only when publishing; otherwise it is returned as it is
    // further down.
    if (!result || (publishes && result->exit_code != 0)) {
        const string why = !result                 ? ask_error_text(result.error())
                           : result->error.empty() ? string("the draft was not finished")
                                                   : result->error;
        TRY(write_err(fmt::format("zelk {}: {}\n", name, printable(why))));
        return result ? result->exit_code : 1;
    }
    if (!publishes) return result->exit_code;
    const auto drafted = read_draft(result->final_output);
    if (drafted) {
        const int status = TRY(publish(pr, folder, *drafted, guard->cancel()));
        if (guard->interrupted()) guard->end_interrupted();
        return status;
    }
    TRY(write_err(
        fmt::format("zelk {}: failed to parse drafted {} title/body\n", name, pr ? "PR" : "issue")));
    return 1;
}

}  // namespace

// Gives nothing when the trimmed reply is a single line, or when no title is left after its marks
// are removed.
std::optional<Draft> read_draft(string_view reply) {
    constexpr string_view kBlanks = " \t\r";
    reply = trim(reply);
    const size_t end = reply.find('\n');
    if (end == reply.npos) return std::nullopt;
    string_view title = trim(reply.substr(0, end));
    // A title made only of '#' gives npos, which is brought down to its length.
    const size_t marks = std::min(title.find_first_not_of('#'), title.size());
    // One to six '#' before a blank or the end are a Markdown heading. "## Mend it" has 2 and
    // becomes "Mend it", while "#7 fails" and seven marks in a row stay as they are.
    if (marks >= 1 && marks <= 6 && (marks == title.size() || title[marks] == ' ' || title[marks] == '\t'))
        title = trim(title.substr(marks), kBlanks);
    // Bold is removed only if the first closing pair is also the end. In "**a** and **b**" that
    // pair is at 3, not at 15 - 2 = 13, so the title stays whole. The size of 5 asks for at least
    // one character between the pairs.
    if (title.size() >= 5 && title.starts_with("**") && title.find("**", 2) == title.size() - 2)
        title = trim(title.substr(2, title.size() - 4), kBlanks);
    if (title.empty()) return std::nullopt;
    return Draft{string(title), string(trim(reply.substr(end)))};
}

Result<int> run_pr(const Invocation& invocation) { return draft(invocation, true); }
Result<int> run_issue(const Invocation& invocation) { return draft(invocation, false); }

}  // namespace zelk::cli
