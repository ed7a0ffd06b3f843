/*
 * Plays whole turns in real folders: start saves the files, the test changes them, end records the
 * difference, and restore undoes or redoes it, after which the files on disk are compared. The
 * capture from start has to be passed to end, also when it holds only a problem. Restore writes
 * the new record over its argument, so a first call undoes and a second one redoes. HOME points to
 * a temporary folder meanwhile.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "app/state/checkpoints/record_turn.h"
#include "app/state/checkpoints/restore.h"
#include "base/text/cut.h"
#include "tests/temp_folder.h"

namespace zelk::app {
namespace {

namespace fs = std::filesystem;
using std::string;

class CheckpointsTest : public testing::Test {
protected:
    // An ASSERT in a helper leaves only the helper: the test goes on, though it is marked as
    // failed.
    void git(std::vector<string> words) {
        words.insert(words.begin(), {"git", "-c", "user.name=a", "-c", "user.email=a@b"});
        const auto done = run({.argv = words, .cwd = project_.path()}, {});
        ASSERT_TRUE(done && done->end.ok()) << (done ? done->err : "");
    }
    Captured<TurnStartCapture> start() { return record_turn_start(project_.path(), Cancel()); }
    // With shared set, a second task is at work in the folder for a moment, and reports the path
    // in both as changed by it. The paths in reported are those that the turn itself names.
    std::optional<CheckpointRecord> end(const Captured<TurnStartCapture>& from, bool shared = false,
                                        std::vector<string> reported = {}, const string& both = {}) {
        // Has to be there before the other one comes, since it is this one that record_turn_end
        // asks whether the folder was shared.
        auto busy = std::make_shared<sessions::BusyFolder>(project_.path(), "thread");
        if (shared) sessions::BusyFolder(project_.path(), "other").changes(both);  // it came and went
        return record_turn_end({.folder = project_.path(),
                                .thread = "thread",
                                .prompt = "do it",
                                .busy = std::move(busy),
                                .reported_paths = std::move(reported)},
                               from, Cancel());
    }
    // One added, one removed and one changed file read "+new -gone kept ". A record without
    // changes gives an empty text, and no record gives "none".
    static string shown(const std::optional<CheckpointRecord>& record) {
        if (!record) return "none";
        string all;
        for (const FileChange& change : record->changes)
            all += (!change.before ? "+" : !change.after ? "-" : "") + change.path + " ";
        return all;
    }
    // "kept 1, failed: a b", "changed: a, shared: b"…
    string restore(CheckpointRecord& record, RestoreMode mode = RestoreMode::check) {
        auto outcome = restore_turn_files("thread", record, mode, Cancel());
        if (auto* changed = std::get_if<ChangedFiles>(&outcome))
            return "changed: " + join(changed->changed, " ") + ", shared: " + join(changed->shared, " ");
        if (auto* why = std::get_if<NotRestored>(&outcome))
            return *why == NotRestored::expired ? "expired" : "no folder";
        auto& done = std::get<Restored>(outcome);
        // Only a finished restore replaces the record. After "changed" or "expired" the caller
        // still has the old one and can try another mode with it.
        record = done.record;
        return "kept " + std::to_string(done.kept) + ", failed: " + join(done.failed, " ");
    }
    // Every file outside of .git, with its kind and content.
    std::map<string, string> files() {
        std::map<string, string> all;
        for (auto entry = fs::recursive_directory_iterator(project_.path());
             entry != fs::recursive_directory_iterator(); ++entry) {
            const string name = entry->path().lexically_relative(project_.path());
            if (name == ".git") {
                // Git's own files change with its commands and would spoil the comparison.
                entry.disable_recursion_pending();
                continue;
            }
            struct stat status;
            EXPECT_EQ(::lstat(entry->path().c_str(), &status), 0);
            // Of the permissions only the owner's execute bit is compared. The others may differ
            // after an undo: a file that was removed comes back with 0600.
            all[name] = std::to_string(status.st_mode & (S_IFMT | S_IXUSR)) + " " +
                        (entry->is_symlink()        ? fs::read_symlink(entry->path()).string()
                         : entry->is_regular_file() ? project_.read(name)
                                                    : "");
        }
        return all;
    }

    // Members are made in this order, and home_ must exist before its path goes into HOME below.
    test::TempFolder home_, project_;
    test::TempEnvironment home_variable_{"HOME", home_.path().c_str()}, state_variable_{"ZELK_HOME", nullptr};
};

// One turn with each kind of change: other words, removal, a file that becomes a folder, a mode, a
// link's target and odd names. Undo must give the first state, and redo the second.
TEST_F(CheckpointsTest, AllThatATurnDidIsTakenBackAndPutThereAgain) {
    for (bool in_repo : {false, true}) {
        SCOPED_TRACE(in_repo);
        if (in_repo) git({"init", "-q"});
        project_.write("kept", "one\r\n");
        project_.write("gone/deep", "two");
        project_.write("place", "a file");
        project_.write("tool", "#!/bin/sh\n");
        project_.write(".gitignore", "*.o\n.env\n");
        project_.write("old.o", "built");
        project_.write(".env", "SECRET=1");
        fs::create_symlink("kept", project_ / "link");
        if (in_repo) {
            git({"add", "-A"});  // staged and never committed
            // With this setting git would convert line ends by itself. The "\r\n" in the file kept
            // must come back byte for byte all the same.
            git({"config", "core.autocrlf", "true"});
        }
        const auto before = files();

        const auto from = start();
        ASSERT_TRUE(from) << static_cast<int>(from.error());
        project_.write("kept", "ONE\r\n");
        project_.write("gone/deep", "");
        fs::remove_all(project_ / "gone");
        // The undo has to clear away the folder place before the file of that name fits there
        // again.
        fs::remove(project_ / "place");
        project_.write("place/new/file", "in a new folder");
        ::chmod((project_ / "tool").c_str(), 0700);
        fs::remove(project_ / "link");
        fs::create_symlink("tool", project_ / "link");
        project_.write("line\nfeed", "x");
        // A lone 0xe9 isn't UTF-8, so this name also tries the form in which the records file
        // holds such paths.
        project_.write("broken\xe9", "x");
        project_.write(".gitignore", ".env\n");  // old.o is no new file
        const auto after = files();
        auto record = end(from);
        EXPECT_EQ(shown(record),
                  ".gitignore +broken\xe9 -gone/deep kept +line\nfeed link -place +place/new/file tool ");
        if (in_repo) {
            // Empties the project's index and prunes the objects that only it held. An undo that
            // leaned on the project's repository would find nothing there.
            git({"rm", "-rfq", "--cached", "."});
            git({"gc", "-q", "--prune=now"});
        }

        auto stored = load_checkpoint_records("thread");
        // The request from end sets no ord, so the record is found under 0.
        ASSERT_TRUE(stored.contains(0));
        EXPECT_EQ(restore(stored[0]), "kept 0, failed: ");
        EXPECT_EQ(files(), before);
        struct stat status;
        ASSERT_EQ(::stat((project_ / "gone/deep").c_str(), &status), 0);
        EXPECT_EQ(status.st_mode & 0777, 0600u) << "nobody else may read it now, either";
        // Read from the disk again, so that the redo relies on what the undo stored and not on the
        // copy in memory.
        stored = load_checkpoint_records("thread");
        EXPECT_EQ(restore(stored[0]), "kept 0, failed: ");
        EXPECT_EQ(files(), after);
        // The second pass, inside a repository, begins with an empty folder.
        fs::remove_all(project_.path());
        fs::create_directory(project_.path());
    }
}

// Git doesn't know that it is there.
TEST_F(CheckpointsTest, AnEmptyFolderStandsInNoFilesWay) {
    project_.write("notes", "1");
    const auto from = start();
    fs::remove(project_ / "notes");
    fs::create_directory(project_ / "notes");
    auto record = end(from);
    ASSERT_TRUE(record);
    EXPECT_EQ(restore(*record), "kept 0, failed: ");
    EXPECT_EQ(project_.read("notes"), "1");
}

TEST_F(CheckpointsTest, WhatSomebodyElseChangedTooIsNamed) {
    project_.write("a", "1");
    project_.write("b", "1");
    const auto from = start();
    project_.write("a", "2");
    project_.write("b", "2");
    // The turn reports both files, but the other task reports b too. That takes b off the list of
    // what is surely the turn's, and only b is named.
    auto record = end(from, true, {"a", "b"}, project_ / "b");
    ASSERT_TRUE(record);
    EXPECT_EQ(restore(*record), "changed: , shared: b");
}

TEST_F(CheckpointsTest, WhatChangedSinceIsNamedFirst) {
    project_.write("a", "1");
    project_.write("b", "1");
    project_.write("c", "1");
    const auto from = start();
    for (const char* name : {"a", "b", "c"}) project_.write(name, "2");
    // Nobody reports c while the folder is shared, so it may be the other task's work.
    auto record = end(from, true, {"a", "b"});
    ASSERT_TRUE(record);
    project_.write("b", "3");
    // In check mode, one doubtful path is enough to hold back the whole undo: a still has the
    // turn's "2" afterwards.
    EXPECT_EQ(restore(*record), "changed: b, shared: c");
    EXPECT_EQ(project_.read("a"), "2");
    // A copy, since restore changes its argument. The original, not undone, is needed again for
    // replace_changed below.
    CheckpointRecord other = *record;
    EXPECT_EQ(restore(other, RestoreMode::keep_changed), "kept 2, failed: ");
    // Only a went back to "1". The later "3" in b and the doubtful "2" in c were kept, which are
    // the two that are counted.
    EXPECT_EQ(project_.read("a") + project_.read("b") + project_.read("c"), "132");
    EXPECT_EQ(restore(other), "kept 0, failed: ");

    EXPECT_EQ(restore(*record, RestoreMode::replace_changed), "kept 0, failed: ");
    EXPECT_EQ(project_.read("a") + project_.read("b") + project_.read("c"), "111");
    // The redo restores what the undo replaced, which is "2" for a and c but "3" for b.
    EXPECT_EQ(restore(*record), "kept 0, failed: ");
    EXPECT_EQ(project_.read("b"), "3") << "the later words come back";
}

// A records file may have been edited, and folders replaced by links.
TEST_F(CheckpointsTest, NothingOutsideTheFolderIsEverTouched) {
    test::TempFolder elsewhere;
    elsewhere.write("file", "theirs");
    project_.write("sub/file", "1");
    const auto from = start();
    project_.write("sub/file", "2");
    auto record = end(from);
    ASSERT_TRUE(record);
    fs::remove_all(project_ / "sub");
    fs::create_directory_symlink(elsewhere.path(), project_ / "sub");
    // The folder sub is now a link that leads elsewhere. Following it would overwrite a file
    // outside of the project, so the path must fail even in replace_changed.
    EXPECT_EQ(restore(*record, RestoreMode::replace_changed), "kept 0, failed: sub/file");
    // A way up, an absolute path, git's own folder, and the same in capitals, which a file system
    // that ignores case takes for .git.
    for (const string& path : {"../" + fs::path(elsewhere.path()).filename().string() + "/file",
                               elsewhere / "file", string(".git/config"), string("sub/.GIT")}) {
        CheckpointRecord edited = *record;
        edited.changes[0].path = path;
        EXPECT_EQ(restore(edited, RestoreMode::replace_changed), "kept 0, failed: " + path);
    }
    EXPECT_EQ(elsewhere.read("file"), "theirs");
    CheckpointRecord edited = *record;
    // Here the path is harmless and the root is wrong. A record whose root isn't the folder its
    // store was made for must be refused as a whole.
    edited.root = fs::canonical(elsewhere.path());
    edited.changes[0].path = "file";
    EXPECT_EQ(restore(edited, RestoreMode::replace_changed), "no folder");
    EXPECT_EQ(elsewhere.read("file"), "theirs");
    // Without the store there are no contents to put back, which is told apart from a folder that
    // is missing.
    fs::remove_all(record->store);
    EXPECT_EQ(restore(*record), "expired");
}

TEST_F(CheckpointsTest, AKilledUndoIsFinishedByTheNextOne) {
    constexpr int kFiles = 40;
    auto write = [&](const char* text) {
        for (int i = 0; i < kFiles; ++i) project_.write("f" + std::to_string(i), text);
    };
    write("before");
    const auto from = start();
    write("after");
    fs::remove(project_ / "f0");
    project_.write("new", "after");
    ASSERT_TRUE(end(from));
    const auto after = files();
    // Fifteen delays from 1 to 57 ms, so that the kill comes at different moments of the undo, or
    // after it.
    for (int delay_ms = 1; delay_ms < 60; delay_ms += 4) {
        SCOPED_TRACE(delay_ms);
        const pid_t child = ::fork();
        if (child == 0) {
            auto record = load_checkpoint_records("thread")[0];
            (void)restore_turn_files("thread", record, RestoreMode::check, Cancel());
            ::_exit(0);
        }
        ::usleep(static_cast<useconds_t>(delay_ms * 1000));  // the moment is what is tried
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        // Starts at 1, since the turn removed f0 and the undo may not have reached it. Any other
        // file must be whole, with the old words or the new ones.
        for (int i = 1; i < kFiles; ++i) {
            const string text = project_.read("f" + std::to_string(i));
            EXPECT_TRUE(text == "before" || text == "after") << i << text;
        }
        auto record = load_checkpoint_records("thread")[0];
        // When the child was done before the kill, the undo is already written down, and another
        // call would redo it.
        if (!record.undone) {
            EXPECT_EQ(restore(record), "kept 0, failed: ");
        }
        // Forty means that f0 is back, new is gone and no temporary file remains.
        EXPECT_EQ(files().size(), kFiles) << "nothing is left behind";
        EXPECT_EQ(project_.read("f0"), "before");
        // Redoes the turn, so that the next delay starts from the same files.
        EXPECT_EQ(restore(record), "kept 0, failed: ");
        EXPECT_EQ(files(), after);
    }
}

TEST_F(CheckpointsTest, SaysWhyThereIsNoUndo) {
    const auto home = record_turn_start(home_.path(), Cancel());
    ASSERT_FALSE(home);
    EXPECT_EQ(home.error(), CaptureProblem::home_folder);
    EXPECT_FALSE(end(home)) << "nobody misses it";
    // A reported path means that the turn changed something, so this time a record is kept to say
    // why it has no undo.
    EXPECT_EQ(end(home, false, {"a"})->why, CaptureProblem::home_folder);

    const auto from = start();
    // One byte more than 20 MiB, which is 20971521 in all. The file is too large to be saved, so
    // it is only counted in skipped.
    fs::resize_file(project_.write("huge", ""), (20 << 20) + 1);
    const auto record = end(from);
    ASSERT_TRUE(record);
    EXPECT_EQ(record->skipped, 1);
    EXPECT_EQ(shown(record), "");
    // A limit of 30000000 lies above the size of huge, so the next capture holds the file, and
    // emptying it shows as a change.
    std::ofstream(from->store.git_dir + "/limit") << "+30000000\n";  // by hand
    const auto larger = start();
    project_.write("huge", "");
    EXPECT_EQ(shown(end(larger)), "huge ");
}

// What no snapshot held may look new when the turn has ended. An undo that removed it would lose it.
TEST_F(CheckpointsTest, WhatWasThereBeforeStays) {
    git({"init", "-q"});
    git({"init", "-q", "sub"});
    // Each of these is outside the first snapshot for a reason of its own: a nested repository, a
    // folder that ignores itself, and two names in git's exclude list.
    for (const char* name : {"sub/theirs", "venv/theirs", "secret", "moved"}) project_.write(name, name);
    project_.write("venv/.gitignore", "*\n");
    project_.write(".git/info/exclude", "secret\nmoved\n");
    project_.write("a", "1");
    ::usleep(20'000);  // else the files are as new as the turn
    const auto from = start();
    ASSERT_TRUE(from);
    project_.write("a", "2");
    // Takes those reasons away, so the second snapshot sees all four for the first time.
    fs::remove_all(project_ / "sub/.git");
    fs::remove(project_ / "venv/.gitignore");
    project_.write(".git/info/exclude", "");
    // The new name was on no ignored list. Only the file's age tells that it isn't the turn's.
    fs::rename(project_ / "moved", project_ / "here");
    project_.write("new", "");
    EXPECT_EQ(shown(end(from)), "a +new ");
}

TEST_F(CheckpointsTest, LaterWordsComeBackThoughARedoFailed) {
    project_.write("d/a", "1");
    project_.write("b", "1");
    const auto from = start();
    project_.write("d/a", "2");
    project_.write("b", "2");
    auto record = end(from);
    ASSERT_TRUE(record);
    project_.write("d/a", "theirs");
    // Has no undone list, as if the program had died after changing the files and before storing
    // the record.
    const CheckpointRecord killed = *record;  // before the undo was written down
    EXPECT_EQ(restore(*record, RestoreMode::replace_changed), "kept 0, failed: ");
    fs::rename(project_ / "d", project_ / "e");
    // A file now stands where the folder d should be, so the redo can't reach d/a, though it can
    // still do b.
    project_.write("d", "in the way");
    EXPECT_EQ(restore(*record, RestoreMode::replace_changed), "kept 0, failed: d/a");
    fs::remove(project_ / "d");
    fs::rename(project_ / "e", project_ / "d");
    // When the first call begins, d/a already holds "1". After the second it must hold "theirs"
    // and not the turn's "2", which needs the replaced words to be remembered across both
    // accidents.
    for (CheckpointRecord again : {*record, killed}) {
        EXPECT_EQ(restore(again), "kept 0, failed: ");
        EXPECT_EQ(restore(again), "kept 0, failed: ");
        EXPECT_EQ(project_.read("d/a"), "theirs");
        // As the undo left it, so that the killed record starts from the same content.
        project_.write("d/a", "1");
    }
}

TEST_F(CheckpointsTest, ADamagedStoreMakesRoomForANewOne) {
    project_.write("a", "1");
    const auto first = start();
    ASSERT_TRUE(first);
    // Git can't read this config. The next start has to put a new store in its place and still
    // succeed.
    std::ofstream(first->store.git_dir + "/config") << "[[[";
    const auto from = start();
    ASSERT_TRUE(from);
    project_.write("a", "2");
    auto record = end(from);
    ASSERT_TRUE(record);
    EXPECT_EQ(restore(*record), "kept 0, failed: ");
    EXPECT_EQ(project_.read("a"), "1");
}

// An editor empties the file first, and writes a moment later.
TEST_F(CheckpointsTest, AFileThatIsBeingSavedStays) {
    project_.write("a", "1");
    project_.write("b", "1");
    const auto from = start();
    project_.write("a", "2");
    project_.write("b", "2");
    project_.write("new", "2");
    auto record = end(from);
    ASSERT_TRUE(record);
    {
        // Opening the streams empties both files at once, and they stay open until the block ends.
        // The undo meets them in just that state.
        std::ofstream a(project_ / "a"), added(project_ / "new");
        // Both open files are left alone and named, while b is undone as usual.
        EXPECT_EQ(restore(*record, RestoreMode::replace_changed), "kept 0, failed: new a");
        a << "theirs";
        added << "theirs";
    }
    EXPECT_EQ(project_.read("a") + project_.read("b") + project_.read("new"), "theirs1theirs");
}

}  // namespace
}  // namespace zelk::app
