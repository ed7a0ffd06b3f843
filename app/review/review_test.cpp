/*
 * Checks how changes are read, listed, taken back and committed. The first three tests call the
 * readers with fixed texts. The Review tests use a real repository in work/ and, but for the one
 * about colours, drive a window with clicks and keys. Each prepares its files and repository
 * before open(), and queues the model's answers before say() needs them. Git and the agent work
 * while the test runs on, so what they bring is waited for with sees() or wait_for().
 */
#include <sys/stat.h>

#include "app/panel/panel.h"
#include "app/review/review_tab.h"
#include "app/state/backstage.h"
#include "app/state/git/git.h"
#include "app/state/threads.h"
#include "app/window/window_test.h"
#include "base/git/run.h"
#include "tests/prepared_home.h"

namespace zelk::app {
namespace {

// Under -10,3 +10,3 the unchanged line is 10 on both sides, the removed one is old 11 and the
// added one new 11; a side that lacks the line has 0. A header without counts, such as -3 +4, is
// read too, and below one without numbers the added line is 1.
TEST(ReviewDiff, NumbersTheLinesOfADifference) {
    // The carriage return, the empty line and the note on the missing newline must leave no trace
    // in the rows. The second file's header ends them, so its --- line isn't taken for a removed
    // one.
    const std::vector<DiffRow> rows = read_unified_diff(
        "diff --git a/x b/x\n--- a/x\n+++ b/x\n@@ -10,3 +10,3 @@ fn main() {\n same\r\n-old\n+new\n\n\\ No "
        "newline\n"
        "@@ -3 +4 @@\n-a\n@@ - + @@\n+b\ndiff --git a/y b/y\n--- a/y\n");
    std::string all;
    for (const DiffRow& row : rows)
        all += std::string(1, row.sign) + std::to_string(row.old_line) + "," + std::to_string(row.new_line) +
               " " + std::string(row.text) + "\n";
    EXPECT_EQ(all, "@0,0 fn main() {\n 10,10 same\n-11,0 old\n+0,11 new\n@0,0 \n-3,0 a\n@0,0 \n+0,1 b\n");
}

// Once all is committed, git says nothing any more.
TEST(ReviewDiff, NumbersWhatTheTaskDidByItself) {
    const test::TempFolder home;
    // Each pair is a line of the text, counted from 0, and its number in the file. So a, b and c
    // are 7 to 9, s is 40 and t is 41, with an @ row where the numbers jump. The second change has
    // no pairs, and its row gets the number 0.
    const std::vector<LineStretch> lines{{0, 7}, {3, 40}};
    std::string all;
    for (const ShownDiffRow& row : read_file_diff(
             home.path(), "x",
             {{"x", "a\nb\nc\ns\nt\n", "a\nB\nc\ns\nT\n", lines, lines}, {"x", "u\nv\n", "u\n"}}, {}))
        all += std::string(1, row.sign) + std::to_string(row.line) + row.code.text + " ";
    EXPECT_EQ(all, " 7a -8b +8B  9c @0  40s -41t +41T @0 -0v ");
}

TEST(ReviewEntries, CountEachFileOnce) {
    // late.txt is known twice, by its full path from the task's edit and by its relative one from
    // git's unlisted files. It must become one entry beside early.txt and leave the unlisted
    // count, where later.txt remains.
    ThreadState thread{.id = "t", .folder = "/garden"};
    ToolCallItem call{.kind = "edit", .status = "completed"};
    call.diffs.push_back({.path = "/garden/late.txt", .new_text = "1\n"});
    thread.items.emplace_back(std::move(call));
    GitStatus git;
    git.files.push_back({.path = "early.txt", .status = "M"});
    git.unlisted = {"late.txt", "later.txt"};  // too many to show
    ReviewEntries entries;
    EXPECT_EQ(entries.of(&thread, git, "/garden").size(), 2u);
    EXPECT_EQ(entries.unlisted(), 1u);
}

class Review : public MainWindowTest {
protected:
    // The identity stands before the git command because -c is an option of git itself. A failed
    // ASSERT leaves only this helper, and the test that called it goes on.
    void in_git(std::vector<std::string> words) {
        words.insert(words.begin(), {"-c", "user.name=a", "-c", "user.email=a@b"});
        auto result = run(git::persons_git(home / "work", std::move(words)), {});
        ASSERT_TRUE(result && result->end.ok()) << (result ? result->err : result.error().text);
    }
};

// A stretch of a file may begin within a string, and what was removed opens none in what is there now.
TEST_F(Review, CodeBelowADocstringHasTheColoursOfCode) {
    const std::string begin =
        "def f():\n    \"\"\"One.\n\n    Two.\n    Three.\n    Four.\"\"\"\n    return ";
    // This puts seven empty lines between the two changed ones, one more than the context of both
    // can bridge, so git makes two hunks.
    const std::string between = "\n\n\n\n\n\n\n\n";
    home.write("work/a.py", begin + "1" + between + "a = '''\nimport b\n");
    in_git({"init", "-q", "-b", "trunk"});
    in_git({"add", "-A"});
    in_git({"commit", "-qm", "first"});
    home.write("work/a.py", begin + "2" + between + "a = 3\nimport b\n");
    std::string shown;  // what has the colour of a keyword or a string
    for (const ShownDiffRow& row : read_file_diff(home / "work", "a.py", {}, {}))
        for (const CodeSpan& span : row.code.spans)
            if (span.kind == CodeKind::keyword || span.kind == CodeKind::string)
                shown += row.sign + row.code.text.substr(span.start, span.size) + "\n";
    // Both return lines stay keywords below the closing quotes, and so does import below a removed
    // line that opens a string.
    EXPECT_EQ(shown, " \"\"\"\n-return\n+return\n-'''\n import\n");
}

TEST_F(Review, ShowsTheLinesOfEachFileAndTakesTheTasksTurnsBack) {
    home.write("work/src/a.rs", "fn a() {}\nfn b() {}\n");
    const std::string mine = "work/mine[1]\xfc.txt";  // an old name, whose letters aren't UTF-8
    home.write(mine, "mine\n");
    in_git({"init", "-q", "-b", "trunk"});
    in_git({"add", "-A"});
    in_git({"commit", "-qm", "first"});
    home.write(mine, "mine, changed\n");
    connect_provider();
    test::choose_mode("full-access");
    // Four backslashes here are two in the JSON and one in the command, where printf makes a new
    // line of it. Each turn uses up two answers, the call and then "Done."
    for (const char* command : {"printf 'fn a() {}\\\\nfn c() {}\\\\n' > src/a.rs", "echo new > new.txt"}) {
        model.add({.calls = {{"shell", R"({"action":"run","command":")" + std::string(command) + "\"}"}}});
        model.add({.text = "Done."});
    }
    open();
    say("one");
    ASSERT_TRUE(sees("transcript", "1 file changed"));
    say("two");
    ASSERT_TRUE(window->wait_for(
        [&] { return main->app.threads.at(main->app.current_thread_id).checkpoints.size() == 2; }));
    window->key("ctrl-j");
    ASSERT_TRUE(sees("review", "3 files edited"));
    auto open_row = [&](std::string_view name) {
        for (size_t i = 0; i < 3; ++i)
            if (window->text_of("rfh/" + std::to_string(i)).starts_with(name)) {
                EXPECT_TRUE(window->click("rfh/" + std::to_string(i)));
                return;
            }
        ADD_FAILURE() << name;
    };
    window->pass_time(std::chrono::milliseconds(300));
    open_row("a.rs");
    EXPECT_TRUE(sees("right-files", "2 - fn b() {} 2 + fn c() {}"));
    open_row("new.txt");
    EXPECT_TRUE(sees("right-files", "1 + new"));
    // The byte that isn't UTF-8 is shown as the four characters \xfc.
    open_row("mine[1]\\xfc.txt");
    EXPECT_TRUE(sees("right-files", "mine, changed"));

    // The person's own change stays, and what was changed since a turn is asked about.
    home.write("work/src/a.rs", "fn mine() {}\n");
    // The newest turn goes at once, and new.txt with it. The first turn wrote src/a.rs, which has
    // just been changed again, so the undoing stops there and asks.
    ASSERT_TRUE(window->click("rv-undo"));
    ASSERT_TRUE(sees("review", "These files changed after this step."));
    EXPECT_NE(::access((home / "work/new.txt").c_str(), F_OK), 0);
    const std::string turn = "rv-" + main->app.current_thread_id + "-0";
    EXPECT_TRUE(window->click("cpr-" + turn));
    // After the yes the file is as it was before the first turn, so the line written since then is
    // gone.
    EXPECT_TRUE(window->wait_for([&] { return home.read("work/src/a.rs") == "fn a() {}\nfn b() {}\n"; }));
    EXPECT_EQ(home.read(mine), "mine, changed\n");
    EXPECT_TRUE(sees("review", "1 file edited"));
    EXPECT_TRUE(window->wait_for([&] { return window->find("rv-undo") == nullptr; }));
}

TEST_F(Review, CommitsWhatItShows) {
    home.write("work/a.txt", "a\n");
    in_git({"init", "-q", "-b", "trunk"});
    in_git({"add", "-A"});
    in_git({"commit", "-qm", "first"});
    // Keeps git from making up an identity from the machine's names, so the window's commit must
    // fail without one. The commits of in_git bring their own.
    in_git({"config", "user.useConfigOnly", "true"});
    home.write("work/a.txt", "b\n");
    home.write("work/.git/hooks/pre-commit",
               "#!/bin/sh\n[ -e .git/fixed ] || { echo 'spaces: Passed'; echo 'lint: 3 errors'; exit 1; }\n");
    // Git passes over a hook that isn't executable.
    ASSERT_EQ(::chmod((home / "work/.git/hooks/pre-commit").c_str(), 0755), 0);
    auto commits = [&] { return ask_git(home / "work", {"log", "--name-only", "--format=%s"}, {}); };
    connect_provider();
    open();
    ASSERT_TRUE(window->wait_for([&] { return current_thread(std::as_const(main->app)) != nullptr; }));
    main.update([](MainWindow& in, Cx& cx) { show_panel_tab(in, cx, {"review", {}}); });
    ASSERT_TRUE(sees("right-files", "a.txt"));
    window->pass_time(std::chrono::milliseconds(300));
    ++*main->app.backstage->folder_look;  // who still looks doesn't show what comes now
    home.write("work/secret.key", "x\n");
    // Without a message this click commits nothing, and what is typed next goes into the message.
    ASSERT_TRUE(window->click("rv-commit"));
    window->type("Second");
    ASSERT_TRUE(window->click("rv-commit"));
    // secret.key wasn't in the list when the button was pressed, so the commit is refused, the
    // list is renewed and the log stays as it was.
    EXPECT_TRUE(sees("commit-status", "The files have changed"));
    EXPECT_TRUE(sees("right-files", "secret.key"));
    EXPECT_EQ(commits(), "first\n\na.txt\n");
    // Git says in nine lines what one does.
    ASSERT_TRUE(window->click("rv-commit"));
    EXPECT_TRUE(sees("commit-status", "Git doesn't know who you are yet."));
    for (const char* who : {"user.name", "user.email"}) in_git({"config", who, "ann"});
    // The refused one has staged the files, and that is no change.
    ASSERT_TRUE(window->wait_for([&] { return main->app.git.files.back().status == "A"; }));
    // What a hook said last is why it refused.
    ASSERT_TRUE(window->click("rv-commit"));
    EXPECT_TRUE(sees("commit-status", "lint: 3 errors"));
    home.write("work/.git/fixed", "");
    ASSERT_TRUE(window->click("rv-commit"));
    EXPECT_TRUE(sees("commit-status", "Second"));
    EXPECT_EQ(commits(), "Second\n\na.txt\nsecret.key\nfirst\n\na.txt\n");
}

TEST_F(Review, AMessageBelongsToItsTask) {
    home.write("work/a.txt", "a\n");
    in_git({"init", "-q", "-b", "trunk"});
    connect_provider();
    model.add({.text = "Well"});
    open();
    ASSERT_TRUE(window->wait_for([&] { return current_thread(std::as_const(main->app)) != nullptr; }));
    main.update([](MainWindow& in, Cx& cx) { show_panel_tab(in, cx, {"review", {}}); });
    ASSERT_TRUE(sees("right-files", "a.txt"));
    window->pass_time(std::chrono::milliseconds(300));
    auto& message = main->memory.of<ReviewMemory>().message;
    message.cell().value.set_text("First words");
    say("one");
    ASSERT_TRUE(window->wait_for([&] { return !current_thread(std::as_const(main->app))->running; }));
    EXPECT_EQ(message->text(), "First words") << "a new task keeps it as it begins";
    const std::string task = main->app.current_thread_id;
    // Takes a plain function pointer, so the steps can't capture the task and are handed its id.
    auto go = [&](void (*to)(App&, const std::string&)) {
        main.update([&](MainWindow& in, Cx& cx) {
            to(in.app, task);
            cx.notify();
        });
        window->tree();
    };
    go([](App& app, const std::string&) { open_new_task(app); });
    EXPECT_EQ(message->text(), "");
    // The message has the focus while the task changes, which is when typing could still land in
    // it.
    window->focus(message->focus);
    go([](App& app, const std::string& id) { show_thread(app, id, app.working_folder); });
    window->type("two");  // is for the agent: Enter would commit
    EXPECT_EQ(message->text(), "First words");
    EXPECT_EQ(store->draft("commit:thread:" + task), "First words") << "and with it the next window";
}

TEST_F(Review, FollowsTheAgentWhileItWorks) {
    home.write("work/a.txt", "a\n");
    in_git({"init", "-q", "-b", "trunk"});
    in_git({"add", "-A"});
    in_git({"commit", "-qm", "first"});
    home.write("work/a.txt", "b\n");
    connect_provider();
    test::choose_mode("full-access");
    model.add({.calls = {{"shell", R"({"action":"run","command":"echo new > new.txt"})"}}});
    // Nobody answers this question, so the turn stays open. The new file must show up while the
    // agent works, not because its turn has ended.
    model.add({.calls = {{"ask_user_question", R"({"questions":[{"question":"Go on?","options":[)"
                                               R"({"label":"Yes"},{"label":"No"}]}]})"}}});
    open();
    ASSERT_TRUE(window->wait_for([&] { return current_thread(std::as_const(main->app)) != nullptr; }));
    main.update([](MainWindow& in, Cx& cx) { show_panel_tab(in, cx, {"review", {}}); });
    ASSERT_TRUE(sees("right-files", "a.txt"));
    window->pass_time(std::chrono::milliseconds(300));
    say("one");
    EXPECT_TRUE(sees("right-files", "new.txt"));
    EXPECT_TRUE(current_thread(std::as_const(main->app))->running);
}

}  // namespace
}  // namespace zelk::app
