/*
 * Runs the real program in a home of its own against a model server inside the test, and checks
 * what tides may do, how they end and what is told of it. A test plans a tide, by writing
 * tides.json or with `tides add`, and starts it with `tides run` or lets `tides serve` find it
 * due. The outcome is then read from the exit status, `tides list --json`, last_event.json and the
 * requests that reached the model. The switches of the fixture decide how that model answers.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <atomic>

#include "base/files/folder.h"
#include "base/files/shared_file.h"
#include "base/json/json.h"
#include "base/sync/deadline.h"
#include "tests/free_port.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/program.h"
#include "tests/until.h"

namespace zelk {
namespace {

// Tides as the real program keeps and runs them, with nobody there.
class TidesCommand : public testing::Test {
protected:
    // Asks the program anew each time, and looks at the first tide only. Output that isn't JSON
    // gives "no list", which then shows in the message of the failed check.
    std::string status(std::string_view key) {
        const auto list = json::Document::parse(zelk.run({"tides", "list", "--json"}).out);
        return list ? std::string((*list)["tides"][0][key].text()) : "no list";
    }
    void wait_for_status(std::string_view wanted) {
        EXPECT_TRUE(test::until([&] { return status("lastStatus") == wanted; })) << status("lastStatus");
    }
    // A tide that is due, without anybody waiting for it.
    void add_due(std::string_view prompt) {
        // Replaces the whole file, so the tide is `tide-1` with read access again and has no
        // status from an earlier run. A `next_run_ms` of 1 is a moment after the epoch and so long
        // past. The prompt goes into the JSON as it is and must hold no quotes or backslashes.
        zelk.home.write(".zelk/monitors/tides.json",
                        R"({"next_id":2,"monitors":[{"id":"tide-1","label":"brief","every":"1h","prompt":")" +
                            std::string(prompt) + R"(","next_run_ms":1,"workspace":")" + zelk.home.path() +
                            R"(","access":"read"}]})");
    }

    // Atomic because a test may change them while the server is answering.
    std::atomic<bool> silent = false, busy = false, busy_for_subagents = false;
    std::optional<test::ModelAnswer> always;  // changes between runs
    // Stands after the values that its handler reads, so it is destroyed before them. The first
    // match wins: a 429, then `always`, then silence, and only then the tiny model.
    test::ModelServer model{[this](const test::ModelRequest& request) {
        // A request with a role counts as one from a subagent.
        if (busy || (busy_for_subagents && !role_of(request).empty()))
            return test::ModelAnswer{.status = 429};
        if (always) return *always;
        return silent ? test::ModelAnswer{.silent_start = true} : test::tiny_model(request);
    }};
    test::Program zelk;
};

TEST_F(TidesCommand, RunsWhatMayOnlyReadWhateverTheRulesAllow) {
    // Rules and mode allow everything here, so a refusal can only come from the access of the tide
    // itself.
    use_model(zelk.home, model.url("/v1"),
              R"("permission":{"edit":{"*":"allow"},"bash":{"*":"allow"}},"permission_mode":"full-access",)");
    const std::string folder = zelk.home.path();
    // The ids follow the order of adding: `tide-1` may read and `tide-2` may edit. Each is told to
    // write a file named after its access.
    for (std::string_view access : {"read", "edit"}) {
        RunResult added = zelk.run({"tides", "add", "write", std::string(access) + ".txt", "hello",
                                    "--folder", ".", "--access", std::string(access), "--daily", "8:05"});
        EXPECT_TRUE(added.out.contains(R"("schedule":"daily 08:05")")) << added.out << added.err;
    }
    // A refused step doesn't make the run a failure: it ends with 0, and the refusal stands in the
    // event.
    EXPECT_EQ(zelk.run({"tides", "run", "tide-1"}).end.value, 0);
    EXPECT_TRUE(
        zelk.home.read(".zelk/monitors/last_event.json").contains(R"("refused":"Writing read.txt"})"));
    EXPECT_EQ(zelk.run({"tides", "run", "tide-2"}).end.value, 0);
    EXPECT_FALSE(zelk.home.read(".zelk/monitors/last_event.json").contains("refused"));
    // access gives 0 for a file that exists, so this says that read.txt was never made.
    EXPECT_NE(::access((zelk.home / "read.txt").c_str(), F_OK), 0);
    EXPECT_EQ(zelk.home.read("edit.txt"), "hello\n");
    EXPECT_EQ(status("lastStatus"), "ok");
    EXPECT_TRUE(zelk.run({"sessions", "--all"}).out.contains("write read.txt hello"));
    // A run with narrower rights must not write those into the person's settings.
    EXPECT_FALSE(zelk.home.read(".zelk/settings.json").contains(R"("permission_mode":"ask")"));

    EXPECT_EQ(zelk.run({"tides", "list"}).out, "tide-1  daily 08:05  write read.txt hello\n  " + folder +
                                                   "\ntide-2  daily 08:05  write edit.txt hello\n  " +
                                                   folder + "\n");
    RunResult unknown = zelk.run({"tides", "run", "tide-9"});
    EXPECT_EQ(unknown.err, "zelk tides: No Tide has that id\n");
    // An unknown id is a failure with status 1; an option that doesn't exist, below, gives 2.
    EXPECT_EQ(unknown.end.value, 1);
    EXPECT_EQ(zelk.run({"tides", "list", "--wrong"}).end.value, 2);
}

// Nobody said no: its access did, also to a subagent, and whoever looks in later is told.
TEST_F(TidesCommand, TellWhatTheirAccessRefused) {
    use_model(zelk.home, model.url("/v1"));
    for (std::string_view prompt : {"run touch x", "delegate bob run touch x"}) {
        add_due(prompt);
        // `add_due` plans with read access. This raises it to `edit`, which still isn't enough to
        // run a command.
        ASSERT_EQ(zelk.run({"tides", "access", "tide-1", "edit"}).end.value, 0);
        EXPECT_EQ(zelk.run({"tides", "run", "tide-1"}).end.value, 0);
        const std::string event = zelk.home.read(".zelk/monitors/last_event.json");
        EXPECT_TRUE(event.contains(R"("refused":"Running touch x"})")) << event;
        const std::string told = zelk.run({"session", status("lastSession")}).out;
        // The session must blame the rules and not a person, who was never asked.
        EXPECT_TRUE(told.contains("denied by configured policy") && !told.contains("denied by user")) << told;
    }
    // The event names the refused command, but the password in it has to be blotted out, as the
    // event is kept in a file.
    add_due("run mysql --password=hunter2hunter2");
    EXPECT_EQ(zelk.run({"tides", "run", "tide-1"}).end.value, 0);
    EXPECT_TRUE(zelk.home.read(".zelk/monitors/last_event.json")
                    .contains(R"("refused":"Running mysql --password=[redacted]"})"));
}

// A right to edit is none to run, nor one to read is one to keys.
TEST_F(TidesCommand, GetAtNoKeysAndAtNothingThatStartsPrograms) {
    use_model(zelk.home, model.url("/v1"));
    zelk.home.write(".ssh/id_rsa", "the key");
    const std::string hook = zelk.home / ".git/hooks/pre-commit";
    struct Case {
        std::string access, prompt;
        bool refused;
    };
    // The row with full access comes last because it makes the hook; the rows before it check that
    // the file isn't there.
    for (const Case& c : {Case{"read", "read .ssh/id_rsa", true},
                          {"edit", "write " + hook + " x", true},
                          {"edit", "write notes.txt x", false},
                          {"full", "write " + hook + " x", false}}) {
        add_due(c.prompt);
        ASSERT_EQ(zelk.run({"tides", "access", "tide-1", c.access}).end.value, 0);
        EXPECT_EQ(zelk.run({"tides", "run", "tide-1"}).end.value, 0);
        const std::string event = zelk.home.read(".zelk/monitors/last_event.json");
        EXPECT_EQ(event.contains("refused"), c.refused) << c.access << " " << c.prompt << " " << event;
        // Checked for each refusal, so a write that was reported as refused and still happened
        // would show.
        if (c.refused) {
            EXPECT_NE(::access(hook.c_str(), F_OK), 0);
        }
    }
}

// The engine's own commands ask nobody, as people type them.
TEST_F(TidesCommand, TypeNoCommandThatWouldGoBeyondTheirRights) {
    use_model(zelk.home, model.url("/v1"));
    // `full` comes last, since the folder it adds stays in the list and would spoil the checks for
    // the other two.
    for (auto [access, changes] : {std::pair("read", false), {"edit", false}, {"full", true}}) {
        add_due("/workspace add /usr");
        ASSERT_EQ(zelk.run({"tides", "access", "tide-1", access}).end.value, 0);
        EXPECT_EQ(zelk.run({"tides", "run", "tide-1"}).end.value, 0);
        EXPECT_EQ(zelk.run({"workspace", "list"}).out.contains("/usr"), changes) << access;
    }
    add_due("/version");
    EXPECT_EQ(zelk.run({"tides", "run", "tide-1"}).end.value, 0);
    // Counts over all four runs of this test, the three with `/workspace add` included.
    EXPECT_EQ(model.requests().size(), 2u) << "what only looks is answered at once";
}

TEST_F(TidesCommand, AreServedByOneProcessAndShowAsFailedWhenItIsKilled) {
    use_model(zelk.home, model.url("/v1"));
    // The model never begins its answer, which keeps the tide running until the scheduler is
    // killed.
    silent = true;
    add_due("say hello");
    auto first = Child::start(zelk.command({"tides", "serve"}));
    ASSERT_TRUE(first);
    wait_for_status("running");
    EXPECT_EQ(zelk.run({"tides", "serve"}).end.value, 0) << "there is one already";
    // Without this wait the kill could come before the question, and `asked` below would be taken
    // too early.
    EXPECT_TRUE(test::until([&] { return !model.requests().empty(); }));
    ::kill(first->pid(), SIGKILL);
    ASSERT_TRUE(first->wait(Deadline::in_ms(60'000)));

    silent = false;
    // The mark for both checks below: the second scheduler must not go beyond it, and the third
    // must.
    const size_t asked = model.requests().size();
    const auto is_told = [&](std::string_view end) {
        return test::until([&] { return zelk.home.read(".zelk/monitors/last_event.json").contains(end); });
    };
    auto second = Child::start(zelk.command({"tides", "serve"}));
    ASSERT_TRUE(second);
    // SIGKILL left the first scheduler no time to note an end, so the tide still stands as
    // running. The next scheduler has to find that and tell of it.
    EXPECT_TRUE(is_told(R"("name":"brief","ok":false)"));
    EXPECT_EQ(status("lastStatus"), "failed");
    EXPECT_NE(status("lastSession"), "") << "to see how far it came";
    ::kill(second->pid(), SIGTERM);
    EXPECT_TRUE(second->wait(Deadline::in_ms(60'000)));
    EXPECT_EQ(model.requests().size(), asked) << "it isn't due again";

    // Written while no scheduler runs, so none can overwrite it.
    add_due("say hello");
    const Child third = *Child::start(zelk.command({"tides", "serve"}));
    EXPECT_TRUE(is_told(R"("name":"brief","ok":true)"));
    EXPECT_EQ(status("lastStatus"), "ok");
    EXPECT_GT(model.requests().size(), asked);
}

TEST_F(TidesCommand, AreDoneOnlyWhenTheModelSaysSo) {
    use_model(zelk.home, model.url("/v1"));
    (void)zelk.run({"tides", "add", "repeat 25 date >> log.txt", "--access", "full", "--daily", "8:00"});
    struct Case {
        std::optional<test::ModelAnswer> always;
        std::string_view status, told;
    };
    // Without a fixed answer the tiny model follows the prompt, whose 25 repeats go beyond the
    // step limit. The other rows end the run with their one answer, and only a plain text with an
    // ordinary finish is `ok`.
    for (const Case& each :
         {Case{std::nullopt, "failed", "Agent step limit reached"},
          {test::ModelAnswer{.text = "All is well."}, "ok", ""},
          {test::ModelAnswer{.text = "No", .finish = "content-filter"}, "failed", "content filter"},
          {test::ModelAnswer{.text = "It be", .finish = "length"}, "failed", "limit"},
          {test::ModelAnswer{.status = 400}, "failed", "rejected this request\n"},  // no key helps here
          {test::ModelAnswer{.calls = {{.name = "shell", .arguments = "{"}}}, "failed", "malformed"}}) {
        // Changed while no run is going, as the server's handler reads it without a lock.
        always = each.always;
        const RunResult run = zelk.run({"tides", "run", "tide-1"});
        EXPECT_EQ(run.end.ok(), each.status == "ok") << run.err;
        EXPECT_EQ(status("lastStatus"), each.status) << run.err;
        // Every text contains the empty one, so for the `ok` row the first half holds anyway and
        // the second demands that nothing was written to the error stream. For the others there
        // must be a message with the given words.
        EXPECT_TRUE(run.err.contains(each.told) && run.err.empty() == each.told.empty()) << run.err;
    }
}

// A laptop that is offline in the morning does its work once it isn't any more, unless nobody wants that
// then.
TEST_F(TidesCommand, WaitForTheNetworkUntilTheyAreDueAgain) {
    // Nobody listens on this port until the end of the test, so each connection is refused, as if
    // the network were away.
    const uint16_t port = test::free_port();
    use_model(zelk.home, fmt::format("http://127.0.0.1:{}/v1", port));
    zelk.home.write(".zelk/monitors/tides.json", "");
    // In its turn: what the scheduler is about to write would undo it.
    const auto plan = [&](bool paused = false) {  // the second makes the scheduler look again soon
        auto tides = SharedFile::open(*Folder::open(zelk.home / ".zelk/monitors"), "tides.json");
        ASSERT_TRUE(tides);
        // Doubled braces are single ones in the result, and `paused` is printed as the JSON words
        // true or false. The first tide is long due, the second in two seconds.
        EXPECT_TRUE(tides->replace(fmt::format(
            R"({{"next_id":3,"monitors":[{{"id":"tide-1","label":"brief","every":"1h",)"
            R"("prompt":"say hello","next_run_ms":1,"paused":{},"workspace":"{}"}},)"
            R"({{"id":"tide-2","label":"x","every":"1h","prompt":"say hello","next_run_ms":{}}}]}})",
            paused, zelk.home.path(), wall_ms() + 2000)));
    };
    plan();
    const Child scheduler =
        *Child::start(zelk.command({"tides", "serve"}, {"ZELK_TEST_RECOVERY_RETRY_BUDGET_MS=1"}));
    const auto engines = [&] {
        // Gives the pids of the scheduler's children, one on each line, and nothing when no tide
        // is at work.
        return run({.argv = {"pgrep", "-P", std::to_string(scheduler.pid())}}, {})->out;
    };
    // A child alone isn't enough: the tide must also have its session noted before it counts as
    // waiting.
    const auto waits = [&] { return !engines().empty() && !status("lastSession").empty(); };
    EXPECT_TRUE(test::until(waits));
    const std::string first = engines();
    plan();
    // Due again, the tide must not go on waiting in the old process: another pid has to take its
    // place, and the status stays `running`.
    EXPECT_TRUE(test::until([&] { return waits() && !engines().contains(first); }));
    EXPECT_EQ(status("lastStatus"), "running");
    plan(true);
    // Pausing ends the process that waits, not just later runs.
    EXPECT_TRUE(test::until([&] { return engines().empty(); }));
    plan();
    EXPECT_TRUE(test::until([&] { return !engines().empty(); }));
    // The same port answers now, and the tide that waited has to finish without being planned
    // again.
    const test::ModelServer back(test::tiny_model, port);
    wait_for_status("ok");
}

TEST_F(TidesCommand, EndWhenAPersonStopsOrRemovesThem) {
    use_model(zelk.home, model.url("/v1"));
    silent = true;
    add_due("say hello");
    const auto begin = [&] {
        // The count from before the start tells this run's question from those of earlier runs.
        // Once it has grown, the run is surely under way and can be stopped.
        const size_t asked = model.requests().size();
        auto run = Child::start(zelk.command({"tides", "run", "tide-1"}));
        EXPECT_TRUE(test::until([&] { return model.requests().size() > asked; }));
        return run;
    };
    const auto ended = [](Result<Child>& run) {
        // A run that doesn't end in time gives the value of an empty ChildEnd instead, and the
        // comparison with the signal then fails.
        return run->wait(Deadline::in_ms(30'000)).value_or(ChildEnd()).value;
    };
    auto first = begin();
    EXPECT_EQ(zelk.run({"tides", "stop", "tide-1"}).end.value, 0);
    EXPECT_EQ(status("lastStatus"), "stopped");
    auto second = begin();  // before the first one has heard of it
    // 128 + 2 = 130, as a shell reports a program that was interrupted.
    EXPECT_EQ(ended(first), 128 + SIGINT);
    // The first run ended after the second had begun, and its end must not overwrite the status of
    // the second.
    EXPECT_EQ(status("lastStatus"), "running");
    EXPECT_EQ(zelk.run({"tides", "rm", "tide-1"}).end.value, 0);
    EXPECT_EQ(ended(second), 128 + SIGINT);
    EXPECT_EQ(zelk.home.read(".zelk/monitors/last_event.json"), "") << "whoever did it knows";
}

// `timeout` signals its child, and then the whole group.
TEST_F(TidesCommand, EndInGoodOrderWhenTheSignalComesTwice) {
    use_model(zelk.home, model.url("/v1"));
    // Keeps the run waiting for an answer, so both signals meet it at work.
    silent = true;
    add_due("say hello");
    auto run = Child::start(zelk.command({"tides", "run", "tide-1"}));
    ASSERT_TRUE(run);
    EXPECT_TRUE(test::until([&] { return !model.requests().empty(); }));
    ::kill(run->pid(), SIGTERM);
    ::usleep(2000);  // two at once may arrive as one
    ::kill(run->pid(), SIGTERM);
    // 128 + 15 = 143. The second signal must not cut the ending short, or the status checked next
    // would still be `running`.
    EXPECT_EQ(run->wait(Deadline::in_ms(30'000)).value_or(ChildEnd()).value, 128 + SIGTERM);
    EXPECT_EQ(status("lastStatus"), "failed");
}

TEST_F(TidesCommand, EndWhenTheirModelStaysAway) {
    use_model(zelk.home, model.url("/v1"));
    (void)zelk.run({"tides", "add", "delegate bob run ls", "--every", "1h", "--access", "edit"});
    // First the model turns everybody away, then only the subagent, and the message has to begin
    // with the name of the one that was turned away.
    for (const std::string_view whose : {"", "bob: "}) {
        (whose.empty() ? busy : busy_for_subagents) = true;
        RunResult ended = zelk.run({"tides", "run", "tide-1"}, {"ZELK_TEST_RECOVERY_RETRY_BUDGET_MS=300"});
        EXPECT_EQ(ended.end.value, 1);
        // The comparison stops before the number of the try, which depends on how many fit into
        // the time.
        EXPECT_TRUE(ended.err.starts_with(fmt::format("zelk tides: {}Rate limited · stopped at try ", whose)))
            << ended.err;
        EXPECT_EQ(status("lastStatus"), "failed");
        // In the second round the main agent needs real answers, or it would never get to `bob`.
        busy = false;
    }
}

}  // namespace
}  // namespace zelk
