/*
 * Runs the app state through whole tasks as a person would: a test opens the window, scripts the
 * model's answers, submits prompts, waits, and compares the transcript, the composer and the files
 * under a temporary home. The engines are processes of their own, which some tests kill or halt.
 * Scripted answers are used up in order, so they're added before the prompt or the reconnection
 * that needs them. What happens in engines and stores comes later than the call that asks for it,
 * hence the waiting with until, until_ready and until_idle. Many tests close and open again to see
 * what the store brings back.
 */
#include "app/state/app.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <QImage>

#include "app/state/checkpoints/longest_save.h"
#include "app/state/checkpoints/turn_checkpoints.h"
#include "app/state/composer.h"
#include "app/state/engine_events.h"
#include "app/state/project_list.h"
#include "app/state/projects.h"
#include "app/state/sent_message.h"
#include "app/state/session_options.h"
#include "app/state/submit.h"
#include "app/state/test_window.h"
#include "app/state/threads.h"
#include "app/state/transcript.h"
#include "app/state/turn.h"
#include "background/engine/launch.h"
#include "background/store/database.h"
#include "base/files/file.h"
#include "base/files/resolve_path.h"
#include "engine/sessions/store/store.h"
#include "tests/until.h"

namespace zelk::app {
namespace {

// Where many tests run at once git takes its time, and a turn without saved files couldn't be taken back.
[[maybe_unused]] const auto in_tests = longest_save = std::chrono::minutes(2);

// The body of a TEST_F is a member of a class derived from Window, so protected inheritance is
// enough for it to use app, home, model and the helpers by name. GoogleTest builds a new Window
// for each test.
class Window : public testing::Test, protected TestWindow {};

// The transcript is one string with a bar after each entry: U: for a prompt, A: for an answer, T:
// for a tool with its state, P for the plan, E: for an error, N: for a notice. The steps build on
// each other, since the reopened task, its fork and the failed turn all go on from the first
// prompt.
TEST_F(Window, RunsATurnAndOpensItAgainTheNextTime) {
    open();
    ASSERT_TRUE(until_ready());
    EXPECT_TRUE(shown().fresh);
    ASSERT_NE(find_option(shown_options(*app), "model"), nullptr);
    // One answer with two calls, then one with text: the turn goes back to the model with the
    // results before it ends, so a single prompt uses up both.
    model.add({.calls = {{"todo", R"({"items":[{"content":"look","status":"in_progress"}]})"},
                         {"read_file", R"({"path":"notes.txt"})"}}});
    model.add({.text = "Milk."});
    composer_edited(*app, "what must I buy?");
    submit_composer_message(*app, app->composer.text);
    EXPECT_EQ(app->composer.text, "");
    ASSERT_TRUE(until_idle());
    EXPECT_EQ(transcript(),
              "U:what must I buy?|T:Running todo=completed|P|T:Reading notes.txt=completed|A:Milk.|");
    EXPECT_EQ(shown().title, "What must I buy");
    ASSERT_EQ(app->projects.size(), 1u);
    EXPECT_EQ(app->projects[0].threads[0].title, "What must I buy");
    const std::string id = shown().id;
    // Sent right before the window closes, so it must neither get lost nor count as said: below
    // it's back in the composer, and only one turn has a duration.
    submit_composer_message(*app, "what must I buy?");  // no engine hears it any more
    close();

    open();
    // The list is filled some time after open returns, so the thread has to be waited for before
    // it can be selected.
    ASSERT_TRUE(until([&] { return find_sidebar_thread(*app, id) != nullptr; }));
    select_thread(*app, id);
    // There may be no current thread while one is being opened, so current_thread is asked before
    // shown() is used. The order in the condition matters.
    ASSERT_TRUE(until([&] { return current_thread(*app) && shown().loaded; }));
    EXPECT_TRUE(transcript().ends_with("A:Milk.|")) << transcript();
    EXPECT_EQ(app->composer.text, "what must I buy?");
    EXPECT_EQ(shown().turn_durations.size(), 1u);
    model.add({.text = "Bread, too."});
    submit_composer_message(*app, "anything else?");
    ASSERT_TRUE(until_idle());
    EXPECT_TRUE(transcript().ends_with("U:anything else?|A:Bread, too.|")) << transcript();
    // Put there by hand under the old id, so that the fork can be seen to get a copy under its
    // own.
    home.write(".zelk/folios/" + id + "/plan.json", "{}");
    fork_thread(*app, id);
    // The old thread is loaded too, so loaded alone would be true at once; only a different id
    // tells that the fork is shown.
    ASSERT_TRUE(until([&] { return current_thread(*app) && shown().id != id && shown().loaded; }))
        << app->notice;
    EXPECT_TRUE(transcript().ends_with("U:anything else?|A:Bread, too.|")) << transcript();
    EXPECT_EQ(home.read(".zelk/folios/" + shown().id + "/plan.json"), "{}");

    // Answers with neither text nor calls. A turn that gets nothing else must end as failed and
    // not as done.
    for (int i = 0; i < 2; ++i) model.add({});
    submit_composer_message(*app, "how much?");
    ASSERT_TRUE(until_idle());
    EXPECT_EQ(shown().last_turn, LastTurn::failed) << "it ended without an answer";
    close();
}

// Goes through two kinds of failure in one task. Each must be told after its own prompt exactly
// once, though several parts of the app could report it.
TEST_F(Window, TellsAFailureOnce) {
    std::string settings = home.read(".zelk/settings.json");
    constexpr std::string_view kNone = R"({"type":"none"})";
    // The key now comes from a command, which lets the engine ask for it again after a refusal.
    // The text must be in the settings: if find returned npos, replace would throw.
    settings.replace(settings.find(kNone), kNone.size(),
                     R"({"type":"command","command":["zelk","provider-key","local"]})");
    home.write(".zelk/settings.json", settings);
    home.write(".zelk/keys.json", R"({"local":"sk-old"})");
    open();
    ASSERT_TRUE(until_ready());
    // A 400 is final, so one answer is enough. A 401 leads to a second try with a new key, so two
    // are needed, or the second try would find no answer waiting.
    for (auto [status, said] : {std::pair(400, "No such thing"), std::pair(401, "authentication failed")}) {
        for (int tries = status == 401 ? 2 : 1; tries > 0;
             --tries)  // then with a key that was looked up anew
            model.add({.status = status, .body = R"({"error":{"message":"No such thing"}})"});
        submit_composer_message(*app, "go");
        ASSERT_TRUE(until_idle());
        // Failures of the earlier round are still in the transcript, so the search begins at the
        // last prompt.
        const std::string all = transcript(), told = all.substr(all.rfind("U:"));
        // The first and the last place are the same when the words stand there once. They're also
        // the same, both npos, when the words are missing, which is why the next check is needed.
        EXPECT_EQ(told.find(said), told.rfind(said)) << told;
        EXPECT_TRUE(told.contains(said)) << told;
    }
}

TEST_F(Window, AFolderThatIsReachedByALinkIsTheSameProject) {
    // The target "work" is relative and so is taken from the folder that holds the link, which is
    // home.
    ASSERT_EQ(::symlink("work", (home / "link").c_str()), 0);
    open();
    open_project_folder(*app, home / "link");
    ASSERT_TRUE(until_ready());
    model.add({.text = "Milk."});
    submit_composer_message(*app, "what must I buy?");
    ASSERT_TRUE(until_idle());
    const std::string id = shown().id;
    close();
    open();
    ASSERT_TRUE(until([&] { return find_sidebar_thread(*app, id) != nullptr; }));
    // The same folder was reached by its own path and by the link. Had the path been kept as it
    // was given, two projects would stand here.
    EXPECT_EQ(app->projects.size(), 1u) << app->projects[0].path;
    close();
}

// What a kill at this moment leaves in the store, once that has the draft.
void copy_store(const test::TempFolder& home, const std::string& draft) {
    // Drafts may reach the disk a little later. The store is opened anew for each look, so what
    // counts is what another process would find there and not what the window has in memory.
    EXPECT_TRUE(
        test::until([&] { return !background::AppStore::open(home / ".zelk")->draft(draft).empty(); }));
    // VACUUM INTO writes one complete file, with what so far stands only in the write-ahead log,
    // while the window goes on using the store. It refuses a target that already has content, so a
    // copy must be restored before the next is made.
    const std::string copy = "VACUUM INTO '" + home / "kept.db" + "'";
    EXPECT_TRUE(background::Database::open(home / ".zelk/zelk.db")->run(copy.c_str()));
}
// Call it only between close and open, as it replaces the database beneath whoever has it open.
// The copy is moved, not copied, so it serves for one restore.
void restore_store(const test::TempFolder& home) {
    const std::string store = home / ".zelk/zelk.db";
    // The log and its index belong to the database that is being replaced. If they stayed, SQLite
    // could apply their pages to the restored file.
    for (const char* beside : {"-wal", "-shm"}) ::unlink((store + beside).c_str());
    ASSERT_EQ(::rename((home / "kept.db").c_str(), store.c_str()), 0);
}

TEST_F(Window, KeepsAPromptThatItsEngineHadNotBegun) {
    std::string settings = home.read(".zelk/settings.json");
    constexpr std::string_view kNone = R"({"type":"none"})";
    // The command gives the key at once as long as ~/asked doesn't exist. After that it hangs for
    // a minute once the key is printed, so an engine that needs the key again can't begin the
    // turn.
    settings.replace(
        settings.find(kNone), kNone.size(),
        R"({"type":"command","command":["sh","-c","echo sk-1; test ! -e ~/asked || sleep 60"]})");
    home.write(".zelk/settings.json", settings);
    // Writing a file is also what creates the folder that is opened as a project below.
    home.write("other/notes.txt", "");
    open();
    open_project_folder(*app, home / "other");  // the next window begins elsewhere
    ASSERT_TRUE(until_ready());
    // Only after until_ready: any earlier, and the engine would hang while it starts instead of at
    // the prompt.
    home.write("asked", "");
    submit_composer_message(*app, "buy milk");
    submit_composer_message(*app, "and bread");
    // Taken while the first prompt is with the engine and the second waits behind it, so the copy
    // has to hold both.
    copy_store(home, queue_draft(shown().id));
    // The first round closes the window in the usual way. The second puts back the copy from
    // before that, so nothing that was saved on closing can help.
    for (const bool killed : {false, true}) {
        close();
        if (killed) restore_store(home);
        open();
        open_project_folder(*app, home / "other");
        // Both prompts come back as one text, in the order they were sent, with an empty line
        // between.
        EXPECT_EQ(app->composer.text, "buy milk\n\nand bread") << killed;
    }
}

// However often it was said, and whatever they made of it.
TEST_F(Window, APromptThatHooksHearIsWithItsSessionOrItsWriter) {
    test::use_model(home, model.url("/v1"), R"("session_titles":false,"experimental":{"hooks":true},)");
    // The hook replaces what was typed: the person says "hello" and the session gets "good day".
    // Comparing words therefore can't tell whether a prompt has arrived.
    home.write("work/answer.json", R"({"hookSpecificOutput":{"hookEventName":"UserPromptSubmit",
        "updatedPrompt":"good day"}})");
    // With the file quick present the hook answers at once. Without it, it leaves the mark begun
    // and sleeps, which holds the prompt between the window and the session for as long as the
    // test needs.
    home.write("work/.zelk/hooks.json", R"({"hooks":{"UserPromptSubmit":[{"hooks":[{"type":"command",
        "command":"test -e quick && exec cat answer.json; touch begun; exec sleep 60"}]}]}})");
    auto say = [&](const char* words) {  // until its engine has it
        submit_composer_message(*app, words);
        ASSERT_TRUE(until([&] { return shown().pending_turn && shown().pending_turn->sent; }));
    };
    // Removing the mark is both the check and the cleaning up: unlink succeeds only once the hook
    // has made the file, and the next wait then needs another run of the hook.
    auto wait_for_hook = [&] {
        ASSERT_TRUE(test::until([&] { return ::unlink((home / "work/begun").c_str()) == 0; }));
    };
    open();
    Command trust = background::engine_command(*store, {"hook", "trust"});
    // The hooks lie in this folder's .zelk, so the command that trusts them has to run from there.
    trust.cwd = home / "work";
    ASSERT_TRUE(run(std::move(trust), {})->end.ok());
    ASSERT_TRUE(until_ready());
    say("hello");
    wait_for_hook();
    // The engine dies while the hook still holds the prompt, so no session has it and it must
    // return to the composer.
    kill(shown().connection->pid(), SIGKILL);
    ASSERT_TRUE(until_idle());
    EXPECT_EQ(app->composer.text, "hello");
    submit_composer_message(*app, app->composer.text);  // no session is left to go on with
    ASSERT_TRUE(until_ready());
    EXPECT_EQ(app->composer.text, "hello");
    say("hello");
    wait_for_hook();
    // The same moment again, but ended by a stop instead of a dead engine. The prompt comes back
    // here too, and is said once more below.
    stop_current_task(*app);
    ASSERT_TRUE(until_idle());

    home.write("work/quick", "");
    model.add({.silent_start = true});
    say("hello");
    // A request at the model shows that the prompt has passed the hook, so from here on the
    // session has it and it mustn't come back.
    ASSERT_TRUE(test::until([&] { return !model.requests().empty(); }));
    // Waits behind the running turn, with the very words that the hook made of "hello". It mustn't
    // be taken for the prompt that the session already has.
    submit_composer_message(*app, "good day");
    const std::string id = shown().id;
    // In the first round the queued "good day" comes back alone. It's then said again with the
    // hook hanging and "and you?" behind it, so the second round finds "good day\n\nand you?".
    for (const std::string_view back : {"good day", "good day\n\nand you?"}) {
        close();
        open();
        EXPECT_EQ(app->composer.text, "") << "it belongs to the task";
        ASSERT_TRUE(until([&] { return find_sidebar_thread(*app, id) != nullptr; }));
        select_thread(*app, id);
        ASSERT_TRUE(until([&] { return current_thread(*app) && shown().loaded; }));
        EXPECT_EQ(app->composer.text, back);
        ::unlink((home / "work/quick").c_str());
        say("good day");
        wait_for_hook();
        submit_composer_message(*app, "and you?");
    }
    close();
}

TEST_F(Window, ShowsWhatWasSaidWhereNoEngineStarts) {
    open();
    ASSERT_TRUE(until_ready());
    model.add({.text = "Milk."});
    submit_composer_message(*app, "what must I buy?");
    ASSERT_TRUE(until_idle());
    const std::string id = shown().id;
    close();

    {
        // For the rest of this block an engine that is started ends at once with a failure. The
        // variable is set back at the end of the block while the window stays open.
        test::TempEnvironment broken("ZELK_BIN", "/bin/false");
        open();
        ASSERT_TRUE(until([&] { return find_sidebar_thread(*app, id) != nullptr; }));
        select_thread(*app, id);
        // Waits for the thread only, not for loaded, which needs an engine. What was said before
        // must come from elsewhere and stand ahead of the error.
        ASSERT_TRUE(until([&] { return current_thread(*app) != nullptr; }));
        EXPECT_TRUE(transcript().starts_with("U:what must I buy?|A:Milk.|E:")) << transcript();
    }
    submit_composer_message(*app, "anything else?");  // it starts again by now
    // No answer is scripted for this prompt, so the test waits until the thread is loaded and not
    // until a turn ends.
    ASSERT_TRUE(until([&] { return current_thread(*app) && shown().loaded; }));
    close();
}

TEST_F(Window, StillSaysThatNothingIsKeptWhenItIsReady) {
    // Question marks are no SQLite header, so the file can't be opened as a database and the
    // window has to do without one.
    home.write(".zelk/zelk.db", std::string(9000, '?'));
    open();
    ASSERT_TRUE(until_ready());
    // Becoming ready mustn't wipe out the notice that was set when the store failed to open.
    EXPECT_TRUE(app->notice.starts_with("Settings and drafts can't be kept in ")) << app->notice;
    close();
    // The unreadable file may still matter to somebody, so it must be left byte for byte. The
    // limit of 10000 is above the 9000 written, so added bytes would show as well.
    EXPECT_EQ(read_file(home / ".zelk/zelk.db", 10000).value_or(""), std::string(9000, '?'));
}

TEST(Projects, HidingOneKeepsWhereAnotherWindowWorks) {
    test::TempFolder home;
    // Two stores on the same folder stand for two windows.
    auto here = background::AppStore::open(home.path()), there = background::AppStore::open(home.path());
    ASSERT_TRUE(here->set_text("last_cwd", "/a") && there->set_text("last_cwd", "/b"));
    // This store last wrote /a itself, but /b has been written since. Hiding /a must go by what is
    // stored now, or it would clear the other window's folder.
    hide_project(*here, "/a");
    there->refresh();
    EXPECT_EQ(there->text("last_cwd"), "/b");
}

TEST(Projects, WhoseFolderIsGoneStandAtTheEnd) {
    test::TempFolder home;
    // Only kept exists on disk. The folder worktree is named in the store below and never created.
    home.write("kept/file", "");
    auto store = background::AppStore::open(home.path());
    // The missing folder has by far the later time, 9'000'000'000'000 against 1'700'000'000'000,
    // so an order by time alone would put it first.
    ASSERT_TRUE(store->save_threads({{"1", home / "worktree", "One", 9'000'000'000'000},
                                     {"2", home / "kept", "Two", 1'700'000'000'000}}));
    const std::vector<SidebarProject> projects = last_projects(*store);
    ASSERT_EQ(projects.size(), 2u);
    EXPECT_EQ(projects[0].name, "kept");
    EXPECT_TRUE(projects[1].gone);
}

TEST_F(Window, KeepsWhatItCantDelete) {
    open();
    ASSERT_TRUE(until_ready());
    model.add({.text = "Milk."});
    submit_composer_message(*app, "what must I buy?");
    ASSERT_TRUE(until_idle());
    const std::string id = shown().id;
    // The pin and the half-written text are there to leave traces of the id in the store: they
    // must survive the failed deletion and be gone after the real one.
    toggle_thread_pinned(*app, id);
    composer_edited(*app, "and eggs?");
    close();

    open();
    ASSERT_TRUE(until([&] { return find_sidebar_thread(*app, id) != nullptr; }));
    {
        auto folder = sessions::SessionStore::of_home()->session(id);
        // Stands for another window that has the session open. With no time to wait, this works
        // only if the closed window has let go of the lock.
        auto elsewhere = FileLock::take(*folder, "lock", Deadline::in_ms(0));
        ASSERT_TRUE(elsewhere);
        select_thread(*app, id);
        EXPECT_TRUE(until(
            [&] { return current_thread(*app) && transcript().contains("E:This task is open elsewhere"); }));
        delete_thread(*app, id);
        ASSERT_TRUE(until([&] { return !app->notice.empty(); }));
        EXPECT_EQ(app->notice, "The chat could not be deleted: it is open elsewhere");
        // Waited for and not checked at once, since a refused deletion may bring the thread back
        // to the list only after a while.
        ASSERT_TRUE(until([&] { return find_sidebar_thread(*app, id) != nullptr; }));
        EXPECT_TRUE(app->pinned_threads.contains(id));
    }
    // The block has ended and the lock with it, so the same call now goes through.
    delete_thread(*app, id);
    EXPECT_TRUE(until([&] { return !app->pinned_threads.contains(id) && !find_sidebar_thread(*app, id); }));
    close();
    auto database = background::Database::open(home / ".zelk/zelk.db");
    // The id is looked for in keys and in values, as it may be part of either, and in the cwd
    // column of the drafts, which also holds the keys of drafts that belong to a task. Both halves
    // share the one parameter.
    auto left = database->prepare(
        "SELECT key FROM prefs WHERE key || value LIKE ?1 UNION SELECT cwd FROM drafts WHERE cwd LIKE ?1");
    // No row may be left. If there is one, its first column names the entry that was forgotten.
    EXPECT_FALSE(left->bind(1, "%" + id + "%").next().value()) << left->text(0);
}

// Two calls ask at once: the second question waits its turn, and both get the person's own answer.
TEST_F(Window, AsksOneQuestionAfterTheOther) {
    // Set before open, so that the window begins in this mode; in it the model's file changes wait
    // for the person.
    mode = "ask";
    open();
    ASSERT_TRUE(until_ready());
    // The list is the window's own: nobody is asked about that.
    model.add({.calls = {{"todo", R"({"items":[{"content":"a","status":"in_progress"}]})"},
                         {"write_file", R"({"path":"a","content":"a"})"},
                         {"write_file", R"({"path":"b\u202egpj","content":"b","command":"ls"})"}}});
    model.add({.text = "Done."});
    submit_composer_message(*app, "write two files");
    // Put there by hand while the turn runs. A question shows that the engine is at work again, so
    // its coming must clear the message.
    app->threads.at(app->current_thread_id).recovery_message = "Offline · retrying";
    ASSERT_TRUE(until([&] { return shown().pending_permission(); }));
    EXPECT_EQ(shown().recovery_message, "") << "it waits for the person";
    EXPECT_EQ(conversation::text_of(shown().pending_permission()->asked), "Write a\n+a");
    answer_permission(*app, "allow_once");
    // The second call was made together with the first, but its question is shown only after the
    // first is answered. Its path contains U+202E, which turns the direction of writing, so that
    // gpj would read as jpg; the question must spell the character out.
    ASSERT_TRUE(until([&] { return shown().pending_permission(); }));
    // Neither another word among the arguments nor one that turns round stands for the file.
    EXPECT_EQ(conversation::text_of(shown().pending_permission()->asked), "Write b\\u{202e}gpj\n+b");
    answer_permission(*app, "reject_once");
    ASSERT_TRUE(until_idle());
    EXPECT_EQ(home.read("work/a"), "a");
    // A missing file reads as empty here. Had the refused call been carried out, this would be
    // "b".
    EXPECT_EQ(home.read("work/b\u202egpj"), "");
    close();
}

TEST_F(Window, AsksNoLongerWhatTheEngineTookBack) {
    mode = "ask";
    open();
    ASSERT_TRUE(until_ready());
    model.add({.calls = {{"write_file", R"({"path":"a","content":"a"})"}}});
    submit_composer_message(*app, "write a file");
    ASSERT_TRUE(until([&] { return shown().pending_permission(); }));
    // The engine's withdrawal is made by hand and given to the handler as if it had come over this
    // connection, so the test needn't bring a real engine to cancel.
    background::EngineEvent event{.kind = background::EngineEvent::Kind::notification};
    // The id goes in without quotes, as it's a JSON value already. It must be that of the open
    // question, or the message would concern another one.
    ASSERT_TRUE(event.message.read(R"({"method":"$/cancel_request","params":{"requestId":)" +
                                   shown().pending_permission()->request_id + "}}"));
    handle_engine_event(*app, shown().connection->id(), std::move(event));
    EXPECT_FALSE(shown().pending_permission());
    close();
}

// The model's own question is no permission: it is answered in the person's words.
TEST_F(Window, AnswersWhatTheModelAsks) {
    open();
    ASSERT_TRUE(until_ready());
    // Offers two labels, while the answer below is neither of them: a person may always reply in
    // their own words.
    model.add({.calls = {{"ask_user_question", R"({"questions":[{"question":"Which one?","options":[)"
                                               R"({"label":"Left"},{"label":"Right"}]}]})"}}});
    model.add({.text = "Good."});
    submit_composer_message(*app, "ask me");
    ASSERT_TRUE(until([&] { return shown().pending_permission(); }));
    EXPECT_TRUE(shown().pending_permission()->is_question);
    EXPECT_EQ(shown().pending_permission()->title, "Which one?");
    answer_question_text(*app, "the middle");
    ASSERT_TRUE(until_idle());
    // The last request carries the result of the call, so the words must be in its body for the
    // model to learn them.
    EXPECT_TRUE(model.requests().back().http.body.contains("the middle"));
    close();
}

TEST_F(Window, TakesBackWhatATurnDidAndTellsTheAgent) {
    open();
    ASSERT_TRUE(until_ready());
    // Changes one file and creates another, as taking them back differs: the first gets its old
    // content, the second has to disappear.
    model.add({.calls = {{"shell", R"({"action":"run","command":"printf bread > notes.txt; touch new"})"}}});
    model.add({.text = "Bread it is."});
    submit_composer_message(*app, "bread, not milk");
    ASSERT_TRUE(until_idle());
    // What the turn changed is saved after the turn itself is over, so being idle isn't enough to
    // restore.
    ASSERT_TRUE(until([&] { return shown().checkpoints.contains(0); }));
    // The same request works in both directions: called first it takes the turn back, and called
    // again, in the next window, it puts the changes in place once more. An empty restore_states
    // means that the work is done and the file can be read.
    const auto restore = [&] {
        request_turn_restore(*app, shown(), 0, RestoreMode::check);
        EXPECT_TRUE(until([&] { return shown().restore_states.empty(); }));
        return home.read("work/notes.txt");
    };
    EXPECT_EQ(restore(), "milk\n");
    EXPECT_NE(::access((home / "work/new").c_str(), F_OK), 0);

    // Returns the prompt as the model got it and not as it was typed, since the note about
    // restored files is added on the way.
    const auto tell = [&](const char* prompt) {
        model.add({.text = "Yes."});
        submit_composer_message(*app, prompt);
        EXPECT_TRUE(until_idle());
        return model.requests().back().prompt;
    };
    // Without this the agent would go on believing in its own earlier edits. Both files are named,
    // also the one that no longer exists.
    EXPECT_TRUE(tell("sure?").contains("back to their previous content: new, notes.txt. Read them again"));
    const std::string id = shown().id;
    close();

    open();
    ASSERT_TRUE(until([&] { return find_sidebar_thread(*app, id) != nullptr; }));
    select_thread(*app, id);
    ASSERT_TRUE(until([&] { return current_thread(*app) && !shown().checkpoints.empty(); }));
    // The direction is known even after a restart: the files are in their old state, so the turn's
    // version comes back.
    EXPECT_EQ(restore(), "bread");
    EXPECT_TRUE(tell("and now?").contains("before and are now back in place: new, notes.txt."));
    close();
}

TEST_F(Window, ATurnWithAPictureCanBeTakenBackTheNextTime) {
    open();
    ASSERT_TRUE(until_ready());
    QImage(8, 8, QImage::Format_RGB32).save(QString::fromStdString(home / "look.png"));
    model.add({.calls = {{"shell", R"({"action":"run","command":"printf bread > notes.txt"})"}}});
    model.add({.text = "Done."});
    app->composer.attached_paths = {home / "look.png"};
    submit_composer_message(*app, "as here");
    ASSERT_TRUE(until_idle());
    ASSERT_TRUE(until([&] { return shown().checkpoints.contains(0); }));
    const std::string id = shown().id;
    close();

    open();
    ASSERT_TRUE(until([&] { return find_sidebar_thread(*app, id) != nullptr; }));
    select_thread(*app, id);
    EXPECT_TRUE(until([&] { return current_thread(*app) && shown().checkpoints.contains(0); }))
        << transcript();
    // The stored text holds the words and the attachments together; split_message separates them
    // again.
    const SentMessage sent = split_message(std::get<UserMessage>(shown().items[0]).text);
    EXPECT_EQ(sent.text, "as here");
    write_again(*app, sent);
    ASSERT_EQ(app->composer.attached_paths.size(), 1u) << transcript();
    // The width shows that the path leads to a readable picture, not merely that a path was kept.
    EXPECT_EQ(QImage(QString::fromStdString(app->composer.attached_paths[0])).width(), 8);
    // What the person has typed meanwhile stays; what only a click put there goes with the next one.
    write_again(*app, {.text = "another", .files = {}});
    EXPECT_EQ(app->composer.text, "another");
    // Tells the app that this text is the person's. Before, the composer held only what
    // write_again had put there, so it could be replaced; now the message goes in front of it.
    composer_edited(*app, "half a thought");
    write_again(*app, sent);
    EXPECT_EQ(app->composer.text, "as here\n\nhalf a thought");
    close();
}

// The oldest messages of a long task aren't always shown.
TEST_F(Window, AStoredTurnIsFoundByItsWords) {
    open();
    ASSERT_TRUE(until_ready());
    // The records hold the prompts without spaces, "question2" for "question 2", so a message is
    // found even if its spacing has changed.
    for (uint64_t i = 0; i < 4; ++i)
        ASSERT_TRUE(store_checkpoint_record(
            shown().id, {.ord = i, .prompt = "question" + std::to_string(i), .why = CaptureProblem::failed}));
    // A picture is written differently in the two places: as a link with a path in the record and
    // as a numbered mark in the message. They have to match all the same.
    ASSERT_TRUE(store_checkpoint_record(
        shown().id, {.ord = 4, .prompt = "lookatthat![Image](/tmp/a.png)", .why = CaptureProblem::failed}));
    // Only the last three of five prompts are shown, so the records' own numbers 2, 3 and 4 don't
    // fit the places 0, 1 and 2.
    for (const char* words : {"question 2", "question 3", "look at that\n[Image #1]"})
        add_item(shown(), UserMessage{.text = words});
    load_checkpoints(*app, shown().id);
    ASSERT_TRUE(until([&] { return !shown().checkpoints.empty(); }));
    ASSERT_EQ(shown().checkpoints.size(), 3u);
    // Place 0 has the record with ord 2. Going by the number would have given question0, and with
    // it the wrong files.
    EXPECT_EQ(shown().checkpoints[0].prompt, "question2");
    EXPECT_EQ(shown().checkpoints[1].prompt, "question3");
    close();
}

TEST_F(Window, APromptWaitsForTheFilesButNotForLong) {
    open();
    // A global, so the old value is kept and set back at the end. With 100 milliseconds the wait
    // for the files runs out within the test.
    const auto usual = std::exchange(longest_save, std::chrono::milliseconds(100));
    ASSERT_TRUE(until_ready());
    // The store's name is derived from the path, so the path is resolved first to get the same
    // name as the app does.
    const std::string work = *real_path(home / "work");
    const auto root = Folder::open(checkpoints_root(), Folder::Mode::any, true);
    // As long as this is held, the files of the folder can't be saved, and a prompt has to wait
    // for them or give up.
    auto lock = FileLock::take(*root, checkpoint_store_name(work, work, false) + ".lock", Deadline());
    submit_composer_message(*app, "stop that");
    EXPECT_TRUE(shown().running);
    // The prompt is still waiting in the window, so there's no engine to ask and the stop takes
    // effect before the call returns.
    stop_current_task(*app);
    EXPECT_FALSE(shown().running);
    EXPECT_EQ(transcript(), "U:stop that|N:Stopped|");
    EXPECT_EQ(app->composer.text, "stop that") << "no session has it";
    // Empties the composer, or the text that came back would still stand there beside the next
    // prompt.
    set_composer_text(*app, "");

    model.add({.calls = {{"shell", R"({"action":"run","command":"printf bread > notes.txt"})"}}});
    model.add({.text = "Done."});
    submit_composer_message(*app, "go on");
    ASSERT_TRUE(until_idle());
    // Both belong to "go on": one that gets the call and one that brings its result.
    EXPECT_EQ(model.requests().size(), 2u) << "the first prompt never left";
    EXPECT_FALSE(model.requests()[0].prompt.contains("stop that"));
    // Assigning a failure destroys the lock that was held and so releases it.
    lock = fail("");
    // The delayed work may still save something now that the lock is free. Only when it's over
    // does the next check mean anything.
    ASSERT_TRUE(until([&] { return app->backstage->folder_jobs.empty(); }));
    // The state before the turn was never saved in time, so whatever is saved later mustn't be
    // offered as a way back.
    EXPECT_TRUE(shown().checkpoints.empty()) << "half of the turn could be taken back";
    longest_save = usual;
    close();
}

// No session has it, nor the task that it was to begin.
TEST_F(Window, APromptThatFailsBeforeItsTurnComesBack) {
    // Sends what would go to the gateway to the test's model server instead.
    const test::TempEnvironment gateway("ZELK_GATEWAY_BASE_URL", model.url("").c_str());
    // Replaces the settings, so that the key in .zelk/api-key is what counts, and that can be
    // taken away once the window is ready.
    home.write(".zelk/settings.json", R"({"session_titles":false})");
    home.write(".zelk/api-key", "key");
    open();
    ASSERT_TRUE(until_ready()) << app->notice;
    ::unlink((home / ".zelk/api-key").c_str());
    submit_composer_message(*app, "a long thought");
    submit_composer_message(*app, "another one");
    ASSERT_TRUE(until_idle());
    EXPECT_TRUE(transcript().starts_with("U:a long thought|E:")) << transcript();
    // The failed prompt and the one behind it come back together, in the order they were sent.
    EXPECT_EQ(app->composer.text, "a long thought\n\nanother one");
    close();

    open();
    EXPECT_EQ(app->composer.text, "a long thought\n\nanother one") << "where the next task begins";
    close();
}

TEST_F(Window, ATaskWhoseCommandsRunStaysOpen) {
    open();
    ASSERT_TRUE(until_ready());
    const std::string first = shown().id;
    // The command sleeps for a minute but the call returns after a millisecond, so the turn ends
    // while the command still runs.
    model.add({.calls = {{"shell", R"({"command":"sleep 60","yield_time_ms":1})"}}});
    model.add({.text = "The server runs."});
    submit_composer_message(*app, "start the server");
    ASSERT_TRUE(until_idle());
    open_new_task(*app);
    ASSERT_TRUE(until([&] { return current_thread(*app) && shown().id != first; }));
    // Other tasks are used one after another, which could make the app let go of older ones. The
    // first is idle, but closing it would end its command.
    for (const char* other : {"a", "b", "c", "d"}) use_thread(*app, other);
    EXPECT_TRUE(app->threads.contains(first));
    close();
}

TEST_F(Window, QueuesBehindATurnAndStops) {
    open();
    ASSERT_TRUE(until_ready());
    const std::string first = shown().id;
    // The answer begins and never ends, so the turn runs until something stops it.
    model.add({.text = "Slowly", .end = test::ModelAnswer::End::silent});
    submit_composer_message(*app, "begin");
    submit_composer_message(*app, "and then");
    EXPECT_EQ(shown().queued_prompts.size(), 1u);
    ASSERT_TRUE(until([&] { return transcript().ends_with("A:Slowly|"); }));

    // Meanwhile another task runs.
    open_new_task(*app);
    ASSERT_TRUE(until([&] { return current_thread(*app) && shown().id != first; }));
    model.add({.text = "Quick."});
    submit_composer_message(*app, "elsewhere");
    // Idle refers to the task that is shown; the first one is still running, as is checked below.
    ASSERT_TRUE(until_idle());
    EXPECT_EQ(transcript(), "U:elsewhere|A:Quick.|");
    EXPECT_TRUE(app->threads.at(first).running);

    // What was typed and not sent stays with its task.
    composer_edited(*app, "for the quick one");
    open_new_task(*app);
    EXPECT_EQ(app->composer.text, "");
    composer_edited(*app, "for a new one");
    select_thread(*app, first);
    EXPECT_EQ(app->composer.text, "");
    // Goes behind "and then" in the first task, so that two prompts wait there.
    submit_composer_message(*app, "and more");
    attach_file(*app, home / "work/notes.txt");
    open_new_task(*app);
    EXPECT_EQ(app->composer.text, "for a new one");
    EXPECT_EQ(app->composer.attached_paths, std::vector<std::string>());
    // Returned to a task that isn't shown: the visible composer must stay as it is, and the chip
    // appears only once that task is selected.
    take_back(*app, first, {{.typed = {}, .chips = {"/plan"}, .attached_paths = {}}});  // it never began
    EXPECT_EQ(app->composer.chips, std::vector<std::string>());

    select_thread(*app, first);
    EXPECT_EQ(app->composer.chips, std::vector<std::string>{"/plan"});
    EXPECT_EQ(app->composer.attached_paths, std::vector<std::string>{home / "work/notes.txt"});
    remove_chip(*app, "/plan");
    // Twice, for the two prompts that wait, "and then" and "and more". Otherwise the stop below
    // would bring them back too.
    remove_queued_prompt(*app);
    remove_queued_prompt(*app);
    // What waits comes back when the turn is stopped, before what is being typed.
    attach_file(*app, home / "work/notes.txt");
    // Takes the attached file along into the queue. It has to come back with the words when the
    // turn is stopped.
    submit_composer_message(*app, "not sent yet");
    composer_edited(*app, "half a");
    stop_current_task(*app);
    EXPECT_EQ(app->composer.text, "not sent yet\n\nhalf a");
    EXPECT_EQ(app->composer.attached_paths, std::vector<std::string>{home / "work/notes.txt"});
    ASSERT_TRUE(until_idle());
    EXPECT_TRUE(shown().queued_prompts.empty());
    EXPECT_EQ(transcript(), "U:begin|A:Slowly|N:Stopped|");
    remove_attachment(*app, home / "work/notes.txt");
    EXPECT_FALSE(transcript().contains("E:")) << transcript();

    model.add({.text = "One."});
    model.add({.text = "Two."});
    submit_composer_message(*app, "first");
    submit_composer_message(*app, "second");
    // Idle only after both turns, since the second prompt starts by itself when the first is
    // answered.
    ASSERT_TRUE(until_idle());
    EXPECT_TRUE(transcript().ends_with("U:first|A:One.|U:second|A:Two.|")) << transcript();
    close();
}

TEST_F(Window, KeepsWhatWaitsWhenItClosesOrIsKilled) {
    open();
    ASSERT_TRUE(until_ready());
    const std::string id = shown().id;
    model.add({.text = "Slowly", .end = test::ModelAnswer::End::silent});
    submit_composer_message(*app, "begin");
    submit_composer_message(*app, "and then");
    composer_edited(*app, "half a");
    ASSERT_TRUE(until([&] { return transcript().ends_with("A:Slowly|"); }));
    // The copy is made once the half-typed text is stored, so that it has both the prompt that
    // waits and the draft.
    copy_store(home, thread_draft(id));
    close();

    for (const bool killed : {false, true}) {
        // The window is closed at this point, by the round before.
        if (killed) restore_store(home);
        open();
        ASSERT_TRUE(until([&] { return find_sidebar_thread(*app, id) != nullptr; }));
        select_thread(*app, id);
        ASSERT_TRUE(until([&] { return current_thread(*app) && shown().loaded; }));
        // What was sent comes before what was only typed, and neither appears twice.
        EXPECT_EQ(app->composer.text, "and then\n\nhalf a") << killed;
        close();
    }
}

TEST_F(Window, ReconnectsToAThreadWhoseEngineDied) {
    open();
    ASSERT_TRUE(until_ready());
    model.add({.text = "Half", .end = test::ModelAnswer::End::silent});
    submit_composer_message(*app, "go");
    submit_composer_message(*app, "later");
    submit_composer_message(*app, "sooner");
    ASSERT_TRUE(until([&] { return transcript().ends_with("A:Half|"); }));
    // SIGKILL can't be caught, so the engine can say nothing and the window must notice by itself
    // that the connection has ended.
    kill(shown().connection->pid(), SIGKILL);
    // Unlike after a stop, the waiting prompts stay in the queue, ready for the next engine.
    ASSERT_TRUE(until([&] { return !shown().running && shown().queued_prompts.size() == 2; }));
    EXPECT_EQ(transcript(), "U:go|A:Half|E:Session disconnected. Send again to reconnect.|");

    composer_edited(*app, "again");
    // Without an engine this only begins to reconnect. The text stays in the composer and isn't
    // queued.
    submit_composer_message(*app, "again");
    EXPECT_EQ(app->notice, "Reconnecting. Send again in a moment.");
    // Added before the thread is loaded, since the queue goes out as soon as it is: "Now." answers
    // "later" and "Later." answers "sooner".
    model.add({.text = "Now."});
    model.add({.text = "Later."});
    ASSERT_TRUE(until([&] { return current_thread(*app) && shown().loaded; }));
    EXPECT_EQ(app->notice, "");
    ASSERT_TRUE(until_idle());  // what was queued before goes first
    EXPECT_EQ(app->composer.text, "again");
    model.add({.text = "Back."});
    submit_composer_message(*app, app->composer.text);
    ASSERT_TRUE(until_idle());
    EXPECT_TRUE(transcript().ends_with("U:later|A:Now.|U:sooner|A:Later.|U:again|A:Back.|")) << transcript();
    close();
}

TEST_F(Window, FirstPromptsOfSeveralTasksOutliveAKill) {
    open();
    ASSERT_TRUE(until_ready());
    const std::string work = home / "work", first = shown().id;
    const auto root = Folder::open(checkpoints_root(), Folder::Mode::any, true);
    // Holds back the saving of files. As longest_save is two minutes in the tests, the prompts
    // below stay in the window and reach no engine.
    auto lock = FileLock::take(*root, checkpoint_store_name(work, work, false) + ".lock", Deadline());
    submit_composer_message(*app, "buy milk");  // it waits for the files
    open_new_task(*app);
    ASSERT_TRUE(until([&] { return current_thread(*app) && shown().id != first; }));
    submit_composer_message(*app, "write a letter");
    // Waits for the second task's prompt to be stored. The first task's was submitted earlier and
    // has to be in the same copy.
    copy_store(home, unheard_draft(shown().id));
    lock = fail("");
    close();
    restore_store(home);
    open();
    // Neither task has a session that could be selected, so their prompts come back in the
    // composer of the new task, the older first.
    EXPECT_EQ(app->composer.text, "buy milk\n\nwrite a letter");
    close();
}

TEST_F(Window, APromptThatNoEngineHeardComesBack) {
    open();
    ASSERT_TRUE(until_ready());
    model.add({.text = "Milk."});
    submit_composer_message(*app, "what must I buy?");
    ASSERT_TRUE(until_idle());
    const std::string work = *real_path(home / "work");
    const auto root = Folder::open(checkpoints_root(), Folder::Mode::any, true);
    // The session exists and has one finished turn, but the next prompt can't leave the window
    // while this lock is held.
    auto lock = FileLock::take(*root, checkpoint_store_name(work, work, false) + ".lock", Deadline());
    submit_composer_message(*app, "and else?");  // it waits for the files
    submit_composer_message(*app, "and then?");
    const std::string id = shown().id;
    copy_store(home, queue_draft(id));
    kill(shown().connection->pid(), SIGKILL);
    ASSERT_TRUE(until([&] { return !shown().running; }));
    lock = fail("");
    reconnect(*app);
    ASSERT_TRUE(until([&] { return current_thread(*app) && shown().loaded; }));
    // The prompt was shown when it was submitted, but the reloaded session doesn't know it, so it
    // has to leave the transcript and return to the composer.
    EXPECT_EQ(transcript(), "U:what must I buy?|A:Milk.|");
    EXPECT_EQ(app->composer.text, "and else?\n\nand then?");
    close();

    // The same again from the copy that was made before the kill, so that the store alone has to
    // bring the prompts back.
    restore_store(home);
    open();
    ASSERT_TRUE(until([&] { return find_sidebar_thread(*app, id) != nullptr; }));
    select_thread(*app, id);
    ASSERT_TRUE(until([&] { return current_thread(*app) && shown().loaded; }));
    EXPECT_EQ(app->composer.text, "and else?\n\nand then?");
    close();
}

TEST_F(Window, AnEngineThatHangsIsStoppedAllTheSame) {
    open();
    ASSERT_TRUE(until_ready());
    model.add({.text = "Half", .end = test::ModelAnswer::End::silent});
    submit_composer_message(*app, "go");
    ASSERT_TRUE(until([&] { return transcript().ends_with("A:Half|"); }));
    // SIGSTOP halts the process without ending it: the connection stays, but a request to stop
    // isn't heard.
    kill(shown().connection->pid(), SIGSTOP);
    stop_current_task(*app);
    stop_current_task(*app);  // a double click
    EXPECT_TRUE(shown().connection->alive());
    // Moves the first stop six seconds into the past instead of waiting that long. After such a
    // time another stop ends the engine, where a quick second click doesn't.
    shown().stopped_ms -= 6000;
    stop_current_task(*app);
    EXPECT_TRUE(until([&] { return !shown().running; }));
    close();
}

// The answer was there, and only a subagent still worked.
TEST_F(Window, AStopAfterTheAnswerShowsAlsoTheNextTime) {
    test::ModelServer both([](const test::ModelRequest& request) -> test::ModelAnswer {
        // Only a subagent has a role, and this has to be asked first. Its answer never ends, which
        // keeps the turn running after the main agent has answered.
        if (!test::role_of(request).empty()) return {.text = "Hm", .end = test::ModelAnswer::End::silent};
        // The main agent comes back with the result of its call and gets its last words. That is
        // the answer after which the stop comes.
        if (!request.results.empty()) return {.text = "They look."};
        if (request.prompt != "go") return {.text = "Fine."};
        return {.calls = {{"subagent", R"({"action":"message","agent":"ants","message":"look"})"}}};
    });
    // Points the settings to this server in place of the fixture's own, and must come before open.
    test::use_model(home, both.url("/v1"), R"("session_titles":false,)");
    open();
    ASSERT_TRUE(until_ready());
    submit_composer_message(*app, "go");
    ASSERT_TRUE(until([&] { return transcript().ends_with("A:They look.|"); })) << transcript();
    const std::string id = shown().id;
    stop_current_task(*app);
    ASSERT_TRUE(until_idle());
    EXPECT_TRUE(transcript().ends_with("A:They look.|N:Stopped|")) << transcript();
    // The first round finds the stop at the end and says thanks. The second must still find it
    // between the answer and that prompt, so it keeps its place as the task goes on.
    for (const char* part : {"A:They look.|N:Stopped|", "A:They look.|N:Stopped|U:thanks|A:Fine.|"}) {
        close();
        open();
        ASSERT_TRUE(until([&] { return find_sidebar_thread(*app, id) != nullptr; }));
        select_thread(*app, id);
        ASSERT_TRUE(until([&] { return current_thread(*app) && shown().loaded; }));
        EXPECT_TRUE(transcript().contains(part)) << transcript();
        submit_composer_message(*app, "thanks");
        ASSERT_TRUE(until_idle());
    }
    close();
}

TEST_F(Window, SaysAMessageAgainInItsMode) {
    open();
    ASSERT_TRUE(until_ready());
    for (const char* answer : {"Walls first.", "The roof first."}) model.add({.text = answer});
    add_chip(*app, "/plan");
    submit_composer_message(*app, "build a shed");
    ASSERT_TRUE(until_idle());
    // The text of the shown message still begins with /plan, so saying it again also brings back
    // the mode, though the chip itself was used up.
    send_again(*app, std::get<UserMessage>(shown().items[0]).text);
    ASSERT_TRUE(until_idle());
    EXPECT_EQ(transcript(), "U:/plan build a shed|A:Walls first.|U:/plan build a shed|A:The roof first.|");
    // Compares what the model got, where the mode shows, and not only what the window displays.
    EXPECT_EQ(model.requests()[0].prompt, model.requests()[1].prompt);
    close();
}

TEST_F(Window, KeepsATitleWhole) {
    open();
    ASSERT_TRUE(until_ready());
    model.add({.text = "A shed."});
    submit_composer_message(*app, "please tell me what this is for");
    ASSERT_TRUE(until_idle());
    // Gives the window a title as if the engine had sent it, and returns what is then shown. The
    // title goes into the JSON as it is, so it mustn't contain quotes.
    auto hear = [&](std::string_view title) {
        background::EngineEvent event{.kind = background::EngineEvent::Kind::notification};
        EXPECT_TRUE(event.message.read(R"({"method":"session/update","params":{"sessionId":")" + shown().id +
                                       R"(","update":{"sessionUpdate":"session_info_update","title":")" +
                                       std::string(title) + R"("}}})"));
        handle_engine_event(*app, shown().connection->id(), std::move(event));
        return shown().title;
    };
    // A title that only repeats the prompt is shortened; any other is kept whole, as the next line
    // shows. The last one is no real name and mustn't replace the one before, so the order of
    // these three matters.
    EXPECT_EQ(hear("please tell me what this is for"), "Tell me what");  // as it was asked
    EXPECT_EQ(hear("What the shed is for"), "What the shed is for");     // as somebody called it
    EXPECT_EQ(hear("New task"), "What the shed is for");
    close();
}

// With all that was said and done, and once for each prompt.
TEST_F(Window, GoesOnWithTheNextModelOfTheRoute) {
    open();
    ASSERT_TRUE(until_ready());
    (void)store->set_flag("route_on", true);
    (void)store->set_pref("route", R"(["gone/model",7,"local/second","local/third"])");
    // The route names "gone/model" and the number 7 as well. Neither is among these choices, so
    // both are passed over and local/second is the first that can be used.
    auto offer = [&] {
        for (ConfigOption& option : shown().config_options)
            if (option.category == "model")
                option.choices = {
                    {"local/tiny", "Tiny"}, {"local/second", "Second"}, {"local/third", "Third"}};
    };
    // Hides the fixture's function of the same name and offers the choices anew at each look,
    // since a list from the engine would replace them.
    auto until_idle = [&] {  // the engine's own list may come at any time
        return until([&] {
            offer();
            return !shown().running;
        });
    };
    model.add({.calls = {{"read_file", R"({"path":"notes.txt"})"}}});
    // One for the first request and one for a second try with the same model. Only then is it
    // given up for the next in the route.
    for (int i = 0; i < 2; ++i) model.add({.status = 503});  // a second try might have done
    model.add({.text = "Milk."});
    submit_composer_message(*app, "what must I buy?");
    ASSERT_TRUE(until_idle());
    const std::string told = transcript();
    const size_t notice =
        told.find("Tiny failed: the provider is unavailable. Route switched to Second and is trying again.");
    // If the notice were missing, npos would be the larger number, so this also checks that it was
    // told at all.
    EXPECT_LT(notice, told.find("A:Milk.|")) << told;  // before the answer, however quick that is
    ASSERT_FALSE(model.requests().empty());
    EXPECT_EQ(model.requests().back().model, "second");
    EXPECT_EQ(model.requests().back().results.size(), 1u);  // of the call that was made before

    // What only a person could settle isn't tried again; and the next one's trouble is told.
    for (int i = 0; i < 2; ++i)
        model.add({.status = 402, .body = R"({"error":{"message":"No credits are left.","code":402}})"});
    // The task is now with Second. It uses up one of the two refusals and Third the other, after
    // which the route has no more models and the failure is shown.
    submit_composer_message(*app, "and else?");
    ASSERT_TRUE(until_idle());
    EXPECT_TRUE(transcript().contains("Route switched to Third")) << transcript();
    EXPECT_TRUE(transcript().ends_with("No credits are left.|")) << transcript();
    close();
}

TEST_F(Window, ChangesOptionsAndKeepsThemForNewTasks) {
    open();
    ASSERT_TRUE(until_ready());
    // Handled by the window and not said to the model; the mode is found whatever the case of its
    // letters.
    submit_composer_message(*app, "/mode ASK");
    const auto shows = [&](std::string_view mode) {
        return current_thread(*app) && find_option(shown_options(*app), "mode")->current_value == mode;
    };
    ASSERT_TRUE(until([&] { return shows("ask"); }));
    submit_composer_message(*app, "/mode sideways");
    EXPECT_EQ(app->notice, R"(No session mode matches "sideways")");
    // More than one word follows, so this is neither a mode nor a prompt to send. It stays in the
    // composer, where the person can correct it.
    composer_edited(*app, "/mode is the wrong word there");
    submit_composer_message(*app, app->composer.text);
    EXPECT_EQ(app->composer.text, "/mode is the wrong word there");
    // Mutable, as before has to move on to the new id; otherwise the second call would be
    // satisfied by the task that the first one made.
    auto renew = [&, before = shown().id]() mutable {
        renew_new_task(*app);
        ASSERT_TRUE(until([&] { return current_thread(*app) && shown().id != before; }));
        before = shown().id;
    };
    renew();
    EXPECT_TRUE(shows("ask"));
    // Chosen outside this window, which has to look up the kept mode for the next task and not
    // rely on the one it set itself.
    test::choose_mode("auto");  // in a terminal
    renew();
    EXPECT_TRUE(shows("auto"));
    close();
}

}  // namespace
}  // namespace zelk::app
