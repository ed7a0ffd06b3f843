/*
 * These tests write sessions into a temporary home, let go of them and open them again, to check
 * that what load() gives is what was stored. The fixture points ZELK_HOME at that home and
 * supplies open(), reopen() and load(), while as_saved() and expect_equal() define when a loaded
 * turn counts as the written one. Some tests run the writer in a forked process that dies by
 * SIGKILL, or limit the file size to stand for a full disk. A session holds its lock, so a test
 * has to reset the one it has before it opens the same id again.
 */
#include "engine/sessions/open_session.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <functional>

#include "base/crypto/hash.h"
#include "base/text/utf8.h"
#include "engine/sessions/list/pages.h"
#include "engine/sessions/load/history.h"
#include "engine/sessions/log/record.h"
#include "engine/sessions/log/summary.h"
#include "engine/sessions/store/usage.h"
#include "tests/sample_session.h"
#include "tests/temp_folder.h"

namespace zelk::sessions {
namespace {

using test::interrupted_turn, test::plain_turn, test::rich_turn, test::step_of;

class OpenSessionTest : public testing::Test {
protected:
    // Replaces the selector's workspace with "/project". A failure is noted without ending the
    // test and gives null, which a caller then must not dereference.
    std::unique_ptr<OpenSession> open(SessionSelector selector) {
        selector.workspace = "/project";
        auto opened = OpenSession::create_or_open(selector);
        EXPECT_TRUE(opened) << (opened ? "" : opened.error().name);
        return opened ? std::move(*opened) : nullptr;
    }
    std::unique_ptr<OpenSession> reopen(const std::string& id) {
        return open({.kind = SessionSelector::Kind::by_id, .id = id});
    }
    // After a failure the test goes on with an empty LoadedSession, so later checks on sizes fail
    // as well.
    LoadedSession load(OpenSession& session) {
        auto loaded = session.load();
        EXPECT_TRUE(loaded) << (loaded ? "" : loaded.error().name) << (loaded ? "" : loaded.error().text);
        return loaded ? std::move(*loaded) : LoadedSession();
    }

    test::TempFolder home_;
    // Must stay below home_: members are initialized in order of declaration, and this one uses
    // the folder's path.
    test::TempEnvironment zelk_home_{"ZELK_HOME", (home_ / "state").c_str()};
};

// What saving fills in, so that the two can be compared.
Turn as_saved(Turn turn) {
    for (ToolStep& step : turn.execution.tool_steps) {
        for (ToolResult& result : step.tool_results) {
            if (!result.created_at_ms) continue;  // a loader's note in place of an answer is never saved
            result.output_handle = "result-" + sha256_hex(result.output) + ".txt";
            // The size is that of the whole output, while the preview ends at 4096 bytes: 5000
            // bytes of ASCII give 5000 here and a preview of 4096. Output that isn't UTF-8 gets no
            // preview.
            result.stored_bytes = result.output.size();
            if (is_utf8(result.output)) result.preview = result.output.substr(0, 4096);
        }
    }
    return turn;
}

// The same bytes are the same object, where they are equal.
template <typename T>
void share(std::shared_ptr<T>& loaded, const std::shared_ptr<T>& written) {
    // Comparing two shared_ptrs compares addresses, and a loaded object has another address than
    // the written one. Taking over the pointer once the contents match lets == on the structures
    // around it succeed; where they differ, the pointers stay apart and the comparison fails.
    if (loaded && written && *loaded == *written) loaded = written;
}

void expect_equal(const HistoryEntry& entry, const Turn& saved) {
    // Both are copies, since share() changes the loaded one and as_saved() fills in the other.
    Turn loaded = std::get<Turn>(entry), written = as_saved(saved);
    ASSERT_EQ(loaded.user.images.size(), written.user.images.size());
    for (size_t i = 0; i < written.user.images.size(); ++i)
        share(loaded.user.images[i].bytes, written.user.images[i].bytes);
    // References into the two copies, so the comparisons through `a` below see what share() has
    // replaced in `loaded`.
    const TurnRecord &a = loaded.execution, &b = written.execution;
    ASSERT_EQ(a.tool_steps.size(), b.tool_steps.size());
    for (size_t i = 0; i < b.tool_steps.size(); ++i) {
        ToolStep& step = loaded.execution.tool_steps[i];
        // Fatal, because the loop below indexes both lists by the same k. It leaves only this
        // function; the test that called it goes on.
        ASSERT_EQ(step.tool_results.size(), b.tool_steps[i].tool_results.size());
        EXPECT_EQ(step.assistant, b.tool_steps[i].assistant) << i;
        for (size_t k = 0; k < step.tool_results.size(); ++k) {
            share(step.tool_results[k].file, b.tool_steps[i].tool_results[k].file);
            EXPECT_EQ(step.tool_results[k], b.tool_steps[i].tool_results[k]) << i << " " << k;
        }
    }
    EXPECT_EQ(loaded.user, written.user);
    EXPECT_EQ(loaded.assistant, written.assistant);
    EXPECT_EQ(a.files, b.files);
    EXPECT_EQ(a.steering, b.steering);
    EXPECT_EQ(a.context_notes, b.context_notes);
    EXPECT_EQ(a.model_calls, b.model_calls);
    EXPECT_EQ(a.turn_summary, b.turn_summary);
    EXPECT_EQ(loaded.interruption, written.interruption);
    EXPECT_EQ(loaded, written);  // and whatever was forgotten above
}

TEST_F(OpenSessionTest, ReadsBackEveryKindOfItemAsItWas) {
    auto session = open({});
    std::vector<Turn> turns = {rich_turn(), interrupted_turn(), plain_turn("again", 2)};
    for (const Turn& turn : turns) {
        ASSERT_TRUE(session->begin_turn(turn.user, false));
        // No record() came before, so end_turn() has to store all the steps by itself.
        auto ended = session->end_turn(turn);
        ASSERT_TRUE(ended) << ended.error().name << ended.error().text;
    }
    std::string id = session->id();
    session.reset();
    session = reopen(id);
    LoadedSession loaded = load(*session);
    EXPECT_EQ(loaded.title, "look");
    ASSERT_EQ(loaded.history.size(), turns.size());
    for (size_t i = 0; i < turns.size(); ++i) expect_equal(*loaded.history[i], turns[i]);
}

Turn first_steps(const Turn& turn, size_t steps) {
    Turn part = turn;
    part.execution.tool_steps.resize(steps);
    // The final answer doesn't exist yet while steps are still being made. A caller may put the
    // message of the running step here instead.
    part.assistant = {};
    return part;
}

// Lets another process write a turn of 20 steps and kills it once it has said so many times that a step is
// recorded. A step's call is noted as running before its result is there.
size_t steps_before_the_kill(const std::string& id, const Turn& turn, size_t reports) {
    // Carries one byte for each record() that has returned, so the parent can count them without
    // looking at the log.
    int pipe_ends[2];
    EXPECT_EQ(::pipe(pipe_ends), 0);
    pid_t child = ::fork();
    if (child == 0) {
        // The child leaves by _exit() or by the kill, so it never runs on into the rest of the
        // parent's test program.
        auto session = OpenSession::create_or_open({.id = id, .workspace = "/project"});
        if (!session || !(*session)->begin_turn(turn.user, false)) ::_exit(1);
        // Goes one past the last step and thus makes 21 records for 20 steps. The eighth, for
        // example, has steps 0 to 6 with their results and the call of step 7 as running; the 21st
        // has all the steps and no call.
        for (size_t step = 0; step <= turn.execution.tool_steps.size(); ++step) {
            Turn so_far = first_steps(turn, step);
            if (step < turn.execution.tool_steps.size())
                so_far.assistant = turn.execution.tool_steps[step].assistant;
            if (!(*session)->record(so_far) || ::write(pipe_ends[1], "", 1) != 1) ::_exit(1);
        }
        // Stays alive after the last record, so that it is the kill that ends it, also when all 21
        // reports are awaited.
        for (;;) ::pause();
    }
    ::close(pipe_ends[1]);
    char report;
    // Blocks until the child has come far enough. It may get further before the signal arrives, so
    // the bytes still in the pipe are counted after the kill. That reading ends only because the
    // parent has closed its own writing end and the child's is gone with it.
    for (size_t i = 0; i < reports; ++i) EXPECT_EQ(::read(pipe_ends[0], &report, 1), 1);
    ::kill(child, SIGKILL);
    while (::read(pipe_ends[0], &report, 1) == 1) ++reports;
    ::close(pipe_ends[0]);
    ::waitpid(child, nullptr, 0);
    // At least the number asked for. The log may hold one record more, if the kill came between
    // record() and its report.
    return reports;
}

TEST_F(OpenSessionTest, LosesNothingWhenKilledAtAnyMoment) {
    const Turn turn = plain_turn("work", 20);
    // The values reach from the first record, with no finished step, to the 21st, where no call is
    // running any more.
    for (size_t reports : {1, 2, 8, 15, 20, 21}) {
        std::string id = "killed-" + std::to_string(reports);
        size_t begun = steps_before_the_kill(id, turn, reports);  // of the last, only the call is known
        auto session = reopen(id);
        LoadedSession loaded = load(*session);
        ASSERT_EQ(loaded.history.size(), 1u) << reports;
        EXPECT_TRUE(loaded.broken_off);
        EXPECT_EQ(loaded.crashes, 1u);
        const Turn& found = std::get<Turn>(*loaded.history[0]);
        ASSERT_TRUE(found.interruption);
        const auto& steps = found.execution.tool_steps;
        // With 8 reports, steps 0 to 6 are finished and step 7 is known by its call, which makes
        // 8. The 21st report adds no step, hence the limit of 20.
        ASSERT_GE(steps.size(), std::min<size_t>(begun, 20)) << reports;
        for (size_t i = 0; i < steps.size(); ++i) {
            if (i + 1 >= begun && steps[i].tool_results.empty()) {  // killed between a text and its call
                EXPECT_EQ(steps[i].assistant.text, turn.execution.tool_steps[i].assistant.text) << i;
                continue;
            }
            const ToolResult& result = steps[i].tool_results.at(0);
            EXPECT_EQ(steps[i].assistant, turn.execution.tool_steps[i].assistant) << i;
            // Only steps before the last reported call surely have their real result: with 8
            // reports those are 0 to 6. A later one may have it too, or the loader's note in its
            // place.
            if (i + 1 < begun) {
                EXPECT_EQ(result.output, turn.execution.tool_steps[i].tool_results[0].output) << i;
            }
            // Holds in both directions: the loader's note counts as failed, and a result that was
            // really stored doesn't.
            EXPECT_EQ(result.failed, result.output.starts_with("zelk stopped while")) << result.output;
        }

        // And the turn goes on as if nothing had happened.
        Turn whole = turn;
        // The expected turn takes over the steps as they were found, with the loader's note where
        // a result was lost. `steps` refers into `loaded`, so this has to happen before `loaded`
        // is assigned anew below.
        std::copy(steps.begin(), steps.end(), whole.execution.tool_steps.begin());
        // With `extends` the new turn takes the place of the broken one. That is why the history
        // has one turn afterwards and not two.
        ASSERT_TRUE(session->begin_turn(turn.user, true));
        ASSERT_TRUE(session->end_turn(whole));
        session.reset();
        session = reopen(id);
        loaded = load(*session);
        ASSERT_EQ(loaded.history.size(), 1u) << reports;
        expect_equal(*loaded.history[0], whole);
    }
}

TEST_F(OpenSessionTest, WritesATurnThatChangedAnew) {
    auto session = open({});
    Turn turn = plain_turn("go", 3);
    ASSERT_TRUE(session->begin_turn(turn.user, false));
    ASSERT_TRUE(session->record(first_steps(turn, 2)));
    // Step 1 is in the log already, in its old form. The end of the turn must replace it there,
    // and not merely add step 2.
    turn.execution.tool_steps[1] = step_of("another way", "other", "else");
    ASSERT_TRUE(session->end_turn(turn));
    LoadedSession loaded = load(*session);
    ASSERT_EQ(loaded.history.size(), 1u);
    expect_equal(*loaded.history[0], turn);
}

TEST_F(OpenSessionTest, KeepsWhatACompactionKept) {
    auto session = open({});
    // A failed ASSERT leaves only this lambda, not the test around it.
    auto run = [&](const Turn& turn) {
        ASSERT_TRUE(session->begin_turn(turn.user, false));
        ASSERT_TRUE(session->end_turn(turn));
    };
    // Flattens the loaded history to one string an entry: a summary as its text, a turn as its
    // prompt followed by the text of each step, as in "b,look 1,look 2".
    auto texts = [&] {
        std::vector<std::string> found;
        for (const auto& entry : load(*session).history) {
            if (auto* summary = std::get_if<CompactedSummary>(entry.get())) {
                found.push_back(summary->summary);
                continue;
            }
            const Turn& turn = std::get<Turn>(*entry);
            std::string text = turn.user.text;
            for (const ToolStep& step : turn.execution.tool_steps) text += "," + step.assistant.text;
            found.push_back(std::move(text));
        }
        return found;
    };
    using Texts = std::vector<std::string>;
    for (const char* prompt : {"a", "b", "c"}) run(plain_turn(prompt, 3));

    // Between turns, with a part of one, and again of the same.
    ASSERT_TRUE(session->compact({.summary = "S1", .removed_turns = 1, .compaction_count = 1}, 1, 1, 0));
    // The kept turn was number 1 of a, b and c, so "a" is gone. One step of it was to go, so "b"
    // begins with look 1.
    EXPECT_EQ(texts(), (Texts{"S1", "b,look 1,look 2", "c,look 0,look 1,look 2"}));
    // Counts in what the last compaction left: turn 0 is now "b", as the summary has no number,
    // and the one step that goes is look 1.
    ASSERT_TRUE(session->compact({.summary = "S2"}, 0, 1, 0));
    EXPECT_EQ(texts(), (Texts{"S2", "b,look 2", "c,look 0,look 1,look 2"}));

    // In the middle of a turn, which its owner has without its start from then on.
    Turn turn = plain_turn("d", 4);
    // The history has the turns "b" and "c", so the open one is number 2 in the compaction below.
    // Its look 0 goes into the summary and look 1 stays.
    ASSERT_TRUE(session->begin_turn(turn.user, false));
    ASSERT_TRUE(session->record(first_steps(turn, 2)));
    ASSERT_TRUE(session->compact({.summary = "S3"}, 2, 1, 0));
    // The caller's turn must lose the same step. The next record() then passes look 1 and look 2,
    // of which the first is in the log already.
    turn.execution.tool_steps.erase(turn.execution.tool_steps.begin());
    ASSERT_TRUE(session->record(first_steps(turn, 2)));
    ASSERT_TRUE(session->end_turn(turn));
    EXPECT_EQ(texts(), (Texts{"S3", "d,look 1,look 2,look 3"}));
    run(plain_turn("e", 0));

    std::string id = session->id();
    session.reset();
    session = reopen(id);
    // Reading the log afresh must give what the session gave while it was open.
    EXPECT_EQ(texts(), (Texts{"S3", "d,look 1,look 2,look 3", "e"}));
    // The turns are now "d" and "e", so number 1 is "e", and with no steps to drop it stays whole.
    ASSERT_TRUE(session->compact({.summary = "S4"}, 1, 0, 0));
    EXPECT_EQ(texts(), (Texts{"S4", "e"}));
}

// The end of a conversation alone is what a reading of all of it ends with.
TEST_F(OpenSessionTest, ReadsTheLastEntriesAlone) {
    auto session = open({});
    const std::string id = session->id();
    auto run = [&](const Turn& turn, bool extends = false) {
        ASSERT_TRUE(session->begin_turn(turn.user, extends));
        ASSERT_TRUE(session->end_turn(turn));
    };
    for (const char* prompt : {"a", "b", "c"}) run(plain_turn(prompt, 2));
    ASSERT_TRUE(session->compact({.summary = "S1", .removed_turns = 2, .compaction_count = 1}, 2, 0, 0));
    const Turn broken = plain_turn("d", 3);
    ASSERT_TRUE(session->begin_turn(broken.user, false));
    // Two of three steps are logged when the session is let go of, which leaves a turn for the
    // next opening to go on with.
    ASSERT_TRUE(session->record(first_steps(broken, 2)));
    session.reset();
    session = reopen(id);
    (void)load(*session);
    // Goes on with the turn that the load() above found broken off, so that call has to come
    // first.
    run(broken, true);
    run(plain_turn("e", 1));
    session.reset();

    // From here on the log is read by the functions beneath OpenSession. The session was reset
    // before, so nothing is still being written.
    const StoredLog log = open_log(*SessionStore::of_home(), id).value();
    const SessionState state = summarize_log(log.file.get(), log.end)->state;
    // Asks for more than there is, which gives all the entries and serves as the measure for the
    // shorter readings.
    const auto all = load_last_entries(log, state, 100).value().entries;
    ASSERT_EQ(all.size(), 6u);
    for (size_t count = 1; count <= all.size(); ++count) {
        const LastEntries last = load_last_entries(log, state, count).value();
        ASSERT_EQ(last.entries.size(), count);
        // Tells how many entries were left out in front. With a count of 2, that is 4, and the two
        // entries must equal all[4] and all[5].
        EXPECT_EQ(last.before, all.size() - count);
        for (size_t i = 0; i < count; ++i)
            EXPECT_EQ(last.entries[i].entry, all[all.size() - count + i].entry) << count << " " << i;
    }
}

TEST_F(OpenSessionTest, RemembersSettingsInputsAndChildren) {
    auto session = open({});
    ASSERT_TRUE(session->set(
        SessionSettingKey::prefs,
        R"({"provider":"codex","model":"m","effort":"high","fast_mode":true,"instructions":"x"})"));
    EXPECT_EQ(session->accept_input({.text = "one"}), 1u);
    EXPECT_EQ(session->accept_input({.text = "two"}), 2u);
    EXPECT_EQ(session->accept_input({.text = "three"}), 3u);
    // Takes the third prompt back, so it must not be among the open inputs later.
    ASSERT_TRUE(session->withdraw_input(3));
    Turn turn = plain_turn("one", 1);
    // This number is what marks the first prompt as delivered; the text alone wouldn't tie the
    // turn to it.
    turn.user.input_id = 1;
    ASSERT_TRUE(session->begin_turn(turn.user, false));
    const std::string picture = "from the clipboard";
    // Accepted while a turn is open. It gets 4, although 3 was withdrawn: numbers aren't given out
    // twice.
    EXPECT_EQ(session->accept_input({.text = "see [Image #1]",
                                     .images = {{.id = 1,
                                                 .media_type = "image/png",
                                                 .snapshot_sha256 = sha256_hex(picture),
                                                 .bytes = std::make_shared<const std::string>(picture)}}}),
              4u);
    ASSERT_TRUE(session->note_child({.id = "child", .work_id = "w", .spawn_data = "{}"}));
    // The second note has the same id and adds the outcome, so load() must show one child and not
    // two.
    ASSERT_TRUE(session->note_child({.id = "child", .work_id = "w", .outcome = "ok"}));
    ASSERT_TRUE(session->add_usage({.input = 3}));
    ASSERT_TRUE(session->add_usage({.input = 4, .output = 1}));
    ASSERT_TRUE(session->end_turn(turn));

    std::string id = session->id();
    session.reset();
    session = open({.kind = SessionSelector::Kind::latest_in_workspace});
    ASSERT_EQ(session->id(), id);
    LoadedSession loaded = load(*session);
    EXPECT_EQ(loaded.model_choice, (ModelChoice{{ProviderKind::codex}, "m", "high", true}));
    // The two records add up: 3 + 4 input and 0 + 1 output.
    EXPECT_EQ(read_usage(*session->get(SessionSettingKey::usage)), (UsageRecord{.input = 7, .output = 1}));
    // Of four prompts the first was delivered and the third withdrawn, which leaves "two" and the
    // one with the picture, in the order of their acceptance.
    ASSERT_EQ(loaded.open_inputs.size(), 2u);
    EXPECT_EQ(loaded.open_inputs[0].text, "two");
    EXPECT_EQ(*loaded.open_inputs[1].images.at(0).bytes, picture);
    ASSERT_EQ(loaded.children.size(), 1u);
    EXPECT_EQ(loaded.children[0].outcome, "ok");
    session.reset();
    EXPECT_EQ(open({.kind = SessionSelector::Kind::continue_last})->id(), id);
}

// Runs in a process of its own, which is killed then.
void in_killed_process(const std::function<bool()>& work) {
    const pid_t child = ::fork();
    if (child == 0) {
        // The result reaches the parent as the signal that ends the child: SIGKILL if the work
        // succeeded, SIGABRT if not. A check that failed in the child itself wouldn't be counted
        // by the parent's test.
        const bool done = work();
        ::kill(::getpid(), done ? SIGKILL : SIGABRT);
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    // Also fails for a child that died of something else, such as a crash in work().
    EXPECT_EQ(WTERMSIG(status), SIGKILL);
}

TEST_F(OpenSessionTest, ATurnThatWasStoppedIsNotGoneOnWith) {
    const Turn turn = plain_turn("work", 1);
    for (const bool stopped : {true, false}) {
        const std::string id = stopped ? "stopped" : "broken";
        in_killed_process([&] {
            auto session = OpenSession::create_or_open({.id = id, .workspace = "/project"});
            return session && (*session)->begin_turn(turn.user, false) && (*session)->record(turn) &&
                   (!stopped || (*session)->note("turn_cancelling", "{}"));
        });
        // The two must be opposite: a turn that was being cancelled isn't to be continued, and one
        // without that note is.
        EXPECT_NE(load(*reopen(id)).broken_off, stopped);
    }
}

TEST_F(OpenSessionTest, AProcessThatEndsClosesAllThatItHasOpen) {
    const Turn turn = plain_turn("work", 1);
    in_killed_process([&] {
        // Both sessions are open in one process, because close_all() has to reach each of them and
        // yet keep them apart: only the one without a cancel note may be gone on with.
        auto running = OpenSession::create_or_open({.id = "running", .workspace = "/project"});
        auto stopped = OpenSession::create_or_open({.id = "stopped", .workspace = "/project"});
        for (auto* session : {&running, &stopped})
            if (!(**session)->begin_turn(turn.user, false) || !(**session)->record(turn)) return false;
        if (!(*stopped)->note("turn_cancelling", "{}")) return false;
        OpenSession::close_all(Deadline::in_ms(60'000));
        // The turn was closed by close_all(), so a late end from its owner is refused and can't
        // overwrite that.
        return (*running)->end_turn(turn).error() == "TurnEndHeld";
    });
    const std::string log = home_.read("state/sessions/v2/running/log.jsonl");
    EXPECT_TRUE(log.contains(R"("reason":"closed")") && log.contains(R"("kind":"closed")")) << log;
    const LoadedSession running = load(*reopen("running"));
    EXPECT_TRUE(running.broken_off);
    EXPECT_EQ(running.crashes, 0u) << "it ended in good order";
    EXPECT_FALSE(load(*reopen("stopped")).broken_off);
}

// A log that can't grow by more than so many bytes, as on a disk that is nearly full.
class NoRoom {
public:
    // Going over the limit raises SIGXFSZ, which by default ends the process. Ignored, it lets the
    // write fail with EFBIG, which the code under test then has to handle.
    explicit NoRoom(uint64_t size) : handler_(::signal(SIGXFSZ, SIG_IGN)) {
        EXPECT_EQ(::getrlimit(RLIMIT_FSIZE, &usual_), 0);
        // Lowers only the soft limit. The hard one stays as it was, so the destructor may raise
        // the soft one again without special rights. The limit holds for each file this process
        // writes, not for the log alone.
        const rlimit tight{size, usual_.rlim_max};
        EXPECT_EQ(::setrlimit(RLIMIT_FSIZE, &tight), 0);
    }
    ~NoRoom() {
        (void)::setrlimit(RLIMIT_FSIZE, &usual_);
        ::signal(SIGXFSZ, handler_);
    }

private:
    // Both limits as they were before; the destructor puts them back before the signal's old
    // handler.
    rlimit usual_{};
    sighandler_t handler_;
};

// The steps that found no room come with the next one that does. Until then those before them stay, also
// where short lines still fit; and no turn is there twice.
TEST_F(OpenSessionTest, MissesNoStepAfterAFullDisk) {
    Turn turn = plain_turn("work", 3);
    // Longer than the 2000 bytes of room left below, so this step can't fit, while the short lines
    // of a turn's end still could.
    turn.execution.tool_steps[2].assistant.text = std::string(3000, 'x');
    for (const bool room_again : {true, false}) {
        auto session = open({});
        const std::string id = session->id();
        ASSERT_TRUE(session->begin_turn(turn.user, false));
        ASSERT_TRUE(session->record(first_steps(turn, 2)));
        {
            NoRoom full(home_.read("state/sessions/v2/" + id + "/log.jsonl").size() + 2000);
            // The second try must fail like the first: a step that wasn't written may not be taken
            // for stored.
            for (int i = 0; i < 2; ++i) EXPECT_EQ(session->record(turn).error(), "FileTooBig");
            EXPECT_EQ(session->end_turn(turn).error(), "FileTooBig");
            // No further turn may begin while the ended one still waits for room.
            EXPECT_FALSE(session->begin_turn({.text = "more"}, false));
            // Lets go of the session while the limit still holds, so the third step has no later
            // chance to be written.
            if (!room_again) session.reset();
        }
        // With room again, this is the first moment after the limit is lifted, and the steps that
        // were kept get into the log as the session closes. In the other round the pointer is null
        // already and nothing happens.
        session.reset();
        const LoadedSession loaded = load(*reopen(id));
        ASSERT_EQ(loaded.history.size(), 1u);
        if (room_again) {
            expect_equal(*loaded.history[0], turn);
        } else {
            // The two steps recorded before the disk was full stay, and the third is lost.
            EXPECT_EQ(std::get<Turn>(*loaded.history[0]).execution.tool_steps.size(), 2u);
        }
        EXPECT_FALSE(loaded.broken_off) << "it had ended";
    }
}

// A log that ends at the end of a line looks whole. Only the index knows better.
TEST_F(OpenSessionTest, TellsOfTurnsThatWereCutOff) {
    for (const bool listed : {false, true}) {
        const std::string id = listed ? "listed" : "opened", path = "state/sessions/v2/" + id + "/log.jsonl";
        auto session = open({.id = id});
        for (const char* prompt : {"a", "b", "c"}) {
            const Turn turn = plain_turn(prompt, 0);
            ASSERT_TRUE(session->begin_turn(turn.user, false));
            ASSERT_TRUE(session->end_turn(turn));
        }
        session.reset();
        const std::string log = home_.read(path);
        // Keeps the log up to the end of the line with the first "turn_committed". That leaves "a"
        // whole and drops "b" and "c", the 2 turns that the message counts.
        home_.write(path, log.substr(0, log.find('\n', log.find("turn_committed")) + 1));
        // Listing the sessions before the load must not use up the knowledge of what is missing.
        if (listed) {
            ASSERT_TRUE(list_all_sessions(*SessionStore::of_home(), {}));
        }
        LoadedSession loaded = load(*reopen(id));
        EXPECT_EQ(loaded.history.size(), 1u);
        EXPECT_EQ(loaded.damage,
                  "The last 2 turns of this session are missing: its log is shorter than it was.");
        // The first load has reported the loss, so the second opening must stay silent about it.
        EXPECT_EQ(load(*reopen(id)).damage, "") << "once";
    }
}

TEST_F(OpenSessionTest, GoesByItsPromptUntilATurnHasEnded) {
    auto session = open({});
    ASSERT_TRUE(session->begin_turn({.text = "Fix the  parser\nand its tests"}, false));
    // Asked while the turn is still open. The title is the prompt's first line, with the double
    // space made one.
    EXPECT_EQ(list_all_sessions(*SessionStore::of_home(), {})->at(0).title, "Fix the parser");

    // And for good, when the process died amid it and the next turn ends.
    const std::string id = session->id();
    session.reset();
    session = reopen(id);
    (void)load(*session);
    // Another prompt than the first, to show that the title doesn't change to "go on" when this
    // turn is the first to end.
    const Turn next = plain_turn("go on", 0);
    ASSERT_TRUE(session->begin_turn(next.user, false));
    ASSERT_TRUE(session->end_turn(next));
    EXPECT_EQ(list_all_sessions(*SessionStore::of_home(), {})->at(0).title, "Fix the parser");
}

TEST_F(OpenSessionTest, LeavesNoTraceWhereNothingWasDone) {
    auto session = open({});
    const std::string id = session->id(), path = "state/sessions/v2/" + id + "/log.jsonl";
    ASSERT_TRUE(session->begin_turn({.text = "a"}, false));
    session.reset();
    // Read only after the reset, so that whatever closing an open turn writes is in it already.
    const std::string log = home_.read(path);
    // Each round opens, loads and closes. Were a line added at each opening, a session that is
    // only looked at would keep growing.
    for (int i = 0; i < 3; ++i) (void)load(*reopen(id));
    EXPECT_EQ(home_.read(path), log);
}

// What an earlier version kept beside a session's folder moves in, and keeps its names.
TEST_F(OpenSessionTest, TakesItsSideFilesIn) {
    auto session = open({.id = "s"});
    const Turn turn = plain_turn("a", 0);
    ASSERT_TRUE(session->begin_turn(turn.user, false));
    ASSERT_TRUE(session->end_turn(turn));
    session.reset();
    const std::string files = "state/session-files/s/";
    home_.write(files + "tool-results/result-1.txt", "one");
    home_.write(files + "logs/commands/make.bin", "log");
    home_.write(files + "images/1.png", "pixels");
    for (const char* folder : {"state/session-files", "state/session-files/s"})
        std::filesystem::permissions(home_ / folder, std::filesystem::perms::owner_all);
    // The first round finds the files in their old place and takes them in; the second shows that
    // they are still found after the move.
    for (int i = 0; i < 2; ++i) {
        session = reopen("s");
        // The handle is the bare file name, whichever subfolder the file came from.
        EXPECT_EQ(**session->read_output("result-1.txt"), "one");
        EXPECT_EQ(**session->read_output("make.bin"), "log");
        EXPECT_EQ(session->read_output("result-2.txt").error(), "ResultHandleNotFound");
        session.reset();
    }
    EXPECT_FALSE(std::filesystem::exists(home_ / (files + "tool-results/result-1.txt")));
    EXPECT_EQ(home_.read(files + "images/1.png"), "pixels") << "the conversation knows it by this place";
}

TEST_F(OpenSessionTest, SaysWhyNothingOpens) {
    using enum SessionSelector::Kind;
    // Calls create_or_open() directly, as the fixture's open() would count an expected error as a
    // failure. An opened session gives an empty string.
    auto why = [](SessionSelector selector) {
        auto opened = OpenSession::create_or_open(selector);
        return opened ? "" : std::string(opened.error().name);
    };
    // The home is still empty here, so each way of choosing a session fails with its own error: no
    // session in the workspace, none remembered, none with that id.
    EXPECT_EQ(why({latest_in_workspace, "", "/project"}), "NoSavedSessions");
    EXPECT_EQ(why({continue_last, "", "/project"}), "NoRememberedSession");
    EXPECT_EQ(why({by_id, "unknown", "/project"}), "SessionNotFound");
}

}  // namespace
}  // namespace zelk::sessions
