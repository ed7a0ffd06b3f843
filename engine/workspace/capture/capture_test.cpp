/*
 * Tests captures against real git repositories in temporary folders, along with the rules for
 * sensitive paths, the upkeep that evicts old sessions, and the JSON form of a result. CaptureTest
 * makes a small repository and points ZELK_HOME at a folder of its own; its tests change files,
 * capture, and then ask git about the store, to see what was really kept. Most results are partial
 * rather than complete, because the repository has a tracked .env that is left out each time.
 */
#include "engine/workspace/capture/capture.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <map>

#include "base/text/cut.h"
#include "engine/workspace/capture/sensitive_path.h"
#include "engine/workspace/capture/upkeep.h"
#include "tests/temp_folder.h"

namespace zelk::workspace {
namespace {

namespace fs = std::filesystem;
using std::string;
using Words = std::vector<string>;

// The pairs mark the edges of the rules: gcloud counts below .config but not below project, a name
// must begin with id_rsa rather than contain it, and case is ignored in .SSH and .ENV but not in
// .Docker/config.json.
TEST(SensitivePath, IsToldByItsName) {
    for (const char* path : {"home/u/.SSH/known_hosts", "a/.config/gcloud/x", ".ENV", "Credentials.JSON",
                             ".env.local", "id_ed25519.pub", "cert.PEM", ".pem", ".bash_history",
                             "service-account-prod.json", ".docker/config.json", "a/.kube/config", "/.aws/x"})
        EXPECT_TRUE(is_sensitive_path(path)) << path;
    for (const char* path :
         {"", "project/gcloud/x", "env", "my_id_rsa", "pem", "bash_history", ".history",
          "service-account.yaml", "config.json", ".Docker/config.json", "a/.kube/config.yaml"})
        EXPECT_FALSE(is_sensitive_path(path)) << path;
}

// state_ is built from home_, so it must be declared after it.
class CaptureTest : public testing::Test {
protected:
    CaptureTest() {
        git({"init", "-q", "-b", "trunk"});
        project_.write("kept", "one\n");
        project_.write("sub/deep", "two\n");
        project_.write(".env", "SECRET=1\n");
        // With -f, so that .env is tracked even where the machine's own ignore rules cover it.
        git({"add", "-f", "."});
        git({"commit", "-qm", "first"});
    }
    // The name and address are given each time, as a commit needs them and the machine may have
    // none set. With `dir` the command reads that store instead of the project. Output is trimmed,
    // so expected file contents lack their last line end.
    string git(Words words, const string& dir = {}) {
        Words all{string(git::kGit), "-c", "user.name=a", "-c", "user.email=a@b"};
        if (!dir.empty()) all.push_back("--git-dir=" + dir);
        all.insert(all.end(), words.begin(), words.end());
        auto done = run({.argv = all, .cwd = project_.path()}, {});
        EXPECT_TRUE(done && done->end.ok()) << words[0] << (done ? done->err : "");
        return done ? string(trim(done->out)) : "";
    }
    // A minute instead of the usual two seconds, so that a slow machine doesn't turn a test into a
    // timeout.
    CaptureResult capture(bool end = false, const string& session = "s1") {
        return capture_workspace({.session_id = session,
                                  .root = project_.path(),
                                  .end = end,
                                  .program = program_,
                                  .longest = std::chrono::minutes(1)},
                                 Cancel());
    }
    string store() { return capture_place(*git::repository_at(project_.path())).store; }
    // The content of each regular file under .git, index and refs included, so that comparing two
    // of these maps shows whether a capture wrote to the repository.
    std::map<string, string> repository_bytes() {
        std::map<string, string> files;
        for (const auto& entry : fs::recursive_directory_iterator(project_ / ".git")) {
            if (!entry.is_regular_file()) continue;
            std::ifstream file(entry.path(), std::ios::binary);
            files[entry.path()] = string(std::istreambuf_iterator<char>(file), {});
        }
        return files;
    }

    test::TempFolder project_, home_;
    test::TempEnvironment state_{"ZELK_HOME", (home_ / "zelk").c_str()};
    string program_{git::kGit};
};

TEST_F(CaptureTest, ADiffShowsWhatATurnDidAndACheckoutBringsItBack) {
    project_.write("kept", "never committed\n");
    project_.write("new", "not tracked\n");
    const auto before = repository_bytes();
    const CaptureResult start = capture();
    ASSERT_EQ(word(start.status), "partial") << to_json(start);
    EXPECT_EQ(start.reason, CaptureReason::sensitive);
    EXPECT_EQ(start.head, git({"rev-parse", "HEAD"}));

    project_.write("kept", "overwritten\n");
    project_.write("added", "x\n");
    fs::remove(project_ / "new");
    fs::remove_all(project_ / "sub");
    const CaptureResult end = capture(true);
    // Compared after both captures, so neither the first, which makes the store, nor a later one
    // may leave a trace.
    EXPECT_EQ(repository_bytes(), before);
    EXPECT_EQ(git({"diff", "--name-status", "--no-renames", start.commit, end.commit}, store()),
              "A\tadded\nM\tkept\nD\tnew\nD\tsub/deep");
    EXPECT_EQ(git({"show", start.commit + ":kept"}, store()), "never committed");
    EXPECT_EQ(git({"rev-parse", end.ref}, store()), end.commit);
    // Captures of one session form a chain, each the child of the one before.
    EXPECT_EQ(git({"rev-parse", end.commit + "^"}, store()), start.commit);

    // This one is a start and the last was an end, but with the same session and no changes the
    // old commit is returned, not a new one with another message.
    const CaptureResult same = capture();
    EXPECT_EQ(same.commit, end.commit) << "nothing changed";
    EXPECT_EQ(same.tree, end.tree);

    // What the person's repository throws away, the captures still have.
    const string captures = store();
    fs::remove_all(project_ / ".git/objects");
    EXPECT_EQ(git({"show", start.commit + ":sub/deep"}, captures), "two");
}

TEST_F(CaptureTest, SecretsAndMassesStayOutAndAreNamed) {
    project_.write("notes", string("-----BEGIN PRIVATE ") + "KEY-----\n");
    // One byte over the limit, as a file of exactly 2 MiB would be kept.
    project_.write("huge", string((2 << 20) + 1, 'x'));
    // Three more than the limit; the names run from 1000 to 2002, which leaves 0999 free for
    // below.
    for (int i = 0; i < 1003; ++i) project_.write("many/" + std::to_string(1000 + i), "x");
    git({"init", "-q", "inner"});
    project_.write("inner/theirs", "x");
    const CaptureResult start = capture();
    EXPECT_EQ(
        git({"ls-tree", "-r", "--name-only", start.tree, "--", ".env", "notes", "huge", "inner"}, store()),
        "");
    // Files under many/ are counted together: how many stay out matters here, not which.
    std::map<string, int> why;
    for (const LeftOutFile& file : start.left_out) ++why[file.path.starts_with("many/") ? "many" : file.path];
    EXPECT_EQ(why,
              (std::map<string, int>{{".env", 1}, {"notes", 1}, {"huge", 1}, {"inner", 1}, {"many", 3}}));

    // What stayed out at the start doesn't look new at the end.
    project_.write("kept", "changed\n");
    // Sorts before the others, yet stays out: the 1,000 that the store holds from the start are
    // counted first, so this would be one too many.
    project_.write("many/0999", "new\n");
    const CaptureResult end = capture(true);
    EXPECT_EQ(git({"diff", "--name-only", start.commit, end.commit}, store()), "kept");
}

TEST_F(CaptureTest, KnowsWhatIsTrackedByAnIndexInParts) {
    // sub/deep is tracked and now ignored too; it must still be captured.
    project_.write(".gitignore", "sub\n");
    for (int i = 0; i < 1003; ++i) project_.write("many/" + std::to_string(i), "x");
    git({"add", "many"});
    // A split index keeps its entries in two files, so the list of tracked paths can't come from
    // .git/index alone. Were the 1,003 files taken for untracked, three would be left out.
    git({"update-index", "--split-index"});
    const CaptureResult start = capture();
    // The one is .env.
    EXPECT_EQ(start.left_out.size(), 1u) << to_json(start);
    EXPECT_EQ(git({"show", start.commit + ":sub/deep"}, store()), "two");
    EXPECT_EQ(git({"ls-tree", "--name-only", start.tree, "many/1002"}, store()), "many/1002");
}

// Each round spoils another part of the store, and the capture after it must still hold that
// round's content, with the spoiled store put aside as "store.git.damaged".
TEST_F(CaptureTest, GoesOnBesideADamagedStore) {
    const string old = capture().commit;
    int turn = 0;
    for (const char* file : {"packed-refs", "config", "objects"}) {
        const fs::path damaged = fs::path(store()) / file;
        if (fs::is_directory(damaged)) {
            for (const auto& entry : fs::recursive_directory_iterator(damaged))
                if (entry.is_regular_file()) {
                    // Git writes its objects read-only, so they must be made writable before they
                    // can be cut.
                    fs::permissions(entry, fs::perms::owner_all);
                    fs::resize_file(entry, 10);
                }
        } else {
            // Replaces the whole file; the first round leaves out the line end, the later one has
            // it.
            std::ofstream(damaged) << "something else" << (turn ? "\n" : "");
        }
        project_.write("kept", std::to_string(++turn));
        const CaptureResult result = capture();
        EXPECT_EQ(git({"show", result.commit + ":kept"}, store()), std::to_string(turn)) << file;
        EXPECT_TRUE(fs::exists(store() + ".damaged"));
    }
}

TEST_F(CaptureTest, AFileInNoEncodingCostsOnlyItself) {
    project_.write(".gitattributes", "*.rc working-tree-encoding=UTF-16LE\n");
    // Bytes 00 D8 are the first half of a surrogate pair in UTF-16LE, and the single byte after
    // them can't complete it, so git can't convert the file.
    project_.write("half.rc", string("\0\xd8", 2) + "a");
    project_.write("kept", "changed\n");
    const CaptureResult result = capture();
    // The reason comes from the unreadable file and not from .env, as missing files rank before
    // sensitive ones.
    EXPECT_EQ(result.reason, CaptureReason::inconsistent) << to_json(result);
    EXPECT_EQ(git({"show", result.commit + ":kept"}, store()), "changed");
}

// The cases build on each other: the git program is put right before the repository's setting is
// tried, and .git is removed only when nothing more needs it.
TEST_F(CaptureTest, SaysWhyThereIsNone) {
    auto told = [&] {
        const CaptureResult result = capture();
        EXPECT_EQ(result.commit, "");
        return string(word(result.status)) + " " + string(result.reason ? word(*result.reason) : "");
    };
    // A script that only claims to be an old git, so the refusal can be tested whatever is
    // installed.
    program_ = home_.write("git", "#!/bin/sh\necho git version 2.20.1\n");
    fs::permissions(program_, fs::perms::owner_all);
    EXPECT_EQ(told(), "unavailable git_refused");
    program_ = home_ / "none";
    EXPECT_EQ(told(), "unavailable git_refused");
    program_ = git::kGit;
    git({"config", "index.sparse", "true"});
    EXPECT_EQ(told(), "unavailable index_sparse");
    fs::remove_all(project_ / ".git");
    EXPECT_EQ(told(), "unavailable not_git");
    // The id is checked before the repository, so this is the reason even with .git gone.
    EXPECT_EQ(word(*capture(false, "../x").reason), "invalid_request");
}

// Four sessions of about 1 MiB each go over a budget of 4 MiB. Upkeep has to come down to 2.5 MiB,
// which dropping "gone" and "old" achieves, while "open" is older than "new" but in use.
TEST_F(CaptureTest, TheOldestSessionsGoWhenAllTakeTooMuch) {
    std::map<string, string> commits;
    // Starts an hour back and moves on by a minute for each session, so that their ages differ
    // clearly.
    int64_t at = wall_ms() - 3'600'000;
    for (const string session : {"gone", "old", "open", "new"}) {
        string bytes(1 << 20, ' ');
        // Random bytes hardly compress, so each capture really adds its size to the store.
        for (char& byte : bytes) byte = static_cast<char>(std::rand());
        project_.write("random", bytes);
        const TestClock clock(at += 60'000);
        commits[session] = capture(false, session).commit;
    }
    share_captures({{.id = "fork", .source = "new"}}, Cancel());
    auto has = [&](const string& session) {
        return git({"for-each-ref", "refs/zelk/sessions/" + session_key(session)}, store())
            .contains(commits[session]);
    };
    // The fork has no capture of its own; its ref leads to the commit of its source.
    commits["fork"] = commits["new"];
    EXPECT_TRUE(has("fork"));

    // "gone" has no owner any more, which the journal below calls an orphan.
    CaptureOwners owners{.exists = [](std::string_view key) { return key != session_key("gone"); },
                         .in_use = [](std::string_view key) { return key == session_key("open"); }};
    CaptureUpkeep upkeep([&] { return owners; }, {.bytes = 4 << 20, .target = (5 << 20) / 2});
    // Captures are refused while the store is over budget; once the upkeep has finished, they are
    // allowed again.
    EXPECT_EQ(upkeep.refusal()->second, CaptureReason::budget);
    upkeep.wait();
    EXPECT_FALSE(upkeep.refusal());
    EXPECT_FALSE(has("gone"));
    EXPECT_FALSE(has("old"));
    EXPECT_TRUE(has("open"));
    EXPECT_TRUE(has("new"));
    const string journal = home_.read("zelk/captures/evictions.jsonl");
    EXPECT_TRUE(journal.contains(R"("phase":"intent")") &&
                journal.contains(R"("reason":"orphan","refs":1,"kept":0)"))
        << journal;
    EXPECT_EQ(capture(true, "open").status, CaptureStatus::partial) << "goes on with what is left";
}

// Fields without a value appear as null instead of being dropped, and a result that was never
// filled in reads as unavailable.
TEST(CaptureResult, IsOneLineThatNamesAnyPath) {
    CaptureResult result{.reason = CaptureReason::budget, .trigger_tool = "bash"};
    EXPECT_EQ(
        to_json(result),
        R"({"v":1,"phase":"start","status":"unavailable","reason":"budget","work_tree":null,"ref":null,)"
        R"("head_state":"unknown","head":null,"tree":null,"commit":null,"object_format":null,)"
        R"("listing":null,"index":null,"comparable":false,"trigger_tool":"bash","excluded":{"total":0,)"
        R"("by_reason":{"sensitive":0,"too_large":0,"file_limit":0,"missing":0,"submodule":0},)"
        R"("sample":[],"sample_truncated":false}})");
    // The byte FF is never valid in UTF-8, so the path is given in hex: "a", line end, FF becomes
    // 610aff. The sample is cut short at 33 files, while the total still counts them all.
    result.left_out.assign(33, {LeftOutFile::Why::too_large, "a\n\xFF"});
    const string text = to_json(result);
    EXPECT_TRUE(text.contains(R"({"path":null,"path_hex":"610aff","reason":"too_large"})"));
    EXPECT_TRUE(text.contains(R"("total":33)") && text.contains(R"("sample_truncated":true)"));
    EXPECT_FALSE(text.contains('\n'));
}

}  // namespace
}  // namespace zelk::workspace
