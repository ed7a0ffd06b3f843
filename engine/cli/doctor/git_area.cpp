/*
 * Checks whether git and gh can serve this workspace, which zelk pr and zelk issue depend on.
 * check_git asks for the repository and, when that gives an error, looks the error up in a table
 * of known troubles that supplies the wording and the fix. check_gh finds the repository by
 * itself, takes the GitHub name from its facts and runs one gh command to see whether gh can read
 * it. Neither reports worse than a warning.
 */
#include <fmt/format.h>

#include "base/error_words.h"
#include "base/git/facts.h"
#include "base/git/run.h"
#include "base/process/child.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/redaction/secret_mask.h"
#include "engine/cli/doctor/findings.h"

namespace zelk::cli {
namespace {

// The upper bound; gh gets less when the whole run ends sooner.
constexpr int64_t kLongestMs = 20'000;  // of gh

// An empty sentence fits every text, since each string contains the empty one. An empty detail
// means that the error's own text is shown.
struct Trouble {
    std::string_view error, sentence, detail,
        fix;  // sentence: a part of the error's own; detail: in its place
};
constexpr std::string_view kAgain = "run zelk doctor git again";
// The first row that fits wins, so a row with a sentence must stand above the row of the same
// error without one. An UnsafeGit error whose text has "names a hook" gets the advice to rename
// the hook; one that fits none of the sentences ends at the last row.
constexpr Trouble kTroubles[] = {
    {"NotRepository", "", "this folder is not in a git repository; zelk pr and zelk issue need one",
     "run git init here, or run zelk in a repository"},
    {"GitMissing", "",
     "git was not found where zelk looks for it, such as /usr/bin/git; zelk pr and zelk issue need it",
     "install git"},
    {"GitTooOld", "could not read", "", "git --version"},
    {"GitTooOld", "", "git is too old for zelk", "update git"},
    {"Timeout", "", "git did not answer zelk's checks in time", kAgain},
    {"Cancelled", "", "zelk's git checks were cancelled", kAgain},
    {"UnsafeGit", "names a filter", "",
     "rename that filter in the repository's git config so its name has no ="},
    {"UnsafeGit", "names a hook", "", "rename that hook so its name has no ="},
    {"UnsafeGit", "different repository", "", "check GIT_DIR and GIT_WORK_TREE"},
    {"UnsafeGit", "git config", "", "git config --list --show-origin"},
    {"UnsafeGit", "",
     "this folder's .git is a link, or the folder is git's own, so zelk does not run git here",
     "run zelk in the repository itself"}};

}  // namespace

void check_git(const DoctorRun& run, DoctorFindings& findings) {
    const auto known = git::know_repository(run.workspace, run.cancel);
    if (known) return findings.ok("git", "git is installed and this folder is in a repository");
    const Error& error = known.error();
    for (const Trouble& trouble : kTroubles)
        if (error == trouble.error && error.text.contains(trouble.sentence))
            return findings.warn("git", trouble.detail.empty() ? error.text : std::string(trouble.detail),
                                 std::string(trouble.fix));
    // Reached by an error that fits no row of the table, so a new kind of error still gives a
    // finding.
    findings.warn("git", "zelk could not look at this repository: " + error_reason(error.name),
                  std::string(kAgain));
}

// gh would run git by what the repository names: it is told which one is meant, and started elsewhere.
void check_gh(const DoctorRun& run, DoctorFindings& findings) {
    // No finding here: check_git looks at the same workspace and speaks about the repository.
    const auto repository = git::find_repository(run.workspace);
    if (!repository) return;
    const auto github = git::collect_git_facts(repository->work_tree, Deadline::in_ms(1000)).github;
    if (!github)
        return findings.ok("gh", "this repository's origin is not on GitHub, so gh was not asked about it");
    Command command{.argv = {"gh", "repo", "view", github->full_name, "--json", "nameWithOwner"}, .cwd = "/"};
    // With 5 s left of the run gh gets 5 s, with 60 s left it gets 20 s.
    const auto answer = zelk::run(
        std::move(command), {.deadline = Deadline::in_ms(kLongestMs).or_earlier(run.until)}, run.cancel);
    // The answer is read in layers: no answer means gh did not start, a stop means it was ended
    // early, and only after both does its exit status count.
    if (!answer)
        return findings.warn("gh",
                             answer.error() == "FileNotFound"
                                 ? "gh was not found on PATH; zelk pr and zelk issue need it"
                                 : "gh could not be started: " + error_reason(answer.error().name),
                             "install gh");
    if (answer->stop != RunResult::Stop::none)
        return findings.warn("gh", "gh did not answer in time", std::string(kAgain));
    if (answer->end.ok()) return findings.ok("gh", "gh can read " + github->full_name);
    constexpr int kNeedsSignIn = 4, kMostColumns = 200;
    // Secrets are masked before the line is cut to 200 columns; the other way round, a secret cut
    // in half could no longer be recognised.
    const std::string said =
        one_line(SecretMask::of_environment().mask(split(trim(answer->err), '\n')[0]), kMostColumns);
    // Either sign is enough. The text is searched in all of stderr, not only in the first line
    // that is kept in said.
    const bool sign_in = answer->end.value == kNeedsSignIn || answer->err.contains("gh auth login");
    findings.warn(
        "gh",
        fmt::format("gh can't read {}: {}", github->full_name,
                    sign_in        ? "it is not signed in"
                    : said.empty() ? "it did not say why"
                                   : said),
        sign_in ? "gh auth login" : fmt::format("run gh repo view {} to see why", github->full_name));
}

}  // namespace zelk::cli
