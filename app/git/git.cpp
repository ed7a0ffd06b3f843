/*
 * Asks the git program about a folder and turns its text into a status, or has it switch and
 * create branches. Every command goes through run_git, which sets the common options and limits.
 * Reading is lenient: a command that fails counts as one that said nothing, so a status can come
 * back partly filled. Changing branches is strict and hands on git's own reason. The file list,
 * counts and previews come from separate commands and meet by path, so all of them must spell
 * paths the same way, relative to the folder.
 */
#include "app/git/git.h"

#include <sys/stat.h>

#include <algorithm>
#include <charconv>
#include <unordered_map>

#include "base/error_words.h"
#include "base/files/file.h"
#include "base/text/cut.h"
#include "base/text/line_diff.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

// Together these keep a status to 120 × 120 = 14,400 preview lines.
constexpr size_t kMostFiles = 120, kMostPreviewLines = 120, kMostUntrackedBytes = 64000;
// Holds for each command by itself; a full status runs six, one after another.
constexpr int64_t kLongestMs = 30'000;

// Its output when it went well.
std::string ask(const std::string& folder, std::vector<std::string> words, const Cancel& cancel) {
    auto result = run_git(folder, std::move(words), cancel);
    // A failed command and one without output look the same to the caller.
    return result && result->end.ok() ? to_valid_utf8(result->out) : std::string();
}

// Spares plain folders a git process. For /a/b it looks in /a/b, /a and then the root. Anything
// named .git will do, since in a linked worktree it is a file and not a folder.
bool is_in_repository(std::string folder) {
    struct stat status{};
    while (!folder.empty()) {
        if (::stat((folder + "/.git").c_str(), &status) == 0) return true;
        folder.resize(folder.rfind('/') == folder.npos ? 0 : folder.rfind('/'));
    }
    return ::stat("/.git", &status) == 0;
}

// Git writes "-" instead of counts for a binary file; that, a number with other text after it, and
// one too large all give 0.
uint64_t number(std::string_view text) {
    uint64_t value = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    return error == std::errc() && end == text.data() + text.size() ? value : 0;
}

struct Counts {
    uint64_t added = 0, removed = 0;
};
using CountTable = std::unordered_map<std::string, Counts>;

// "3\t1\tpath" for each file; work tree and index add up.
void add_counts(CountTable& counts, const std::string& output) {
    for (std::string_view line : split_lines(output)) {
        const std::vector<std::string_view> fields = split(line, '\t');
        if (fields.size() < 3) continue;
        Counts& file = counts[std::string(fields[2])];
        // With 3 and 1 in the work tree and 2 and 0 in the index, a file ends at 5 added and 1
        // removed.
        file.added += number(fields[0]);
        file.removed += number(fields[1]);
    }
}

using Previews = std::unordered_map<std::string, std::vector<std::string>>;

Previews read_previews(const std::string& diff) {
    Previews previews;
    // Points into the map. That holds while files are added, because an unordered_map doesn't move
    // its elements when it grows.
    std::vector<std::string>* current = nullptr;
    for (std::string_view line : split_lines(diff)) {
        if (line.starts_with("diff --git ")) {
            // From "a/src/x.c b/src/x.c" this takes src/x.c, the spelling that the status uses.
            // Without a path, the lines up to the next header are dropped.
            const size_t path = line.find(" b/");
            current = path == line.npos ? nullptr : &previews[std::string(trim(line.substr(path + 3), "\""))];
            continue;
        }
        const bool shown = line.starts_with("@@") || (line.starts_with('+') && !line.starts_with("+++")) ||
                           (line.starts_with('-') && !line.starts_with("---"));
        if (shown && current && current->size() < kMostPreviewLines) current->emplace_back(line);
    }
    return previews;
}

// A file that git doesn't know yet is all new.
void preview_untracked(const std::string& folder, ChangedFile& file) {
    const std::string path = folder + "/" + file.path;
    struct stat status{};
    // Git may list a whole new folder as one entry, and reading a pipe could block, so only
    // regular files go on.
    if (::stat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return;
    auto text = read_file(path, kMostUntrackedBytes - 1);
    if (!text || !is_utf8(*text)) return;
    const auto lines = split_lines(*text);
    // Counts every line although the preview ends earlier: 300 lines give 300 added and 120 shown.
    file.added = lines.size();
    std::vector<std::string> shown;
    for (size_t i = 0; i < std::min(lines.size(), kMostPreviewLines); ++i)
        shown.push_back("+" + std::string(lines[i]));
    file.preview = join(shown, "\n");
}

std::vector<ChangedFile> read_files(const std::string& folder, const Cancel& cancel) {
    std::vector<ChangedFile> files;
    // The options override the user's settings, which could otherwise change paths or put colour
    // codes into the text parsed below.
    const std::string status =
        ask(folder,
            {"-c", "status.relativePaths=true", "-c", "color.status=false", "status", "--short", "--", "."},
            cancel);
    if (status.empty()) return files;
    CountTable counts;
    add_counts(counts, ask(folder, {"diff", "--relative", "--numstat", "--", "."}, cancel));
    add_counts(counts, ask(folder, {"diff", "--relative", "--cached", "--numstat", "--", "."}, cancel));
    // Against HEAD, staged and unstaged changes come as one diff. Before the first commit there is
    // no HEAD, so the previews stay empty while the counts still work.
    Previews previews = read_previews(ask(folder, {"diff", "--relative", "HEAD", "--", "."}, cancel));
    for (std::string_view line : split_lines(status)) {
        if (files.size() == kMostFiles) break;
        // Two status letters and a space come before the path, so a line this short names no file.
        if (line.size() <= 3) continue;
        std::string_view path = trim(line.substr(3));
        // A rename reads "old -> new"; the new path is the one that the diffs use.
        if (size_t arrow = path.rfind(" -> "); arrow != path.npos) path.remove_prefix(arrow + 4);
        // Trimming makes " M" and "M " the same, so the status doesn't tell whether a change is
        // staged.
        ChangedFile file{.path = std::string(trim(path, "\"")),
                         .status = std::string(trim(line.substr(0, 2)))};
        const Counts count = counts[file.path];
        file.added = count.added;
        file.removed = count.removed;
        if (file.status == "??")
            preview_untracked(folder, file);
        else
            file.preview = join(previews[file.path], "\n");
        files.push_back(std::move(file));
    }
    return files;
}

// Git that couldn't be run keeps its own error name; git that said no becomes GitRefused with the
// first line it wrote that isn't blank, or with the given text if it wrote nothing.
Result<void> checkout(const std::string& folder, std::vector<std::string> words, std::string_view otherwise,
                      const Cancel& cancel) {
    words.insert(words.begin(), "checkout");
    auto result = run_git(folder, std::move(words), cancel);
    if (!result) return fail(result.error().name, "Git error: " + error_notice(result.error().name));
    if (result->end.ok()) return {};
    const std::string errors = to_valid_utf8(result->err);
    for (std::string_view line : split_lines(errors))
        if (!trim(line).empty()) return fail("GitRefused", std::string(trim(line)));
    return fail("GitRefused", std::string(otherwise));
}

}  // namespace

Result<RunResult> run_git(const std::string& folder, std::vector<std::string> words, const Cancel& cancel) {
    // Without optional locks, a status read in the background doesn't get in the way of another
    // git command. With quotepath off, names beyond ASCII arrive as they are and not as escapes.
    Command command{
        .argv = {"git", "--no-optional-locks", "--no-pager", "-C", folder, "-c", "core.quotepath=false"}};
    command.argv.insert(command.argv.end(), std::make_move_iterator(words.begin()),
                        std::make_move_iterator(words.end()));
    return run(std::move(command), {.deadline = Deadline::in_ms(kLongestMs), .out_bytes = 16 << 20}, cancel);
}

GitStatus read_git_status(const std::string& folder, const Cancel& cancel) {
    GitStatus status;
    if (!is_in_repository(folder)) return status;
    status.files = read_files(folder, cancel);
    // Gives "HEAD" when no branch is checked out, and nothing before the first commit.
    status.branch = trim(ask(folder, {"rev-parse", "--abbrev-ref", "HEAD"}, cancel));
    const std::string branches = ask(folder, {"branch", "--format=%(refname:short)"}, cancel);
    for (std::string_view line : split_lines(branches))
        if (!trim(line).empty()) status.branches.emplace_back(trim(line));
    std::ranges::sort(status.branches);
    return status;
}

Result<void> switch_branch(const std::string& folder, const std::string& branch, const Cancel& cancel) {
    // A name that looks like an option would be one.
    if (branch.empty() || branch.starts_with('-')) return fail("GitRefused", "Could not switch branch.");
    // The closing "--" makes git take the name as a branch even if a file is called the same.
    auto done = checkout(folder, {branch, "--"}, "Could not switch branch.", cancel);
    // Only this refusal is tried again, and only its text tells it from the others, such as
    // changes that would be lost.
    if (done || !done.error().text.contains("already used by worktree")) return done;
    return checkout(folder, {"--ignore-other-worktrees", branch, "--"}, "Could not switch branch.", cancel);
}

Result<void> create_branch(const std::string& folder, const std::string& branch, const Cancel& cancel) {
    // The name is the value of -b, so it isn't read as an option. The branch starts at the current
    // commit and is switched to at once.
    return checkout(folder, {"-b", branch}, "Could not create branch.", cancel);
}

}  // namespace zelk::app
