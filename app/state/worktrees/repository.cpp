/*
 * Puts the worktree code's questions to git and turns the answers into values, or into errors with
 * a sentence for people. A question goes from command_of, which picks the closed git or the
 * person's own, through run_worktree_git, which bounds its time and output, to a wrapper that
 * makes a failed exit an error, and then to the function that parses the text. run_to_the_end is a
 * separate way for commands that must not stop half way. Nothing is kept between calls, so an
 * answer can be out of date once the folder changes.
 */
#include "app/state/worktrees/repository.h"

#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "app/state/projects.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/file_kind.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/git/config.h"
#include "base/git/repository.h"
#include "base/git/run.h"
#include "base/git/stamped_index.h"
#include "base/git/status.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/line_diff.h"
#include "base/text/number.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

// Holds for callers that aren't a person. A person's call runs until the caller's own deadline.
constexpr std::chrono::seconds kLongestQuestion{30};
// 256 MiB and 16 MiB. Going over the first is an error, while a cut second is let through, as it
// only feeds a message.
constexpr size_t kMostOutput = 256 << 20, kMostSaid = 16 << 20;  // a hook says last what is wrong

// For a git that couldn't be started or waited for, not for one that ran and refused. "Cancelled"
// keeps its bare name, which callers compare. An error that already has a text, such as
// FolderGone, passes with that text.
std::unexpected<Error> cant_run(const Error& error) {
    if (error == "Cancelled") return fail("Cancelled");
    if (error == "GitMissing" || error == "FileNotFound")
        return fail("GitMissing", translate("Git isn't installed."));
    if (error == "NotRepository") return fail(error.name, translate(words_of(WorktreeBlock::not_repository)));
    return fail(error.name, error.text.empty() ? "Git error: " + error_notice(error.name) : error.text);
}

Result<Command> command_of(const GitCaller& caller, const std::string& folder, GitWords words) {
    if (!caller.is_person) return git::closed_git(folder, std::move(words), caller.cancel);
    // A folder that is gone has to be told apart from a git that is gone: a failed start in it
    // could come back as FileNotFound, which cant_run reads as git not being installed.
    struct stat status{};
    if (::stat(folder.c_str(), &status) != 0)
        return fail("FolderGone", "Git error: " + error_notice(error_from_errno(errno).name));
    // In front, because -c is an option of git itself and must stand before the subcommand. With
    // it, paths with letters outside ASCII come as they are and not as quoted octal codes.
    words.insert(words.begin(), {"-c", "core.quotepath=false"});
    // The editor set below is the command `true`, which ends at once with success. A merge that
    // would open an editor takes its prepared message and doesn't wait for someone to type.
    Command command = git::persons_git(folder, std::move(words));
    // The first of two counts.
    command.environment->insert(command.environment->begin(), "GIT_EDITOR=true");
    return command;
}

// Makes an exit other than 0 an error, also the -1 of a signal. It is kept apart from
// run_worktree_git because for some questions the exit code is the answer.
Result<GitOutput> checked(Result<GitOutput> output) {
    if (output && output->code != 0) return git_failure(*output);
    return output;
}

}  // namespace

// A git that ran and failed is no error here: the code is handed on for the caller to judge, as
// ref_exists and is_ancestor do. Errors are for a git that didn't start, was stopped or said too
// much.
Result<GitOutput> run_worktree_git(const GitCaller& caller, const std::string& folder, GitWords words,
                                   std::string_view input) {
    auto command = command_of(caller, folder, std::move(words));
    if (!command) return cant_run(command.error());
    // A deadline set by a caller that isn't a person is not looked at.
    const Deadline end = caller.is_person ? caller.deadline : Deadline::in(kLongestQuestion);
    auto result =
        run(*std::move(command), {.deadline = end, .out_bytes = kMostOutput, .err_bytes = kMostSaid},
            caller.cancel, input);
    if (!result) return cant_run(result.error());
    if (result->stop == RunResult::Stop::cancelled) return fail("Cancelled");
    if (result->stop == RunResult::Stop::timeout) return cant_run({"Timeout", {}});
    // A list cut in the middle would pass for a whole one, and changed files past the cut would go
    // unreported.
    if (result->out_cut) return fail("TooLarge", "Git gave an unexpected answer.");
    return GitOutput{std::move(result->out), std::move(result->err),
                     result->end.kind == ChildEnd::Kind::exited ? result->end.value : -1};
}

// The caller's deadline isn't used here. A cancel ends the waiting and not git, so an error after
// the start doesn't tell whether git has finished or what it has changed.
Result<GitOutput> run_to_the_end(const GitCaller& caller, const std::string& folder, GitWords words) {
    auto command = command_of(caller, folder, std::move(words));
    if (!command) return cant_run(command.error());
    // A file of no name takes what it says: a pipe would end it with us.
    const Fd said(::memfd_create("git", MFD_CLOEXEC));
    if (!said) return cant_run(error_from_errno(errno));
    command->out = command->err = Command::Stream::null;
    command->at_exit = AtExit::leave;
    // Both streams are one open file with one offset, so what git and its hooks say stays in the
    // order it was written. That offset is at the end afterwards, which is why it is set back
    // before reading.
    command->extra_fds = {{said.get(), STDOUT_FILENO}, {said.get(), STDERR_FILENO}};
    auto child = Child::start(*command);
    if (!child) return cant_run(child.error());
    auto end = child->wait({}, caller.cancel);
    if (!end) return cant_run(end.error());
    ::lseek(said.get(), 0, SEEK_SET);
    // All that was said goes into err, where git_failure_message looks first. If it can't be read,
    // the text is empty but the exit code still counts.
    return GitOutput{{},
                     read_all(said.get(), kMostSaid).value_or(""),
                     end->kind == ChildEnd::Kind::exited ? end->value : -1};
}

Result<std::string> worktree_git_stdout(const GitCaller& caller, const std::string& folder, GitWords words,
                                        std::string_view input) {
    auto output = checked(run_worktree_git(caller, folder, std::move(words), input));
    if (!output) return std::unexpected(std::move(output).error());
    return std::move(output->out);
}

// For answers of one line. Only line ends are taken off, so a path that ends with a space stays
// whole.
Result<std::string> worktree_git_text(const GitCaller& caller, const std::string& folder, GitWords words) {
    std::string text = TRY(worktree_git_stdout(caller, folder, std::move(words)));
    while (text.ends_with('\n') || text.ends_with('\r')) text.pop_back();
    return text;
}

std::string git_failure_message(const GitOutput& output, std::string_view otherwise) {
    constexpr size_t kMostLines = 10, kLongestLine = 300;
    // Some failures are told on stdout alone, so that is used where stderr is blank.
    const std::string all = to_valid_utf8(trim(output.err).empty() ? output.out : output.err);
    if (all.contains("git config --global user.email"))  // the way out, which stands above its "fatal:"
        return translate(
            "Git doesn't know who you are yet. Set a name and an address with git config --global user.name "
            "and user.email.");
    // Git explains it, in any language, where the file is there, and not where it can't be made.
    constexpr std::string_view kLock = "index.lock";
    if (const size_t lock = all.find(kLock); lock != all.npos && all.find("\n\n", lock) != all.npos) {
        // From "fatal: Unable to create '/p/.git/index.lock': File exists." this takes
        // "/p/.git/index.lock": the first slash on that line up to the end of the file's name.
        // Without a slash before it, min falls back to the bare name.
        const size_t path = std::min(all.find('/', all.rfind('\n', lock) + 1), lock);
        return translate(
            "Another Git is at work in this folder. Try again in a moment. If there is none, remove {file}.",
            {{"file", all.substr(path, lock + kLock.size() - path)}});
    }
    std::vector<std::string> lines;
    bool is_gits = false, is_list = false;
    for (std::string_view line : split_lines(all)) {
        const bool is_item = line.starts_with('\t');
        line = trim(line);
        if (line.empty()) continue;
        // The first such line drops what was said before it, such as progress. Later ones keep
        // their mark and are added like other lines.
        if (!is_gits && (line.starts_with("fatal:") || line.starts_with("error:"))) {
            is_gits = true;
            lines.clear();
            for (std::string_view mark : {"fatal: ", "error: "})
                while (line.starts_with(mark)) line.remove_prefix(mark.size());
        }
        if (is_item && is_list)  // "…would be overwritten by merge:", and a file on each line
            lines.back().append(lines.back().ends_with(':') ? " " : ", ").append(line);
        else
            lines.emplace_back(line);
        // An item leaves the list open, and another line opens or closes it by whether it ends
        // with a colon. So "by merge:" with the items a.txt and b.txt becomes "by merge: a.txt,
        // b.txt", one line of the ten.
        is_list = is_item ? is_list : line.ends_with(':');
    }
    if (lines.empty()) return std::string(otherwise);
    // A hook says at its end what is wrong, git at its beginning.
    const size_t over = lines.size() - std::min(lines.size(), kMostLines);
    // With 14 lines, over is 4: git's text loses its last four, a hook's its first four. With ten
    // or fewer, over is 0 and nothing is erased.
    const auto first_over = is_gits ? lines.end() - static_cast<ptrdiff_t>(over) : lines.begin();
    lines.erase(first_over, first_over + static_cast<ptrdiff_t>(over));
    // A joined list of files counts as one line however long it is, so each line has its own bound
    // too.
    for (std::string& line : lines) line = cut_end(line, kLongestLine, "…");
    return join(lines, "\n");
}

std::unexpected<Error> git_failure(const GitOutput& output) {
    return fail("GitRefused", git_failure_message(output));
}

// Output of -z ends with a NUL, which would leave an empty part at the end.
std::vector<std::string> split_nul_list(std::string_view text) {
    std::vector<std::string> parts;
    for (std::string_view part : split(text, '\0'))
        if (!part.empty()) parts.emplace_back(part);
    return parts;
}

// A detached HEAD is answered with just "HEAD", which lacks the prefix and gives an empty name. A
// failed call gives the same, so empty doesn't prove that HEAD is detached.
std::string current_branch(const GitCaller& caller, const std::string& folder) {
    // `symbolic-ref` could write, which is why only a person's git knows it.
    auto name = worktree_git_text(caller, folder, {"rev-parse", "--symbolic-full-name", "HEAD"});
    constexpr std::string_view kBranches = "refs/heads/";
    return name && name->starts_with(kBranches) ? name->substr(kBranches.size()) : "";
}

// Git is asked because in a linked worktree .git is a file, and things such as MERGE_HEAD lie in
// the main repository's folder. A relative answer counts from the folder git ran in.
Result<std::string> path_in_git(const GitCaller& caller, const std::string& folder, const std::string& name) {
    std::string path = TRY(worktree_git_text(caller, folder, {"rev-parse", "--git-path", name}));
    return path.starts_with('/') ? path : join_path(folder, path);
}

Result<bool> git_path_exists(const GitCaller& caller, const std::string& folder, const std::string& name) {
    const std::string path = TRY(path_in_git(caller, folder, name));
    return exists(path);
}

Result<bool> ref_exists(const GitCaller& caller, const std::string& folder, const std::string& ref) {
    const GitOutput output = TRY(run_worktree_git(caller, folder, {"rev-parse", "--verify", "--quiet", ref}));
    return output.code == 0;
}

Result<bool> is_ancestor(const GitCaller& caller, const std::string& folder, const std::string& old,
                         const std::string& young) {
    const GitOutput output =
        TRY(run_worktree_git(caller, folder, {"merge-base", "--is-ancestor", old, young}));
    // 0 is yes and 1 is no. Another code, such as that for an unknown commit, must not pass for a
    // no. A commit is its own ancestor, so two equal ones give yes.
    if (output.code != 0 && output.code != 1) return git_failure(output);
    return output.code == 0;
}

// The revisions are those of rev-list: {"feature", "^main"} counts what feature has and main
// lacks.
Result<uint64_t> count_commits(const GitCaller& caller, const std::string& folder, GitWords revisions) {
    revisions.insert(revisions.begin(), {"rev-list", "--count"});
    const std::string text = TRY(worktree_git_text(caller, folder, std::move(revisions)));
    const auto count = read_number<uint64_t>(trim(text));
    // An unreadable answer is an error and not 0, which would read as no commits at all.
    if (!count) return fail("GitUnclear", "Git gave an unexpected answer.");
    return *count;
}

Result<StatusEntries> status_entries(const GitCaller& caller, const std::string& folder, GitWords more) {
    GitWords words{"status", "--porcelain", "-z"};
    // Otherwise status may lock the index to write refreshed stamps, and get in the way of another
    // git in the person's folder. It is git's own option, so it goes before "status".
    if (caller.is_person) words.insert(words.begin(), "--no-optional-locks");
    words.insert(words.end(), more.begin(), more.end());
    const std::string out = TRY(worktree_git_stdout(caller, folder, std::move(words)));
    StatusEntries entries;
    for (git::StatusEntry& entry :
         git::read_status(out, caller.is_person ? std::nullopt : git::find_repository(folder))) {
        (entry.letters == "!!" ? entries.ignored : entries.changed).push_back(std::move(entry.path));
        // A rename touches two paths: a.txt renamed to b.txt puts both in changed.
        if (!entry.old_path.empty()) entries.changed.push_back(std::move(entry.old_path));
    }
    return entries;
}

// Takes the flagged files from git, then drops those whose stamp in the index still fits the file.
// Contents aren't compared, so a file rewritten with the same text can still be listed.
Result<std::vector<std::string>> unseen_changes(const GitCaller& caller, const std::string& folder) {
    const std::string tracked = TRY(worktree_git_stdout(caller, folder, {"ls-files", "-v", "-z"}));
    std::vector<std::string> unseen;
    for (std::string_view entry : split(tracked, '\0')) {  // "H PATH"
        // S marks skip-worktree and a small letter assume-unchanged. A flagged file that isn't on
        // disk, as in a sparse checkout, is left out below.
        if (entry.size() < 3 || !(entry[0] == 'S' || (entry[0] >= 'a' && entry[0] <= 'z'))) continue;
        std::string path(entry.substr(2));
        if (is_there(join_path(folder, path))) unseen.push_back(std::move(path));
    }
    const auto repository = unseen.empty() ? std::nullopt : git::repository_at(folder);
    // Without a repository or an index to compare with, every flagged file stays listed: rather
    // one too many than a change passed over.
    if (!repository) return unseen;
    const auto index = git::read_stamped_index(
        repository->git_dir + "/index",
        git::file_settings(git::read_git_config(*repository), *repository).sha256_objects);
    if (!index) return unseen;
    std::erase_if(unseen, [&](const std::string& path) {
        // The search needs the entries sorted by path, as git keeps them. lstat is used because
        // git tracks a link itself and not what it points to.
        const auto entry = std::ranges::lower_bound(index->entries, path, {}, &git::StampedEntry::path);
        struct stat status{};
        return entry != index->entries.end() && entry->path == path &&
               ::lstat(join_path(folder, path).c_str(), &status) == 0 && entry->fits(status);
    });
    return unseen;
}

Result<std::vector<Submodule>> list_submodules(const GitCaller& caller, const std::string& folder) {
    const std::string staged = TRY(worktree_git_stdout(caller, folder, {"ls-files", "--stage", "-z"}));
    std::vector<Submodule> found;
    for (const std::string_view entry : split(staged, '\0')) {  // "MODE ID 0", a tab, the path
        // 160000 is the mode of a submodule's entry. In "160000 abc 0", a tab and "lib/x", id is 7
        // and the next space is at 10, which gives the commit "abc" and the path "lib/x".
        if (!entry.starts_with("160000 ")) continue;
        const size_t id = entry.find(' ') + 1;
        found.push_back({.path = std::string(entry.substr(entry.find('\t') + 1)),
                         .commit = std::string(entry.substr(id, entry.find(' ', id) - id))});
    }
    return found;
}

Result<void> check_worktree_connected(const GitCaller& caller, const std::string& root) {
    const auto top = worktree_git_text(caller, root, {"rev-parse", "--show-toplevel"});
    if (!top && top.error() != "NotRepository") return std::unexpected(top.error());
    // Git looks upwards for a repository, so a worktree that lost its link may be answered with
    // the top of one around it. Only the same folder counts, and links are resolved on both sides
    // before comparing.
    if (top && project_key(real_path(*top).value_or(*top)) == project_key(real_path(root).value_or(root)))
        return {};
    return fail("WorktreeLost", translate("This worktree is no longer connected to its repository."));
}

// The checks build on each other: a commit needs a work tree, and the folder is looked up in the
// commit found as HEAD. So the first block found is the one given, even where others hold too.
Result<RepositoryState> inspect_repository(const std::string& folder, const Cancel& cancel) {
    const GitCaller window{.cancel = cancel};
    auto known = git::know_repository(folder, cancel);
    if (!known && known.error() == "NotRepository") return WorktreeBlock::not_repository;
    if (!known) return cant_run(known.error());
    RepositoryInfo info{.toplevel = known->repository.work_tree,
                        .prefix = std::string(without_trailing_slashes(known->repository.prefix))};
    if (info.toplevel.empty()) return WorktreeBlock::not_repository;
    const auto head =
        worktree_git_text(window, info.toplevel, {"rev-parse", "--verify", "--quiet", "HEAD^{commit}"});
    // A branch without commits makes git fail here, which is read as no_commit. A cancel must be
    // told apart first, or it would look the same.
    if (!head && head.error() == "Cancelled") return fail("Cancelled");
    if (!head) return WorktreeBlock::no_commit;
    info.head = *head;
    info.branch = current_branch(window, info.toplevel);
    if (info.branch.empty()) return WorktreeBlock::detached_head;
    // For a prefix "web/app" git is asked for the type of "HEAD's id:web/app", which is "tree"
    // only where the folder is committed. At the top there is nothing to look up.
    if (!info.prefix.empty()) {
        const auto kind =
            worktree_git_text(window, info.toplevel, {"cat-file", "-t", info.head + ":" + info.prefix});
        if (!kind || *kind != "tree") return WorktreeBlock::folder_not_committed;
    }
    info.has_gitmodules = exists(info.toplevel + "/.gitmodules");
    return info;
}

Phrase words_of(WorktreeBlock block) {
    switch (block) {
        case WorktreeBlock::not_repository: return "This folder isn't a Git repository."_t;
        case WorktreeBlock::no_commit: return "Make a first commit to use worktrees."_t;
        case WorktreeBlock::detached_head:
            return "Switch to a branch first, so there is somewhere to merge."_t;
        case WorktreeBlock::folder_not_committed: break;
    }
    return "Commit this folder first. A worktree only has committed files."_t;
}

// Letters outside ASCII part words just as spaces do: "Café bar" gives "caf-bar". A text without
// ASCII letters or digits gives an empty slug.
std::string worktree_slug(std::string_view text, size_t most) {
    std::string slug;
    const std::string lower = lower_ascii(text);
    auto is_word = [](char c) { return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9'); };
    for (size_t at = 0; at < lower.size();) {
        const size_t begin = at;
        while (at < lower.size() && is_word(lower[at])) ++at;
        if (at == begin) {
            ++at;
            continue;
        }
        // With most at 12, "Fix the login page" stops at "fix-the", since login would need 7 + 1 +
        // 5 = 13. Shorter words after it aren't tried.
        if (!slug.empty() && slug.size() + 1 + (at - begin) > most) break;
        if (!slug.empty()) slug += '-';
        slug.append(lower, begin, at - begin);
    }
    // Cuts only a first word that is too long by itself, as the check above lets that one through.
    return slug.substr(0, most);
}

}  // namespace zelk::app
