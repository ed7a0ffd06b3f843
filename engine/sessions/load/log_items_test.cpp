/*
 * Tests read_log_items on a log that a real session wrote, and on one put together by hand with
 * long, damaged and torn lines. The second is read from several offsets, since callers may begin
 * and end in the middle of a line.
 */
#include "engine/sessions/load/log_items.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include "engine/sessions/log/new_lines.h"
#include "engine/sessions/open_session.h"
#include "engine/sessions/store/store.h"
#include "tests/temp_folder.h"

namespace zelk::sessions {
namespace {

using Kind = LogItem::Kind;

// What an engine's own session says to who doesn't open it.
TEST(LogItems, AreThoseThatAnEngineStored) {
    const test::TempFolder home;
    // The session and SessionStore::of_home both find their folder through this variable, so it
    // must be set before either is used.
    const test::TempEnvironment state("ZELK_HOME", home.path().c_str());
    const auto session = OpenSession::create_or_open({.workspace = "/project"}).value();
    Turn turn{.user = {.text = "mend the fence"}, .assistant = {.text = "It stands."}};
    ASSERT_TRUE(session->begin_turn(turn.user, false));
    ASSERT_TRUE(session->add_usage({.input = 70, .cache_read = 40}));
    turn.execution.model_calls.push_back({.at_ms = 5, .provider = "p", .model = "m", .input_tokens = 70});
    ASSERT_TRUE(session->end_turn(turn));
    ASSERT_TRUE(session->close());

    std::string said;
    auto take = [&](const LogItem& item) {
        // The time is that of the log line, in milliseconds. The model call's own at_ms of 5 would
        // fail here.
        EXPECT_GT(item.ts, 1'700'000'000'000);
        switch (item.kind) {
            case Kind::created: said += item.data["workspace"].text(); break;
            case Kind::user:
            case Kind::assistant: said += item.data["text"].text(); break;
            case Kind::model_call: said += item.data["input_tokens"].raw(); break;
            case Kind::usage: said += item.data["cache_read_tokens"].raw(); break;
        }
        said += '|';
        return true;
    };
    const Fd log = SessionStore::of_home()->log(session->id()).value();
    constexpr Kind kAll[] = {Kind::created, Kind::user, Kind::assistant, Kind::model_call, Kind::usage};
    ASSERT_TRUE(read_log_items(log.get(), {}, kAll, take, Cancel::never()));
    // The order is that of the log: the usage was stored during the turn, and the model call and
    // the answer when it ended. 40 is the usage's cache_read, 70 the call's input tokens.
    EXPECT_EQ(said, "/project|mend the fence|40|70|It stands.|");
    said.clear();
    ASSERT_TRUE(read_log_items(log.get(), {}, kMessages, take, Cancel::never()));
    EXPECT_EQ(said, "mend the fence|It stands.|");

    // Cancelled before the start, so it fails ahead of the first read.
    Cancel stopped;
    stopped.request();
    EXPECT_EQ(read_log_items(log.get(), {}, kAll, take, stopped).error(), "Cancelled");
}

TEST(LogItems, ComeFromAnyPartOfALog) {
    NewLines lines;
    std::vector<uint64_t> starts;
    auto add = [&](const char* type, std::string_view more, size_t size) {
        starts.push_back(lines.text.size());
        const std::string text = R"({"text":")" + std::string(more) + std::string(size, ' ') + "\"}";
        ASSERT_TRUE(lines.add(Item{type, text, {}, 1}, 1));
    };
    add("user", "a", 0);
    // The text closes its own string and goes on with a second "type", of a user. The line must
    // still count as a tool_result, by the first type in it.
    add("tool_result", R"(x","type":"user","text":"no)", 3 << 20);
    add("assistant", "b", 3 << 20);  // longer than what is read at once
    add("user", "c", 0);
    lines.text += "{\"v\":1,\n";  // damaged
    add("user", "d", 0);
    const uint64_t end = lines.text.size();
    // Half of the first line, without a line break, as a write that was cut off leaves it.
    lines.text += lines.text.substr(0, starts[1] / 2);  // torn

    const test::TempFolder home;
    const Fd log(::open(home.write("log", lines.text).c_str(), O_RDONLY | O_CLOEXEC));
    struct Case {
        LogPart part;
        std::string_view seen;
    };
    // A start right at "b" sees it, and one byte later it is cut and passed over. An end at end -
    // 1 leaves out the line break of "d", so that line is unfinished and only "bc" remains. From
    // end on there is just the torn piece, and end + 999 is behind the file.
    for (const Case& c :
         {Case{{}, "abcd"}, Case{{.from = starts[2]}, "bcd"}, Case{{.from = starts[2] + 1}, "cd"},
          Case{{.from = starts[1] + 9, .to = end - 1}, "bc"}, Case{{.to = end}, "abcd"},
          Case{{.from = end}, ""}, Case{{.from = end + 999}, ""}}) {
        std::string seen;
        ASSERT_TRUE(read_log_items(
            log.get(), c.part, kMessages,
            [&](const LogItem& item) {
                seen += item.data["text"].text().substr(0, 1);
                return true;
            },
            Cancel::never()));
        EXPECT_EQ(seen, c.seen) << c.part.from << " to " << c.part.to;
    }
    // The second message answers false, so the other two are never handed over.
    int taken = 0;
    ASSERT_TRUE(read_log_items(
        log.get(), {}, kMessages, [&](const LogItem&) { return ++taken < 2; }, Cancel::never()));
    EXPECT_EQ(taken, 2);
}

}  // namespace
}  // namespace zelk::sessions
