/*
 * Checks that session folders of three older layouts become sessions of today, and that failures,
 * kills and power cuts lose nothing. Most tests write an old folder with write_old_session, often
 * damage a file of it, convert it, and then read the result back through OpenSession and compare
 * it with the turns they began with. The fixture's load finds its session through ZELK_HOME, not
 * through the store, so a test that works in another folder has to point ZELK_HOME there first.
 * Conversations are compared as JSON text, after the fields that not all layouts can hold are
 * blanked.
 */
#include "engine/sessions/legacy/convert.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/text/cut.h"
#include "engine/sessions/legacy/leftovers.h"
#include "engine/sessions/legacy/old_list.h"
#include "engine/sessions/list/pages.h"
#include "engine/sessions/open_session.h"
#include "engine/sessions/records/child_json.h"
#include "engine/sessions/records/turn_json.h"
#include "tests/old_sessions.h"
#include "tests/recorded_disk/recorded_disk.h"
#include "tests/sample_session.h"

namespace zelk::sessions {
namespace {

namespace fs = std::filesystem;
using test::OldLayout;

// The same id goes into the call and its result, which is what pairs them. Steps of one turn
// therefore need different ids.
ToolStep step(const std::string& id, const std::string& output) {
    ToolResult result{.call_id = id, .tool_name = "shell", .output = output, .output_bytes = output.size()};
    return {{.text = "Running.", .tool_calls = {{.id = id, .name = "shell"}}}, {std::move(result)}};
}

// Three turns that differ in kind: a finished one with tool steps, an interrupted one and a plain
// one. The tests count on these numbers: one session gives 3 turns, a parent with two subagents 9.
std::vector<Turn> conversation(bool with_picture) {
    Turn first{.user = {.text = "look"}, .assistant = {.text = "Seen."}};
    if (with_picture)
        first.user.images = {{.id = 1,
                              .path = "/p.gif",
                              .media_type = "image/gif",
                              .bytes = std::make_shared<const std::string>("GIF89a picture")}};
    // The output of 9,000 bytes is long enough that the events layout keeps it in a file of its
    // own, tool-results/result-2.txt, which a later test removes. The steering text stands between
    // the two steps, since it comes after 1 of them.
    first.execution.tool_steps = {step("a", "short"), step("b", std::string(9000, 'x'))};
    first.execution.steering = {{.text = "faster", .after_tool_step_count = 1}};
    first.execution.files = {{.path = "a.c", .tool_call_id = "a", .tool_name = "shell"}};
    Turn second{.user = {.text = "go on"}, .assistant = {.text = "I was"}, .interruption = Interruption()};
    return {first, second, Turn{.user = {.text = "thanks"}, .assistant = {.text = "Welcome."}}};
}

// What every layout can hold.
std::string text_of(History history) {
    std::string text;
    for (const auto& entry : history) {
        // A copy, because the history shares its entries as const and the fields below have to be
        // cleared.
        HistoryEntry plain = *entry;
        if (auto* turn = std::get_if<Turn>(&plain)) {
            turn->execution.turn_summary.reset();
            for (ToolStep& one : turn->execution.tool_steps)
                for (ToolResult& result : one.tool_results) {
                    // Where an output lies and how much of it was stored depends on the layout, so
                    // these would differ even when the conversation is the same. The output itself
                    // stays in the comparison.
                    result.output_handle = result.preview = "";
                    result.completeness = {};
                    result.stored_bytes = result.output_bytes = 0;
                }
        }
        // An entry that can't be written still takes a line, so the number of entries is compared
        // too.
        text += history_entry_json(plain).value_or("broken") + "\n";
    }
    return text;
}
std::string text_of(const std::vector<Turn>& turns) {
    History history;
    for (Turn turn : turns) {
        // A loaded picture carries the hash of its bytes, while those made by conversation() have
        // none. It is filled in here so that both sides give the same text.
        for (ImageAttachment& image : turn.user.images) image.snapshot_sha256 = sha256_hex(*image.bytes);
        history.push_back(std::make_shared<const HistoryEntry>(std::move(turn)));
    }
    return text_of(history);
}

// What its parent's folder says of a subagent's session.
std::string child_json(const std::string& id) {
    // A subagent that ran once and has finished. Its last outcome, "completed", comes out as "ok"
    // after the conversion.
    return R"({"id":")" + id +
           R"(","kind":"one_off","persistent":null,"phase":"finished","active":null,"work_generation":1,)"
           R"("last_work_id":"w","last_request_fingerprint":null,"last_outcome":"completed"})";
}
// A subagent with a name that can be given more work. The name is kept in the agent field and has
// to turn up in the spawn data of the new session.
std::string named_child_json(const std::string& id, const std::string& name) {
    return R"({"id":")" + id + R"(","kind":"persistent","persistent":{"agent":")" + name +
           R"(","instructions":""},"phase":"idle","active":null,"work_generation":1,"last_work_id":"w",)"
           R"("last_request_fingerprint":")" +
           std::string(64, 'a') + R"(","last_outcome":"failed"})";
}
// Callers join several children with commas themselves; an empty string gives a family without
// any.
std::string family_json(const std::string& parent, const std::string& children) {
    return R"({"schema_version":1,"parent_id":")" + parent + R"(","generation":1,"children":[)" + children +
           "]}";
}

// One home folder for each test, with a store on it. The order of the members matters: the
// environment and the store take their path from home, so home has to be built first and destroyed
// last.
class OldSessions : public testing::Test {
protected:
    Result<ConvertedSession> convert(const std::string& id) {
        // Rules are refused when they are exactly "bad", so a test can choose the answer by what
        // it writes into permissions.json. The deadline of 0 ms makes a held lock fail at once
        // instead of stopping the test.
        return convert_previous_layout_session(
            store, id, [](std::string_view rules) { return rules != "bad"; }, Deadline::in_ms(0));
    }
    Result<LoadedSession> load(const std::string& id) {
        // Opens by id the way a user's command would, with the home taken from ZELK_HOME. This way
        // a test sees what the next run would see, not what the converting store has in memory.
        auto session = OpenSession::create_or_open({.kind = SessionSelector::Kind::by_id, .id = id});
        return session ? (*session)->load() : std::unexpected(session.error());
    }

    test::TempFolder home;
    test::TempEnvironment zelk_home{"ZELK_HOME", home.path().c_str()};
    SessionStore store{home.path()};
};

TEST_F(OldSessions, GoOnAsSessionsOfToday) {
    for (const OldLayout layout : {OldLayout::events, OldLayout::event_log_v1, OldLayout::single_file}) {
        const bool events = layout == OldLayout::events, single = layout == OldLayout::single_file;
        const std::string id = events ? "events" : single ? "single" : "log";
        // Just the events layout gets the picture here; the other two are compared without one.
        const auto turns = conversation(events);
        write_old_session(home, id, layout, turns);
        // The list holds this id alone, which also shows that the sessions of the earlier rounds
        // no longer count as old.
        EXPECT_EQ(list_previous_layout_sessions(store).value(), std::vector{id});

        const auto converted = convert(id);
        ASSERT_TRUE(converted) << converted.error().name << " " << converted.error().text;
        EXPECT_EQ(converted->turns, 3u);
        // Anything left out would keep the old folder, so each such file is named before the check
        // below fails.
        for (const LeftOutFile& file : converted->left_out) ADD_FAILURE() << file.file;
        EXPECT_FALSE(fs::exists(home / ("sessions/" + id)));

        const auto loaded = load(id);
        ASSERT_TRUE(loaded) << loaded.error().name << " " << loaded.error().text;
        EXPECT_EQ(text_of(loaded->history), text_of(turns)) << id;
        EXPECT_EQ(loaded->workspace, "/work");
        // The single file brings no title and no effort: the title is then taken from the first
        // message, "look", and the effort is "auto".
        EXPECT_EQ(loaded->title, single ? "look" : "Old days");
        EXPECT_EQ(loaded->model_choice.value_or(ModelChoice()).effort, single ? "auto" : "high");
        const auto page = list_sessions_page(store, {}, {}, 10);
        ASSERT_TRUE(page);
        const auto listed = std::ranges::find(page->entries, id, &CatalogEntry::id);
        ASSERT_NE(listed, page->entries.end());
        // Compared in whole seconds. The time has to be that of the old session, not that of the
        // conversion, or converted sessions would jump to the top.
        EXPECT_EQ(listed->updated_at_ms / 1000, single ? 1'600'000'005 : 1'600'000'000)
            << "it keeps its place in lists";
    }
}

TEST_F(OldSessions, BringAllThatATurnCanHold) {
    std::vector<Turn> turns = {test::rich_turn(), test::interrupted_turn(), test::plain_turn("again", 2)};
    // The pictures get a type and a hash that fit their bytes, since the loaded turns are compared
    // with these.
    for (ImageAttachment& image : turns[0].user.images) {
        image.media_type = "image/png";
        image.snapshot_sha256 = sha256_hex(*image.bytes);
    }
    for (Turn& turn : turns) turn.execution.turn_summary.reset();  // of times that can't be
    for (const OldLayout layout : {OldLayout::events, OldLayout::event_log_v1}) {
        const std::string id = layout == OldLayout::events ? "events" : "log";
        write_old_session(home, id, layout, turns);
        const auto converted = convert(id);
        ASSERT_TRUE(converted) << converted.error().name << " " << converted.error().text;
        for (const LeftOutFile& file : converted->left_out) ADD_FAILURE() << file.file;
        const auto loaded = load(id);
        ASSERT_TRUE(loaded) << loaded.error().name << " " << loaded.error().text;
        ASSERT_EQ(loaded->history.size(), turns.size());
        // Compared piece by piece and not with text_of, so that the fields which text_of blanks
        // aren't passed over without notice.
        for (size_t i = 0; i < turns.size(); ++i) {
            const Turn& turn = std::get<Turn>(*loaded->history[i]);
            EXPECT_EQ(test::pieces_of(turn), test::pieces_of(turns[i])) << id << i;
            EXPECT_EQ(turn.execution.context_notes, turns[i].execution.context_notes) << id;
            EXPECT_EQ(turn.execution.runtime_context, turns[i].execution.runtime_context) << id;
            EXPECT_EQ(turn.execution.turn_effort, turns[i].execution.turn_effort) << id;
            // The number of model calls is compared for the events layout alone.
            if (layout == OldLayout::events) {
                EXPECT_EQ(turn.execution.model_calls.size(), turns[i].execution.model_calls.size());
            }
        }
    }
}

// Byte for byte as it was written once: our own writer could be wrong in the same way as the reader.
TEST_F(OldSessions, AreReadAsTheyWereWritten) {
    // Writes a valid folder without turns, for its session.json; the log is then replaced by the
    // one below.
    write_old_session(home, "s", OldLayout::events, {});
    std::string log;
    int seq = 0;
    // Eight events, numbered 1 to 8 by the loop. The checkpoint is number 7 and covers up to 6, so
    // it takes the whole first turn and the second one up to its tool result. The result's file,
    // gone.txt, doesn't exist, which does no harm as the summary covers it.
    for (const char* event :
         {R"("user":{"text":"one"})", R"("assistant":{"text":"1"})", R"("turn_completed":{})",
          R"("user":{"text":"two","images":[],"work_id":null})",
          R"("tool_call":{"call_id":"c","tool_name":"shell","arguments_json":"{}"})",
          R"("tool_result":{"call_id":"c","tool_name":"shell","status":"success","artifact_ref":"gone.txt",)"
          R"("stored_bytes":9,"completeness":"complete","preview":"began so"})",
          R"("context_checkpoint":{"covers_through_seq":6,"summary":"one and two"})",
          R"("assistant":{"text":"so far"})"})
        log += "{\"seq\":" + std::to_string(++seq) + ",\"timestamp_ms\":5,\"event\":{" + event + "}}\n";
    // A ninth line that breaks off without a newline, as a write cut short leaves it. It is
    // dropped; a broken line that does end with a newline is an error, as other tests show.
    log += R"({"seq":9,"time)";
    home.write("sessions/s/events.jsonl", log);
    // The recovery file stands at event 8, the last whole one, and knows more of the open turn
    // than the log: "so far, and" replaces "so far", and it has a second step.
    home.write(
        "sessions/s/recovery.json",
        R"({"conversation_seq":8,"checkpoint":{"version":2,"turn_id":2,"user":{"text":"two","images":[]},)"
        R"("assistant_source":"so far, and","execution":{"schema_version":4,"tool_steps":[{"assistant":null,)"
        R"("tool_calls":[],"tool_results":[]},{"assistant":"more","tool_calls":[],"tool_results":[]}],)"
        R"("files":[]}}})");
    const auto converted = convert("s");
    ASSERT_TRUE(converted) << converted.error().text;
    const auto loaded = load("s");
    ASSERT_TRUE(loaded) << loaded.error().name << loaded.error().text;
    // The summary stands for all that it covers, and the rest of the second turn follows it as a
    // turn.
    ASSERT_EQ(loaded->history.size(), 2u);
    EXPECT_EQ(std::get<CompactedSummary>(*loaded->history[0]).summary, "one and two");
    const Turn& last = std::get<Turn>(*loaded->history[1]);
    ASSERT_EQ(last.execution.tool_steps.size(), 1u) << "the compaction took the first";
    EXPECT_EQ(last.execution.tool_steps[0].assistant.text, "more");
    EXPECT_EQ(last.assistant.text, "so far, and");
    // No turn_completed event came for the second turn, so the session is marked as broken off.
    EXPECT_TRUE(loaded->broken_off);
}

// Three things in one folder: a file that zelk doesn't know, a missing tool result and a link. The
// conversion succeeds, and the old folder stays because of the last two.
TEST_F(OldSessions, StayWhereSomethingOfThemWould) {
    write_old_session(home, "s", OldLayout::events, conversation(true));
    home.write("sessions/s/notes/mine.txt", "mine");
    // The output of step "b", whose record in the log still points to this file.
    fs::remove(home / "sessions/s/tool-results/result-2.txt");
    fs::create_symlink("/etc/passwd", home / "sessions/s/link");
    const auto converted = convert("s");
    ASSERT_TRUE(converted) << converted.error().text;
    std::string left;
    for (const LeftOutFile& file : converted->left_out)
        left += file.file + ": " + left_out_reason(file) + "\n";
    EXPECT_EQ(left,
              "link: it is not a file or folder\n"
              "tool-results/result-2.txt: it is missing or not what its result records\n");
    // The unknown file isn't reported as left out, and is still in the old folder since that one
    // was kept.
    EXPECT_EQ(home.read("sessions/s/notes/mine.txt"), "mine");
    const auto loaded = load("s");
    ASSERT_TRUE(loaded);
    const Turn& first = std::get<Turn>(*loaded->history[0]);
    // The turn stays whole, but where the long output was it now says that this is unavailable.
    EXPECT_NE(first.execution.tool_steps[1].tool_results[0].output.find("unavailable"), std::string::npos);
    // With the old folder still there, a second try must find the new session and not build
    // another one. The old folder must not be listed beside it either.
    EXPECT_TRUE(convert("s")->already_there);
    EXPECT_TRUE(list_previous_layout_sessions(store)->empty());

    // What was deleted since doesn't come back from its old folder.
    ASSERT_TRUE(delete_session(store, "s"));
    // The store remembers the deletion. Otherwise the kept folder would look like a session that
    // was never converted.
    EXPECT_EQ(convert("s").error().text, "the session s was deleted from the new store");
}

TEST_F(OldSessions, BringTheirSubagents) {
    write_old_session(home, "root", OldLayout::events, conversation(false));
    write_old_session(home, "child", OldLayout::events, conversation(false));
    write_old_session(home, "named", OldLayout::events, conversation(false));
    // "gone" has no folder. It is passed over and doesn't stop the others, so three records give
    // two children.
    home.write("sessions/root/subagent/children.json",
               family_json("root", child_json("child") + "," + child_json("gone") + "," +
                                       named_child_json("named", "scout")));
    const auto converted = convert("root");
    ASSERT_TRUE(converted) << converted.error().name << converted.error().text;
    // Subagents count too: three sessions of 3 turns are 9.
    EXPECT_EQ(converted->turns, 9u);
    EXPECT_FALSE(fs::exists(home / "sessions/child"));
    const auto loaded = load("root");
    ASSERT_TRUE(loaded);
    ASSERT_EQ(loaded->children.size(), 2u);
    EXPECT_EQ(loaded->children[0].id, "child");
    EXPECT_EQ(loaded->children[0].outcome, "ok");
    EXPECT_EQ(read_child_spawn(loaded->children[1].spawn_data)->agent, "scout");
    EXPECT_TRUE(loaded->owed_reports.empty());
    EXPECT_EQ(list_sessions_page(store, {}, {}, 10)->entries.size(), 1u) << "subagents are never listed";
}

// Very large families were kept in pages of 64 slots, of which some are free.
TEST_F(OldSessions, BringThoseOfLargeFamilies) {
    // Takes the first bytes of the value as they lie in memory. On a little-endian machine
    // number(5, 2) is the byte 5 and then a zero.
    auto number = [](uint64_t value, size_t bytes) {
        return std::string(reinterpret_cast<const char*>(&value), bytes);
    };
    constexpr uint64_t kNone = UINT64_MAX;
    // A used byte, a number of 8 bytes, the length of the name in 2 and the name. A free slot thus
    // has 11 bytes and the one with "last" 15, so the slots have no fixed size and must be read in
    // order.
    auto slot = [&](const std::string& name) {
        return number(!name.empty(), 1) + number(name.empty() ? 7 : kNone, 8) + number(name.size(), 2) + name;
    };
    write_old_session(home, "root", OldLayout::events, conversation(false));
    // Parent and subagent have different layouts, so the layout has to be found for each folder by
    // itself.
    write_old_session(home, "last", OldLayout::single_file, conversation(false));
    const std::string folder = "sessions/root/subagent/";
    std::string index = "ZKRELH01" + number(2, 4) + number(5, 8) + number(0, 8) + number(66, 8);
    index += std::string(4 * 8 + 16 + 8 + 1, '\0') + number(kNone, 8) + number(kNone, 8) + number(0, 2);
    home.write(folder + "relationship-index.bin", index);
    for (uint64_t page = 0; page < 2; ++page) {
        std::string bytes = "ZKRELP01" + number(2, 4) + number(page, 8) + number(5, 8);
        // All slots are free but the second of the second page. A reader that stops at the first
        // free slot, or after an empty page, would miss the child.
        for (uint64_t i = 0; i < 64; ++i) bytes += slot(page == 1 && i == 1 ? "last" : "");
        home.write(folder + "relationship-page-000000000000000" + std::to_string(page) + ".bin", bytes);
    }
    const std::string second = folder + "relationship-page-0000000000000001.bin", bytes = home.read(second);
    // One byte after the last slot is enough to refuse the page, and with it the whole conversion.
    // With its own bytes back, the next try succeeds.
    home.write(second, bytes + "x");
    EXPECT_EQ(convert("root").error().text,
              "subagent/relationship-page-0000000000000001.bin can't be read (InvalidIndex)");
    home.write(second, bytes);
    ASSERT_TRUE(convert("root"));
    ASSERT_EQ(load("root")->children.size(), 1u);
    EXPECT_EQ(load("root")->children[0].id, "last");
}

TEST_F(OldSessions, LeaveNoSubagentBehindWhenOneCannotBeRead) {
    for (const char* id : {"root", "good", "bad"})
        write_old_session(home, id, OldLayout::events, conversation(false));
    // "good" is listed before "bad", so it may already have been read when "bad" fails. Even then
    // it must not appear in the store or lose its folder.
    home.write("sessions/root/subagent/children.json",
               family_json("root", child_json("good") + "," + child_json("bad")));
    const std::string log = home.read("sessions/bad/events.jsonl");
    home.write("sessions/bad/events.jsonl", "{\n");
    EXPECT_EQ(convert("root").error().text, "events.jsonl line 1 is not valid JSON");
    EXPECT_FALSE(store.session("good"));
    EXPECT_TRUE(fs::exists(home / "sessions/good"));
    // With the log repaired the same call brings the whole family: the failed try left nothing in
    // the way.
    home.write("sessions/bad/events.jsonl", log);
    ASSERT_TRUE(convert("root"));
    EXPECT_EQ(load("root")->children.size(), 2u);
    EXPECT_FALSE(fs::exists(home / "sessions/good"));
}

// A provider's own form of an answer names its calls: without one of them no request could be made any more.
TEST_F(OldSessions, CanBeGoneOnWithWhenTheirLogEndsWithinAnAnswer) {
    Turn turn{.user = {.text = "look"}};
    turn.execution.tool_steps = {step("a", "seen")};
    // The replay names call "a", so it can be used only as long as that call is in the step.
    turn.execution.tool_steps[0].assistant.replay = {{ProviderKind::codex}, "m", R"([{"call":"a"}])"};
    write_old_session(home, "s", OldLayout::events, {turn});
    const std::string log = home.read("sessions/s/events.jsonl");
    // Finds the first assistant event and keeps the log up to the end of that line, newline
    // included. What follows is lost, among it the call that the replay names.
    home.write("sessions/s/events.jsonl", log.substr(0, log.find('\n', log.find("\"assistant\"")) + 1));
    ASSERT_TRUE(convert("s"));
    const auto loaded = load("s");
    const auto& steps = std::get<Turn>(*loaded->history.at(0)).execution.tool_steps;
    ASSERT_EQ(steps.size(), 1u);
    // The text of the answer is kept while the replay is dropped.
    EXPECT_EQ(steps[0].assistant.text, "Running.");
    EXPECT_FALSE(steps[0].assistant.replay);
}

// The first events of a turn were written late.
TEST_F(OldSessions, BringATurnThatTheirLogDoesNotHave) {
    write_old_session(home, "s", OldLayout::events, conversation(false));
    const std::string log = home.read("sessions/s/events.jsonl");
    // Each event is one line, so the count of newlines is the number of the last event, and the
    // recovery file fits the log exactly. Its turn 4 comes after the 3 turns of the log, so it has
    // to be added as a new one and not merged into the third.
    home.write(
        "sessions/s/recovery.json",
        R"({"conversation_seq":)" + std::to_string(std::ranges::count(log, '\n')) +
            R"(,"checkpoint":{"version":1,"turn_id":4,"user":{"text":"the last","images":[]},)"
            R"("assistant_source":"cut off","execution":{"schema_version":1,"tool_steps":[],"files":[]}}})");
    ASSERT_TRUE(convert("s"));
    const auto loaded = load("s");
    ASSERT_EQ(loaded->history.size(), 4u);
    EXPECT_EQ(std::get<Turn>(*loaded->history[3]).user.text, "the last");
    EXPECT_TRUE(loaded->broken_off);
}

// No version before may have left a lock to wait for.
TEST_F(OldSessions, AreConvertedOnceByManyProcesses) {
    const auto turns = conversation(true);
    for (int round = 0; round < 5; ++round) {
        SCOPED_TRACE(round);
        const std::string id = "s" + std::to_string(round);
        write_old_session(home, id, OldLayout::events, turns);
        // A hundred more files make the conversion longer, so the four processes are more likely
        // to meet in the middle of it.
        for (int i = 0; i < 100; ++i)
            home.write("sessions/" + id + "/logs/commands/" + std::to_string(i), std::string(9000, 'x') + id);
        std::vector<pid_t> processes;
        for (int i = 0; i < 4; ++i) {
            processes.push_back(::fork());
            if (processes.back() != 0) continue;
            // The child opens a store of its own, as a separate zelk would. Those that come second
            // wait up to a minute for the first, and then must succeed as well. _exit ends the
            // child without the fixture's destructors, which belong to the parent.
            SessionStore own(home.path());
            const auto converted = convert_previous_layout_session(
                own, id, [](std::string_view) { return true; }, Deadline::in_ms(60'000));
            ::_exit(converted ? 0 : 1);
        }
        // The parent waits for all four before it looks, so no process is still at work on the
        // folder while it is checked.
        for (const pid_t process : processes) {
            int status = 0;
            ::waitpid(process, &status, 0);
            EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 0);
        }
        const auto loaded = load(id);
        ASSERT_TRUE(loaded) << loaded.error().name;
        EXPECT_EQ(text_of(loaded->history), text_of(turns));
        EXPECT_FALSE(fs::exists(home / ("sessions/" + id)));
    }
}

TEST_F(OldSessions, AreLeftAloneWhenTheyCannotBeRead) {
    struct Case {
        std::string file, bytes, sentence;
    };
    const std::string user = R"({"seq":1,"timestamp_ms":5,"event":{"user":{"text":"one"}}})";
    for (const Case& c : {
             // Each case replaces one file of a good session. The two steering events differ just
             // in the sign of their time: the first is a valid event but has no turn to belong to,
             // the second is refused before that is asked. The recovery file claims event 99, far
             // beyond the end of the log.
             Case{"session.json", "{", "session.json is not valid JSON"},
             Case{"events.jsonl", "{\n", "events.jsonl line 1 is not valid JSON"},
             Case{"events.jsonl", user + "\n" + user + "\n", "events.jsonl line 2 is out of order"},
             Case{"events.jsonl",
                  R"({"seq":1,"timestamp_ms":5,"event":{"steering":{"text":"x"}}})"
                  "\n",
                  "events.jsonl line 1 does not fit its turn (InvalidConversationFrame)"},
             Case{"events.jsonl",
                  R"({"seq":1,"timestamp_ms":-5,"event":{"steering":{"text":"x"}}})"
                  "\n",
                  "events.jsonl line 1 is not a valid event"},
             Case{"permissions.json", "bad", "permissions.json can't be read (InvalidPermissionState)"},
             Case{"recovery.json", R"({"conversation_seq":99,"checkpoint":{}})",
                  "recovery.json can't be read (InvalidRecoveryCheckpoint)"},
         }) {
        write_old_session(home, "s", OldLayout::events, conversation(false));
        home.write("sessions/s/" + c.file, c.bytes);
        const auto converted = convert("s");
        ASSERT_FALSE(converted) << c.sentence;
        EXPECT_EQ(converted.error(), "InvalidSessionFormat");
        EXPECT_EQ(converted.error().text, c.sentence);
        // A refused conversion leaves the damaged file byte for byte as it was, for a later
        // rescue.
        EXPECT_EQ(home.read("sessions/s/" + c.file), c.bytes);
        EXPECT_FALSE(fs::exists(home / "sessions/v2/s"));
        // New sessions are built in this folder before they get their place. It may be missing,
        // but if it is there a failed try must have cleaned it up.
        const std::string building = home / "sessions/v2/.tmp";
        EXPECT_TRUE(!fs::exists(building) || fs::is_empty(building));
        fs::remove_all(home / "sessions/s");
    }
    // Each change hits the first match in the log: a gap in the numbers after 2, a key with
    // another name, an unknown first event. The sentence speaks of session.json although the log
    // was changed, so the name in brackets is what tells the cases apart.
    for (const auto& [from, to, error] :
         {std::tuple("\"seq\":3", "\"seq\":4", "NonContiguousSequence"),
          std::tuple("chunk_sha256", "chunk_sha257", "InvalidReplacement"),
          std::tuple("session_started", "session_finished", "InvalidSessionFormat")}) {
        write_old_session(home, "s", OldLayout::event_log_v1, conversation(false));
        std::string log = home.read("sessions/s/events.jsonl");
        log.replace(log.find(from), std::string_view(from).size(), to);
        home.write("sessions/s/events.jsonl", log);
        EXPECT_EQ(convert("s").error().text,
                  "session.json can't be read in any format this zelk knows (" + std::string(error) + ")");
        fs::remove_all(home / "sessions/s");
    }
    write_old_session(home, "s", OldLayout::events, {});
    home.write("sessions/s/session.lock", "");
    // Holds the lock of the old folder to the end of the test, as an earlier version at work
    // would. With a deadline of 0 ms the conversion gives up at once.
    const Folder folder = Folder::open(home / "sessions/s").value();
    const auto held = FileLock::take(folder, "session.lock", Deadline::in_ms(0));
    ASSERT_TRUE(held);
    EXPECT_EQ(convert("s").error(), "SessionBusy");
}

TEST_F(OldSessions, StandInEveryListAsTheyAre) {
    write_old_session(home, "events", OldLayout::events, conversation(true));
    write_old_session(home, "log", OldLayout::event_log_v1, conversation(false));
    write_old_session(home, "single", OldLayout::single_file, conversation(false));
    write_old_session(home, "broken", OldLayout::events, conversation(false));
    home.write("sessions/broken/session.json", "{");
    // A plain file among the session folders, which must not show up in the list.
    home.write("sessions/notes.txt", "no session");
    for (int i = 0; i < 2; ++i) {  // read, and out of the catalog
        const auto all = list_all_sessions(store, {});
        ASSERT_TRUE(all);
        std::string seen;
        for (const CatalogEntry& entry : *all)
            seen += entry.id + ":" + entry.title + ":" + std::to_string(entry.history_len) + ":" +
                    entry.problem + (entry.older ? "" : " new") + "\n";
        // Newest first among those that can be read. The broken one has no title, and its problem
        // names a command to run; it doesn't hide the others.
        EXPECT_EQ(seen,
                  "broken::1:session broken can't be read: session.json is not valid JSON; run `zelk doctor "
                  "sessions`\nsingle:look:3:\nlog:Old days:3:\nevents:Old days:3:\n");
        // Three and not four: the page for one workspace doesn't have the broken session, though
        // the list of all does.
        EXPECT_EQ(list_sessions_page(store, "/work", {}, 10)->entries.size(), 3u);
        EXPECT_TRUE(fs::exists(home / "sessions/.resume-catalog"));
    }
    // Its time ends in 005 and that of the others in 000, so it is the latest by five seconds.
    EXPECT_EQ(latest_session(store, "/work").value(), "single");
    EXPECT_EQ(old_workspace(store, "single"), "/work");
    EXPECT_EQ(session_to_continue(store, "/work", SessionHost::app).error(), "NoRememberedSession");
    // The remembered session is a file named after the hash of the workspace path, with the id and
    // a newline in it. Before it was written, the answer was NoRememberedSession, not the latest
    // session.
    home.write("continue/" + sha256_hex("/work"), "log\n");
    fs::permissions(home / "continue", fs::perms::owner_all);
    EXPECT_EQ(session_to_continue(store, "/work", SessionHost::app).value_or("none"), "log");
    for (const char* id : {"events", "log", "single"}) {
        // Read before the conversion, which removes the old folder. What was shown of an old
        // session has to match what is loaded after it.
        const auto read = read_old_conversation(store, id);
        ASSERT_TRUE(read) << read.error().text;
        ASSERT_TRUE(convert(id));
        History images_apart = read->history;  // one has their bytes, one where they lie
        if (id != std::string_view("events")) {
            EXPECT_EQ(text_of(images_apart), text_of(load(id)->history));
        }
    }
    // The last entry, "events", is now a session of today and keeps its place at the end.
    EXPECT_FALSE(list_all_sessions(store, {})->back().older);
}

// Such a folder was made by a version that wrote its facts into the log alone.
TEST_F(OldSessions, AreKnownByTheirLogToo) {
    write_old_session(home, "log", OldLayout::event_log_v1, conversation(false));
    // Without session.json the workspace and the model have to come from the log.
    fs::remove(home / "sessions/log/session.json");
    ASSERT_EQ(list_all_sessions(store, {})->size(), 1u);
    ASSERT_TRUE(convert("log"));
    const auto loaded = load("log");
    EXPECT_EQ(loaded->workspace, "/work");
    EXPECT_EQ(loaded->model_choice.value_or(ModelChoice()).model, "m") << "it was changed later";
    EXPECT_EQ(loaded->history.size(), 3u);
}

TEST_F(OldSessions, AreRescuedAsFarAsTheyCanBeRead) {
    write_old_session(home, "s", OldLayout::events, conversation(false));
    // Refuses whatever rules it gets, so the valid JSON in permissions.json counts as damage too.
    const auto no_rules = [](std::string_view) { return false; };
    home.write("sessions/s/permissions.json", "{}");
    // While the rules are the one thing wrong, all turns can be kept. Once the log is damaged as
    // well, the answer changes to the turns before the damage.
    EXPECT_EQ(find_old_problem(store, "s", no_rules)->recovery, OldProblem::Recovery::without_rules);
    std::string log = home.read("sessions/s/events.jsonl");
    // "thanks" has 6 letters, so offset 6 is its closing quote and offset 8 the second character
    // after that. Changing it spoils the line of the third turn and leaves the two before it
    // readable.
    log[log.find("thanks") + 8] = '}';
    home.write("sessions/s/events.jsonl", log);
    EXPECT_EQ(find_old_problem(store, "s", no_rules)->recovery, OldProblem::Recovery::good_turns);
    const auto copy = recover_previous_layout_session(store, "s", no_rules);
    ASSERT_TRUE(copy) << copy.error().name << copy.error().text;
    EXPECT_EQ(copy->turns, 2u);
    EXPECT_TRUE(copy->permissions_dropped);
    EXPECT_TRUE(copy->damage.contains("is not valid JSON")) << copy->damage;
    // The copy has an id of its own, and the old log below is still the damaged one.
    EXPECT_EQ(load(copy->id)->history.size(), 2u);
    EXPECT_EQ(home.read("sessions/s/events.jsonl"), log);
}

TEST_F(OldSessions, OfOthersAreNotTrusted) {
    write_old_session(home, "s", OldLayout::events, conversation(false));
    // A single file that others can write is enough to refuse the folder, even though its content
    // is valid.
    fs::permissions(home / "sessions/s/events.jsonl", fs::perms::others_write, fs::perm_options::add);
    EXPECT_EQ(
        convert("s").error().text,
        "others can write events.jsonl in its folder, so its files may not be the ones zelk saved; make it "
        "private with `chmod -R go-w \"$ZELK_HOME\"/sessions/s`");
}

TEST_F(OldSessions, SayWhyASubagentsFolderStays) {
    write_old_session(home, "alone", OldLayout::events, conversation(false));
    // Both folders say that they belong to a parent: one names a session that doesn't exist, the
    // other has an empty file. They are therefore not offered as sessions, but are reported with a
    // reason.
    home.write("sessions/alone/subagent/owner.json", R"({"parent_id":"gone"})");
    write_old_session(home, "nameless", OldLayout::events, conversation(false));
    home.write("sessions/nameless/subagent/owner.json", "");
    bool complete = false;
    std::string seen;
    const auto kept = list_kept_folders(store, complete);
    for (const KeptFolder& folder : *kept) seen += folder.id + ": " + folder.reason + "\n";
    EXPECT_EQ(seen,
              "alone: its parent session gone is gone, so no zelk opens it\n"
              "nameless: it names no parent session, so no zelk opens it\n");
    EXPECT_TRUE(complete);
    // A person who looks for these folders finds them among the kept ones, as the list of sessions
    // leaves them out.
    EXPECT_TRUE(list_all_sessions(store, {})->empty());
}

// At whatever change of the disk the process is killed: the session is there, whole, in the old folder or in
// the new place, and the next try succeeds.
TEST_F(OldSessions, SurviveAKillAtEachChange) {
    const auto turns = conversation(true);
    const CheckRules any = [](std::string_view) { return true; };
    bool ended = false;
    // Tries changes 1, 2, 3, 5, 7, 10, 14 and so on: close together at the start, then further
    // apart to keep the test short. It ends with the first number that the conversion doesn't
    // reach.
    for (size_t change = 1; !ended; change += 1 + change / 3) {
        SCOPED_TRACE(change);
        const test::TempFolder there;
        // load() has to look into this round's folder and not into the fixture's home.
        const test::TempEnvironment its_home("ZELK_HOME", there.path().c_str());
        write_old_session(there, "root", OldLayout::events, turns);
        write_old_session(there, "child", OldLayout::events, conversation(false));
        there.write("sessions/root/terminal/t1/log", "output");
        there.write("sessions/root/subagent/children.json", family_json("root", child_json("child")));
        const pid_t child = ::fork();
        if (child == 0) {
            // Set in the child alone, so the parent can go on to repair what the child leaves.
            test::die_before_change(change);
            SessionStore own(there.path());
            ::_exit(convert_previous_layout_session(own, "root", any, Deadline::in_ms(0)) ? 0 : 1);
        }
        int status = 0;
        ::waitpid(child, &status, 0);
        // A child that was killed didn't exit. If it did exit, no change was left to die before,
        // and then the conversion must have succeeded.
        ended = WIFEXITED(status);
        EXPECT_TRUE(!ended || WEXITSTATUS(status) == 0);
        SessionStore next(there.path());
        // The kill may have come after the new session was in place. Then it has to be whole
        // already; otherwise a new try builds it from the old folder.
        if (!next.session("root")) {
            const auto converted = convert_previous_layout_session(next, "root", any, Deadline::in_ms(0));
            ASSERT_TRUE(converted) << converted.error().name << " " << converted.error().text;
        }
        const auto loaded = load("root");
        ASSERT_TRUE(loaded) << loaded.error().name;
        EXPECT_EQ(text_of(loaded->history), text_of(turns));
        EXPECT_EQ(loaded->children.size(), 1u);
        // Other files of the session move too, to a place under the home that is named after the
        // session.
        EXPECT_EQ(there.read("terminal/root/terminal/t1/log"), "output");
        // A process killed between placing the new session and removing the old folder leaves
        // both. The sweep removes the old one, which it may do as nothing was left out.
        sweep_old_folders(next);
        EXPECT_FALSE(fs::exists(there / "sessions/root")) << "all of it has arrived";
    }
}

// And when the power fails, whatever of the unsynced is on the disk.
TEST_F(OldSessions, SurviveAPowerFailure) {
    const auto turns = conversation(true);
    write_old_session(home, "s", OldLayout::events, turns);
    // Made before the recording starts, so the states below differ by what the conversion did.
    fs::create_directories(home / "sessions/v2");
    test::RecordedDisk disk(home / "sessions");
    const size_t began = disk.now();
    ASSERT_TRUE(convert("s"));
    disk.stop();
    for (size_t moment = began; moment <= disk.now(); moment += 5)
        for (unsigned chance : {0u, 1u, static_cast<unsigned>(moment + 2)}) {
            SCOPED_TRACE(std::to_string(moment) + " " + std::to_string(chance));
            const test::TempFolder left;
            disk.leave(moment, chance, left / "sessions");
            const test::TempEnvironment there("ZELK_HOME", left.path().c_str());
            SessionStore after(left.path());
            // Either the new session is seen, and then it must be complete, or it isn't, and the
            // old folder must still be good enough to convert.
            if (!after.session("s")) {
                const auto again = convert_previous_layout_session(
                    after, "s", [](std::string_view) { return true; }, Deadline::in_ms(0));
                ASSERT_TRUE(again) << again.error().name << " " << again.error().text;
            }
            const auto loaded = load("s");
            ASSERT_TRUE(loaded) << loaded.error().name << " " << loaded.error().text;
            ASSERT_EQ(text_of(loaded->history), text_of(turns));
        }
}

// Each file of the folder, changed in turn: it costs itself, or the folder stays as it is and says why.
TEST_F(OldSessions, AreNeverHalfConverted) {
    auto write = [](const test::TempFolder& there) {
        write_old_session(there, "s", OldLayout::events, conversation(true));
        there.write("sessions/s/permissions.json", "{\n}\n");
    };
    write(home);
    std::vector<std::string> files;
    // The names are taken relative to the home, so they can be used again in the fresh folder of
    // each round.
    for (const auto& file : fs::recursive_directory_iterator(home / "sessions/s"))
        if (file.is_regular_file()) files.push_back(fs::relative(file.path(), home.path()));
    // Makes sure that there are files to change: with an empty list the loops below would pass
    // without a check.
    ASSERT_GT(files.size(), 5u);
    for (const std::string& name : files)
        for (std::string_view how : {"cut", "empty", "gone", "a link", "a folder"}) {
            SCOPED_TRACE(name + " " + std::string(how));
            const test::TempFolder there;
            const test::TempEnvironment its_home("ZELK_HOME", there.path().c_str());
            write(there);
            const std::string bytes = there.read(name);
            // Removed in all cases, since a link or a folder can't take a name that is in use. For
            // "gone" that is all.
            fs::remove(there / name);
            if (how == "cut") there.write(name, bytes.substr(0, bytes.size() / 2));
            if (how == "empty") there.write(name, "");
            if (how == "a link") fs::create_symlink("/etc/passwd", there / name);
            if (how == "a folder") fs::create_directory(there / name);
            SessionStore fresh(there.path());
            // The rules are accepted only byte for byte. Cut in half, the 4 bytes become "{\n" and
            // are refused, so a changed permissions.json can't slip through.
            const auto converted = convert_previous_layout_session(
                fresh, "s", [](std::string_view rules) { return rules == "{\n}\n"; }, Deadline::in_ms(0));
            if (converted) {
                const auto loaded = load("s");
                ASSERT_TRUE(loaded) << loaded.error().name;
                // Just a changed log may cost turns. Damage to any other file must leave all
                // three.
                EXPECT_TRUE(loaded->history.size() == 3 || name.ends_with("events.jsonl"));
            } else {
                EXPECT_TRUE(converted.error() == "SessionNotFound" || !converted.error().text.empty())
                    << converted.error().name;
                EXPECT_FALSE(fs::exists(there / "sessions/v2/s"));
            }
            // The old folder is there exactly when the conversion failed or left something out. It
            // must neither vanish with something still in it nor stay without a reason.
            EXPECT_EQ(fs::exists(there / "sessions/s"), !converted || !converted->left_out.empty());
        }
}

}  // namespace
}  // namespace zelk::sessions
