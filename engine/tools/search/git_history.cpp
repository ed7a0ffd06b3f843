/*
 * Answers who changed a file or folder by running git, with "log" for commits or "blame" when a
 * first line is given. prepare_history checks the arguments and declares what will be shown.
 * run_history then builds the command through history_words and history_command, runs it under
 * limits of time and output, and turns each way it can end into a message. Git's output is shown
 * only after a complete and successful run.
 */
#include <fmt/format.h>

#include <algorithm>

#include "base/files/file.h"
#include "base/files/path.h"
#include "base/git/run.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/tools/arguments.h"
#include "engine/tools/paths.h"
#include "engine/tools/search/search_tools.h"

namespace zelk::tools {
namespace {

constexpr std::string_view kGitHistory = "git_history";
// Each pair is the number used when no limit is given and the most that a limit can ask for.
constexpr int64_t kCommits = 20, kMostCommits = 200, kBlamed = 40, kMostBlamed = 400;
constexpr std::chrono::seconds kLongestGit{20};
constexpr size_t kGitLineBytes = 240;

struct HistoryRequest {
    ToolPath path;
    std::optional<int64_t> start_line, limit;  // a first line: who last changed the lines from there
};

// git_history: BEFORE path AFTER
ToolOutput history_failure(std::string_view before, std::string_view shown, std::string_view after) {
    DualText text;
    ((text += "git_history: ") += before).quote(shown) += after;
    return failure(std::move(text));
}

// Turns the errors of history_command into messages. Whatever has no case of its own, "UnsafeGit"
// among them, ends in the last one.
ToolOutput no_repository(const Error& error, std::string_view shown) {
    if (error == "GitMissing") return failure("git_history: git is not installed in a standard location.");
    if (error == "GitTooOld") return failure("git_history: the installed git is too old.");
    if (error == "Timeout") return failure("git_history: git did not answer in time.");
    if (error == "Cancelled") return failure("git_history was cancelled");
    if (error == "NotRepository") return history_failure("", shown, " is not in a git repository.");
    return failure(
        "git_history: this repository's git config cannot be read safely. Use git in the shell instead.");
}

// A start_line of 10 without a limit gives "-L 10,+40". A limit of 900 is lowered to 400 lines for
// blame, or to 200 commits for log.
std::vector<std::string> history_words(const HistoryRequest& request, bool of_folder, std::string operand) {
    std::vector<std::string> words;
    if (request.start_line) {
        const int64_t count = std::min(request.limit.value_or(kBlamed), kMostBlamed);
        words = {"blame", "--date=short", "-L", fmt::format("{},+{}", *request.start_line, count)};
    } else {
        const int64_t count = std::min(request.limit.value_or(kCommits), kMostCommits);
        words = {"log", "--date=short", "--format=%h %ad %an: %s", fmt::format("--max-count={}", count)};
        // Git follows renames for a single file only, so a folder goes without this option.
        if (!of_folder) words.emplace_back("--follow");
    }
    // After "--" git reads the operand as a path, even if it begins with a dash or is also the
    // name of a branch.
    words.insert(words.end(), {"--", std::move(operand)});
    return words;
}

// Where git runs, and what about. Another project's history isn't this one's, whatever `.git` says.
Result<Command> history_command(const std::string& folder, std::vector<std::string> words,
                                const Cancel& cancel) {
    const git::KnownRepository known = TRY(git::know_repository(folder, cancel));
    // The repository must be the folder's own and not moved, or git is not started for the history
    // at all.
    if (!known.is_own || known.is_moved) return fail("UnsafeGit");
    Command command = TRY(git::closed_git(folder, std::move(words), cancel));
    // Makes git take the path literally. Otherwise a file named "*.c" would be read as a pattern
    // and bring in the history of others.
    command.environment->emplace_back("GIT_LITERAL_PATHSPECS=1");
    return command;
}

Result<ToolOutput> run_history(const HistoryRequest& request, const ToolContext& context) {
    if (!request.path.real) return request.path.real.error();
    const std::string& path = *request.path.real;
    const std::string shown = shown_path(context.workspace_root, path);
    const bool of_folder = is_folder(path);
    // Refused here because git can blame only files, and its own failure would be explained with
    // the wrong reason further down.
    if (of_folder && request.start_line)
        return history_failure("", shown, " is a folder. start_line needs a file.");
    // A folder is asked about from inside, as ".". A file such as /w/src/a.c is asked about from
    // /w/src, as "a.c".
    auto command = history_command(
        of_folder ? path : std::string(parent_path(path)),
        history_words(request, of_folder, of_folder ? "." : std::string(file_name(path))), *context.cancel);
    if (!command) return no_repository(command.error(), shown);

    // Output is limited to 1 MiB. The deadline covers this run alone, not the look at the
    // repository before it.
    const auto git = run(*std::move(command),
                         {.deadline = Deadline::in(kLongestGit), .out_bytes = 1 << 20, .stop_at_limit = true},
                         *context.cancel);
    if (!git) return failure(fmt::format("git_history: git could not run ({}).", git.error().name));
    using Stop = RunResult::Stop;
    // The reasons for stopping come before the exit status, so that a run cut short is not
    // reported as a refusal by git.
    if (git->stop == Stop::cancelled) return failure("git_history was cancelled");
    if (git->stop == Stop::timeout)
        return history_failure(fmt::format("git took longer than {} seconds on ", kLongestGit.count()), shown,
                               ". Try a smaller limit or one file.");
    // Partial output is dropped rather than shown, since it would look like the whole history.
    if (git->stop == Stop::output_limit || git->out_cut)
        return history_failure("too much output for ", shown, ". Pass a smaller limit.");
    // Git ended in some other way than by exiting, so there is no exit status to explain below.
    if (git->end.kind != ChildEnd::Kind::exited)
        return failure("git_history: git could not run (terminated).");
    // An exit status alone does not say what was wrong, so the message names the likely causes for
    // the kind of request.
    if (!git->end.ok() && request.start_line)
        return history_failure("git cannot blame ", shown,
                               ". It may not be committed yet, or start_line may be past its end.");
    if (!git->end.ok())
        return history_failure("git has no history for ", shown, ". The repository may have no commits yet.");

    if (git->out.empty()) return answer("[git] no commits touched " + escape_markup(shown) + "\n");
    std::string text =
        fmt::format("[git] {} {}\n", request.start_line ? "blame of" : "commits to", escape_markup(shown));
    std::string_view lines = git->out;
    // Without this the final newline would give an empty last line after the split.
    if (lines.ends_with('\n')) lines.remove_suffix(1);
    for (std::string_view line : split(lines, '\n')) text += capped_line(line, kGitLineBytes) + "\n";
    return answer(std::move(text));
}

Result<Prepared> prepare_history(const ToolCall& call, const ToolContext& context) {
    Arguments arguments(kGitHistory, call.arguments_json);
    std::string path = arguments.optional_text("path").value_or(".");
    HistoryRequest request;
    // Both numbers follow the same rule: absent is fine and leaves the optional empty, below 1 is
    // refused. The upper limits are applied later, in history_words.
    for (auto [field, number] : {std::pair("start_line", &request.start_line), {"limit", &request.limit}}) {
        *number = arguments.optional_integer(field);
        if (*number && **number < 1) arguments.refuse_field(field, "must be at least 1");
    }
    if (arguments.refusal()) return *arguments.refusal();
    request.path = find_tool_path(context.workspace_root, kGitHistory, std::move(path));
    // Blame prints lines of the file, so it is declared as showing contents. A list of commits is
    // declared as showing names.
    policy::Action action = look_action(call, context.workspace_root, {request.path},
                                        request.start_line ? Shows::contents : Shows::names);
    // The request is moved only now, after look_action has used its path.
    return make_run(std::move(action), [request = std::move(request)](const ToolContext& now) {
        return run_history(request, now);
    });
}

}  // namespace

// The defaults of 20 and 40 in the schema repeat kCommits and kBlamed and must change with them.
Tool git_history_tool() {
    return {
        .definition = {.name = std::string(kGitHistory),
                       .description =
                           "Show the commits that touched a file or folder, or who last changed given lines "
                           "(blame).",
                       .parameters =
                           R"({"type":"object","properties":{"path":{"type":"string","description":)"
                           R"("File or folder in the workspace. Defaults to the workspace."},)"
                           R"("start_line":{"type":"integer","description":)"
                           R"("Blame a file from this line instead of listing commits."},"limit":)"
                           R"({"type":"integer","description":)"
                           R"("Commits (default 20), or lines to blame (default 40)."}},)"
                           R"("additionalProperties":false})"},
        .verb_now = "Reading history of",
        .verb_done = "Read history of",
        .subject = "path",
        .noun = "workspace",
        .group = Tool::Group::read_only,
        .prepare = prepare_history};
}

}  // namespace zelk::tools
