// With the real git, in repositories made here.
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "app/state/worktrees/create.h"
#include "app/state/worktrees/merge.h"
#include "app/state/worktrees/remove.h"
#include "app/state/worktrees/sweep.h"
#include "base/files/file.h"
#include "base/files/resolve_path.h"
#include "base/process/child.h"
#include "base/process/identity.h"
#include "base/text/cut.h"
#include "tests/temp_folder.h"

namespace zelk::app {
namespace {

namespace fs = std::filesystem;
using std::string;

// Gives each test a home of its own, with a git configuration, a store and a project of one commit
// on main. The helpers turn outcomes, refusals and reports into one line of text, so a test can
// compare the whole answer at once and a failure shows what came instead.
class WorktreesTest : public testing::Test {
protected:
    void SetUp() override {
        // Must be written before the first commit: git needs a name and an email for it, and the
        // tests count on the branch being called main.
        home_.write(".gitconfig", "[user]\nname=a\nemail=a@b\n[init]\ndefaultBranch=main\n");
        store_ = background::AppStore::open(home_ / ".zelk");
        home_.write("My Shop!/a.txt", "1\n2\n3\n");
        home_.write("My Shop!/sub/b.txt", "b\n");
        home_.write("My Shop!/.gitignore", "*.o\n");
        git({"init", "-q"});
        git({"add", "-A"});
        git({"commit", "-qm", "first"});
    }
    // A git that fails also fails the test, so a command that is meant to fail goes through run()
    // directly. The output is trimmed at both ends: the status line " M a.txt", an unstaged
    // change, arrives as "M a.txt", while a staged one would keep two spaces after the M.
    string git(std::vector<string> words, const string& folder = {}) {
        words.insert(words.begin(), "git");
        const auto done = run({.argv = words, .cwd = folder.empty() ? project() : folder}, {});
        EXPECT_TRUE(done && done->end.ok()) << join(words, " ") << ": " << (done ? done->err : "");
        return done ? string(trim(done->out)) : "";
    }
    string project() const { return home_ / "My Shop!"; }
    Result<WorktreeRecord> create(const string& folder = {}, std::string_view title = "Fix: the login page") {
        return create_task_worktree(*store_, folder.empty() ? project() : folder, title, "do it", Cancel());
    }
    // Also ends the work noted in the store for this root, so that a test starts from a settled
    // worktree and not from one still being made.
    WorktreeRecord made() {
        auto record = create();
        EXPECT_TRUE(record) << (record ? "" : record.error().text);
        (void)end_work(*store_, record->root);
        return *record;
    }
    // "merged", "conflicts: a b", or the refusal.
    string merge(const WorktreeRecord& record) {
        // Two lines on purpose: the subject of the resulting commit must be the first one alone.
        const auto outcome = merge_task_worktree(person_, record, "A title\nand more");
        if (!outcome) return outcome.error().text;
        // The outcome's kind is the index here, so the words must stand in the order of the kinds.
        // Kind 2 with the files a.txt and new becomes "conflicts: a.txt new".
        static constexpr std::string_view kWords[]{"merged", "already merged", "conflicts:", "dirty:"};
        string all(kWords[static_cast<size_t>(outcome->kind)]);
        for (const string& file : outcome->files) all += " " + file;
        return all;
    }
    // Without a confirmed report, a worktree that holds work comes back as its report and stays
    // where it is. With one, it goes only if the report still fits what is there.
    string remove(const WorktreeRecord& record, const std::optional<RemovalReport>& confirmed = {}) {
        const auto outcome = remove_worktree(person_, record, confirmed);
        if (!outcome) return outcome.error().text;
        if (const auto* report = std::get_if<RemovalReport>(&*outcome)) return shown(*report);
        return std::get<WorktreeRemoved>(*outcome).branch_deleted ? "removed with its branch" : "removed";
    }
    // The lists stay in the text even when empty, so a worktree with nothing to lose reads
    // "changed: , ignored: , unique 0, detached 0". Submodules are named only where there are
    // some.
    static string shown(const RemovalReport& report) {
        return "changed: " + join(report.changed, " ") + ", ignored: " + join(report.ignored, " ") +
               ", unique " + std::to_string(report.unique_commits) + ", detached " +
               std::to_string(report.detached_commits) + (report.has_submodules ? ", submodules" : "");
    }
    // A failed assertion leaves only this helper. The test is marked as failed but goes on.
    void write(const WorktreeRecord& record, const string& name, const string& text) {
        fs::create_directories(fs::path(record.root + "/" + name).parent_path());
        ASSERT_TRUE(replace_user_file(record.root + "/" + name, text));
    }
    // Looks at the entry itself, so a link whose target is missing still counts as there.
    static bool is_there(const string& path) { return fs::exists(fs::symlink_status(path)); }

    // The order matters: the variables need the folder's path, and the store, declared after both,
    // is destroyed before the folder goes.
    test::TempFolder home_;
    test::TempEnvironment home_variable_{"HOME", home_.path().c_str()}, state_variable_{"ZELK_HOME", nullptr};
    std::unique_ptr<background::AppStore> store_;
    // Asks as the person would. The window's own questions use a GitCaller without this mark,
    // which starts no filters.
    const GitCaller person_{.is_person = true, .cancel = {}};
};

// The worktree is asked for from a subfolder. Its root is still that of the whole repository,
// while its cwd is the same subfolder within the new root, which is why b.txt is found directly
// under cwd.
TEST_F(WorktreesTest, BeginsWhereTheProjectStands) {
    const auto record = create(project() + "/sub");
    ASSERT_TRUE(record) << record.error().text;
    EXPECT_EQ(record->base, "main");
    EXPECT_TRUE(record->branch.starts_with("zelk/fix-the-login-page-")) << record->branch;
    // "My Shop!" becomes "my-shop-" with something unique behind it. The temporary folder may lie
    // behind a link, so the expected path is resolved first.
    EXPECT_TRUE(record->root.starts_with(*real_path(home_ / ".zelk") + "/worktrees/my-shop-"))
        << record->root;
    EXPECT_EQ(read_file(record->cwd + "/b.txt", 100).value_or(""), "b\n");
    EXPECT_EQ(git({"rev-parse", "HEAD"}, record->root), git({"rev-parse", "HEAD"}));
    EXPECT_EQ(stored_worktrees(*store_), WorktreeRecords{*record});

    const WorktreeRecords records{*record};
    EXPECT_EQ(resolve_project_root(records, record->cwd + "/deep"), record->project);
    // The path begins with the same letters but is another folder, so a comparison of bare
    // prefixes would be wrong here.
    EXPECT_EQ(find_worktree(records, record->root + "x"), nullptr);
    EXPECT_EQ(effective_task_folder(records, record->cwd), record->cwd);
    // With the folder gone from the disk, the record alone must not send a task there: it falls
    // back to the project.
    fs::remove_all(record->root);
    EXPECT_EQ(effective_task_folder(records, record->cwd), record->project);

    // Git won't delete a branch that it believes checked out in a worktree, so it has to forget
    // the missing folder first.
    git({"worktree", "prune"});
    git({"branch", "-D", record->branch});
    // Git treats branch names like paths, so "zelk" and "zelk/..." exclude each other. That is
    // also why the first worktree's branch had to go before this one could be made. The title "…"
    // has nothing usable for a name, which leaves "task".
    git({"branch", "zelk"});
    EXPECT_TRUE(create({}, "…")->branch.starts_with("zelk-task-")) << "a branch \"zelk\" takes the place";
}

// Each step clears the obstacle just reported and meets the next: no repository, no commit, an
// uncommitted folder, no branch. The helper returns the branch if a worktree is made after all, so
// an unexpected success shows up as a wrong text.
TEST_F(WorktreesTest, SaysWhatIsInTheWay) {
    const auto refusal = [&](const string& folder = {}) {
        const auto record = create(folder);
        return record ? record->branch : record.error().text;
    };
    home_.write("plain/x", "");
    EXPECT_EQ(refusal(home_ / "plain"), "This folder isn't a Git repository.");
    git({"init", "-q"}, home_ / "plain");
    EXPECT_EQ(refusal(home_ / "plain"), "Make a first commit to use worktrees.");
    home_.write("My Shop!/new/x", "");
    EXPECT_EQ(refusal(project() + "/new"), "Commit this folder first. A worktree only has committed files.");
    git({"checkout", "-q", "--detach"});
    EXPECT_EQ(refusal(), "Switch to a branch first, so there is somewhere to merge.");
    git({"checkout", "-q", "main"});
    // Git fails half way: nothing is left.
    git({"config", "filter.broken.clean", "cat"});
    // The clean command works, so the files can be added, while smudge exits with an error. As the
    // filter is required, git then fails the checkout instead of writing the file unfiltered.
    git({"config", "filter.broken.smudge", "false"});
    git({"config", "filter.broken.required", "true"});
    home_.write("My Shop!/.gitattributes", "sub/* filter=broken\n");
    git({"add", ".gitattributes"});
    git({"commit", "-qm", "attributes"});
    const string failed = refusal();
    EXPECT_TRUE(failed.contains("external filter")) << failed;
    // A failed start has to take back each trace: the record, the note of begun work, the branch,
    // git's own entry and the folder.
    EXPECT_TRUE(stored_worktrees(*store_).empty() && begun_works(*store_).empty());
    EXPECT_EQ(git({"branch", "--list", "zelk/*"}), "");
    // Git lists one worktree a line, and the last line break is trimmed, so no break left means
    // that only the main folder is listed.
    EXPECT_EQ(git({"worktree", "list"}).find('\n'), string::npos);
    EXPECT_TRUE(fs::is_empty(home_ / ".zelk/worktrees"));
}

TEST_F(WorktreesTest, MergesWhatTheTaskDid) {
    const WorktreeRecord record = made();
    EXPECT_EQ(merge(record), "already merged");
    // Not committed by the test: the merge has to commit the task's work itself, which is why a
    // missing name and email can stop it next.
    write(record, "a.txt", "1\n2\n3\n4\n");
    const string somebody = home_.read(".gitconfig");
    // useConfigOnly keeps git from making up an identity from the machine's user and host names,
    // which would let the commit through.
    home_.write(".gitconfig", "[user]\nuseConfigOnly=true\n");
    EXPECT_TRUE(merge(record).contains("git config --global user.name")) << merge(record);
    home_.write(".gitconfig", somebody);
    // A line break and a byte that isn't valid UTF-8: the name has to travel through every list of
    // files unchanged.
    write(record, "line\nfeed \xe9", "odd");
    home_.write("My Shop!/mine.txt", "untracked, and in nobody's way");
    home_.write("My Shop!/sub/b.txt", "changed, and not by the task");
    git({"add", "sub/b.txt"});
    EXPECT_EQ(merge(record), "merged") << "a fast-forward leaves staged changes alone";
    EXPECT_EQ(home_.read("My Shop!/a.txt"), "1\n2\n3\n4\n");
    EXPECT_EQ(home_.read("My Shop!/line\nfeed \xe9"), "odd");
    EXPECT_EQ(home_.read("My Shop!/sub/b.txt"), "changed, and not by the task");
    EXPECT_EQ(git({"log", "-1", "--format=%s"}), "A title");

    // Both go on: a commit joins them.
    write(record, "a.txt", "0\n1\n2\n3\n4\n");
    EXPECT_EQ(merge(record), "merged");
    write(record, "task.txt", "x");
    home_.write("My Shop!/other.txt", "x");
    // This commit takes along sub/b.txt, staged since before the first merge. It also moves main
    // away from the task's branch, so the next merge can't be a fast-forward.
    git({"add", "other.txt"});
    git({"commit", "-qm", "other"});
    // One stages the content, the other only a promise to add it. Either would get mixed up with a
    // merge commit, so both must be refused.
    for (const char* how : {"--force", "--intent-to-add"}) {
        git({"add", how, "mine.txt"});
        EXPECT_EQ(merge(record), "The main folder has staged changes. Commit or unstage them, then merge.");
        git({"reset", "-q"});
    }
    EXPECT_EQ(merge(record), "merged");
    // Of the three merges that went through, the first two were fast-forwards, as main had not
    // moved. Only the last one needed a commit.
    EXPECT_EQ(git({"rev-list", "--count", "--merges", "HEAD"}), "1");
    EXPECT_EQ(remove(record), "removed with its branch");
    EXPECT_FALSE(is_there(record.root));
}

TEST_F(WorktreesTest, NeverMergesOverOtherWork) {
    const WorktreeRecord record = made();
    write(record, "a.txt", "task\n");
    write(record, "new/deep.txt", "task\n");
    // Staged now, because info/exclude, written below, holds for all worktrees of the repository
    // and would hide this folder from a later add.
    git({"add", "-f", "new"}, record.root);
    const string head = git({"rev-parse", "HEAD"});
    const auto unchanged = [&] { return git({"rev-parse", "main"}) == head; };

    home_.write("My Shop!/a.txt", "mine\n");
    home_.write("My Shop!/.git/info/exclude", "new\n");
    home_.write("My Shop!/new", "an ignored file where the merge wants a folder");
    // Git holds ignored files to be expendable and may write over them in a merge, so `new` has to
    // be found and named along with the changed a.txt.
    EXPECT_EQ(merge(record), "dirty: a.txt new");
    EXPECT_TRUE(unchanged());
    EXPECT_EQ(home_.read("My Shop!/a.txt"), "mine\n");

    // Once both files are committed, they are no longer in the way as loose changes but are two
    // histories that disagree. The answer turns from "dirty" to "conflicts".
    git({"add", "--force", "new"});
    git({"commit", "-qam", "mine"});
    EXPECT_EQ(merge(record), "conflicts: a.txt new") << "where git would write it as new~refs_heads_main";
    git({"rm", "-q", "new"});
    git({"commit", "-qm", "out of the way"});
    EXPECT_EQ(merge(record), "conflicts: a.txt");
    EXPECT_EQ(git({"status", "--porcelain"}), "");
    {  // An older git only finds out by merging.
        ::chmod(home_
                    .write("bin/git",
                           "#!/bin/sh\ncase \"$*\" in *merge-tree*) exit 129;; esac\n"
                           "exec /usr/bin/git \"$@\"\n")
                    .c_str(),
                0700);
        // Puts the wrapper before the real git for this block only. Its merge-tree fails, so the
        // conflicts can't be worked out without touching the folder.
        const test::TempEnvironment path("PATH", (home_ / "bin:/usr/bin:/bin").c_str());
        EXPECT_EQ(merge(record), "conflicts: a.txt");
        // The merge was tried in the main folder itself this time, so it must also have been
        // undone there.
        EXPECT_EQ(git({"status", "--porcelain"}), "");
    }
    // The agent merges in its own folder; with the marks left, nothing is taken.
    const auto conflict = run({.argv = {"git", "merge", "-q", "main"}, .cwd = record.root}, {});
    // A merge with conflicts exits with an error and leaves its marks in a.txt. Without that, the
    // next check would prove nothing.
    ASSERT_TRUE(conflict && !conflict->end.ok());
    EXPECT_EQ(merge(record), "a.txt still has conflict markers in the worktree.");
    // Text without marks counts as resolved, even though nobody ran git add: the merge finishes
    // the worktree's own merge before taking it over.
    write(record, "a.txt", "both\n");
    EXPECT_EQ(merge(record), "merged");
    EXPECT_EQ(home_.read("My Shop!/a.txt"), "both\n");

    write(record, "a.txt", "more\n");
    git({"checkout", "-qb", "elsewhere"});
    // The base was noted when the worktree was made. The merge doesn't switch the main folder to
    // it but asks for that.
    EXPECT_EQ(merge(record), "The main folder is on elsewhere. Switch it to main, then merge.");
    git({"checkout", "-q", "--detach"});
    EXPECT_EQ(merge(record), "The main folder isn't on a branch. Switch it to main, then merge.");
    git({"checkout", "-q", "main"});
    // An empty folder is enough: its presence alone tells that a rebase is under way.
    fs::create_directory(project() + "/.git/rebase-merge");
    EXPECT_EQ(merge(record),
              "The main folder is in the middle of another merge or rebase. Finish that first.");
    fs::remove(project() + "/.git/rebase-merge");
    // Two million bytes of chatter come before the reason, so the output must be read to its end
    // and its tail kept. The lock is there when the merge has to be taken back and goes 0.2
    // seconds later, so that step must wait a little. The background shell gives up its output, or
    // whoever reads the hook's pipe would wait for it too.
    home_.write("My Shop!/.git/hooks/pre-merge-commit",
                "#!/bin/sh\nyes 'all is well' | head -c 2000000 >&2\necho; echo not today >&2\n"
                "touch .git/index.lock\n"  // another git looks at something, just now
                "(sleep 0.2; rm .git/index.lock) >/dev/null 2>&1 &\nexit 1\n");
    ::chmod((project() + "/.git/hooks/pre-merge-commit").c_str(), 0700);
    // Git runs this hook only when it makes a merge commit, so main has to move first. The same
    // goes for the other empty commits on main that come before a merge.
    git({"commit", "-q", "--allow-empty", "-m", "on"});
    EXPECT_TRUE(merge(record).ends_with("\nnot today")) << "its last words";
    EXPECT_EQ(git({"status", "--porcelain"}), "") << "a merge that a hook stopped is taken back";
    // Nobody removes this one, so waiting doesn't help and the answer has to name the file.
    home_.write("My Shop!/.git/index.lock", "");  // a git of somebody else's works there
    EXPECT_EQ(merge(record),
              "Another Git is at work in this folder. Try again in a moment. If there is none, remove " +
                  *real_path(project()) + "/.git/index.lock.");
    // A git that speaks German: the lock must be recognized by its path, not by English words, and
    // the path may contain spaces.
    EXPECT_EQ(git_failure_message({.out = {},
                                   .err = "Schwerwiegend: Konnte '/my shop/.git/index.lock' nicht erstellen: "
                                          "Die Datei existiert bereits.\n\nEin anderer Git-Prozess"}),
              "Another Git is at work in this folder. Try again in a moment. If there is none, remove "
              "/my shop/.git/index.lock.");
    EXPECT_FALSE(is_there(project() + "/.git/MERGE_HEAD")) << "their next commit would pass for the merge";
    fs::remove(project() + "/.git/index.lock");
    git({"checkout", "-q", "--detach"}, record.root);
    EXPECT_EQ(merge(record),
              "The worktree is no longer on " + record.branch + ". Switch it back, then merge.");
}

// Two writers get in between: the hook saves a.txt while the merge stands, and the wrapper saves
// sub/b.txt when the files are being put back. Taking the merge back must spare both.
TEST_F(WorktreesTest, TakesAMergeBackFromUnderWhoWritesMeanwhile) {
    const WorktreeRecord record = made();
    write(record, "a.txt", "task\n");
    write(record, "sub/b.txt", "task\n");
    git({"commit", "-q", "--allow-empty", "-m", "on"});
    ::chmod(home_
                .write("My Shop!/.git/hooks/pre-merge-commit",
                       "#!/bin/sh\necho mine > a.txt\necho not today >&2\nexit 1\n")
                .c_str(),
            0700);
    // Acts right before git checkout-index runs, after a check of the file could already have
    // passed. The folder is made first, because it may be missing at that moment.
    const string git_program =
        home_.write("bin/git",
                    "#!/bin/sh\ncase $* in *checkout-index*) mkdir -p sub; echo mine > sub/b.txt;; esac\n"
                    "exec /usr/bin/git \"$@\"\n");
    ::chmod(git_program.c_str(), 0700);
    {
        const test::TempEnvironment path("PATH", (home_ / "bin" + ":/usr/bin:/bin").c_str());
        EXPECT_EQ(merge(record), "not today");
    }
    EXPECT_EQ(home_.read("My Shop!/sub/b.txt"), "mine\n") << "at the last moment";
    // Puts sub/b.txt back as the index has it, which leaves a.txt as the only difference. A clean
    // status for sub also shows that the index is back at the state before the merge.
    git({"checkout", "-q", "sub"});
    EXPECT_EQ(git({"status", "--porcelain"}), "M a.txt");
    EXPECT_EQ(home_.read("My Shop!/a.txt"), "mine\n");
    EXPECT_FALSE(is_there(project() + "/.git/MERGE_HEAD")) << "the next commit would pass for the merge";
}

TEST_F(WorktreesTest, CommitsNothingByHalves) {
    const WorktreeRecord record = made();
    // Commits a different logo on each side and then merges main into the worktree. That merge is
    // meant to stop halfway, so its result is dropped.
    const auto conflict = [&](const string& mine, const string& task) {
        home_.write("My Shop!/logo", mine);
        git({"add", "-A"});
        git({"commit", "-qm", "mine"});
        write(record, "logo", task);
        git({"add", "-A"}, record.root);
        git({"commit", "-qm", "task"}, record.root);
        (void)run({.argv = {"git", "merge", "-q", "main"}, .cwd = record.root}, {});
    };
    // Git can't mark a conflict in such a file. To add it would decide for one side, unseen.
    conflict(string("\0mine", 5), string("\0task", 5));
    // The NUL byte makes the file binary for git, which then writes no marks into it. Only the
    // index still knows of the conflict, so a search for marks would find nothing, and git add is
    // what settles it.
    EXPECT_EQ(merge(record), "logo is still in conflict. Choose its version, and run git add.");
    git({"add", "logo"}, record.root);

    write(record, "app/index.html", "made with a repository around it, as many tools do");
    // For a folder with a repository of its own, git records just the name of a commit. The merge
    // would seem to succeed while index.html never reached the project.
    git({"init", "-q"}, record.root + "/app");
    git({"add", "-A"}, record.root + "/app");
    git({"commit", "-qm", "x"}, record.root + "/app");
    EXPECT_TRUE(merge(record).starts_with("app/ is a Git repository of its own")) << merge(record);
    fs::remove_all(record.root + "/app/.git");
    EXPECT_EQ(merge(record), "merged");
    EXPECT_TRUE(home_.read("My Shop!/app/index.html").starts_with("made"));
}

// The task changes a file, adds two and deletes one, so that taking the merge back has to undo
// each kind of step. The person's own untracked file and unstaged change must come through
// untouched.
TEST_F(WorktreesTest, TakesAMergeBackThatEndedHalfWay) {
    const WorktreeRecord record = made();
    write(record, "a.txt", "task\n");
    write(record, "new/deep.txt", "task\n");
    // More than the wrapper's limit allows: 100 blocks are at most 102,400 bytes, whether the
    // shell counts blocks of 512 or of 1024.
    write(record, "x.big", string(200'000, 'x'));
    fs::remove(record.root + "/sub/b.txt");
    home_.write("My Shop!/mine.txt", "mine\n");
    home_.write("My Shop!/.gitignore", "mine as well\n");
    // As on a full disk: large files don't fit, nor what git wants to put back when it gives up.
    const string folder = home_ / "bin";
    // With the signal ignored, a write beyond the limit fails with an error, as on a full disk,
    // instead of killing git. GIT_EXEC_PATH makes git find this wrapper for its own subcommands as
    // well, so the `stash apply` with which it would restore local changes fails too.
    home_.write("bin/git",
                "#!/bin/sh\ncase \"$*\" in\n*'merge --quiet'*) trap '' XFSZ; ulimit -f 100; "
                "export GIT_EXEC_PATH='" +
                    folder +
                    "';;\n*'stash apply'*) exit 1;;\nesac\n"
                    "exec /usr/bin/git \"$@\"\n");
    ::chmod((folder + "/git").c_str(), 0700);
    const test::TempEnvironment path("PATH", (folder + ":/usr/bin:/bin").c_str());
    // In the first round main has not moved and the merge is a fast-forward. The empty commit at
    // the end of the round makes the second one need a merge commit.
    for (const char* kind : {"forward", "joined by a commit"}) {
        EXPECT_TRUE(merge(record).contains("x.big")) << merge(record);
        EXPECT_EQ(git({"status", "--porcelain"}), "M .gitignore\n?? mine.txt") << kind;
        EXPECT_EQ(home_.read("My Shop!/.gitignore"), "mine as well\n") << kind;
        git({"commit", "-q", "--allow-empty", "-m", "on"});
    }
}

TEST_F(WorktreesTest, RemovesOnlyWhatThePersonAgreedTo) {
    WorktreeRecord record = made();
    write(record, "built.o", "");
    EXPECT_EQ(remove(record), "removed with its branch") << "what is ignored is no work";

    record = made();
    write(record, "a.txt", "committed\n");
    git({"commit", "-qam", "one"}, record.root);
    // The work is committed now, but main doesn't have the commit, so it counts as one unique
    // commit and removal has to be asked about.
    EXPECT_EQ(remove(record), "changed: , ignored: , unique 1, detached 0");
    git({"checkout", "-q", "--detach"}, record.root);
    // Made on no branch, this commit would be lost with the worktree. It is counted as detached,
    // apart from the one on the branch.
    git({"commit", "-q", "--allow-empty", "-m", "nowhere"}, record.root);
    write(record, "new/file", "x");
    // Git refuses to clone submodules from local paths unless told otherwise.
    git({"-c", "protocol.file.allow=always", "submodule", "--quiet", "add", project(), "inner"}, record.root);
    const auto report = removal_report(person_, record);
    ASSERT_TRUE(report) << report.error().text;
    EXPECT_EQ(shown(*report), "changed: .gitmodules inner new/, ignored: , unique 1, detached 1, submodules");
    write(record, "late.txt", "saved by an editor, after the question");
    // The confirmed report doesn't know late.txt, so it no longer covers what would be deleted.
    // The answer is a new report, and nothing is removed.
    EXPECT_EQ(remove(record, *report),
              "changed: .gitmodules inner late.txt new/, ignored: , unique 1, detached 1, submodules");
    EXPECT_TRUE(is_there(record.root + "/late.txt"));
    EXPECT_EQ(remove(record, *removal_report(person_, record)), "removed");
    EXPECT_FALSE(is_there(record.root));
    EXPECT_NE(git({"branch", "--list", record.branch}), "") << "a commit lives there";

    // What somebody locked, or took away, is git's to judge.
    record = made();
    git({"worktree", "lock", record.root});
    EXPECT_TRUE(remove(record).contains("locked")) << remove(record);
    EXPECT_TRUE(is_there(record.root + "/a.txt"));
    git({"worktree", "unlock", record.root});
    // Without its folder there is nothing left to lose, but git's entry and the branch still have
    // to go.
    fs::remove_all(record.root);
    EXPECT_EQ(remove(record), "removed with its branch");

    git({"branch", "other"});
    git({"commit", "-q", "--allow-empty", "-m", "on"});
    record = made();
    // The new branch stands on a commit that main has and `other` lacks. Compared with the branch
    // now checked out, it would seem to hold work of its own; compared with its base, it holds
    // none.
    git({"checkout", "-q", "other"});
    EXPECT_EQ(remove(record), "removed with its branch") << "whatever the main folder shows by now";
}

// Git merges the names of their commits alone: the next commit would take them back.
TEST_F(WorktreesTest, SubmodulesFollowAMerge) {
    // Goes into the .gitconfig of the temporary home, so it also holds for the git commands that
    // the tested code starts.
    git({"config", "--global", "protocol.file.allow", "always"});
    for (const char* name : {"inner", "lib"}) {
        home_.write(string(name) + "/a.c", "1\n");
        git({"init", "-q"}, home_ / name);
        git({"add", "-A"}, home_ / name);
        git({"commit", "-qm", "one"}, home_ / name);
    }
    // One submodule within another: the project holds lib, and lib holds inner. A merge has to
    // reach the second level as well.
    git({"submodule", "--quiet", "add", home_ / "inner", "inner"}, home_ / "lib");
    git({"commit", "-qm", "two"}, home_ / "lib");
    git({"submodule", "--quiet", "add", home_ / "lib", "lib"});
    git({"commit", "-qm", "lib"});
    const std::vector<string> update{"submodule", "--quiet", "update", "--init", "--recursive"};
    git(update);
    const WorktreeRecord record = made();
    // Git leaves submodule folders empty in a new worktree until they are updated there.
    git(update, record.root);
    const string lib = record.root + "/lib";

    // Committed from the inside out, but not in the project itself: lib's new commit is left for
    // the merge to record. The main folder's copies of lib and inner have neither commit yet and
    // must get them from the worktree.
    write(record, "lib/inner/a.c", "2\n");
    git({"commit", "-qam", "task"}, lib + "/inner");
    git({"commit", "-qam", "task"}, lib);
    EXPECT_EQ(merge(record), "merged");
    EXPECT_EQ(git({"status", "--porcelain"}), "");
    EXPECT_EQ(home_.read("My Shop!/lib/inner/a.c"), "2\n");
    EXPECT_EQ(git({"branch", "--show-current"}, project() + "/lib"), "main") << "where somebody works";

    // The task has merged what the person did, and its own submodule stands where it was.
    home_.write("My Shop!/lib/a.c", "mine\n");
    git({"commit", "-qam", "mine"}, project() + "/lib");
    git({"commit", "-qam", "mine"});
    write(record, "a.txt", "task\n");
    git({"commit", "-qam", "task"}, record.root);
    // Git merges the recorded commit of lib but leaves the worktree's lib at its old one. That
    // looks like a change by the task, and committing it would undo the person's "mine".
    git({"merge", "-q", "main"}, record.root);
    EXPECT_EQ(merge(record), "merged");
    EXPECT_EQ(git({"status", "--porcelain"}), "");
    EXPECT_EQ(home_.read("My Shop!/lib/a.c"), "mine\n");

    // The commit before the task's is "two", where a.c still reads "1". Unlike the stale state
    // above, this step back is wanted and has to arrive in the main folder.
    git({"checkout", "-q", "HEAD~1"}, lib);  // on purpose
    EXPECT_EQ(merge(record), "merged");
    EXPECT_EQ(git({"status", "--porcelain"}), "");
    EXPECT_EQ(home_.read("My Shop!/lib/a.c"), "1\n");

    write(record, "lib/a.c", "late\n");
    git({"commit", "-qam", "task"}, lib);
    git({"commit", "-qam", "task"}, record.root);
    // Plain git moves the project but not the files within lib, the state that a closed window
    // leaves behind. settle_merge then has to bring the submodules along, and tells whether the
    // merge did happen.
    git({"merge", "-q", record.branch});  // it went on when the window was closed
    EXPECT_TRUE(settle_merge(person_, record, false).value_or(false));
    EXPECT_EQ(git({"status", "--porcelain"}), "");
    EXPECT_EQ(home_.read("My Shop!/lib/a.c"), "late\n");
}

// Git keeps their commits with the worktree.
TEST_F(WorktreesTest, NamesSubmodulesWithWorkOfTheirOwn) {
    home_.write("lib/a.c", "1\n");
    for (const char* words : {"init -q", "add -A", "commit -qm lib"})
        ASSERT_EQ(::system(("git -C " + home_ / "lib" + " " + words).c_str()), 0);
    const std::vector<string> update{"-c",    "protocol.file.allow=always", "submodule", "--quiet", "update",
                                     "--init"};
    git({"-c", "protocol.file.allow=always", "submodule", "--quiet", "add", home_ / "lib", "lib"});
    git({"commit", "-qm", "lib"});
    const WorktreeRecord record = made();
    git(update, record.root);
    // The mere presence of submodules is reported, even with nothing to lose in them.
    EXPECT_EQ(shown(*removal_report(person_, record)),
              "changed: , ignored: , unique 0, detached 0, submodules");
    write(record, "a.txt", "task\n");
    git({"commit", "-q", "--allow-empty", "-m", "on"});
    home_.write("My Shop!/lib/a.c", "mine\n");
    EXPECT_EQ(merge(record), "merged") << "work within a submodule is in nobody's way";
    git({"checkout", "-q", "a.c"}, project() + "/lib");
    write(record, "lib/a.c", "2\n");
    // The change lies within lib and is not committed there. It counts as work all the same.
    EXPECT_TRUE(removal_report(person_, record)->has_unique_work());
    git({"commit", "-qam", "better"}, record.root + "/lib");
    git({"commit", "-qam", "better"}, record.root);
    // Nothing is uncommitted any more, yet lib/ is still listed, as its new commit exists only in
    // the worktree's copy of the submodule. The one unique commit is the project's own.
    EXPECT_EQ(shown(*removal_report(person_, record)),
              "changed: lib/, ignored: , unique 1, detached 0, submodules");
    EXPECT_EQ(merge(record), "merged");
    const auto report = removal_report(person_, record);
    EXPECT_EQ(shown(*report), "changed: , ignored: , unique 0, detached 0, submodules")
        << "the main folder has it, too";
    EXPECT_EQ(remove(record, *report), "removed with its branch");
}

// Both marks make git status pass over a file. The marks alone must not count as a change, but
// different content under them must, both before a removal and before a merge writes over it.
TEST_F(WorktreesTest, NamesFilesThatGitWasToldToPassOver) {
    const WorktreeRecord record = made();
    git({"update-index", "--assume-unchanged", "a.txt"}, record.root);
    git({"update-index", "--skip-worktree", "sub/b.txt"}, record.root);
    EXPECT_EQ(shown(*removal_report(person_, record)), "changed: , ignored: , unique 0, detached 0");
    write(record, "a.txt", "passwords and settings of their own\n");
    EXPECT_EQ(remove(record), "changed: a.txt, ignored: , unique 0, detached 0");

    const WorktreeRecord other = made();
    write(other, "a.txt", "task\n");
    // Moves main, so that the merge below is not a fast-forward.
    git({"commit", "-q", "--allow-empty", "-m", "on"});
    git({"update-index", "--assume-unchanged", "a.txt"});
    home_.write("My Shop!/a.txt", "passwords\n");
    EXPECT_EQ(merge(other), "dirty: a.txt") << "git would refuse, and write over them all the same";
    EXPECT_EQ(home_.read("My Shop!/a.txt"), "passwords\n");
}

// A server that runs on makes the folder anew while it is looked at under its other name.
TEST_F(WorktreesTest, ARemovalThatFailsLeavesAllInItsPlace) {
    const WorktreeRecord record = made();
    write(record, "a.txt", "work\n");
    // The wrapper plays the server: just before git removes the worktree, it makes the old folder
    // anew, with an a.txt that also exists in the one set aside and a sub/new that doesn't.
    home_.write("bin/git", "#!/bin/sh\ncase \"$*\" in *'worktree remove'*) mkdir -p '" + record.root +
                               "/sub'\nfor late in a.txt sub/new; do echo late > '" + record.root +
                               "'/$late; done;; esac\nexec /usr/bin/git \"$@\"\n");
    ::chmod((home_ / "bin/git").c_str(), 0700);
    const auto confirmed = removal_report(person_, record);
    {
        const test::TempEnvironment path("PATH", (home_ / "bin:/usr/bin:/bin").c_str());
        EXPECT_TRUE(remove(record, *confirmed).contains("cannot remove"));
    }
    // The two folders are joined again: the task's a.txt gets its name back, the late one is kept
    // beside it, and sub/new stays.
    EXPECT_EQ(read_file(record.root + "/a.txt", 100).value_or(""), "work\n");
    EXPECT_EQ(read_file(record.root + "/sub/new", 100).value_or(""), "late\n");
    EXPECT_EQ(read_file(record.root + "/sub/b.txt", 100).value_or(""), "b\n");
    const auto report = removal_report(person_, record);
    ASSERT_TRUE(report);
    EXPECT_EQ(report->changed.size(), 3u) << "a.txt, what was saved beside it, sub/new: " << shown(*report);
    // Only the worktree itself is left there, so the folder set aside is gone.
    EXPECT_EQ(std::distance(fs::directory_iterator(fs::path(record.root).parent_path()), {}), 1);
}

// What the window asks by itself starts no filter, and yet takes their files for what they are.
TEST_F(WorktreesTest, FilesThatAFilterWroteAreNoChanges) {
    // The repository holds "text" while the folder holds "TEXT". Compared byte for byte, both
    // files would pass for changed.
    git({"config", "filter.up.clean", "tr A-Z a-z"});
    git({"config", "filter.up.smudge", "tr a-z A-Z"});
    home_.write("My Shop!/.gitattributes", "*.big filter=up\n");
    for (const char* name : {"My Shop!/1.big", "My Shop!/2.big"}) home_.write(name, "TEXT\n");
    git({"add", "-A"});
    git({"commit", "-qm", "big"});
    const WorktreeRecord record = made();
    EXPECT_EQ(read_file(record.root + "/1.big", 100).value_or(""), "TEXT\n");
    const GitCaller window;
    EXPECT_EQ(shown(*removal_report(window, record)), "changed: , ignored: , unique 0, detached 0");
    // Only the file with really different content may be named. 2.big, written by the same filter,
    // must stay out of the list.
    write(record, "1.big", "OTHER\n");
    EXPECT_EQ(shown(*removal_report(window, record)), "changed: 1.big, ignored: , unique 0, detached 0");
}

// Each place where a window may be killed, as it leaves things.
TEST_F(WorktreesTest, FinishesWhatAKilledWindowBegan) {
    // Replaces the list of begun works with a single one, so each case below starts from exactly
    // one interrupted step.
    const auto killed = [&](BegunWork::Kind kind, const WorktreeRecord& record) {
        (void)change_worktrees(*store_, [&](WorktreeRecords&, std::vector<BegunWork>& begun) {
            begun = {{kind, record.root, "do it", 1 << 22, "linux:x:1"}};
        });
    };
    // Whatever the case, no begun work may be left afterwards, or the next start would take it up
    // again. What comes back are the messages that were never sent.
    const auto finish = [&] {
        const auto unsent = finish_begun_works(*store_, Cancel());
        EXPECT_TRUE(begun_works(*store_).empty());
        return unsent;
    };

    // Making: half a worktree that git still calls its own, and a task that was never told.
    WorktreeRecord record = made();
    fs::remove(record.root + "/a.txt");
    // Git itself locks a worktree with this reason while it makes one, and a locked one is not
    // removed just so.
    git({"worktree", "lock", "--reason", "initializing", record.root});
    killed(BegunWork::Kind::make, record);
    const auto unsent = finish();
    ASSERT_EQ(unsent.size(), 1u);
    // The message is handed back for the project's folder, as the worktree it was meant for is
    // gone.
    EXPECT_EQ(unsent[0].folder + ": " + unsent[0].text, project() + ": do it");
    EXPECT_TRUE(stored_worktrees(*store_).empty());
    EXPECT_FALSE(is_there(record.root));
    // A dry run of prune names entries whose folder is missing. No output means that git has
    // forgotten this one.
    EXPECT_EQ(git({"branch", "--list", "zelk/*"}) + git({"worktree", "prune", "-n"}), "");

    record = made();
    // The same interrupted step, but with work in the folder: now the worktree has to stay, and
    // only the note about it goes.
    write(record, "a.txt", "work whose session was lost\n");
    killed(BegunWork::Kind::make, record);
    finish();
    EXPECT_TRUE(is_there(record.root));
    EXPECT_EQ(remove(record, *removal_report(person_, record)), "removed with its branch");
    (void)change_worktrees(*store_,
                           [](WorktreeRecords& records, std::vector<BegunWork>&) { records.clear(); });

    // Removing: aside, and git knows it; then git doesn't.
    record = made();
    write(record, "a.txt", "work\n");
    // Has to match the name under which a removal sets a folder aside: the same parent, with
    // ".removing-" before the name.
    const string away = string(fs::path(record.root).parent_path()) + "/.removing-" +
                        string(fs::path(record.root).filename());
    fs::rename(record.root, away);
    killed(BegunWork::Kind::remove, record);
    finish();
    EXPECT_EQ(read_file(record.root + "/a.txt", 100).value_or(""), "work\n") << "it is there again";
    EXPECT_FALSE(stored_worktrees(*store_)[0].removed);
    // Set aside again, but now git forgets the worktree as well. The removal had got past the
    // point of return, so it is completed instead of undone.
    fs::rename(record.root, away);
    git({"worktree", "prune"});
    killed(BegunWork::Kind::remove, record);
    finish();
    EXPECT_FALSE(is_there(away));
    EXPECT_TRUE(stored_worktrees(*store_)[0].removed);

    // Merging: in the middle of conflicts that nobody has touched, and in those that somebody resolves.
    record = made();
    write(record, "a.txt", "task\n");
    git({"commit", "-qam", "task"}, record.root);
    home_.write("My Shop!/a.txt", "mine\n");
    git({"commit", "-qam", "mine"});
    (void)run({.argv = {"git", "merge", "-q", record.branch}, .cwd = project()}, {});
    killed(BegunWork::Kind::merge, record);
    finish();
    EXPECT_EQ(home_.read("My Shop!/a.txt"), "mine\n");
    (void)run({.argv = {"git", "merge", "-q", record.branch}, .cwd = project()}, {});
    // Differs from what git wrote with its marks, so somebody is at work on it and the merge must
    // not be taken back.
    home_.write("My Shop!/a.txt", "half resolved\n");
    killed(BegunWork::Kind::merge, record);
    finish();
    EXPECT_EQ(home_.read("My Shop!/a.txt"), "half resolved\n");
    // Ends the merge by hand. The next start finds the task's commits in main and marks the record
    // as merged.
    git({"commit", "-qam", "resolved"});
    killed(BegunWork::Kind::merge, record);
    finish();
    EXPECT_TRUE(stored_worktrees(*store_).back().merged);

    // The power went while git wrote the files. What somebody has written there since stays.
    git({"merge", "-q", "main"}, record.root);
    write(record, "a.txt", "more\n");
    write(record, "new.txt", "all of it\n");
    write(record, "sub/b.txt", "task\n");
    git({"add", "-A"}, record.root);
    git({"commit", "-qm", "more"}, record.root);
    // Three files as a crash might leave them: a.txt is complete in the task's version, new.txt
    // has only the beginning of it, and sub/b.txt holds text that is neither the old version nor
    // the task's. Only the last can be somebody's own work.
    home_.write("My Shop!/a.txt", "more\n");
    home_.write("My Shop!/new.txt", "all");
    home_.write("My Shop!/sub/b.txt", "mine\n");
    // Left by the git that died with the window. As long as it lies there, no other git can write
    // the index.
    home_.write("My Shop!/.git/index.lock", "");
    killed(BegunWork::Kind::merge, record);
    finish();
    // Neither a.txt nor new.txt shows up any more, so the traces of the broken merge are settled,
    // while the person's file remains as an unstaged change.
    EXPECT_EQ(git({"status", "--porcelain"}), "M sub/b.txt");
    EXPECT_FALSE(is_there(project() + "/.git/index.lock"));
}

}  // namespace
}  // namespace zelk::app
