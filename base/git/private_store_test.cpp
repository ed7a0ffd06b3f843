/*
 * Drives a PrivateStore with a real git in temporary folders and checks the outcome by asking git
 * and comparing bytes. The usual path is to write files in the project, let changes() find them
 * and take() turn them into a tree, then let keep() name that tree and prune() free the rest.
 * Objects are read back through the store's own command(), and the project's repository is handled
 * by a separate git call. An open store holds its lock, so tests that open the same place twice
 * end the first one's scope before that.
 */
#include "base/git/private_store.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <map>
#include <memory>

#include "base/text/cut.h"
#include "tests/temp_folder.h"

namespace zelk::git {
namespace {

namespace fs = std::filesystem;
using std::string;
using Words = std::vector<string>;

class PrivateStoreTest : public testing::Test {
protected:
    // Five words go in front, so words[5] is the caller's first one, the git subcommand, and names
    // the failed call. The identity is given on the command line because HOME is an empty folder
    // here and a commit needs one.
    string plain(Words words) {
        words.insert(words.begin(), {string(kGit), "-c", "user.name=a", "-c", "user.email=a@b"});
        auto done = run({.argv = words, .cwd = project_.path()}, {});
        EXPECT_TRUE(done && done->end.ok()) << words[5] << (done ? done->err : "");
        return done ? string(trim(done->out)) : "";
    }
    void make_repository() {
        plain({"init", "-q", "-b", "trunk"});
        project_.write("kept", "one\n");
        project_.write("sub/deep", "two\n");
        project_.write(".gitignore", "*.o\n");
        // The files are aged before `add`, so the index records stamps clearly older than itself,
        // and unchanged files can be told by stamp alone.
        let_rest();
        plain({"add", "."});
        plain({"commit", "-qm", "first"});
    }
    // What is as old as the index may have changed since, and a file system's clock may tick slowly.
    void let_rest() {
        for (const auto& entry : fs::recursive_directory_iterator(project_.path()))
            if (entry.is_regular_file() && !entry.path().string().contains("/.git/"))
                fs::last_write_time(entry, fs::file_time_type::clock::now() - std::chrono::seconds(10));
    }
    StorePlace place() {
        // Store and index lie in a different temporary folder than the work tree, so they don't
        // turn up among its changes.
        return {.folder = state_ / "a/store",
                .index = state_ / "a/index",
                .work_tree = project_.path(),
                .source = repository_at(project_.path())};
    }
    PrivateStore open(StorePlace place) {
        auto store = PrivateStore::open(std::move(place), Deadline::in_ms(60'000), Cancel());
        if (!store) ADD_FAILURE() << store.error().name << store.error().text;
        return *std::move(store);
    }
    PrivateStore open() { return open(place()); }
    // "path", "-path" where it is gone, "+path" where it is new.
    string shown(const Result<std::vector<ChangedPath>>& changes) {
        if (!changes) return string(changes.error().name) + changes.error().text;
        Words words;
        // `gone` is asked first, so a path that is gone shows as "-path" whether or not the index
        // knew it.
        for (const ChangedPath& change : *changes)
            words.push_back((change.gone ? "-" : change.known ? "" : "+") + change.path);
        return join(words, " ");
    }
    string taken(PrivateStore& store) {
        auto changes = store.changes();
        EXPECT_TRUE(changes) << shown(changes);
        // take() gets the very list that changes() filled. If changes() fails, take() isn't called
        // and the result is an empty string.
        auto tree = changes ? store.take(*changes) : fail("");
        EXPECT_TRUE(tree) << tree.error().name << tree.error().text;
        return tree.value_or("");
    }
    string asked(const PrivateStore& store, Words words) {
        auto done = run(store.command(std::move(words)), {});
        // A failure comes back as text beginning with "failed: ", so a test can also expect that
        // an object is missing. Output isn't trimmed: a blob's last newline counts.
        return done->end.ok() ? done->out : "failed: " + done->err;
    }
    string listed(const PrivateStore& store, const string& tree) {
        return string(trim(asked(store, {"ls-tree", "-r", "--name-only", "--full-tree", tree})));
    }
    // Every file of git's with its bytes.
    std::map<string, string> repository_bytes() {
        std::map<string, string> files;
        for (const auto& entry : fs::recursive_directory_iterator(project_ / ".git")) {
            std::ifstream file(entry.path(), std::ios::binary);
            // Folders are entered with empty content, so an added or removed empty folder makes
            // the maps differ too.
            files[entry.path()] =
                entry.is_directory() ? "" : string(std::istreambuf_iterator<char>(file), {});
        }
        return files;
    }

    test::TempFolder home_, project_, state_;
    // Reads home_ while it is initialized, so it has to be declared after it.
    test::TempEnvironment home_variable_{"HOME", home_.path().c_str()};
    test::TempEnvironment no_system_{"GIT_CONFIG_NOSYSTEM", "1"};
};

TEST_F(PrivateStoreTest, TakesWhatChangedAndLeavesTheRepositoryAlone) {
    make_repository();
    // Asks for the commit's tree, not the commit, since take() answers a tree and equal content
    // gives equal ids.
    const string head = plain({"rev-parse", "HEAD^{tree}"});
    const auto before = repository_bytes();

    PrivateStore store = open();
    EXPECT_EQ(taken(store), head);
    // The size stays at 4 bytes, so the difference has to be found by the newer stamp.
    project_.write("kept", "ONE\n");  // as long as before
    project_.write("sub/new\nname", "new");
    project_.write("ignored.o", "x");
    project_.write("sub/.GIT/x", "git takes no such path");
    fs::remove(project_ / "sub/deep");
    fs::create_symlink("nowhere", project_ / "link");
    // A pipe is neither file nor link and must be passed over: opening one to read would wait for
    // a writer.
    ASSERT_EQ(::mkfifo((project_ / "pipe").c_str(), 0600), 0);
    auto changes = store.changes();
    EXPECT_EQ(shown(changes), "kept +link -sub/deep +sub/new\nname");
    const string tree = *store.take(*changes);
    EXPECT_EQ(listed(store, tree), ".gitignore\nkept\nlink\n\"sub/new\\nname\"");
    EXPECT_EQ(asked(store, {"cat-file", "blob", tree + ":kept"}), "ONE\n");
    EXPECT_EQ(asked(store, {"cat-file", "blob", tree + ":link"}), "nowhere");

    // "sub/deep" is no longer in the tree, and asking for it leaves it out rather than failing.
    EXPECT_EQ(listed(store, *store.part(tree, {"kept", "sub/deep", "sub/new\nname"})),
              "kept\n\"sub/new\\nname\"");
    auto commit = store.commit(tree, "", "a turn\n");
    ASSERT_TRUE(commit) << commit.error().text;
    ASSERT_TRUE(store.keep({{"turn/1", *commit}}));
    ASSERT_TRUE(store.prune(0));
    EXPECT_EQ(repository_bytes(), before);
}

TEST_F(PrivateStoreTest, SurvivesWhatTheRepositoryForgets) {
    make_repository();
    project_.write("kept", "only staged\n");
    plain({"add", "kept"});  // the store borrows it
    string tree, part;
    {
        PrivateStore store = open();
        tree = taken(store);
        part = *store.part(tree, {"kept"});
        auto kept = store.keep(
            {{"turn/1/after", tree}, {"turn/1/part", part}, {"open/1", *store.commit(tree, "", "x")}});
        ASSERT_TRUE(kept) << kept.error().name << kept.error().text;
    }
    plain({"reset", "-q"});
    fs::remove_all(project_ / ".git/refs/heads");  // nothing is reachable any more
    fs::create_directory(project_ / ".git/refs/heads");
    // The index and the logs name objects as well, so gc would spare them if these stayed.
    fs::remove(project_ / ".git/index");
    fs::remove_all(project_ / ".git/logs");
    plain({"gc", "-q", "--prune=now"});

    StorePlace alone = place();
    // With no source there is nothing to borrow from, so whatever is read below must have been
    // copied in by keep().
    alone.source.reset();
    PrivateStore store = open(alone);
    EXPECT_EQ(asked(store, {"cat-file", "blob", part + ":kept"}), "only staged\n");
    EXPECT_EQ(asked(store, {"fsck", "--full", "--strict", "--no-dangling"}), "");
    ASSERT_TRUE(store.prune(0));
    EXPECT_EQ(asked(store, {"cat-file", "blob", tree + ":sub/deep"}), "two\n");
}

TEST_F(PrivateStoreTest, BeginsAnewWhereBorrowedObjectsAreGone) {
    make_repository();
    project_.write("kept", "only staged\n");
    plain({"add", "kept"});
    PrivateStore store = open();
    const string tree = taken(store);
    plain({"reset", "-q"});
    plain({"gc", "-q", "--prune=now"});
    // The staged blob was merely borrowed and gc has dropped it, so keep() can't copy it in. It
    // must name nothing and give up the index.
    auto kept = store.keep({{"turn/1", tree}});
    ASSERT_FALSE(kept);
    EXPECT_EQ(kept.error().name, "IndexUnusable");
    EXPECT_TRUE(store.refs("")->empty());
    // The file still holds the staged text, so reading everything anew leads to the same tree id.
    EXPECT_EQ(taken(store), tree);
    EXPECT_TRUE(store.keep({{"turn/1", tree}}));
}

TEST_F(PrivateStoreTest, KeepsBytesOrWhatGitWouldKeep) {
    // Written before make_repository(), so that its `add` already obeys the attributes and stores
    // a.txt with plain line feeds.
    project_.write(".gitattributes", "*.txt text\n*.big filter=big\n");
    project_.write("a.txt", "one\r\ntwo\r\n");
    project_.write("b.big", "bytes");
    make_repository();
    StorePlace bytes = place();
    {
        PrivateStore store = open(bytes);
        EXPECT_EQ(asked(store, {"cat-file", "blob", taken(store) + ":a.txt"}), "one\r\ntwo\r\n");
    }
    StorePlace gits = place();
    gits.as_git = true;
    gits.folder = state_ / "b/store";
    gits.index = state_ / "b/index";
    PrivateStore store = open(gits);
    // On disk a.txt has "\r\n" and in the repository "\n", yet it must not count as changed when
    // line ends are kept as git does.
    EXPECT_EQ(shown(store.changes()).find("a.txt"), string::npos);
    project_.write("a.txt", "three\r\n");
    EXPECT_EQ(asked(store, {"cat-file", "blob", taken(store) + ":a.txt"}), "three\n");
}

TEST_F(PrivateStoreTest, HoldsOnlyItsPartAndNothingExcluded) {
    make_repository();
    project_.write("sub/.env", "secret");
    project_.write("sub/node_modules/x", "");
    plain({"add", "-f", "sub"});  // tracked, and still not to be kept
    project_.write("other", "");
    StorePlace below = place();
    below.below = "sub";
    below.excludes = {"node_modules/", ".env", ".env.*"};
    {
        PrivateStore store = open(below);
        // Paths still start at the work tree, hence "sub/deep" and not "deep". "other" lies
        // outside the part.
        EXPECT_EQ(listed(store, taken(store)), "sub/deep");
        fs::rename(project_ / "sub", project_ / "away");
        // The same files can still be reached through the link, but a link isn't the folder, so
        // the tracked file counts as gone.
        fs::create_directory_symlink("away", project_ / "sub");
        EXPECT_EQ(shown(store.changes()), "-sub/deep") << "read through a link";
        fs::remove(project_ / "sub");
        fs::rename(project_ / "away", project_ / "sub");
    }
    // Without git only ignore rules decide: "build" counts.
    fs::remove_all(project_ / ".git");
    project_.write("build/out.o", "");
    project_.write("build/page", "");
    project_.write("sub/dist/page", "");
    // Files as young as the index could be reported again, and the last check expects no changes.
    let_rest();
    below.below = "";
    below.source.reset();
    below.folder = state_ / "b/store";
    below.index = state_ / "b/index";
    PrivateStore store = open(below);
    EXPECT_EQ(listed(store, taken(store)), ".gitignore\nbuild/page\nkept\nother\nsub/deep\nsub/dist/page");
    EXPECT_EQ(shown(store.changes()), "");
}

TEST_F(PrivateStoreTest, ChangesItsRefsTogether) {
    make_repository();
    PrivateStore store = open();
    const string tree = taken(store), commit = *store.commit(tree, "", "x");
    ASSERT_TRUE(store.keep({{"open/1", tree}, {"turn/1/before", tree}, {"turn/1/after", commit}}));
    // Has the form of an object id, but no such object exists.
    const string none(40, '1');
    // Each bad ref follows a valid removal of "turn/1/after", which must not happen either.
    // "turn/1" clashes with "turn/1/before" below it, and "open/1/x" with the ref "open/1" above
    // it.
    for (const StoreRef& bad : {StoreRef{"a.b", tree}, StoreRef{"../x", tree}, StoreRef{"a//b", tree},
                                StoreRef{"turn/1", tree}, StoreRef{"open/1/x", tree}, StoreRef{"x", "HEAD"},
                                StoreRef{string(129, 'a'), tree}, StoreRef{"x", none}})
        EXPECT_FALSE(store.keep({{"turn/1/after"}, bad})) << bad.name;
    auto refs = store.refs("");
    ASSERT_TRUE(refs && refs->size() == 3);
    // Refs come sorted by name: "open/1", "turn/1/after", "turn/1/before". The second is the
    // commit and has a time; the first names a tree and has 0.
    EXPECT_EQ((*refs)[0].name, "open/1");
    EXPECT_EQ((*refs)[0].at_ms, 0);
    EXPECT_EQ((*refs)[1].id, commit);
    EXPECT_GT((*refs)[1].at_ms, 0);
    // Removing "turn/1" takes both refs below it, while "open/1" stays beside the new "open/2".
    ASSERT_TRUE(store.keep({{"turn/1"}, {"open/2", tree}}));
    EXPECT_TRUE(store.refs("turn")->empty());
    EXPECT_EQ(store.refs("open")->size(), 2);
}

TEST_F(PrivateStoreTest, FreesWhatNothingNames) {
    project_.write("file", "old");
    PrivateStore store = open();
    const string old = taken(store);
    ASSERT_TRUE(store.keep({{"a", old}}));
    project_.write("file", "newer");
    const string now = taken(store);
    ASSERT_TRUE(store.keep({{"a", now}}));
    // The old blob is named by nothing now but is younger than an hour, so it stays.
    ASSERT_TRUE(store.prune(3'600'000));
    EXPECT_EQ(asked(store, {"cat-file", "blob", old + ":file"}), "old");
    ASSERT_TRUE(store.keep({{"a"}}));
    ASSERT_TRUE(store.prune(0));
    EXPECT_TRUE(asked(store, {"cat-file", "blob", old + ":file"}).starts_with("failed"));
    // No ref names this tree since "a" was removed; the index alone has kept its objects from
    // prune(0).
    EXPECT_EQ(taken(store), now);
    EXPECT_TRUE(store.keep({{"a", now}})) << "what the index knows has to stay";
}

TEST_F(PrivateStoreTest, MendsWhatAKilledGitLeft) {
    make_repository();
    // The temporary lives until the end of this statement, so its lock is released before the next
    // open(). The pointer supplies the lvalue that taken() needs.
    const string tree = taken(*std::make_unique<PrivateStore>(open()));
    state_.write("a/index.lock", "");
    state_.write("a/store.new/HEAD", "");
    project_.write("kept", "more\n");
    {
        PrivateStore store = open();
        EXPECT_NE(taken(store), tree);
        auto second = PrivateStore::open(place(), Deadline::in_ms(20), Cancel());
        EXPECT_EQ(second ? "" : second.error().name, "LockBusy");
    }
    project_.write("kept", "one\n");
    // Without HEAD git doesn't accept the folder as a repository, so open() has to make the store
    // anew and the tree must still come out the same.
    fs::remove(state_ / "a/store/HEAD");
    PrivateStore store = open();
    EXPECT_EQ(taken(store), tree);
    // Just the four bytes an index begins with, written while the store is open, so changes()
    // itself has to cope with a cut-off index.
    state_.write("a/index", "DIRC");
    EXPECT_EQ(taken(store), tree);
    state_.write("a/store/.packed-refs.tmp.1", "# pack-refs");
    EXPECT_TRUE(store.keep({{"a", tree}}));
    EXPECT_FALSE(fs::exists(state_ / "a/store/.packed-refs.tmp.1"));
}

// Killed wherever it is, a store opens and works, and what was kept is there.
TEST_F(PrivateStoreTest, WorksAfterAKillAtAnyMoment) {
    make_repository();
    string kept;
    // Six rounds, with kills after 0, 37, 74, 111, 148 and 185 ms. Each works on what the round
    // before left behind.
    for (int after_ms = 0; after_ms < 200; after_ms += 37) {
        // Contents differ from round to round: in the second, "many/7" holds 37 * 100 + 7 = 3707.
        for (int i = 0; i < 20; ++i)
            project_.write("many/" + std::to_string(i), std::to_string(after_ms * 100 + i));
        const pid_t child = ::fork();
        if (child == 0) {
            auto store = PrivateStore::open(place(), Deadline::in_ms(60'000), Cancel());
            // Runs until a step fails or the kill comes. "turn" changes each time, so every pass
            // has a new tree to keep. The child leaves by _exit(), which skips destructors, as the
            // temporary folders belong to the parent.
            for (int turn = 0; store; ++turn) {
                project_.write("turn", std::to_string(turn) + " " + std::to_string(after_ms));
                auto changes = store->changes();
                auto tree = changes ? store->take(*changes) : fail("");
                if (!tree || !store->keep({{"a", *tree}, {"b", *tree}}) || !store->prune(0)) break;
            }
            ::_exit(0);
        }
        ::usleep(static_cast<useconds_t>(after_ms) * 1000);
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);

        PrivateStore store = open();
        const auto refs = store.refs("");
        ASSERT_TRUE(refs) << refs.error().text;
        // The kill may come before the first keep(), so no refs is fine. One ref alone, or two
        // that differ, would mean that keep() was done by halves.
        if (!refs->empty()) {
            ASSERT_EQ(refs->size(), 2);
            EXPECT_EQ((*refs)[0].id, (*refs)[1].id);
        }
        const string tree = taken(store);
        ASSERT_TRUE(store.keep({{"a", tree}, {"b", tree}})) << after_ms;
        EXPECT_EQ(asked(store, {"fsck", "--full", "--no-dangling"}), "") << after_ms;
        EXPECT_EQ(asked(store, {"cat-file", "blob", tree + ":many/7"}), std::to_string(after_ms * 100 + 7));
    }
}

}  // namespace
}  // namespace zelk::git
